import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import type { AddResult } from '@corvask/uta-protocol/ledger.ts';
import { formatsOf, neutralFormats } from '@corvask/uta-protocol/number-formats.ts';
import type { PriceChange } from '@corvask/uta-protocol/price-simulation.ts';
import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { HttpError } from '#src/core/http-error.ts';
import { jsonFormOf } from '../domain/trading/git/commit-record.ts';
import { isPendingHashConflict } from '../domain/trading/git/pending-hash-conflict.ts';
import type { UnifiedTradingAccount } from '../domain/trading/unified-trading-account.ts';
import { answer, answerOrFail, limitOf, permanenceOf, readFields, type Fields } from './json-exchange.ts';
import { accountOf, assertBuysBack, assertEndsAsCommitted, assertEndsAsRead, assertInTime, type UTARouteContext } from './route-context.ts';

/** The orders that make way for the purchases of a commit. */
const cancelFirstSchema = z.array(z.string()).catch([]);
const syncOptionsSchema = z.object({ delayMs: z.number().catch(0), maxListAgeMs: z.number().catch(0) });
const priceChangesSchema = z.array(z.object({ symbol: z.string(), change: z.string() })).catch([]) satisfies z.ZodType<PriceChange[]>;

/** An account's ledger: what was done, and the way from a staged operation to a sent one. */
export function ledgerRoutes(context: UTARouteContext) {
  const account = (c: Context) => accountOf(context, c);
  /** Looks whether something can be staged, which takes a while, and gives the way to do so at once. */
  type Prepare = (uta: UnifiedTradingAccount, fields: Fields, by?: string) => Promise<() => AddResult>;
  const stagingHandler = (prepare: Prepare) => async (c: Context) => {
    const uta = account(c);
    const fields = await readFields(c);
    const textOf = (name: string) => (typeof fields[name] === 'string' ? fields[name] : undefined);
    const draftedAt = Number(fields['draftedAt']) || undefined;
    const request = { by: textOf('by'), commitMessage: textOf('commitMessage'), draftedAt };
    return answerOrFail(400, async () => uta.draft(await prepare(uta, fields, request.by), request));
  };
  return new Hono()
    .post('/uta/:id/sync', async (c) => {
      const uta = account(c);
      const { delayMs, maxListAgeMs } = syncOptionsSchema.parse(await readFields(c));
      // Who names an age asks every few seconds. Where answers were lost, each look for their orders would take what a sale needs.
      const sync = () => (maxListAgeMs > 0 ? uta.orderSync.sync({ maxListAgeMs }) : uta.orderSync.syncWithUnanswered(delayMs));
      return answerOrFail(500, sync);
    })
    .post('/uta/:id/simulate-price', async (c) => {
      const uta = account(c);
      const { changes } = await readFields(c);
      try {
        return answer(await uta.simulatePriceChange(priceChangesSchema.parse(changes)));
      } catch (error) {
        const message = errorMessage(error);
        throw new HttpError(/simulate|mock/i.test(message) ? 400 : 500, message);
      }
    })
    .get('/uta/:id/wallet/log', (c) => {
      const { symbol, hash, before, since, locale, onlyNews } = c.req.query();
      const commits = { limit: limitOf(c, 20), before: before || undefined, since, hash, onlyNews: onlyNews === 'true' };
      const options = { ...commits, ...(symbol && { symbol }) };
      return answerOrFail(400, () => ({ commits: account(c).git.log({ ...options, ...(locale && { formats: formatsOf(locale) }) }) }));
    })
    .get('/uta/:id/order-history', (c) =>
      answer({ orders: account(c).git.orderHistory(limitOf(c, 50), c.req.query('before') || undefined) }),
    )
    .get('/uta/:id/trade-history', (c) =>
      answer({ trades: account(c).git.tradeHistory(limitOf(c, 50), c.req.query('before') || undefined) }),
    )
    .get('/uta/:id/trade-history/count', (c) => answer({ count: account(c).git.countTrades(c.req.query('since') ?? '') }))
    .get('/uta/:id/wallet/show/:hash', (c) => {
      const commit = account(c).git.show(c.req.param('hash'));
      if (commit === null) throw new HttpError(404, 'Commit not found');
      return answer(commit);
    })
    .get('/uta/:id/wallet/status', (c) =>
      answer(account(c).git.status(neutralFormats, Date.parse(c.req.query('newsSince') ?? '') || undefined)),
    )
    .post(
      '/uta/:id/wallet/stage-place-order',
      stagingHandler(async (uta, fields, by) => {
        await uta.assertTradeFeasible({ place: fields }, by);
        return () => uta.stagePlaceOrder(fields);
      }),
    )
    .post(
      '/uta/:id/wallet/stage-modify-order',
      stagingHandler(async (uta, fields, by) => {
        await uta.assertChangeFeasible({ modify: fields }, uta.git.draftsOf(by));
        return () => uta.stageModifyOrder(fields);
      }),
    )
    .post(
      '/uta/:id/wallet/stage-close-position',
      stagingHandler(async (uta, fields, by) => {
        await uta.assertTradeFeasible({ close: fields }, by);
        return () => uta.stageClosePosition(fields);
      }),
    )
    .post(
      '/uta/:id/wallet/stage-cancel-order',
      stagingHandler(async (uta, { orderId }, by) => {
        if (typeof orderId !== 'string' || orderId === '') throw new Error('orderId is required');
        const order = await uta.assertChangeFeasible({ cancel: { orderId } }, uta.git.draftsOf(by));
        return () => uta.stageCancelOrder({ orderId }, order);
      }),
    )
    .post('/uta/:id/wallet/commit', async (c) => {
      const uta = account(c);
      const { message, by, draftedAt } = await readFields(c);
      if (typeof message !== 'string' || message.trim() === '') throw new HttpError(400, 'Commit message is required');
      return answerOrFail(500, () => uta.commit(message, typeof by === 'string' ? by : undefined, Number(draftedAt) || undefined));
    })
    .post('/uta/:id/wallet/push', async (c) => {
      const { uta, hash, by, endedPositionsText, cancelFirst } = await readApproval(c, account(c), 'push');
      /** This very commit may be on its way, and have changed the position and its orders. */
      const unlessBusy = (error: unknown) =>
        uta.git.inflightWrite
          ? new HttpError(409, 'A wallet write is already in progress', { code: 'PENDING_HASH_CONFLICT', busy: true })
          : error;
      const check = by ? assertEndsAsCommitted(uta) : assertEndsAsRead(uta, jsonFormOf(uta.git.status().staged), endedPositionsText);
      await check
        .then(() => assertBuysBack(uta))
        .catch((error: unknown) => {
          throw unlessBusy(error);
        });
      const makingWay = await uta.ordersMakingWay(by ? [] : cancelFirst).catch((error: unknown) => {
        throw unlessBusy(new HttpError(400, errorMessage(error), { phase: 'stage' }));
      });
      assertInTime(c);
      return answerWrite(() => uta.push(hash, by, makingWay));
    })
    .post('/uta/:id/wallet/reject', async (c) => {
      const { uta, hash, by, reason } = await readApproval(c, account(c), 'reject');
      return answerWrite(() => uta.reject(reason, hash, by));
    });
}

/** A request to send or reject a pending commit names the hash of the one that its sender has seen. */
async function readApproval(c: Context, uta: UnifiedTradingAccount, verb: 'push' | 'reject') {
  const fields = await readFields(c);
  if (uta.git.status().pendingMessage === null) throw new HttpError(400, `Nothing to ${verb}`);
  const textOf = (name: string) => (typeof fields[name] === 'string' ? fields[name] : undefined);
  const hash = textOf('expectedPendingHash')?.trim() ?? '';
  if (hash === '') throw new HttpError(409, 'expectedPendingHash is required', { code: 'PENDING_HASH_REQUIRED' });
  const cancelFirst = cancelFirstSchema.parse(fields['cancelFirst']);
  return { uta, hash, by: textOf('by'), reason: textOf('reason'), endedPositionsText: textOf('endedPositionsText'), cancelFirst };
}

async function answerWrite(write: () => Promise<unknown>): Promise<Response> {
  try {
    return answer(await write());
  } catch (error) {
    if (!isPendingHashConflict(error)) throw new HttpError(500, String(error), { phase: 'push', ...permanenceOf(error) });
    const busy = isRecord(error) && error['busy'] === true;
    throw new HttpError(409, errorMessage(error), { code: 'PENDING_HASH_CONFLICT', ...(busy && { busy }) });
  }
}
