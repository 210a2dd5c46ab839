// The simulated venue trades whatever has a ticker. These are the names by which people look for the best-known ones.

const coins = new Map(
  Object.entries({
    BTC: 'Bitcoin',
    ETH: 'Ethereum',
    SOL: 'Solana',
    XRP: 'Ripple',
    BNB: 'Binance Coin',
    DOGE: 'Dogecoin',
    ADA: 'Cardano',
    LTC: 'Litecoin',
  }),
);
const shares = new Map(
  Object.entries({
    AAPL: 'Apple',
    MSFT: 'Microsoft',
    NVDA: 'Nvidia',
    GOOGL: 'Google Alphabet',
    AMZN: 'Amazon',
    META: 'Meta Facebook',
    TSLA: 'Tesla',
    NFLX: 'Netflix',
    AMD: 'Advanced Micro Devices',
    INTC: 'Intel',
    JPM: 'JPMorgan Chase',
    KO: 'Coca-Cola',
    DIS: 'Disney',
    SPY: 'S&P 500 fund',
    QQQ: 'Nasdaq-100 fund',
  }),
);
const namedTickers = [...coins, ...shares];

export const secTypeOf = (nativeKey: string): 'CRYPTO' | 'STK' => (coins.has(nativeKey) ? 'CRYPTO' : 'STK');

/** The tickers that a word may mean: those with such a name, or else the word itself where it can be one. */
export function possibleTickers(pattern: string): string[] {
  const word = pattern.trim().toUpperCase();
  if (namedTickers.some(([ticker]) => ticker === word)) return [word];
  const named = namedTickers.filter(([, name]) => word.length > 2 && name.toUpperCase().includes(word)).map(([ticker]) => ticker);
  if (named.length > 0) return named;
  return /^[A-Z\d]{1,6}([.\-/=][A-Z\d]{1,5})?$/.test(word) ? [word] : [];
}
