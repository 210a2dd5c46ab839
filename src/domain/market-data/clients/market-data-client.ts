// Typed ways to the queries of the market-data package: one client an area, one method a route. They keep nothing.
import type { Credentials, MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import { commandMap, routes, type Area } from '@corvask/mercalto/routes.ts';

export interface ClientOptions {
  executor: Pick<MarketDataExecutor, 'execute'>;
  /** Answers the calls that name no `provider` of their own. */
  defaultProvider: string | undefined;
  credentials: Credentials;
}

/** The query's own parameters, and `provider` to ask another one than the default. */
export type Query = Readonly<Row>;

/** Fails with the provider's error as it is. */
type Method = (query?: Query) => Promise<Row[]>;
export type MarketDataClient<A extends Area> = { readonly [Name in keyof (typeof routes)[A]]: Method };

export function createMarketDataClient<A extends Area>(area: A, options: ClientOptions): MarketDataClient<A> {
  const methods = Object.entries(routes[area]).map(([name, route]) => [
    name,
    (query?: Query) => runQuery(`/${area}${route}`, query, options),
  ]);
  return Object.fromEntries(methods) as MarketDataClient<A>;
}

/** Runs the query of a path such as "/equity/price/quote". */
export async function runQuery(path: string, query: Query = {}, { executor, defaultProvider, credentials }: ClientOptions): Promise<Row[]> {
  const command = commandMap.get(path);
  if (command === undefined) throw new Error(`No SDK route for: ${path}`);
  const { provider: named, ...params } = query;
  const provider = named ?? defaultProvider;
  if (typeof provider !== 'string' || provider === '') throw new Error(`No provider specified for: ${path}`);
  return executor.execute(provider, command.model, params, credentials);
}
