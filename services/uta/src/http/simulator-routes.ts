import { SEC_TYPES } from '@corvask/ibkr/sec-type.ts';
import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { HttpError, readBody } from '#src/core/http-error.ts';
import { MockBroker } from '../domain/trading/brokers/mock/mock-broker.ts';
import { answer, answerOrFail } from './json-exchange.ts';
import type { UTARouteContext } from './route-context.ts';

const text = z.string().min(1);
/** Becomes a text before it reaches a decimal. */
const amount = z.union([text, z.number()]).transform(String);

const optionalText = z.string().exactOptional();
const contractSchema = z
  .object({
    symbol: optionalText,
    localSymbol: optionalText,
    exchange: optionalText,
    currency: optionalText,
    lastTradeDateOrContractMonth: optionalText,
    multiplier: optionalText,
    secType: z.enum(SEC_TYPES).exactOptional(),
    strike: z.number().exactOptional(),
    right: z.enum(['C', 'P', 'CALL', 'PUT']).exactOptional(),
  })
  .exactOptional();

const markPriceSchema = z.object({ nativeKey: text, price: amount });
const tickPriceSchema = z.object({ nativeKey: text, deltaPercent: z.number() });
const fillSchema = z.object({ price: amount.exactOptional(), qty: amount.exactOptional() });
const depositSchema = z.object({ nativeKey: text, quantity: amount, contract: contractSchema });
const withdrawSchema = z.object({ nativeKey: text, quantity: amount });
const tradeSchema = z.object({ nativeKey: text, side: z.enum(['BUY', 'SELL']), quantity: amount, price: amount, contract: contractSchema });

/** The control panel of the simulated venue. An account learns of what happens here as it would from a real one. */
export function createSimulatorRoutes({ utaManager }: Pick<UTARouteContext, 'utaManager'>) {
  const resolveMock = (c: Context): MockBroker => {
    const id = c.req.param('id') ?? '';
    const broker = utaManager.get(id)?.broker;
    if (broker === undefined) throw new HttpError(404, `UTA ${id} not found`);
    if (!(broker instanceof MockBroker)) throw new HttpError(400, `UTA ${id} is not a simulator (broker=${broker.brokerEngine})`);
    return broker;
  };
  const controlHandler =
    <T>(schema: z.ZodType<T>, act: (broker: MockBroker, body: T, c: Context) => unknown) =>
    async (c: Context) => {
      const broker = resolveMock(c);
      const body = schema.safeParse(await readBody(c, z.unknown()));
      if (!body.success) throw new HttpError(400, 'Validation failed', { issues: body.error.issues });
      return answerOrFail(400, () => act(broker, body.data, c) ?? { ok: true });
    };
  return new Hono()
    .get('/utas', () => {
      const simulated = utaManager.resolve().filter(({ broker }) => broker instanceof MockBroker);
      return answer({ utas: simulated.map(({ id, label }) => ({ id, label })) });
    })
    .get('/uta/:id/state', (c) => answer(resolveMock(c).getSimulatorState()))
    .post(
      '/uta/:id/mark-price',
      controlHandler(markPriceSchema, (broker, { nativeKey, price }) => ({ filled: broker.setMarkPrice(nativeKey, price) })),
    )
    .post(
      '/uta/:id/tick-price',
      controlHandler(tickPriceSchema, (broker, { nativeKey, deltaPercent }) => ({ filled: broker.tickPrice(nativeKey, deltaPercent) })),
    )
    .post(
      '/uta/:id/orders/:orderId/fill',
      controlHandler(fillSchema, (broker, fill, c) => broker.fillOrder(c.req.param('orderId') ?? '', fill)),
    )
    .post('/uta/:id/orders/:orderId/cancel', (c) => {
      const broker = resolveMock(c);
      return answerOrFail(400, () => broker.cancelPendingOrder(c.req.param('orderId')) ?? { ok: true });
    })
    .post(
      '/uta/:id/external-deposit',
      controlHandler(depositSchema, (broker, deposit) => broker.externalDeposit(deposit)),
    )
    .post(
      '/uta/:id/external-withdraw',
      controlHandler(withdrawSchema, (broker, { nativeKey, quantity }) => broker.externalWithdraw(nativeKey, quantity)),
    )
    .post(
      '/uta/:id/external-trade',
      controlHandler(tradeSchema, (broker, trade) => broker.externalTrade(trade)),
    );
}
