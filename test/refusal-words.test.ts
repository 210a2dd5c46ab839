// The trading service writes its refusals for programs, and the page has a phrase for each. Where the two no longer fit together, nothing
// fails, and the owner reads a text for programs about his money.
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { plainWords } from '@corvask/base/plain-words.ts';
import { utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { openUTA } from './servers.ts';

/**
 * Each key serves twice, as the id of an account and as the name of the one limit on it, so a
 * refusal there comes from that limit and no other. The cooldown of 600 000 ms is ten minutes, far
 * longer than the test takes.
 */
const limits = {
  listed: { type: 'symbol-whitelist', options: { symbols: ['ETH'] } },
  small: { type: 'max-position-size', options: { maxPercentOfEquity: 1 } },
  slow: { type: 'cooldown', options: { minIntervalMs: 600_000 } },
};

const pathOf = (id: string) => `/api/trading/uta/${id}`;
/**
 * What is in `more` comes last and wins over the defaults: `{ totalQuantity: '20' }` asks for 20
 * instead of 1.
 */
const order = (id: string, more = {}) => ({ nerithId: `${id}|BTC`, action: 'BUY', orderType: 'MKT', totalQuantity: '1', ...more });

test('the page has words for what keeps an order of the owner from going out', async () => {
  await using home = await tempHome();
  const venue = await installFileVenue(home.root);
  const limited = Object.entries(limits).map(([id, limit]) => utaConfigSchema.parse({ ...venue.account(id), guards: [limit] }));
  await writeUTAsConfig(() => [venue.account('free'), ...limited], home.root);
  const open = async () => {
    const service = await openUTA(home.root);
    for (const id of ['free', ...Object.keys(limits)]) {
      // Orders wait until each account answers, or a refusal could tell of the connection and not
      // of the limit.
      await eventually(async () => expect((await service.get(`${pathOf(id)}/account`)).status).toBe(200));
    }
    /** What the page says to the answer. */
    const place = async (id: string, more = {}) => {
      const { body } = await service.post(`${pathOf(id)}/wallet/place-order`, { ...order(id, more), message: 'Own' });
      // Takes the first text there is: the error of the whole request, then that of the first
      // rejected order, then the warning on the first submitted one. An order with none of them
      // gives plainWords an empty text.
      return plainWords(body.error ?? body.rejected[0]?.error ?? body.submitted[0].orderState?.warningText ?? '');
    };
    // The callers hold the result with `await using`, so the spread has to carry over the disposer
    // of the service too.
    return { ...service, place };
  };
  // The block ends the first service before another opens on the same home further down.
  {
    await using service = await open();
    const { place } = service;
    expect(await place('listed')).toMatch(/^Your own limit stopped it: BTC is not among/);
    // 20 BTC make 2.0% where the limit is 1, while the default quantity of 1 would stay below it.
    expect(await place('small', { totalQuantity: '20' })).toMatch(/^Your own limit stopped it: BTC would be 2.0% of this account/);
    expect(await place('slow')).toBeUndefined(); // it went out
    expect(await place('slow')).toMatch(/^Your own limit stopped it: the next order for BTC/);
    expect(await place('free', { orderType: 'LMT' })).toMatch(/^Nothing was sent: /);

    const bought = await service.post(`${pathOf('free')}/wallet/place-order`, { ...order('free', { totalQuantity: '2' }), message: 'Own' });
    const change = async (orderId: string) =>
      plainWords((await service.post(`${pathOf('free')}/wallet/modify-order`, { orderId, totalQuantity: '5', message: 'Own' })).body.error);
    expect(await change(bought.body.submitted[0].orderId)).toBe('Nothing was changed: the order was filled before.');
    expect(await change('of-the-phone')).toBe('Nothing was sent: the account has no such order any more.');
    const tooMuch = { nerithId: 'free|BTC', qty: '9', message: 'Own' };
    const { body } = await service.post(`${pathOf('free')}/wallet/close-position`, tooMuch);
    expect(plainWords(body.error)).toBe('Nothing was sent: it was to close 9, and the position is only 3 by now.');
    // This sale stays open. It claims 2 of the 3 held, so the next sale of 2 would bring the total
    // to 4.
    await place('free', { action: 'SELL', orderType: 'LMT', totalQuantity: '2', lmtPrice: '150' });
    expect(await place('free', { action: 'SELL', totalQuantity: '2' })).toMatch(/^What else waits to sell at the broker/);

    venue.fail({ method: 'placeOrder', act: 'hang' });
    // Not awaited, since it hangs at the venue. The second order goes out once the hang is seen,
    // so the first is surely on its way by then.
    const first = place('free');
    await eventually(() => expect(venue.hasHung('placeOrder')).toBe(true));
    expect(await place('free')).toMatch(/^Nothing was sent: another order for this account is on its way/);
    venue.heal();
    await first;

    // Staged and committed but not sent, this order blocks the next one, and the service opened
    // later reports it as `dropped`.
    await service.post(`${pathOf('free')}/wallet/stage-place-order`, order('free'));
    await service.post(`${pathOf('free')}/wallet/commit`, { message: 'Own, too' });
    expect(await place('free')).toMatch(/^Nothing was sent: an order for this account still waits/);
  }
  await using service = await open();
  const { dropped } = (await service.get(`${pathOf('free')}/wallet/status`)).body;
  const { results } = (await service.get(`${pathOf('free')}/wallet/show/${dropped.hash}`)).body;
  expect(plainWords(results[0].error)).toMatch(/^Not sent: this account was connected anew, as after each start, before it went out/);

  venue.fail({ method: '*', act: 'drop', lasting: true });
  // Asked again until the lost connection shows. As long as positions still come, there is no
  // `body.error`, and plainWords gets an empty text.
  await eventually(async () => {
    const { status, body } = await service.get(`${pathOf('free')}/positions`);
    expect([status, plainWords(body.error ?? '')]).toEqual([503, 'The broker gives no answer, so this cannot be shown now.']);
  });
  expect(await service.place('free')).toMatch(/^Nothing was sent, and nothing goes out by itself: free did not answer/);
});
