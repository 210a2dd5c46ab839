// Holds what an engine says it carries out against what arrives at its stand-in: every cell of its table, and every order that no
// row holds. The stand-in tells what arrived in the words of an order, by what the broker's own documents say the request means.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { IBroker, Tpsl } from '@corvask/uta-protocol/broker.ts';
import { abilityProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';

/** An order, with every amount as text. Left out are amounts that were never set, flags that are off, and empty texts. */
export type ArrivedOrder = Partial<Record<keyof Order, string | number | boolean>> & { tpsl?: Tpsl };

interface AbilitiesUnderTest extends AsyncDisposable {
  /** Connected, with enough money. */
  broker: IBroker;
  /** Something to trade at 100, in lots of 1 or smaller; 10 of it are held, so that they can be sold. */
  contract: Contract;
  /** What the broker was asked for since the last call. */
  arrived: () => readonly ArrivedOrder[] | Promise<readonly ArrivedOrder[]>;
}

const orderTypes = ['MKT', 'LMT', 'STP', 'STP LMT', 'TRAIL', 'TRAIL LIMIT'];
const timesInForce = ['DAY', 'GTC', 'IOC', 'FOK', 'OPG', 'GTD'];
const goodTillDate = '2030-12-31T15:30:00Z';

/** Prices that an order of either side can wait at, or fill at, while the last one is 100. */
const prices = {
  BUY: { LMT: 90, STP: 110, limit: 111, takeProfit: '120', stopLoss: '80', stopLimit: '79', trailStop: 105 },
  SELL: { LMT: 110, STP: 90, limit: 89, takeProfit: '80', stopLoss: '120', stopLimit: '121', trailStop: 95 },
};

type Action = keyof typeof prices;
type Fields = Record<string, string | number | boolean>;

/** The amounts that an order of this type may be given by. */
function amountsOf(action: Action, orderType: string): Fields[] {
  const { LMT: lmtPrice, STP: auxPrice, limit, trailStop } = prices[action];
  if (orderType === 'MKT') return [{ totalQuantity: 2 }, { cashQty: 50 }];
  const given: Fields = { totalQuantity: 2, ...(orderType.endsWith('LIMIT') && { lmtPrice: limit }) };
  if (orderType === 'LMT') return [{ ...given, lmtPrice }];
  if (orderType.startsWith('STP')) return [{ ...given, auxPrice, ...(orderType === 'STP LMT' && { lmtPrice: limit }) }];
  return [{ auxPrice: 5 }, { trailingPercent: 5 }, { auxPrice: 5, trailStopPrice: trailStop }].map((trail) => ({ ...given, ...trail }));
}

function exitCombinations(action: Action): (Tpsl | undefined)[] {
  const { takeProfit, stopLoss, stopLimit } = prices[action];
  const [profit, loss] = [{ takeProfit: { price: takeProfit } }, { stopLoss: { price: stopLoss } }];
  return [undefined, profit, loss, { ...profit, ...loss }, { stopLoss: { price: stopLoss, limitPrice: stopLimit } }];
}

const ties: Fields[] = [{}, { outsideRth: true }, { ocaGroup: 'a-group' }, { parentId: 7 }];

interface Cell {
  order: Fields;
  tpsl?: Tpsl;
}

/** Everything that can be asked for. Exits and ties are not also tried with each other. */
const cells: Cell[] = (['BUY', 'SELL'] as const).flatMap((action) =>
  orderTypes.flatMap((orderType) =>
    amountsOf(action, orderType).flatMap((amounts) =>
      timesInForce.flatMap((tif) => {
        const order = { action, orderType, tif, ...amounts, ...(tif === 'GTD' && { goodTillDate }) };
        return [
          ...exitCombinations(action).map((tpsl): Cell => ({ order, ...(tpsl && { tpsl }) })),
          ...ties.slice(1).map((tie): Cell => ({ order: { ...order, ...tie } })),
        ];
      }),
    ),
  ),
);

const orderOf = (fields: Fields): Order =>
  copyOrder(
    Object.fromEntries(
      Object.entries(fields).map(([name, value]) => [name, typeof value === 'number' && name !== 'parentId' ? new Decimal(value) : value]),
    ),
  );

/** As it reads to the owner. */
const arrivedOrder = (order: Partial<Order>, tpsl?: Tpsl): ArrivedOrder => ({
  ...Object.fromEntries(
    Object.entries(order).flatMap(([name, value]) => {
      if (Decimal.isDecimal(value)) return isSetDecimal(value) ? [[name, value.toFixed()]] : [];
      return value ? [[name, value]] : [];
    }),
  ),
  ...(tpsl && { tpsl }),
});

/** `open` is called for each order that is carried out, and once for all that are refused. */
export function describeAbilities(name: string, open: () => Promise<AbilitiesUnderTest>): void {
  describe(`what ${name} carries out`, () => {
    test('arrives as it was read', async () => {
      const carriedOut = await selectCells(open, false);
      expect(carriedOut.length).toBeGreaterThan(0);
      for (const { order, tpsl } of carriedOut) {
        await using opened = await open();
        const { broker, contract, arrived } = opened;
        await arrived();
        const result = await broker.placeOrder(contract, orderOf(order), tpsl);
        const read = arrivedOrder(orderOf(order), tpsl);
        expect({ result, read, arrived: await arrived() }).toEqual({
          result: expect.objectContaining({ success: true }),
          read,
          arrived: [read],
        });
      }
    });

    test('is all that is sent', async () => {
      await using opened = await open();
      const { broker, contract, arrived } = opened;
      await arrived();
      for (const { order, tpsl } of await selectCells(open, true)) {
        const result = await broker.placeOrder(contract, orderOf(order), tpsl);
        expect({ order, tpsl, result }).toMatchObject({
          result: { success: false, error: expect.stringMatching(/ is not possible here/) },
        });
        const request = { action: 'placeOrder' as const, contract, order: orderOf(order), ...(tpsl && { tpsl }) };
        if (broker.requestProblem) expect(await broker.requestProblem(request)).toBe(result.error);
      }
      expect(await arrived()).toEqual([]);
    });
  });
}

async function selectCells(open: () => Promise<AbilitiesUnderTest>, refused: boolean): Promise<Cell[]> {
  await using opened = await open();
  const { broker, contract } = opened;
  const abilities = broker.orderAbilities?.(contract) ?? [];
  return cells.filter(
    ({ order, tpsl }) => (abilityProblem(abilities, { contract, order: orderOf(order), tpsl }) !== undefined) === refused,
  );
}
