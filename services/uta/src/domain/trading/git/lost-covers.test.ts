import { Contract } from '@corvask/ibkr/contract.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { LedgerOrders } from './ledger-orders.ts';
import { LostCovers } from './lost-covers.ts';

test('years of trading beside hundreds of covered calls are read within seconds', () => {
  const money = { currency: 'USD', avgCost: '1', marketPrice: '1', marketValue: '1', unrealizedPnL: '0', realizedPnL: '0' };
  const position = (fields: Partial<Contract>, side: Position['side'], quantity: number): Position => ({
    ...money,
    contract: Object.assign(new Contract(), fields),
    side,
    quantity: new Decimal(quantity),
    multiplier: '1',
  });
  const held = Array.from({ length: 300 }, (_, index) => {
    const symbol = `S${index}`;
    const call = { nerithId: `a|${symbol}C`, symbol, secType: 'OPT', right: 'C', strike: 9, multiplier: '100' };
    return [position({ nerithId: `a|${symbol}`, symbol, secType: 'STK' }, 'long', 100), position(call, 'short', 1)];
  }).flat();
  const orders = new LedgerOrders();
  const { positionBook, positions } = orders.fills;
  positionBook.open(held, true);
  for (const one of held) positions.set(one.contract.nerithId!, one);
  const covers = new LostCovers(orders);
  const commit = { operations: [], results: [] } as unknown as GitCommit<WireOrder>;
  const began = performance.now();
  for (let count = 0; count < 3000; count += 1) {
    const one = held[(count * 2) % held.length]!;
    positionBook.add(one.contract, new Decimal(count % 20 < 10 ? 1 : -1));
    covers.addCommit(commit);
  }
  expect(performance.now() - began).toBeLessThan(6000);
  positionBook.add(held[0]!.contract, new Decimal(-100));
  covers.addCommit(commit);
  expect(covers.uncovered.map(({ contracts: [contract] }) => contract?.symbol)).toContain('S0');
});
