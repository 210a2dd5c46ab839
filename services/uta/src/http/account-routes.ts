import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import { Contract } from '@corvask/ibkr/contract.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { optionResearchSchema, orderBookSchema, type OptionResearch } from '@corvask/uta-protocol/research-schemas.ts';
import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { HttpError, readBody } from '#src/core/http-error.ts';
import type { UnifiedTradingAccount } from '../domain/trading/unified-trading-account.ts';
import { answer, answerOrFail, fieldsOf, readFields, type Fields } from './json-exchange.ts';
import { accountOf, type UTARouteContext } from './route-context.ts';

const defaultLevels = 20;
const detailsLimitMs = 3000;
const instrumentsSchema = z.object({ nerithIds: z.array(z.string()) });
const weighingSchema = z.object({
  operations: z.array(z.custom<JsonOperation>(isRecord)),
  once: z.boolean().exactOptional(),
  weighedBefore: z.number().exactOptional(),
});

/** What an account holds and what its broker knows of the market. */
export function accountRoutes(context: UTARouteContext) {
  const account = (c: Context) => accountOf(context, c);
  return new Hono()
    .get('/uta/:id/subaccounts', (c) => {
      const uta = account(c);
      return queryAccount(uta, async () => ({ subAccounts: await uta.subAccounts.list() }));
    })
    .get('/uta/:id/account', (c) => {
      const uta = account(c);
      return queryAccount(uta, () => uta.reader.getAccount(c.req.query('subAccountId') || undefined));
    })
    .get('/uta/:id/positions', (c) => {
      const uta = account(c);
      return answerFromReachableBroker(uta, async () => ({
        positions: await uta.reader.getPositions(c.req.query('subAccountId') || undefined),
      }));
    })
    .get('/uta/:id/orders', (c) => {
      const uta = account(c);
      const ids = c.req.query('ids');
      const read = () => (ids ? uta.reader.getOrders(ids.split(',')) : uta.reader.getWaitingOrders());
      return answerFromReachableBroker(uta, async () => ({ orders: await read() }));
    })
    .get('/uta/:id/oversized-exits', (c) => {
      const uta = account(c);
      return answerFromReachableBroker(uta, async () => ({ exits: await uta.reader.getOversizedExits() }));
    })
    .get('/uta/:id/orders/:orderId/change-problem', async (c) => {
      const change = { ...c.req.query(), orderId: c.req.param('orderId') };
      const asking = account(c).assertChangeFeasible({ modify: change }, []);
      return answer(
        await asking.then(
          () => ({}),
          (error: unknown) => ({ problem: errorMessage(error) }),
        ),
      );
    })
    .post('/uta/:id/operation-readings', async (c) => {
      const uta = account(c);
      const { operations, ...options } = await readBody(c, weighingSchema);
      return answerFromReachableBroker(uta, () => uta.operationReader.read(operations, options));
    })
    .get('/uta/:id/market-clock', (c) => {
      const uta = account(c);
      return queryAccount(uta, () => uta.market.getMarketClock());
    })
    .get('/uta/:id/quote/:symbol', (c) => {
      const uta = account(c);
      return queryAccount(uta, () => uta.market.getQuote(contractOf({ symbol: c.req.param('symbol') })));
    })
    .post('/uta/:id/quote', async (c) => {
      const uta = account(c);
      const contract = contractOf(await readFields(c));
      return answerOrFail(500, () => uta.market.getQuote(contract));
    })
    .post('/uta/:id/contract/option-contracts', (c) => researchOptions(c, account(c), 'getOptionContracts'))
    .post('/uta/:id/contract/option-chain', (c) => researchOptions(c, account(c), 'getOptionChain'))
    .post('/uta/:id/contract/order-book', async (c) => {
      const uta = account(c);
      const { nerithId, limit = defaultLevels } = await readBody(c, orderBookSchema);
      return queryAccount(uta, async () => {
        const contract = uta.identity.resolve(nerithId);
        if (uta.broker.getOrderBook === undefined) throw new BrokerError('CONFIG', 'Order books are not supported by this broker pack.');
        return uta.broker.getOrderBook(contract, limit);
      });
    })
    .post('/uta/:id/contract/expand', async (c) => {
      const uta = account(c);
      const { nerithId, filters } = await readFields(c);
      return answerOrFail(500, () => uta.market.expandContract(typeof nerithId === 'string' ? nerithId : '', fieldsOf(filters)));
    })
    .post('/uta/:id/historical', async (c) => {
      const uta = account(c);
      const body = await readFields(c);
      return answerOrFail(500, async () => {
        const { start, end, ...params } = fieldsOf(body['params']);
        const times = { ...(start !== undefined && { start: timeOf(start) }), ...(end !== undefined && { end: timeOf(end) }) };
        return { bars: await uta.market.getHistorical(contractOf(fieldsOf(body['contract'] ?? body)), { ...params, ...times }) };
      });
    })
    .post('/uta/:id/contracts/details', async (c) => {
      const uta = account(c);
      const contract = contractOf(await readFields(c));
      return answerOrFail(500, () => uta.market.getContractDetails(contract));
    })
    .post('/uta/:id/contracts/details-of-all', async (c) => {
      const uta = account(c);
      const { nerithIds } = await readBody(c, instrumentsSchema);
      // One that can't be looked up in time is left out: the owner may be about to close another position.
      const readDetails = async (nerithId: string) =>
        [nerithId, await resultIfWithin(uta.market.getContractDetails(contractOf({ nerithId })), detailsLimitMs, systemClock)] as const;
      return answer({ details: Object.fromEntries(await Promise.all(nerithIds.map(readDetails))) });
    });
}

const contractOf = (fields: Fields): Contract => Object.assign(new Contract(), fields);

function timeOf(text: unknown): Date {
  const time = new Date(String(text));
  if (Number.isNaN(time.getTime())) throw new Error(`Not a time: ${String(text)}`);
  return time;
}

/** Reads from the broker. Its failure tells the caller whether to try again; an offline account is asked to come back at once. */
async function queryAccount(account: UnifiedTradingAccount, read: () => Promise<unknown>): Promise<Response> {
  if (account.health !== 'offline') return answerOrBrokerError(read);
  account.connection.nudgeRecovery();
  throw new HttpError(503, 'Account temporarily unavailable', { health: account.connection.getHealthInfo() });
}

/** Like `queryAccount`, for what the owner can close or cancel: he sees it as long as the broker answers, whatever the account's health. */
const answerFromReachableBroker: typeof queryAccount = (account, read) =>
  account.connection.answersWithoutAccount ? answerOrBrokerError(read) : queryAccount(account, read);

async function answerOrBrokerError(read: () => Promise<unknown>): Promise<Response> {
  try {
    return answer(await read());
  } catch (error) {
    const { message, code, permanent } = BrokerError.from(error);
    throw new HttpError(permanent ? 500 : 503, message, { code, transient: !permanent });
  }
}

async function researchOptions(c: Context, account: UnifiedTradingAccount, method: 'getOptionContracts' | 'getOptionChain') {
  const { nerithId, ...filters }: OptionResearch = await readBody(c, optionResearchSchema);
  return queryAccount(account, async () => {
    const { secType, symbol } = account.identity.resolve(nerithId);
    if (secType !== 'STK') throw new BrokerError('CONFIG', 'Option research requires an underlying stock nerithId.');
    const ask = account.broker[method];
    if (ask === undefined) throw new BrokerError('CONFIG', `${method} is not supported by this broker pack.`);
    return ask.call(account.broker, symbol, filters);
  });
}
