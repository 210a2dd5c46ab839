import { bls } from './bls.ts';
import { cboe } from './cboe.ts';
import { deribit } from './deribit.ts';
import { eastmoney } from './eastmoney.ts';
import { ecb } from './ecb.ts';
import { econdb } from './econdb.ts';
import { eia } from './eia.ts';
import { federalReserve } from './federal-reserve.ts';
import { fmp } from './fmp.ts';
import { imf } from './imf.ts';
import { intrinio } from './intrinio.ts';
import { multpl } from './multpl.ts';
import { oecd } from './oecd.ts';
import type { Provider } from './provider.ts';
import { sec } from './sec.ts';
import { twse } from './twse.ts';
import { yfinanceBars } from './yfinance-bars.ts';
import { YfinanceSession } from './yfinance-session.ts';
import { yfinance } from './yfinance.ts';

/**
 * Every source there is. For what the owner's own one doesn't supply, the first here that does is asked. `cacheDirectory` is for lists that take long
 * to read.
 */
export function createProviders({ cacheDirectory }: { cacheDirectory?: string } = {}): Provider[] {
  const session = new YfinanceSession();
  const prices = yfinanceBars(session)['EquityPriceHistorical']!;
  return [
    yfinance(session),
    sec(),
    deribit(),
    federalReserve(),
    oecd(),
    imf(),
    multpl(),
    fmp(),
    eia(),
    bls(),
    ecb(),
    cboe(),
    econdb(),
    intrinio(),
    twse(prices),
    eastmoney(prices, cacheDirectory),
  ];
}
