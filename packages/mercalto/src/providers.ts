import { deribit } from './deribit.ts';
import { federalReserve } from './federal-reserve.ts';
import type { Provider } from './provider.ts';
import { sec } from './sec.ts';
import { yfinance } from './yfinance.ts';

/** Every source there is. `contact` is an e-mail address for those that want to know whom to write to about our requests. */
export const createProviders = (contact = 'owner@brivora.example'): Provider[] => [yfinance(), sec(contact), deribit(), federalReserve()];
