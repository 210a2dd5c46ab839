// A year on paper, told day by day as the first page does, beside a plain reckoning of what moved.
import { expect, test } from 'vitest';
import type { AccountSnapshot } from '../../../services/uta/src/domain/trading/snapshot/account-snapshot.ts';
import { equityCurve } from '../../../services/uta/src/domain/trading/snapshot/equity-curve.ts';
import type { Account } from '../trading-queries.ts';
import { changeSince, worthOf } from './worth.ts';

const dayMs = 86_400_000;
const start = Date.UTC(2030, 0, 1, 9);

/** The same numbers in each run. */
function dice(seed: number) {
  let state = seed;
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
}

interface PaperAccount {
  id: string;
  currency: string;
  worth: number;
  opened: number;
  closed: number;
}

test.for([1, 2, 3])('each day tells what all accounts are worth, and what has changed since the last look: year %i', async (seed) => {
  const random = dice(seed);
  const rates = new Map([
    ['USD', 1],
    ['EUR', 1.1],
    ['JPY', 0.0067],
  ]);
  const accounts: PaperAccount[] = [
    { id: 'dollars', currency: 'USD', worth: 100_000, opened: 0, closed: 400 },
    { id: 'euros', currency: 'EUR', worth: 100_000, opened: 0, closed: 400 },
    { id: 'yen', currency: 'JPY', worth: 5_000_000, opened: 0, closed: 400 },
    { id: 'coins', currency: 'USD', worth: 20_000, opened: 90, closed: 200 },
  ];
  const pasts = new Map(accounts.map(({ id }) => [id, [] as AccountSnapshot[]]));
  /** What was noted of each account in dollars, by the day. */
  const noted: Map<string, number>[] = [];
  const inDollars = ({ worth, currency }: PaperAccount) => worth * rates.get(currency)!;

  for (let day = 0; day < 365; day++) {
    // On some days nobody answers, and the last known rates count on.
    if (random() > 0.1) for (const code of ['EUR', 'JPY']) rates.set(code, rates.get(code)! * (0.98 + 0.04 * random()));
    for (const account of accounts) account.worth *= 0.97 + 0.06 * random();
    const [dollars, euros] = accounts as [PaperAccount, PaperAccount];
    if (random() < 0.05) dollars.worth += 5000; // a deposit
    if (random() < 0.05) {
      dollars.worth -= 1100;
      euros.worth += 1100 / rates.get('EUR')!;
    }
    const isOff = random() < 0.15;
    const open = accounts.filter(({ opened, closed }) => opened <= day && day < closed);
    const now = start + day * dayMs;

    if (!isOff) {
      const rows = open.map((account) => ({
        id: account.id,
        label: account.id,
        baseCurrency: account.currency,
        equity: String(inDollars(account)),
        cash: '0',
        unrealizedPnL: '0',
        health: 'healthy' as const,
      }));
      const told = new Map(['EUR', 'JPY'].map((code) => [code, { rate: rates.get(code)!, source: 'live' as const }]));
      const curve = equityCurve(
        open.map(({ id }) => ({ id, snapshots: pasts.get(id)!, hasOlder: false })),
        told,
      );
      const listed = open.map(({ id }) => ({ id, label: id, isReal: true, health: { status: 'healthy' } }) as Account);
      const worth = worthOf(true, { accounts: listed, equity: { accounts: rows }, curve, lastWorths: {} })!;
      const total = open.reduce((sum, account) => sum + inDollars(account), 0);
      expect(worth.total).toBeCloseTo(total, 4);

      const last = noted.findLast((one) => one.size > 0);
      // An account that wasn't there then is no gain.
      const before = open.reduce((sum, account) => sum + (last?.get(account.id) ?? inDollars(account)), 0);
      const change = changeSince(worth, now - dayMs + 60_000);
      if (last === undefined) expect(change).toBeUndefined();
      else expect(change?.amount).toBeCloseTo(total - before, 2);
    }

    noted.push(isOff ? new Map() : new Map(open.map((account) => [account.id, inDollars(account)])));
    if (isOff) continue;
    for (const { id, currency, worth } of open) {
      pasts.get(id)!.unshift({
        timestamp: new Date(now).toISOString(),
        account: { baseCurrency: currency, netLiquidation: String(worth) },
        ...(currency !== 'USD' && { usdRate: rates.get(currency)! }),
      } as AccountSnapshot);
    }
  }
});
