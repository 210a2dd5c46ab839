/** The money in which exchanges trade, by what "yfinance" writes behind the symbol of their shares: "ALV.DE", "0700.HK". */
const moneyOfExchange = new Map(
  Object.entries({
    EUR: 'AS AT BE BR DE DU F HA HE HM IR LS MC MI MU PA SG VI',
    CHF: 'SW',
    GBP: 'L',
    SEK: 'ST',
    DKK: 'CO',
    NOK: 'OL',
    PLN: 'WA',
    JPY: 'T',
    HKD: 'HK',
    CNY: 'SS SZ',
    TWD: 'TW TWO',
    KRW: 'KS KQ',
    INR: 'NS BO',
    SGD: 'SI',
    AUD: 'AX',
    CAD: 'TO V',
  }).flatMap(([money, exchanges]) => exchanges.split(' ').map((exchange) => [exchange, money] as const)),
);

/** A share of an exchange outside the USA, as brokers know it: "ALV" in EUR, "700" in HKD. */
export function listingAbroad(vendorSymbol: string): { symbol: string; currency: string } | undefined {
  const [, symbol = '', exchange = ''] = /^([a-z\d&-]+)\.([a-z]{1,3})$/i.exec(vendorSymbol.trim()) ?? [];
  const currency = moneyOfExchange.get(exchange.toUpperCase());
  return currency === undefined ? undefined : { symbol: currency === 'HKD' ? symbol.replace(/^0+/, '') : symbol, currency };
}
