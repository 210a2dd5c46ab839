// The owner also trades in the app of his exchange or broker, and has his computer off at night. Whatever happens there, he reads afterwards how each order
// from here has ended, how much it has traded and at which price, and all else as a change of his position. The broker's own book says what has happened.
// `NIGHT_RUNS=1000` tries more nights.
import { pause } from '@corvask/base/clock.ts';
import { succeeds } from '@corvask/base/error-code.ts';
import type { TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { instrumentWords } from '@corvask/uta-protocol/instrument-words.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { brokerApps, waitingPrices, type AppSide, type BrokerApp, type OrderKind } from './broker-apps-fixture.ts';

const minute = 60_000;

const index = fc.nat({ max: 3 });
const order = {
  kind: fc.constantFrom<OrderKind>('stop', 'limit'),
  side: fc.constantFrom<AppSide>('buy', 'sell'),
  size: fc.constantFrom(5, 10, 20),
};
const happening = fc.oneof(
  { weight: 4, arbitrary: fc.record({ do: fc.constant('price' as const), to: fc.constantFrom(75, 85, 95, 100, 105, 115, 125) }) },
  { weight: 5, arbitrary: fc.record({ do: fc.constantFrom('trade' as const, 'place' as const), ...order }) },
  { weight: 2, arbitrary: fc.record({ do: fc.constantFrom('close' as const, 'liquidate' as const) }) },
  { weight: 3, arbitrary: fc.record({ do: fc.constantFrom('cancel' as const, 'fill a part' as const), index }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('pause' as const), seconds: fc.constantFrom(5, 20, 70) }) },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('assign' as const) }) },
  { weight: 4, arbitrary: fc.record({ do: fc.constantFrom('trade and close here' as const, 'trade shares' as const), ...order }) },
);
const stretch = fc.record({
  /** Placed here before. */
  orders: fc.array(fc.record(order), { maxLength: 2 }),
  computer: fc.constantFrom('on' as const, 'asleep' as const, 'off' as const, 'off for a moment' as const, 'off for weeks' as const),
  /** Whether the owner has the account on his screen. */
  hasPage: fc.boolean(),
  happenings: fc.array(happening, { minLength: 1, maxLength: 4 }),
});
type Happening = typeof happening extends fc.Arbitrary<infer One> ? One : never;
type Stretch = typeof stretch extends fc.Arbitrary<infer One> ? One : never;

const five = { kind: 'limit', side: 'buy', size: 5 } as const;
const breakout = { do: 'place', kind: 'stop', side: 'buy', size: 10 } as const;
/** Random nights seldom come to these. */
const examples: ['BUY' | 'SELL', Stretch[]][] = [
  ['SELL', [{ orders: [], computer: 'on', hasPage: false, happenings: [{ do: 'close' }, breakout] }]],
  ['SELL', [{ orders: [five], computer: 'off', hasPage: true, happenings: [{ do: 'price', to: 85 }, { do: 'assign' }] }]],
  [
    'BUY',
    [
      {
        orders: [],
        computer: 'on',
        hasPage: true,
        happenings: [
          { do: 'trade and close here', ...five },
          { do: 'trade shares', ...five },
        ],
      },
    ],
  ],
];

function happen(app: BrokerApp, one: Happening): void {
  const held = app.held();
  if (one.do === 'price') app.setPrice(one.to);
  if (one.do === 'trade' || one.do === 'trade and close here') app.trade(one.side, one.size);
  if (one.do === 'place') app.place(one.kind, one.side, one.size);
  if (one.do === 'close' && !held.isZero()) app.trade(held.gt(0) ? 'sell' : 'buy', held.abs().toNumber());
  if (one.do === 'liquidate') app.liquidate();
  if (one.do === 'assign') app.beside?.assign();
  if (one.do === 'trade shares') app.beside?.tradeShares(one.side, one.size);
  if (one.do === 'cancel') app.waiting()[one.index]?.cancel();
  if (one.do === 'fill a part') app.waiting()[one.index]?.fillPart?.();
}

/** The system looks at the account for so long. Most of its looks every ten seconds are left out after a while, to save time. */
async function live({ opened: { account, clock } }: BrokerApp, ms: number, hasPage: boolean): Promise<void> {
  const { orderSync, reader } = account;
  for (let passed = 0, look = 0; passed < ms; look += 1) {
    if (look % 90 === 0) await succeeds(orderSync.observeExternalOrders());
    await succeeds(orderSync.sync({ maxListAgeMs: 5000 }));
    if (hasPage) await succeeds(reader.getPositions().then(() => reader.getWaitingOrders()));
    for (let steps = passed < 3 * minute ? 1 : 6; steps > 0; steps -= 1) {
      await pause(500, clock); // for the answers to what is under way
      await clock.advance(9500);
      passed += 10_000;
    }
  }
}

async function closeHere({ opened: { account, push }, nerithId }: BrokerApp): Promise<void> {
  await account.reader.getPositions(undefined, { isFresh: true });
  await account.market.learnInstrument(nerithId);
  account.stageClosePosition({ nerithId });
  await push();
}

const sumOf = (trades: TradeHistoryEntry[]): Decimal =>
  Decimal.sum(0, ...trades.map(({ side, quantity = NaN }) => new Decimal(quantity).mul(side === 'SELL' ? -1 : 1)));

/** Which positions are told as assigned: where there is one reason for all, it names none. */
function assignedNames(words: string): string {
  const [changes = '', reasons = ''] = words.split(' → ');
  const [reason, names = changes] = /assigned[^(]*(?:\((.*?)\))?/.exec(reasons) ?? [];
  return reason ? names : '';
}

/** What the owner is told that isn't so, and what he isn't told. `sizes` are those that his positions have had, `exits` the sides of orders that may be to end one. */
function wrongNews(
  { opened, nerithId, hasOnePrice, beside, held, findOrder }: BrokerApp,
  { sizes, exits, happened }: { sizes: ReadonlySet<string>; exits: ReadonlySet<AppSide>; happened: ReadonlySet<Happening['do']> },
): string[] {
  const { git } = opened.account;
  const wrong: string[] = [];
  const trades = git.tradeHistory().filter(({ contract }) => contract.nerithId === nerithId);
  // Of an order from the app it isn't known what it had filled before it was found.
  const isWhole = trades.every(({ source }) => source !== 'external');
  const counted = isWhole ? sumOf(trades) : git.positionBook.sizeOf(nerithId);
  if (!counted.eq(held())) wrong.push(`${counted.toFixed()} are accounted for, and ${held().toFixed()} are held`);
  for (const { orderId = '', status, side, quantity, orderType } of git.orderHistory()) {
    const booked = findOrder(orderId);
    const isGuess = status === 'unknown' || git.orders.find(orderId)?.result?.isLikely === true;
    if (!booked || (booked.isForgotten && isGuess)) continue;
    const fills = trades.filter((one) => one.orderId === orderId);
    const value = Decimal.sum(0, ...fills.map((one) => new Decimal(one.quantity ?? NaN).mul(one.price ?? NaN)));
    const told = `${status}, ${sumOf(fills).abs().toFixed()} for ${value.toFixed(2)}`;
    const real = `${booked.status}, ${booked.filled.toFixed()} for ${booked.filled.mul(booked.price).toFixed(2)}`;
    if (told !== real) wrong.push(`${side} ${quantity} ${orderType}: ${told}, and not ${real}`);
  }
  // What he has traded in the app may have been assigned, for all that is known.
  const wasTradedThere = (['trade', 'trade and close here', 'place', 'close', 'liquidate'] as const).some((one) => happened.has(one));
  const { name } = instrumentWords(git.lastFilledOrder(nerithId)!.origin!.contract);
  const changes = (git.status(undefined, 0).refused ?? []).flatMap(({ operations, outcomes }) =>
    outcomes?.includes('positionChanged') ? operations : [],
  );
  for (const { operations, outcomes = [] } of git.status(undefined, 0).refused ?? []) {
    const ofExits = operations.filter((_, place) => ['stopTooLarge', 'turnedOver'].includes(outcomes[place] ?? ''));
    wrong.push(
      ...ofExits
        .filter((words) => !exits.has(words.startsWith('Sell') ? 'sell' : 'buy'))
        .map((words) => `${words}, and was to open a position`),
    );
  }
  const isKnown = happened.has('trade and close here'); // he has closed it himself
  if (trades.some(({ source }) => source === 'reconcile') && changes.length === 0 && !isKnown)
    wrong.push('nobody says that his position has changed');
  for (const words of changes) {
    // What has come in the place of what is gone: beside options, it may be added to others.
    const sizeWords = beside ? /(?:of your|you hold) ([\d.]+)( short)?/g : /(?:of your|you hold|gone, and) ([\d.]+)( short)?/g;
    const named = [...words.matchAll(sizeWords)];
    const isInvented = named.some(([, size = '', short]) => !sizes.has(`${short ? '-' : ''}${size}`));
    const isFalseReason =
      /split|Probably liquidated|Probably expired(?!.*, or closed)/.test(words) ||
      (assignedNames(words).includes(name) && !(wasTradedThere ? /, or (?:expired|closed elsewhere)/ : /, or expired/).test(words)) ||
      (!hasOnePrice && words.includes('all the time'));
    if (isInvented || isFalseReason) wrong.push(words);
  }
  for (const { changedElsewhere, message, stateAfter } of git.exportState().commits) {
    const names = stateAfter.positions.map(({ contract }) => instrumentWords(contract).name);
    const come = [...message.matchAll(/(?<=^|, (?:and )?)[\d.]+ (?:short )?([^,]+?) (?:has|have) come/g)];
    if (changedElsewhere && !come.every(([, one = '']) => names.includes(one))) wrong.push(`${message}, and only ${names.join()} are held`);
  }
  return wrong;
}

test.for(Object.keys(brokerApps) as (keyof typeof brokerApps)[])(
  'what has happened at %s is told as it was, whoever has done it and whenever',
  async (name) => {
    const stretches = fc.array(stretch, { minLength: 1, maxLength: 2 });
    await fc.assert(
      fc.asyncProperty(fc.constantFrom('BUY', 'SELL'), stretches, async (firstAction, all) => {
        const app = await brokerApps[name]();
        const { opened, nerithId } = app;
        await using _ = opened;
        const sizes = new Set<string>();
        const exits = new Set<AppSide>();
        const hasPositionFor = (side: AppSide) => (side === 'sell' ? app.held().gt(0) : app.held().lt(0));
        let hasWaited = false;
        const noteOrder = (side: AppSide) => {
          if (hasPositionFor(side)) exits.add(side);
          if (hasWaited) exits.add('buy').add('sell'); // one may be to end what the other opens
          hasWaited = true;
        };
        const story: string[] = [];
        const happened = new Set<Happening['do']>();
        const note = (what: string) => {
          for (const size of [app.held(), ...(app.beside?.sizes() ?? [])]) sizes.add(size.toFixed());
          story.push(`${what} → ${app.held().toFixed()} held`);
        };
        const place = async (action: string, size: number, terms: object) => {
          await opened.account.market.learnInstrument(nerithId);
          opened.account.stagePlaceOrder({ nerithId, action, totalQuantity: String(size), tif: 'GTC', ...terms });
          await opened.push();
          note(`${action} ${size} ${JSON.stringify(terms)}`);
        };
        await live(app, minute, true);
        await place(firstAction, 20, { orderType: 'MKT', tif: 'DAY' });
        await live(app, 8 * minute, true); // positions of shares count after some minutes
        for (const { orders, computer, happenings, hasPage } of all) {
          for (const { kind, side, size } of orders) {
            const price = String(waitingPrices[kind][side]);
            const terms = kind === 'stop' ? { orderType: 'STP', auxPrice: price } : { orderType: 'LMT', lmtPrice: price };
            noteOrder(side);
            await place(side.toUpperCase(), size, terms);
          }
          if (computer.startsWith('off')) await opened.account.close();
          for (const one of happenings) {
            if (one.do === 'place') noteOrder(one.side);
            try {
              happen(app, one);
            } catch {
              continue; // refused there, such as an order for an option while one waits on its other side
            }
            happened.add(one.do);
            // Without the trades in between, an order from there is taken for what it would do now.
            const areTradesTold = app.tellsTrades && computer !== 'off for weeks';
            if (!areTradesTold) for (const side of ['buy', 'sell'] as const) if (hasPositionFor(side)) exits.add(side);
            note(`Computer ${computer}: ${JSON.stringify(one)}`);
            if (one.do === 'pause' && computer === 'on') await live(app, one.seconds * 1000, hasPage);
            if (one.do === 'trade and close here' && computer === 'on' && !app.held().isZero()) await closeHere(app);
          }
          const isForWeeks = computer === 'off for weeks';
          if (isForWeeks) app.expire?.();
          if (computer !== 'on' && computer !== 'off for a moment') {
            app.endDay();
            opened.clock.set((isForWeeks ? 20 * 24 : 9) * 60 * minute);
          }
          if (computer.startsWith('off')) await opened.restart();
          opened.account.catchUp.hasSlept = computer === 'asleep';
          // While nobody has the account on his screen, shares are looked at every quarter of an hour.
          await live(app, hasPage ? 12 * minute : 26 * minute, hasPage);
          const news = opened.account.git.status().refused?.flatMap(({ operations }) => operations);
          expect(wrongNews(app, { sizes, exits, happened }), JSON.stringify({ story, news }, null, 1)).toEqual([]);
          if (isForWeeks && app.expire) break;
        }
      }),
      { numRuns: Number(process.env['NIGHT_RUNS'] ?? 10), examples },
    );
  },
);
