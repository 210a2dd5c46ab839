import { askByClientId, usualFamily, type ExchangeFamily } from '../exchange-family.ts';

export const binance: ExchangeFamily = {
  ...usualFamily,
  findByClientId: askByClientId,
  // "LDBTC" is bitcoin that earns interest. LDO is a coin of its own.
  balanceOf(name, isCoin) {
    const coin = name.slice('LD'.length);
    return name.startsWith('LD') && !isCoin(name) && isCoin(coin) ? { coin, isFree: false } : { coin: name, isFree: true };
  },
};
