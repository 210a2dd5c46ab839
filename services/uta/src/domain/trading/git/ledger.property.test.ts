// Random histories. A failure prints its seed and the shortest history that still fails. What is checked after each of their
// steps is left to `assert`: the runner's own expectations cost more than the ledger does.
import assert from 'node:assert/strict';
import { appendFileSync, cpSync } from 'node:fs';
import { join } from 'node:path';
import type { PlaceOrderResult } from '@corvask/uta-protocol/broker.ts';
import type { GitExportState, Operation, PushResult } from '@corvask/uta-protocol/ledger.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { openLedgerFile } from './ledger-file.ts';
import { balanceDifferenceCommit } from './observation-commits.ts';
import { placeOperation, simulatedLedger, stateOf } from './simulated-ledger-fixture.ts';
import type { TradingGit } from './trading-git.ts';

/** What the staging area should be, told in the simplest way. */
interface Model {
  /**
   * Counts operations and not units. A commit keeps what is staged, so this stays above zero while
   * a hash is pending and falls to 0 with a push, a rejection or a restart.
   */
  staged: number;
  pending: string | null;
  /**
   * Calls that the broker must have received so far, with changes and cancellations among them. It
   * grows by what a push reports, and is compared with the broker's own count, so an operation
   * sent twice or reported wrongly shows.
   */
  sent: number;
  /**
   * Each commit as JSON text, taken when it was first seen. Text cannot change along with the
   * ledger's own objects, as a kept reference would.
   */
  commits: string[];
}

interface Real {
  broker: MockBroker;
  git: TradingGit;
}

/**
 * With two symbols in all, the orders of one history keep meeting in the same positions, which is
 * what the sums and costs at the end need.
 */
const symbols = ['AAPL', 'MSFT'];
const tradingCalls = ['placeOrder', 'modifyOrder', 'cancelOrder'];
const sentTo = ({ broker }: Real) => tradingCalls.reduce((sum, name) => sum + broker.callCount(name), 0);

/** Asks the broker what became of the pending orders, like the account does. */
async function synchronise({ broker, git }: Real) {
  const updates = [];
  for (const { orderId, symbol } of git.getPendingOrderIds()) {
    const found = await broker.getOrder(orderId);
    // An order that the broker does not know, or that is still working, gives no update and stays
    // pending in the ledger.
    if (!found || found.orderState.status === 'Submitted') continue;
    updates.push({
      orderId,
      symbol,
      previousStatus: 'submitted' as const,
      currentStatus: found.orderState.status === 'Filled' ? ('filled' as const) : ('cancelled' as const),
      ...(found.avgFillPrice && { filledQty: found.order.filledQuantity.toFixed(), filledPrice: found.avgFillPrice }),
    });
  }
  // This runs with an empty list too, so the histories also cover a synchronisation that has no
  // news.
  await git.sync(updates, await stateOf(broker, []));
}

/** New commits go into the model, so that a later change of them shows. */
function assertMatchesModel(model: Model, { git, broker }: Real) {
  const { commits, head } = git.exportState();
  for (const commit of commits.slice(model.commits.length)) {
    // The model grows within the loop, so its length is the index of the commit being looked at,
    // and one less is its parent. For the very first the index is -1, which finds nothing and
    // gives null.
    assert.equal(commit.parentHash, commits[model.commits.length - 1]?.hash ?? null);
    model.commits.push(JSON.stringify(commit));
  }
  // The pending message can be compared with a fixed 'x' because the commit command uses no other.
  // Nothing may be in flight here either, since a step has been awaited to its end before this
  // runs.
  const { staged, pendingHash, pendingMessage } = git.status();
  assert.deepEqual(
    {
      head,
      staged: staged.length,
      pending: [pendingHash, pendingMessage],
      writing: git.inflightWrite,
      sent: sentTo({ git, broker }),
    },
    {
      head: commits.at(-1)?.hash ?? null,
      staged: model.staged,
      pending: model.pending === null ? [null, null] : [model.pending, 'x'],
      writing: false,
      sent: model.sent,
    },
  );
}

type Step = (model: Model, real: Real) => Promise<unknown>;
/**
 * The check lets a command run in whatever state the model is in. A step must therefore know both
 * outcomes: what changes when the ledger accepts it, and which refusal is due otherwise.
 */
const command = (name: string, step: Step): fc.AsyncCommand<Model, Real> => ({
  check: () => true,
  run: async (model, real) => {
    await step(model, real);
    assertMatchesModel(model, real);
  },
  toString: () => name,
});

const stage = (name: string, operation: Operation) =>
  command(name, async (model, { git }) => {
    if (model.pending === null) {
      git.add(operation);
      model.staged += 1;
    } else {
      // The refused operation must leave the ledger as it was. The model is not touched here, so
      // the comparison after the step would show one that was staged all the same.
      assert.throws(() => git.add(operation), /awaiting approval/);
    }
  });

const finish = (verb: 'push' | 'reject', right: boolean) =>
  command(`${verb} ${right ? 'the pending' : 'another'} hash`, async (model, { git }) => {
    // With nothing pending even the "right" hash is a made-up one, and both verbs must then refuse
    // it.
    const hash = right ? (model.pending ?? 'none') : 'deadbeef';
    const ending = verb === 'push' ? git.push(hash) : git.reject('no', hash);
    if (right && model.pending !== null) {
      // One function serves both verbs: an answer without these lists counts as nothing sent. If a
      // push answers with two submitted and one rejected whose error begins with "Not sent", the
      // count grows by 2.
      const { rejected = [], submitted = [] } = (await ending) as Partial<PushResult>;
      // What takes the place of an order that has filled stays here, with its cancellation.
      model.sent += [...submitted, ...rejected].filter(({ error = '' }) => !error.startsWith('Not sent')).length;
      Object.assign(model, { staged: 0, pending: null });
    } else {
      await assert.rejects(ending);
    }
  });

const symbol = fc.constantFrom(...symbols);
/**
 * The ids are drawn without a look at the broker, so a history may cancel or fill an order that
 * does not exist yet, or has already ended.
 */
const orderId = fc.integer({ min: 1, max: 8 }).map((n) => `mock-ord-${n}`);
const price = fc.integer({ min: 95, max: 105 });
const quantity = fc.integer({ min: 1, max: 9 });

const commands = [
  fc
    .tuple(fc.constantFrom('BUY', 'SELL'), quantity, symbol)
    .map(([side, units, name]) => stage(`${side} ${units} ${name}`, placeOperation(side, units, name))),
  fc
    .tuple(quantity, symbol, price)
    .map(([units, name, limit]) =>
      stage(`BUY ${units} ${name} @${limit}`, placeOperation('BUY', units, name, { orderType: 'LMT', lmtPrice: new Decimal(limit) })),
    ),
  orderId.map((id) => stage(`cancel ${id}`, { action: 'cancelOrder', orderId: id })),
  fc.constant(
    command('commit', async (model, { git }) => {
      if (model.staged > 0) model.pending = git.commit('x').hash;
      else assert.throws(() => git.commit('x'), /Nothing to commit/);
    }),
  ),
  fc.constantFrom(finish('push', true), finish('push', true), finish('push', false), finish('reject', true), finish('reject', false)),
  fc.tuple(symbol, price).map(([name, mark]) => command(`${name} at ${mark}`, async (_, { broker }) => broker.setMarkPrice(name, mark))),
  orderId.map((id) =>
    command(`fill 1 of ${id}`, async (_, { broker }) => {
      const open = (await broker.getOpenOrders()).some((order) => order.orderId === id);
      // One unit at a time leaves a larger order partly filled: of a BUY of 3, two units are still
      // open, and a later cancellation must keep the one that was traded.
      if (open) broker.fillOrder(id, { qty: 1 });
    }),
  ),
  fc.constant(command('synchronise', async (_, real) => synchronise(real))),
  fc.constant(
    command('restart', async (model, real) => {
      const text = JSON.stringify(real.git.exportState());
      // The broker outlives the restart, and so does its count of calls; that is why the count in
      // the model is not reset below, while the staged and pending parts are.
      real.git = simulatedLedger(real.broker, { savedState: JSON.parse(text) as GitExportState });
      expect(JSON.stringify(real.git.exportState())).toBe(text);
      Object.assign(model, { staged: 0, pending: null });
    }),
  ),
];

test('whatever is done in whatever order: one push an operation, a history that only grows, trades that add up, and true costs', async () => {
  await fc.assert(
    fc.asyncProperty(fc.commands(commands, { size: '+1' }), async (steps) => {
      const broker = new MockBroker();
      const real: Real = { broker, git: simulatedLedger(broker) };
      const model: Model = { staged: 0, pending: null, sent: 0, commits: [] };
      await fc.asyncModelRun(() => ({ model, real }), steps);
      const { commits } = real.git.exportState();
      // The check after a step looks at new commits only. Here the whole history is held against
      // the texts kept earlier, which shows an old commit that was altered afterwards.
      expect(commits.map((commit) => JSON.stringify(commit))).toEqual(model.commits);
      // Later results overwrite earlier ones: an order submitted in one commit and filled in a
      // later one ends as filled. The Map keeps the place of the first mention, so the pending ids
      // must come in that order as well.
      const newest = new Map(commits.flatMap(({ results }) => results.map((result) => [result.orderId, result.status])));
      newest.delete(undefined);
      const working = [...newest].filter(([, status]) => status === 'submitted').map(([id]) => id);
      expect(real.git.getPendingOrderIds().map((order) => order.orderId)).toEqual(working);

      // Cancelling what is open and synchronising once more brings the last partial fills into the
      // ledger. Without this the broker's positions could be ahead of the trades compared below.
      for (const { orderId: id } of await broker.getOpenOrders()) broker.cancelPendingOrder(id);
      await synchronise(real);
      expect(real.git.getPendingOrderIds()).toEqual([]);
      const positions = await broker.getPositions();
      const trades = real.git.tradeHistory(0);
      for (const name of symbols) {
        const position = positions.find(({ contract }) => contract.symbol === name);
        const held = position?.quantity.toFixed() ?? '0';
        const cost = real.git.costBasis({ nerithId: `sim|${name}` });
        // An average price comes from a division, so it is compared to nine decimals, while
        // quantities must match exactly. The name stands in both lists to show which symbol
        // failed.
        expect([name, Number(cost?.avgCost ?? 0)]).toEqual([name, expect.closeTo(Number(position?.avgCost ?? 0), 9)]);
        const traded = trades.filter(({ contract }) => contract.symbol === name);
        // A trade without a quantity makes Decimal throw on 'unknown' instead of passing as zero.
        // Buys add and sells subtract: 3 bought and 5 sold must match a position of -2.
        const sum = traded.reduce(
          (total, { side, quantity: units = 'unknown' }) => (side === 'BUY' ? total.add(units) : total.sub(units)),
          new Decimal(0),
        );
        expect([name, sum.toFixed()]).toEqual([name, held]);
      }
    }),
    { numRuns: 1000 },
  );
});

/** Which orders a ledger says went out, and whether it is certain. */
const sentOrdersIn = (git: TradingGit, { commits } = git.exportState()) =>
  commits.flatMap(({ operations, results }) =>
    operations.flatMap((operation, index) => {
      // Results belong to operations by index. An operation that has no result at all counts as
      // sent for certain, so a commit that lost one does not slip through.
      const { status, error = '' } = results[index] ?? {};
      if (operation.action !== 'placeOrder' || status === 'user-rejected' || error.startsWith('Not sent')) return [];
      return { units: operation.order.totalQuantity?.toFixed(), certain: !error.startsWith('Outcome unknown') };
    }),
  );

/** Everything that a commit tells of, whatever became of it. */
const unitsIn = (git: TradingGit) =>
  git
    .exportState()
    .commits.flatMap(({ operations }) =>
      operations.flatMap((operation) => (operation.action === 'placeOrder' ? [operation.order.totalQuantity?.toFixed()] : [])),
    );

test('whatever overlaps and whenever it all stops, each operation goes out at most once and is told by exactly one commit', async () => {
  type Call = 'stage' | 'commit' | 'push' | 'past' | 'aside' | 'reject' | 'sync' | 'reconcile' | 'reconnect' | 'take over';
  const step = fc.record({
    call: fc.constantFrom<Call>(
      'stage',
      'commit',
      'push',
      'push',
      'push',
      'past',
      'aside',
      'reject',
      'sync',
      'reconcile',
      'reconnect',
      'take over',
    ),
    waits: fc.boolean(),
  });
  await fc.assert(
    fc.asyncProperty(fc.scheduler(), fc.array(step, { minLength: 3, maxLength: 12 }), async (scheduler, steps) => {
      await using home = await tempHome();
      const sent: string[] = [];
      // Each new order takes the next number as its quantity. No two share one, so the quantity
      // serves as the order's identity in all the checks below.
      let staged = 0;
      const crashes: { sent: string[]; root: string }[] = [];
      /** Keeps what is on the disk at this moment, with a line that was cut short. */
      const crash = () => {
        const root = home.path('crashes', String(crashes.length));
        cpSync(home.path('data'), join(root, 'data'), { recursive: true });
        appendFileSync(join(root, 'data/trading/sim/commit.json.journal'), '{"settled":0,"resu');
        crashes.push({ sent: [...sent], root });
      };
      // The body runs as soon as the ledger calls it; the scheduler holds back only the answer.
      // Replies can therefore arrive in any order, and long after other steps have begun.
      const venue = scheduler.scheduleFunction(async (operation: Operation): Promise<PlaceOrderResult> => {
        const units = operation.action === 'placeOrder' ? operation.order.totalQuantity.toFixed() : '';
        sent.push(units);
        // At this moment the order is out and its answer is not. The copy must therefore already
        // tell of it, though its outcome may be unknown.
        crash();
        return { success: true, orderId: `order-${units}` };
      });
      const empty = await stateOf(new MockBroker(), []);
      const config = { executeOperation: venue, getGitState: scheduler.scheduleFunction(async () => empty) };
      const open = async (root = home.root) =>
        simulatedLedger(new MockBroker(), await openLedgerFile('sim', root, { warn: () => undefined }), config);
      let current = open();
      // The new promise takes the place of the old one at once, so later steps wait for the
      // reopened ledger, while calls already under way go on with the one being closed.
      const reconnect = (waitMs: number) =>
        (current = current.then(async (old) => {
          await old.close(waitMs);
          return open();
        }));
      const stageOne = (git: TradingGit) => git.add(placeOperation('BUY', (staged += 1)));
      // Gives push and reject something to work on when nothing is pending, by staging and
      // committing a fresh order first.
      const pendingOrNewHash = (git: TradingGit) => git.status().pendingHash ?? (stageOne(git) && git.commit('x').hash);
      const act: Record<Call, (git: TradingGit) => unknown> = {
        stage: stageOne,
        commit: (git) => git.commit('x'),
        push: (git) => git.push(pendingOrNewHash(git)),
        past: (git) => git.sendAheadOfPending([placeOperation('BUY', (staged += 1))], 'past', Date.now() + 60_000),
        aside: (git) => git.sendBesidePush(placeOperation('BUY', (staged += 1)), 'aside', 0),
        reject: (git) => git.reject('no', pendingOrNewHash(git)),
        sync: (git) => git.sync([{ orderId: 'order-1', symbol: 'AAPL', previousStatus: 'submitted', currentStatus: 'filled' }], empty),
        reconcile: (git) =>
          git.record(balanceDifferenceCommit({ nerithId: 'sim|X', quantityDelta: new Decimal(1), markPrice: new Decimal(1) }), empty),
        reconnect: () => reconnect(60_000),
        'take over': () => reconnect(0),
      };
      // Refusals are part of the game; what counts is what went out and what is recorded.
      const running: Promise<unknown>[] = [];
      const runSteps = async () => {
        for (const { call, waits } of steps) {
          // Calling through the promise turns an exception thrown at once, such as by a commit
          // with nothing staged, into a rejection that is swallowed here like the others.
          const done = current.then(act[call]).catch(() => undefined);
          running.push(done);
          // A step that does not wait still yields to the scheduler, which may let earlier answers
          // through first or start the next step on top of them.
          await (waits ? done : scheduler.schedule(Promise.resolve()));
          if (sent.length > 0) crash();
        }
        await Promise.all(running);
      };
      await scheduler.waitFor(runSteps());
      // Closing and opening again means that what follows is read back from the disk and not from
      // the memory of the ledger that did the work.
      const git = await reconnect(60_000);

      const told = sentOrdersIn(git);
      expect(new Set(sent).size).toBe(sent.length);
      expect(new Set(unitsIn(git)).size).toBe(unitsIn(git).length);
      for (const units of sent) expect(told).toContainEqual(expect.objectContaining({ units }));
      // This holds for certain outcomes alone: an order of unknown outcome may or may not have
      // reached the broker.
      for (const { units, certain } of told) if (certain) expect(sent).toContain(units);
      await git.close();

      for (const { sent: before, root } of crashes) {
        const ledger = await open(root);
        const units = sentOrdersIn(ledger).map((order) => order.units);
        expect(new Set(unitsIn(ledger)).size).toBe(unitsIn(ledger).length);
        // Orders beyond those sent before the copy are allowed here; the loop below limits them to
        // one a commit.
        expect(units).toEqual(expect.arrayContaining(before));
        for (const commit of ledger.exportState().commits) {
          const unsent = sentOrdersIn(ledger, { commits: [commit], head: null }).filter((order) => !before.includes(order.units ?? ''));
          expect(unsent.length).toBeLessThanOrEqual(1); // the one that was about to go out
        }
        await ledger.close();
      }
    }),
    { numRuns: 60 },
  );
});
