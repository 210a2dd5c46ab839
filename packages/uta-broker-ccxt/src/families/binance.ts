import { askByClientId, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const binance: ExchangeFamily = {
  ...defaultFamily,
  fetchByClientId: askByClientId,
  // "LDBTC" is bitcoin that earns interest. LDO is a coin of its own.
  balanceOf(name, isCoin) {
    const coin = name.slice('LD'.length);
    return name.startsWith('LD') && !isCoin(name) && isCoin(coin) ? { coin, isFree: false } : { coin: name, isFree: true };
  },
};
