// Typed ways to the queries of the market-data package: one client an area, one method a route. They keep nothing.
import type { Credentials, MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import { commandMap, routes, type Area } from '@corvask/mercalto/routes.ts';

export interface ClientOptions {
  executor: Pick<MarketDataExecutor, 'execute' | 'suppliersOf'>;
  /** Answers the calls that name no `provider` of their own. For what it doesn't supply, the first that does. */
  defaultProvider: string | undefined;
  credentials: Credentials;
}

/** The query's own parameters, and `provider` to ask another one than the default. */
export type Query = Readonly<Row>;

/** Fails with the provider's error as it is. */
type Method = (query?: Query) => Promise<Row[]>;
export type MethodName<A extends Area> = keyof (typeof routes)[A];
export type MarketDataClient<A extends Area> = { readonly [Name in MethodName<A>]: Method } & {
  /** Who answers a method that is called without a `provider`. */
  providerOf: (method: MethodName<A>) => string;
};

export function createMarketDataClient<A extends Area>(area: A, options: ClientOptions): MarketDataClient<A> {
  const methods = Object.entries(routes[area]).map(([name, route]) => [
    name,
    (query?: Query) => runQuery(`/${area}${route}`, query, options),
  ]);
  const providerOf = (method: MethodName<A>) => answererOf(`/${area}${String(routes[area][method])}`, options);
  return { ...Object.fromEntries(methods), providerOf } as MarketDataClient<A>;
}

/** Who answers the query of a path that names no provider; empty when nobody is set to. */
export function answererOf(path: string, { executor, defaultProvider = '' }: Omit<ClientOptions, 'credentials'>): string {
  const suppliers = executor.suppliersOf(commandMap.get(path)?.model ?? '');
  return defaultProvider === '' || suppliers.includes(defaultProvider) ? defaultProvider : (suppliers[0] ?? defaultProvider);
}

/** Runs the query of a path such as "/equity/price/quote". */
export async function runQuery(path: string, query: Query = {}, options: ClientOptions): Promise<Row[]> {
  const command = commandMap.get(path);
  if (command === undefined) throw new Error(`No SDK route for: ${path}`);
  const { provider: named, ...params } = query;
  const provider = named ?? answererOf(path, options);
  if (typeof provider !== 'string' || provider === '') throw new Error(`No provider specified for: ${path}`);
  return options.executor.execute(provider, command.model, params, options.credentials);
}
