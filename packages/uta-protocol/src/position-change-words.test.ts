/*
 * Checks the sentences that tell an owner how positions have changed and why that probably
 * happened. The tables give short rows of contracts, sizes and costs, which are turned into
 * changes with Decimal amounts and passed to positionChangeWords together with a fixed time. What
 * comes before the arrow states the change, what comes after it the likely reason, and most tests
 * compare the whole text, so that a changed word or order fails them. The time decides much: the
 * same missing option reads differently before, on and after its last day. At the end
 * withNumbersOf rewrites the numbers of such a finished sentence.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { formatsOf } from './number-formats.ts';
import { positionChangeWords, withNumbersOf } from './position-change-words.ts';

const share = { symbol: 'AAPL', secType: 'STK' };
/**
 * One contract stands for 100 shares, so a row explains a gone option by assignment where the
 * shares change by a fitting multiple of 100. Its last day is the one before the time that the
 * tables use.
 */
const option = { symbol: 'AAPL', secType: 'OPT', multiplier: '100', lastTradeDateOrContractMonth: '20300118' };
/**
 * The strikes matter to the rows with shares: those that a put brings cost 90 afterwards, which is
 * its strike.
 */
const [put, call] = [
  { ...option, right: 'P', strike: 90 },
  { ...option, right: 'C', strike: 110 },
];
/**
 * Its last day is still ahead at the time of the tables, so expiry must not be among the reasons
 * for it.
 */
const laterCall = { ...call, lastTradeDateOrContractMonth: '20300215' };
const perpetual = { symbol: 'BTC', localSymbol: 'BTC-PERP', secType: 'CRYPTO_PERP' };
/**
 * Sizes carry a sign, and below zero the position is short. Costs are for one unit: in the row of
 * the split the shares go from 100 at 80 to 200 at 40. Costs that a row leaves out count as zero.
 */
type Row = [contract: Partial<Contract>, before: number, after: number, costBefore?: number, costAfter?: number, isByUntoldOrder?: true];

// The number of shares decides between assignment and expiry. Where 500 become 200, the missing
// 300 are just what 2 and 1 short calls deliver, so both were assigned. Where 300 become 200, only
// the single call at 110 fits, and the two at 120 have expired. With 5 calls and 200 missing
// shares, part of them fits, so the reason names both. Shares are told first, wherever their row
// stands. A reason that holds for all changes stands alone, otherwise each names its contracts in
// brackets. A position that turns from -3 to 1 is told as two changes.
test.for<[Row[], string]>([
  [
    [
      [call, -1, 0],
      [{ ...call, strike: 120 }, 1, 0],
    ],
    'Your 1 short AAPL call 110 2030-01-18 is gone, and your 1 AAPL call 120 2030-01-18 is gone → Probably expired, or exercised against each other if the price was past their strikes, or closed elsewhere: the last day is over',
  ],
  [
    [
      [put, -1, 0],
      [call, -1, 0],
      [share, 0, 100, 0, 90],
    ],
    '100 AAPL have come, your 1 short AAPL put 90 2030-01-18 is gone, and your 1 short AAPL call 110 2030-01-18 is gone → Probably assigned by the broker (AAPL put 90 2030-01-18). Probably expired, or closed elsewhere: the last day is over (AAPL call 110 2030-01-18)',
  ],
  [
    [
      [put, -1, 0],
      [share, 0, 100, 90, 90],
    ],
    '100 AAPL have come, and your 1 short AAPL put 90 2030-01-18 is gone → Probably assigned by the broker',
  ],
  [
    [
      [put, 3, 0],
      [call, -2, 0],
      [share, 200, 0, 80],
    ],
    'Your 200 AAPL are gone, your 3 AAPL put 90 2030-01-18 are gone, and your 2 short AAPL call 110 2030-01-18 are gone → Probably expired, or closed elsewhere: the last day is over (AAPL put 90 2030-01-18). Probably assigned by the broker (AAPL call 110 2030-01-18)',
  ],
  [
    [
      [{ ...call, strike: 120 }, -2, 0],
      [call, -1, 0],
      [share, 500, 200, 80, 80],
    ],
    '300 of your 500 AAPL are gone, your 2 short AAPL call 120 2030-01-18 are gone, and your 1 short AAPL call 110 2030-01-18 is gone → Probably assigned by the broker',
  ],
  [
    [
      [{ ...call, strike: 120 }, -2, 0],
      [call, -1, 0],
      [share, 300, 200, 80, 80],
    ],
    '100 of your 300 AAPL are gone, your 2 short AAPL call 120 2030-01-18 are gone, and your 1 short AAPL call 110 2030-01-18 is gone → Probably expired, or closed elsewhere: the last day is over (AAPL call 120 2030-01-18). Probably assigned by the broker (AAPL call 110 2030-01-18)',
  ],
  [
    [
      [call, -5, 0],
      [share, 500, 300, 80, 80],
    ],
    '200 of your 500 AAPL are gone, and your 5 short AAPL call 110 2030-01-18 are gone → Probably assigned by the broker, or expired',
  ],
  [
    [
      [put, 1, 0],
      [call, -1, 0],
      [share, 100, 0, 80],
    ],
    'Your 100 AAPL are gone, your 1 AAPL put 90 2030-01-18 is gone, and your 1 short AAPL call 110 2030-01-18 is gone → Probably exercised, or expired (AAPL put 90 2030-01-18). Probably assigned by the broker, or expired (AAPL call 110 2030-01-18)',
  ],
  [
    [
      [{ ...put, strike: 80 }, 1, 0],
      [put, -1, 0],
      [call, -1, 0],
      [{ ...call, strike: 120 }, 1, 0],
      [share, 0, 100, 0, 90],
    ],
    '100 AAPL have come, your 1 AAPL put 80 2030-01-18 is gone, your 1 short AAPL put 90 2030-01-18 is gone, your 1 short AAPL call 110 2030-01-18 is gone, and your 1 AAPL call 120 2030-01-18 is gone → Probably expired, or closed elsewhere: the last day is over (AAPL put 80 2030-01-18, AAPL call 110 2030-01-18, AAPL call 120 2030-01-18). Probably assigned by the broker (AAPL put 90 2030-01-18)',
  ],
  [
    [
      [put, -1, 0],
      [{ ...put, strike: 45 }, 0, -2],
      [share, 100, 200, 80, 40],
    ],
    '100 AAPL have come, your 1 short AAPL put 90 2030-01-18 is gone, and 2 short AAPL put 45 2030-01-18 have come → Probably split, merged or renamed',
  ],
  [
    [
      [call, -1, 0],
      [share, 100, 0, 80],
      [{ symbol: 'SPY', secType: 'STK' }, 0, 10, 0, 500],
    ],
    'Your 100 AAPL are gone, 10 SPY have come, and your 1 short AAPL call 110 2030-01-18 is gone → Probably assigned by the broker (AAPL call 110 2030-01-18). No order from here has done that (SPY)',
  ],
  // The stop of the shares may have sold them, or have ended because they were called away.
  [
    [
      [call, -1, 0, 2, 0, true],
      [share, 100, 0, 80, 0, true],
    ],
    'Your 100 AAPL are gone, and your 1 short AAPL call 110 2030-01-18 is gone → Probably assigned by the broker, or expired (AAPL call 110 2030-01-18). Perhaps the work of your own order, whose outcome the broker does not tell (AAPL)',
  ],
  [
    [[call, -1, 0, 2, 0, true]],
    'Your 1 short AAPL call 110 2030-01-18 is gone → Probably expired, or closed by your own order: the last day is over',
  ],
  [
    [[laterCall, -1, 0, 2, 0, true]],
    'Your 1 short AAPL call 110 2030-02-15 is gone → Probably the work of your own order, whose outcome the broker does not tell',
  ],
  // The price has fallen: his stop has sold as many shares as a call delivers, and both calls were bought back.
  [
    [
      [{ ...laterCall, strike: 105 }, -1, 0, 2, 0, true],
      [laterCall, -1, 0, 2, 0, true],
      [share, 300, 200, 80, 80, true],
    ],
    '100 of your 300 AAPL are gone, your 1 short AAPL call 105 2030-02-15 is gone, and your 1 short AAPL call 110 2030-02-15 is gone → Probably the work of your own order, whose outcome the broker does not tell',
  ],
  // Nothing from here has sold the shares, or bought the call back.
  [
    [
      [laterCall, -1, 0, 2, 0, true],
      [share, 100, 0, 80],
    ],
    'Your 100 AAPL are gone, and your 1 short AAPL call 110 2030-02-15 is gone → Probably assigned by the broker, or closed elsewhere',
  ],
  [
    [
      [laterCall, -1, 0, 2],
      [share, 100, 0, 80, 0, true],
    ],
    'Your 100 AAPL are gone, and your 1 short AAPL call 110 2030-02-15 is gone → Probably assigned by the broker, or closed elsewhere',
  ],
  // One was assigned, and his order has bought back the other.
  [
    [
      [{ ...laterCall, strike: 105 }, -1, 0],
      [laterCall, -1, 0, 2, 0, true],
      [share, 200, 100, 80, 80],
    ],
    '100 of your 200 AAPL are gone, your 1 short AAPL call 105 2030-02-15 is gone, and your 1 short AAPL call 110 2030-02-15 is gone → Probably assigned by the broker, or closed elsewhere (AAPL call 105 2030-02-15). Probably the work of your own order, whose outcome the broker does not tell (AAPL call 110 2030-02-15)',
  ],
  // One was assigned, and the other one bought back in the broker's app: either may be either.
  [
    [
      [{ ...call, strike: 105 }, -1, 0],
      [laterCall, -1, 0],
      [share, 300, 200, 80, 80],
    ],
    '100 of your 300 AAPL are gone, your 1 short AAPL call 105 2030-01-18 is gone, and your 1 short AAPL call 110 2030-02-15 is gone → Probably assigned by the broker, or closed elsewhere',
  ],
  [
    [[{ ...put, symbol: 'SPX', isCashSettled: true }, -1, 0]],
    'Your 1 short SPX put 90 2030-01-18 is gone → Probably expired, or settled in money, or closed elsewhere: the last day is over',
  ],
  [[[perpetual, -3, 1]], 'Your 3 short BTC-PERP perpetual are gone, and 1 BTC-PERP perpetual has come → No order from here has done that'],
  [
    [[perpetual, -3, -1]],
    '2 of your 3 short BTC-PERP perpetual are gone → Closed elsewhere, as by a stop of the exchange’s app, or liquidated',
  ],
  [[[share, 0, 10, 80, 80]], '10 AAPL have come → Probably there all the time: the broker had left it out'],
  [[[share, 10, -5, 80, 90]], 'Your 10 AAPL are gone, and 5 short AAPL have come → No order from here has done that'],
  [
    [
      [share, 1000, 0, 2],
      [{ symbol: 'AAPX', secType: 'STK' }, 0, 100, 0, 20],
    ],
    'Your 1000 AAPL are gone, and 100 AAPX have come → Probably split, merged or renamed',
  ],
])('%j', ([rows, words]) => {
  // The mark of an own order is left out altogether where a row has none, not set to undefined.
  const changes = rows.map(([contract, before, after, costBefore = 0, costAfter = 0, isByUntoldOrder]) => ({
    contract: Object.assign(new Contract(), contract),
    before: new Decimal(before),
    after: new Decimal(after),
    costBefore: new Decimal(costBefore),
    costAfter: new Decimal(costAfter),
    ...(isByUntoldOrder && { isByUntoldOrder }),
  }));
  // Months count from 0 here, so this is the start of 19 January 2030 in UTC: after the last day
  // of the option above, and before that of the later call.
  expect(positionChangeWords(changes, Date.UTC(2030, 0, 19))).toBe(words);
});

// A short put that is assigned brings shares, so it can't explain 100 that are gone; the own order
// for a call is then named as a possible cause. A short call at 110 delivers just these 100, and
// the order need not be mentioned.
test.for([
  [put, 'Perhaps assigned: your order may have written AAPL call 110 2030-02-15 before (AAPL). Probably expired'],
  [call, 'Probably assigned by the broker'],
] as const)('shares that an own order for a call may have cost, beside %j', ([gone, reason]) => {
  // The type of a mapped array doesn't tell its length, so the cast names the three amounts.
  const [none, one, hundred] = [0, 1, 100].map((size) => new Decimal(size)) as [Decimal, Decimal, Decimal];
  const untoldOption = { contract: Object.assign(new Contract(), laterCall), side: 'SELL' } as const;
  const changes = [
    { contract: Object.assign(new Contract(), share), before: hundred, after: none, costBefore: one, costAfter: none, untoldOption },
    { contract: Object.assign(new Contract(), gone), before: one.neg(), after: none, costBefore: one, costAfter: none },
  ];
  // Only the start of the reason is compared, as more may follow. Without the escape, the brackets
  // around AAPL would be read as a group and not as text.
  expect(positionChangeWords(changes, Date.UTC(2030, 0, 19)).split(' → ')[1]).toMatch(new RegExp(`^${RegExp.escape(reason)}`));
});

const americanCall = { ...call, currency: 'USD' };
// In January 16:00 UTC is 11:00 in New York, while options trade, and 22:00 UTC is after the
// regular close at 16:00 there. Until then an option that is gone has not expired, whereas for the
// future the last day is reason enough at 16:00 UTC.
test.for<[what: string, contract: object, hour: number, reason: string]>([
  ['An American option', americanCall, 16, 'No order from here has done that'],
  ['An American option', americanCall, 22, 'Probably expired, or closed elsewhere: it was the last day'],
  ['A future', { ...americanCall, secType: 'FUT', right: '' }, 16, 'Probably expired, or closed elsewhere: it was the last day'],
])('%s that is gone on its last day, %j, at %i:00 UTC', ([, terms, hour, reason]) => {
  const contract = Object.assign(new Contract(), terms);
  // The first amount is minus one: a short position that is gone afterwards.
  const [one, none] = [new Decimal(-1), new Decimal(0)];
  const change = { contract, before: one, after: none, costBefore: none, costAfter: none };
  // The reason goes into the pattern as it is, which works while it has no brackets or dots. The
  // end mark makes sure that nothing follows it.
  expect(positionChangeWords([change], Date.UTC(2030, 0, 18, hour))).toMatch(new RegExp(`→ ${reason}$`));
});

// The symbol 7203 looks like an amount and the year 2030 like a number of four digits, yet both
// must stay without a comma. Sizes are grouped, and a strike gets two decimals, from 72.5 to
// 72.50, also where the reason repeats it in brackets after the arrow.
test('a reader sees how much has changed and at which strike as he writes numbers, and other names as they are', () => {
  const words =
    '1000 of your 2000 7203 are gone, your 25000.5 DOGE are gone, 3000 AAPL have come, and your 30 short AAPL put 72.5 2030-01-18 are gone → Why (AAPL put 72.5 2030-01-18)';
  const read =
    '1,000 of your 2,000 7203 are gone, your 25,000.5 DOGE are gone, 3,000 AAPL have come, and your 30 short AAPL put 72.50 2030-01-18 are gone → Why (AAPL put 72.50 2030-01-18)';
  expect(withNumbersOf(words, formatsOf('en'))).toBe(read);
});
