// Which requests for orders the library can form at an exchange that was never tried. What it says of itself doesn't do: it promises
// to read orders where it can't, and knows nothing of what a cancellation wants.
import type { OrderAbility } from '@corvask/uta-protocol/broker.ts';
import type { Exchange, MarketInterface } from 'ccxt';
import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { abilitiesOf } from './exchange-abilities.ts';
import type { ExchangeFamily } from './exchange-family.ts';

/** Enough for the least order of every market. */
const amount = 1_000_000;

/** Needs the markets. Sends nothing: a second instance of the library forms each request, and none gets out. */
export async function orderTermsOfUntried(
  exchange: Exchange,
): Promise<{ abilities: readonly OrderAbility[] } & Pick<ExchangeFamily, 'listsByMarket' | 'ordersPerPage'>> {
  const markets = Object.values(exchange.markets ?? {}) as MarketInterface[];
  const coins = markets.filter(({ spot }) => spot === true);
  const market = coins.find(({ active }) => active !== false) ?? coins[0]; // none is active during a maintenance
  if (market === undefined) return { abilities: abilitiesOf(exchange) }; // nothing that could be ordered
  const credentials = Object.keys(exchange.requiredCredentials).map((name) => [name, exchange[name as keyof Exchange]]);
  const Library = exchange.constructor as new (settings: object) => Exchange;
  const isPossible = async (
    ask: (library: Exchange) => Promise<unknown>,
    refusals: (new (message: string) => Error)[] = [errors.NotSupported, errors.ArgumentsRequired],
  ): Promise<boolean> => {
    const library = new Library({ ...Object.fromEntries(credentials), options: exchange.options, enableRateLimit: false });
    library.setMarkets(exchange.markets, exchange.currencies);
    library.fetch = () => Promise.reject(new errors.ExchangeNotAvailable('No request leaves here'));
    try {
      await ask(library);
      return true;
    } catch (error) {
      return !refusals.some((refusal) => error instanceof refusal);
    }
  };
  const [lists, takesMarketOrders, ...others] = await Promise.all([
    isPossible((library) => library.fetchOpenOrders()),
    isPossible((library) => library.createOrder(market.symbol, 'market', 'sell', amount), [errors.ExchangeError]),
    isPossible((library) => library.createOrder(market.symbol, 'limit', 'sell', amount, 1)),
    isPossible((library) => library.fetchOpenOrders(market.symbol)),
    isPossible((library) => library.fetchOrder('1', market.symbol)),
    isPossible((library) => library.cancelOrder('1', market.symbol)),
  ]);
  const wantsMarket = exchange.featureValueByType('spot', undefined, 'fetchOpenOrders', 'symbolRequired') === true;
  // Placing, listing, reading and cancelling by id: without any of them an order could be lost. Some exchanges have limit orders only.
  const abilities = others.every(Boolean)
    ? abilitiesOf(exchange).filter(({ orderTypes }) => takesMarketOrders || !orderTypes.includes('MKT'))
    : [];
  return {
    abilities,
    listsByMarket: !lists || wantsMarket,
    ordersPerPage: Number(exchange.featureValueByType('spot', undefined, 'fetchOpenOrders', 'limit')) || undefined,
  };
}
