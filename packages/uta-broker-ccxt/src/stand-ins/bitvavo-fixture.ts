import { answerByPath, coinsOf, tickersOf, exchangeTime, type ExchangeBook } from './exchange-book-fixture.ts';

const idOf = (market: string) => market.replace('/', '-');
const marketTerms = { status: 'trading', tickSize: '0.01', quantityDecimals: '8', notionalDecimals: '2' };
const usualAccount = { prices: { 'SOL/EUR': '80', 'USDC/EUR': '0.8' }, balances: { EUR: '800', SOL: '2' } };

/** Sells nearly every coin for euros only. Orders are not offered there. */
export function bitvavoAnswers({ account = usualAccount }: ExchangeBook) {
  const answers = {
    'GET time': () => ({ time: exchangeTime }),
    'GET assets': () => [],
    'GET markets': () =>
      Object.keys(account.prices).map((market) => {
        const [base, quote] = coinsOf(market);
        return { ...marketTerms, market: idOf(market), base, quote };
      }),
    'GET ticker/24h'({ market: id }: Record<string, string>) {
      const tickers = tickersOf(account, (market, last) => ({ market: idOf(market), last }));
      return id ? tickers.find(({ market }) => market === id) : tickers;
    },
    'GET balance': () => Object.entries(account.balances).map(([symbol, available]) => ({ symbol, available, inOrder: '0' })),
  };
  return answerByPath(answers, ({ url }) => url.pathname.replace('/v2/', ''), []);
}
