// What the owner's web API does with orders when the exchange is slow, the service dies, or another account is edited.
import { readdir } from 'node:fs/promises';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { readUTAsConfig, utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { tradingSchema } from '#src/core/config-sections.ts';
import { errorHandler } from '#src/core/http-error.ts';
import type { TradingModePolicy } from '#src/services/trading-mode.ts';
import { createTradingConfigRoutes } from '#src/webui/routes/trading-config.ts';
import { createTradingProxyRoutes } from '#src/webui/routes/trading-proxy.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { openRuntime, openUTA, startRuntime, startUTA, type UTA } from './servers.ts';
import { tradingClient } from './trading-client.ts';
import { rootsIn } from './roots.ts';

/**
 * A fixed policy in place of a read from the home: the routes under test see pro mode with
 * accounts configured, whatever the settings of the machine that runs the tests.
 */
const tradingModePolicy = async (): Promise<TradingModePolicy> => ({ mode: 'pro', source: 'config', envLocked: false, hasUTAConfig: true });

/**
 * Rejects instead of resolving, so a route that awaits a restart cannot pass as if one had taken
 * place.
 */
const restartUTA = () => Promise.reject(new Error('nobody supervises it'));

/** The trading service with accounts at one exchange, and the web API in front of it, which waits for so long for most answers. */
async function openTrading<Service extends UTA>(ids: string[], open: (home: string) => Promise<Service>, timeoutMs = 60_000) {
  const home = await tempHome();
  // The order of these steps matters. `venue.account` makes the account settings, so the venue is
  // installed first, and the settings are on disk before `open` starts a service on this home.
  const venue = await installFileVenue(home.root);
  await writeUTAsConfig(() => ids.map(venue.account), home.root);
  const service = await open(home.root);
  const config = { trading: tradingSchema.parse({}) };
  const context = {
    config,
    uta: service.uta,
    utaManager: tradingClient(service.uta),
    tradingModePolicy,
    tradingAccountAdded: () => false,
    restartUTA,
  };
  // The API runs inside the test, without a port. Hono tries handlers in the order of
  // registration, and the prefix of the proxy also covers the config paths, so the config routes
  // are mounted first.
  const api = new Hono()
    .onError(errorHandler('web'))
    .route('/api/trading/config', createTradingConfigRoutes(context, { ...rootsIn(home.root), env: {} }))
    .route('/api/trading', createTradingProxyRoutes({ uta: service.uta, getPolicy: tradingModePolicy, timeoutMs }));
  // Sends a body only when `json` is given, since spreading undefined adds nothing. It reads each
  // answer as JSON, so an answer without a JSON body makes the call reject instead of giving a
  // status.
  const call = async (method: string, path: string, json?: object) => {
    const response = await api.request(`/api/trading/${path}`, { method, ...(json && { body: JSON.stringify(json) }) });
    return { status: response.status, body: (await response.json()) as Record<string, unknown> };
  };
  // Asks the service itself, one account after another, until each answers 200. Without this wait
  // a test could stage an order on an account that is not ready yet.
  for (const id of ids) await eventually(async () => expect((await service.get(`/api/trading/uta/${id}/account`)).status).toBe(200));
  return {
    home,
    venue,
    service,
    call,
    /** Gives the hash that the owner approves. The service is asked itself, since the web API may wait for a moment only. */
    async prepare(id: string) {
      const order = { nerithId: `${id}|BTC`, action: 'BUY', orderType: 'MKT', totalQuantity: '1' };
      const wallet = `/api/trading/uta/${id}/wallet`;
      // The order has to be staged before the commit, which is what returns the hash. Nothing
      // reaches the exchange here: the tests place the order later, by a push that carries this
      // hash.
      await service.post(`${wallet}/stage-place-order`, order);
      return { expectedPendingHash: (await service.post(`${wallet}/commit`, { message: `Buy for ${id}` })).body.hash };
    },
    async [Symbol.asyncDispose]() {
      // The service goes first, because it works on files in the home that the next line disposes
      // of.
      await service[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

// The numbers carry this test: the web API generally waits 500 ms, while the exchange hangs until
// it is healed after 700 ms. A push that kept to the general limit would be given up about 200 ms
// before the fill, so the answer 200 shows that a push is waited for longer.
test('an exchange that takes longer than the web API waits gets one order, and the owner hears of success', async () => {
  await using trading = await openTrading(['a'], openUTA, 500);
  const { call, venue } = trading;
  // The fault names `placeOrder` alone, so the staging and the commit in `prepare` still get
  // through although it is set before them.
  venue.fail({ method: 'placeOrder', act: 'hang' });
  const approval = await trading.prepare('a');
  setTimeout(() => venue.heal(), 700);
  expect(await call('POST', 'uta/a/wallet/push', approval)).toMatchObject({ status: 200, body: { submitted: [{ status: 'filled' }] } });
  // The same approval again: its commit is no longer pending, so the repeat is refused. The count
  // of orders below confirms it from the side of the exchange.
  expect(await call('POST', 'uta/a/wallet/push', approval)).toEqual({ status: 400, body: { error: 'Nothing to push' } });
  expect(venue.book().orders).toHaveLength(1);
});

test('a service that dies with an order on its way leaves the outcome open, and no second order', async () => {
  await using trading = await openTrading(['a'], startUTA);
  const { call, venue } = trading;
  // With `after`, the service dies once the order has reached the book, as the single order
  // counted at the end shows. The caller gets no answer, so neither success nor failure would be a
  // true report.
  venue.fail({ method: 'placeOrder', when: 'after', act: 'die' });
  const approval = await trading.prepare('a');
  const unknown = 'outcome unknown: look at the order history before placing this again';
  expect(await call('POST', 'uta/a/wallet/push', approval)).toMatchObject({ status: 502, body: { error: unknown } });
  // Waits for the service to be gone before the second push. The two 502 answers mean different
  // things: the first order may have been placed, while the second push found no service to take
  // it.
  await trading.service.ended;
  expect(await call('POST', 'uta/a/wallet/push', approval)).toMatchObject({ status: 502, body: { error: 'UTA unavailable' } });
  // A new service on the same home knows just what the first one left on disk. That it finds
  // nothing to push shows that the commit does not become pending again after the crash, which
  // would allow a second order.
  await using again = await openUTA(trading.home.root);
  await eventually(async () => expect((await again.get('/api/trading/uta/a/account')).status).toBe(200));
  expect((await again.post('/api/trading/uta/a/wallet/push', approval)).body).toEqual({ error: 'Nothing to push' });
  expect(venue.book().orders).toHaveLength(1);
});

test('editing an account leaves the pending commit and the running push of others alone', async () => {
  await using trading = await openTrading(['edited', 'pushing', 'pending'], openUTA);
  const { call, venue } = trading;
  // This hash is taken before the edit and used after it, at the end of the test. The push would
  // not go through with it if the edit had replaced or dropped the pending commit.
  const waiting = await trading.prepare('pending');
  const approval = await trading.prepare('pushing');
  await trading.prepare('edited');
  // Set once all three orders are prepared, so that the next `placeOrder` hangs and keeps the push
  // below open during the edit.
  venue.fail({ method: 'placeOrder', act: 'hang' });
  // Deliberately not awaited: it cannot finish before `venue.heal()`, and the edit has to happen
  // in between.
  const pushed = call('POST', 'uta/pushing/wallet/push', approval);
  // The first entry is the account `edited`, because the settings were written in the order of the
  // ids given to `openTrading`.
  const [account] = await readUTAsConfig(trading.home.root);
  expect(await call('PUT', 'config/uta/edited', { ...account, label: 'Renamed' })).toMatchObject({
    status: 200,
    body: { label: 'Renamed' },
  });
  // Polls until the service itself lists the new label. Healing the exchange earlier could let the
  // push finish before the edit had taken effect, and the test would then show nothing about a
  // running push.
  await eventually(async () =>
    expect((await call('GET', 'uta')).body).toMatchObject({
      utas: expect.arrayContaining([expect.objectContaining({ label: 'Renamed' })]),
    }),
  );
  venue.heal();
  expect(await pushed).toMatchObject({ status: 200, body: { submitted: [{ status: 'filled' }] } });
  expect(await call('POST', 'uta/pending/wallet/push', waiting)).toMatchObject({
    status: 200,
    body: { submitted: [{ status: 'filled' }] },
  });
  expect(await readdir(trading.home.path('data'))).not.toContain('control');
});

test('a proxy in the environment sees nothing of what the processes tell each other', async () => {
  await using home = await tempHome();
  const seen: string[] = [];
  // Notes each address it is asked for and answers 502, so a call between the processes that took
  // this way would both be recorded and fail.
  await using proxy = await httpPeer((request, response) => {
    seen.push(request.url ?? '');
    response.writeHead(502).end();
  });
  // NODE_USE_ENV_PROXY makes Node's own fetch heed the proxy variables. They are handed to the two
  // started processes and not set in the test's process, whose own calls go straight to the
  // runtime.
  const env = { NODE_USE_ENV_PROXY: '1', HTTP_PROXY: proxy.url, http_proxy: proxy.url, NO_PROXY: '' };
  await using service = await startUTA(home.root, env);
  await using runtime = await startRuntime(home.root, { env: { ...env, BRIVORA_UTA_URL: service.url, BRIVORA_TRADING_MODE: 'pro' } });
  const api = `${runtime.url}/api/trading`;
  const post = async (path: string, body: object) => (await fetch(`${api}/${path}`, { method: 'POST', body: JSON.stringify(body) })).json();
  expect(await (await fetch(`${api}/status`)).json()).toMatchObject({ available: true });
  expect(await post('config/test-connection', { presetId: 'mock-simulator' })).toMatchObject({ success: true });
  await post('config/uta', { presetId: 'mock-simulator' });
  // An array in `toMatchObject` has to match in length, so `[{}]` stands for exactly one account
  // with whatever contents.
  await eventually(async () => expect(await (await fetch(`${api}/uta`)).json()).toMatchObject({ utas: [{}] }));
  // Looks at loopback addresses alone. Requests to other hosts may well go through the proxy.
  expect(seen.filter((url) => url.includes('127.0.0.1'))).toEqual([]);
});

test('a home never trades the accounts of another one, whose service has taken its address', async () => {
  await using homes = await tempHome();
  // Two homes side by side in one temporary directory. The account and the service belong to
  // `foreign`, while the runtime is opened on `own` and given the address of that service.
  const [own, foreign] = [homes.path('own'), homes.path('foreign')];
  await writeUTAsConfig(() => [utaConfigSchema.parse({ id: 'theirs', presetId: 'mock-simulator' })], foreign);
  await using service = await openUTA(foreign);
  // `using` puts the real `console.warn` back at the end of the test, also when an expectation
  // fails.
  using warned = vi.spyOn(console, 'warn').mockReturnValue();
  await using runtime = await openRuntime(own, { BRIVORA_UTA_URL: service.url, BRIVORA_TRADING_MODE: 'pro' });
  // Waits until the runtime has reported the service as unavailable, so that the requests below do
  // not race with its start.
  await eventually(() => expect(warned).toHaveBeenCalledWith(expect.stringContaining('uta: unavailable')));
  const order = { nerithId: 'theirs|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: '1' };
  // Two reads and one write, since showing foreign accounts is refused just as changing them is.
  // The order is sent with the POST alone, because fetch rejects a GET that has a body.
  for (const [method, path] of [
    ['GET', 'uta'],
    ['GET', 'equity'],
    ['POST', 'uta/theirs/wallet/stage-place-order'],
  ] as const) {
    const answer = await fetch(`${runtime.url}/api/trading/${path}`, { method, ...(method === 'POST' && { body: JSON.stringify(order) }) });
    expect([answer.status, await answer.json()]).toEqual([409, { error: expect.stringContaining('identity mismatch') as string }]);
  }
  expect(await (await fetch(`${runtime.url}/api/trading/status`)).json()).toMatchObject({ available: false });
  // Asks the foreign service directly. The 409 tells what the caller heard, and the empty `staged`
  // list tells that the order was not passed on all the same.
  expect((await service.get('/api/trading/uta/theirs/wallet/status')).body).toMatchObject({ staged: [] });
  // The web API of another home's runtime refuses too: it would pass the call on to its own accounts.
  const headers = { 'x-brivora-project': service.uta.project };
  expect((await fetch(`${runtime.url}/api/trading/uta`, { headers })).status).toBe(409);
});
