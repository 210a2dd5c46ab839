// Whatever fails around a push: an order is sent at most once, and what was sent is never forgotten.
import { readFile, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { createBroker } from '#test/file-venue/broker-pack.ts';
import { installFileVenue } from '#test/file-venue/file-venue.ts';
import { openUTA, startUTA, type UTA } from '#test/servers.ts';
import { UnifiedTradingAccount } from '../src/domain/trading/unified-trading-account.ts';

const uta = '/api/trading/uta/paper';
const wallet = `${uta}/wallet`;
/**
 * Waits at the exchange instead of filling: the price there is 100, as the trade of a market order
 * shows further down, and this one buys at 50 at most.
 */
const order = { nerithId: 'paper|BTC', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '50' };
const isReady = (service: UTA) => eventually(async () => expect((await service.get(`${uta}/account`)).status).toBe(200));

/** The service with one account at an exchange that keeps its book in a file and fails on demand. */
async function openAccount<Service extends UTA>(open: (home: string) => Promise<Service>) {
  const home = await tempHome();
  const venue = await installFileVenue(home.root);
  await writeUTAsConfig(() => [venue.account('paper')], home.root);
  // Keeps the services in the order of their start, so that those from next are disposed of as
  // well.
  const services: UTA[] = [];
  const start = async <Next extends UTA>(opened: Promise<Next>) => {
    const service = await opened;
    services.push(service);
    // Without this wait a test could push before the account has connected, and would fail for the
    // wrong reason.
    await isReady(service);
    return service;
  };
  return {
    home,
    venue,
    service: await start(open(home.root)),
    /** The service that follows the one that has ended. */
    next: () => start(openUTA(home.root)),
    async [Symbol.asyncDispose]() {
      // The services end before their home is removed, since they still keep their files there.
      for (const service of services) await service[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

/** Gives the hash that the owner approves. */
async function prepare(service: UTA, ...orders: object[]): Promise<{ expectedPendingHash: string }> {
  // Staged one after the other, so the results of the commit come in the order of the arguments.
  // What a test has staged itself before goes into the same commit, ahead of these.
  for (const each of orders) expect((await service.post(`${wallet}/stage-place-order`, each)).status).toBe(200);
  return { expectedPendingHash: (await service.post(`${wallet}/commit`, { message: 'Test' })).body.hash };
}

const commits = async (service: UTA) => (await service.get(`${wallet}/log`)).body.commits;
const resultsOf = async (service: UTA, hash: string) => (await service.get(`${wallet}/show/${hash}`)).body.results;

test.concurrent('killed with the first of two orders at the exchange', async () => {
  await using account = await openAccount(startUTA);
  const { service, venue } = account;
  // With 'after', the exchange has the order in its book before the process dies, and the service
  // never hears of it.
  venue.fail({ method: 'placeOrder', when: 'after', act: 'die' });
  const approval = await prepare(service, order, order);
  await expect(service.post(`${wallet}/push`, approval)).rejects.toThrow();
  expect(await service.ended).toEqual([null, 'SIGKILL']);

  const next = await account.next();
  // The new process knows only what was on disk. It can tell the two orders apart only if the
  // ledger noted that the first was about to be sent.
  expect(await resultsOf(next, approval.expectedPendingHash)).toMatchObject([
    { success: false, status: 'unknown', error: expect.stringContaining('Outcome unknown') },
    { success: false, status: 'rejected', error: expect.stringContaining('Not sent') },
  ]);
  // The approval is used up, even though one order has an unknown outcome. A second push would
  // otherwise risk a second order.
  expect(await next.post(`${wallet}/push`, approval)).toEqual({ status: 400, body: { error: 'Nothing to push' } });
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('killed after an order was cancelled and before the one that was to replace it', async () => {
  await using account = await openAccount(startUTA);
  const { service, venue } = account;
  // Sells at 150 while the price is 100, so it waits like an order that takes profit.
  const sale = { ...order, action: 'SELL', lmtPrice: '150' };
  const [first] = (await service.post(`${wallet}/push`, await prepare(service, sale))).body.submitted;
  // Staged before the two sales, so the commit holds the cancellation first and then what is to
  // replace it.
  await service.post(`${wallet}/stage-cancel-order`, { orderId: first.orderId });
  venue.fail({ method: 'placeOrder', act: 'die' });
  const approval = await prepare(service, sale, sale);
  await expect(service.post(`${wallet}/push`, approval)).rejects.toThrow();
  await service.ended;
  // Expected of both sales: once the old order is cancelled and the new ones are in doubt, the
  // owner has to hear that his position may stand alone.
  const alone = { error: expect.stringMatching(/may guard the position no more/) };
  expect(await resultsOf(await account.next(), approval.expectedPendingHash)).toMatchObject([{ status: 'cancelled' }, alone, alone]);
});

test.concurrent('killed while the owner ends a position, with the commit of an agent waiting', async () => {
  await using account = await openAccount(startUTA);
  const { service, venue } = account;
  const own = { nerithId: 'paper|BTC', message: 'Own' };
  await service.post(`${wallet}/place-order`, { ...own, action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
  const sale = { ...own, action: 'SELL', orderType: 'LMT', totalQuantity: '2', lmtPrice: '150', clientOrderId: 'a'.repeat(32) };
  const [waiting] = (await service.post(`${wallet}/place-order`, sale)).body.submitted;
  // The same client order id gives the order that already waits, not a second one.
  expect((await service.post(`${wallet}/place-order`, sale)).body.submitted).toMatchObject([{ orderId: waiting.orderId }]);
  // This commit of an agent is pending when the owner closes his position, and has to give way to
  // him.
  await prepare(service, order);
  const close = { ...own, cancelFirst: [waiting.orderId], clientOrderId: 'b'.repeat(32) };
  // The closing order has filled at the exchange when the process dies, so only its answer is
  // missing.
  venue.fail({ method: 'closePosition', when: 'after', act: 'die' });
  await expect(service.post(`${wallet}/close-position`, close)).rejects.toThrow();
  await service.ended;

  const next = await account.next();
  const lost = { status: 'unknown', error: expect.stringContaining('Outcome unknown') };
  // The same request again gives the stored outcome: the cancellation is known, the closing order
  // isn't, and nothing is sent once more.
  expect((await next.post(`${wallet}/close-position`, close)).body).toMatchObject({
    submitted: [{ status: 'cancelled' }],
    rejected: [lost],
  });
  // The client order id of the owner serves as the hash of his commit.
  expect((await next.get(`${wallet}/show/${close.clientOrderId}`)).body).toMatchObject({ message: 'Own', results: { length: 2 } });
  // The commit of the agent isn't lost silently: the status still names it as dropped, after the
  // restart too.
  expect((await next.get(`${wallet}/status`)).body.dropped).toMatchObject({ message: 'Test' });
  // The purchase and one closing order. A repeated close would make a third.
  expect(venue.book().orders.filter(({ status }) => status === 'Filled')).toHaveLength(2);
});

test.concurrent('the owner decides on the proposal of an agent that he has read, and on no other, before he places an order of his own', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  const by = '@agent';
  // The undefined price disappears when the body becomes JSON, so this is a plain market order.
  const buy = () => service.post(`${wallet}/place-order`, { ...order, orderType: 'MKT', lmtPrice: undefined, message: 'Own' });
  const reject = (expectedPendingHash: string) => service.post(`${wallet}/reject`, { expectedPendingHash });
  const propose = async (): Promise<string> => {
    await service.post(`${wallet}/stage-place-order`, { ...order, by });
    return (await service.post(`${wallet}/commit`, { message: 'Again', by })).body.hash;
  };
  const first = await propose();
  const second = await propose();
  // The second proposal has taken the place of the first. Whoever rejects what he read earlier
  // gets a conflict, and the newer one stays.
  expect(await reject(first)).toMatchObject({ status: 409, body: { code: 'PENDING_HASH_CONFLICT' } });
  // As long as a proposal waits for a decision, an order of the owner is refused before anything
  // is sent.
  expect(await buy()).toMatchObject({ status: 400, body: { phase: 'stage' } });
  expect((await reject(second)).status).toBe(200);
  expect((await buy()).body).toMatchObject({ submitted: [{ status: 'filled' }] });
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('the owner ends a position while an agent commits without pause and the account cannot be read', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  const own = { nerithId: 'paper|BTC', message: 'Own' };
  await service.post(`${wallet}/place-order`, { ...own, action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
  const stop = { ...own, action: 'SELL', orderType: 'LMT', totalQuantity: '2', lmtPrice: '150' };
  const [waiting] = (await service.post(`${wallet}/place-order`, stop)).body.submitted;
  await prepare(service, order);
  // Only the reading of the account fails, and goes on failing. Positions and orders can still be
  // read, as is checked below.
  venue.fail({ method: 'getAccount', act: 'timeout', lasting: true });
  // The close has to begin when the account already counts as offline, or the test would prove
  // nothing about that state.
  await eventually(async () => expect((await service.get(`${uta}/account`)).body.health).toMatchObject({ status: 'offline' }));
  expect((await service.get(`${uta}/positions`)).body.positions).toMatchObject([{ quantity: '2' }]);
  expect((await service.get(`${uta}/orders`)).body.orders).toMatchObject([{ orderId: waiting.orderId }]);
  const proposals: Promise<unknown>[] = [];
  // Commits every 20 ms, so that some attempts are likely to fall between the steps of the close.
  // The promises are kept, to be awaited once the agent stops.
  const agent = setInterval(() => void proposals.push(service.post(`${wallet}/commit`, { message: 'Again' })), 20);
  const closed = await service.post(`${wallet}/close-position`, { ...own, cancelFirst: [waiting.orderId] });
  clearInterval(agent);
  // A commit that is still on its way could change the pending hash during the checks below.
  await Promise.all(proposals);
  // The waiting sale is cancelled before the position is closed. Both succeed in one commit,
  // whatever the agent does meanwhile.
  expect(closed.body).toMatchObject({ submitted: [{ status: 'cancelled' }, { status: 'filled' }], rejected: [] });
  await eventually(async () => {
    const { staged, pendingHash } = (await service.get(`${wallet}/status`)).body;
    // What the agent had staged has survived the close, and the owner can still reject it.
    expect(staged).toHaveLength(1);
    expect((await service.post(`${wallet}/reject`, { expectedPendingHash: pendingHash })).status).toBe(200);
  });
  expect(venue.book().positions).toEqual({});
});

test.concurrent('nobody can work out the hash that the owner reads, and look for other orders with the same one', async () => {
  await using account = await openAccount(openUTA);
  // The two times enclose the moment of the commit, so the loop below has to try only the few
  // moments between them.
  const earliest = Date.now();
  const { expectedPendingHash } = await prepare(account.service, order);
  const latest = Date.now();
  const clock = manualClock(earliest);
  const broker = createBroker({ id: 'paper', label: 'paper', brokerConfig: { exchange: account.home.root } });
  // A second account with the same broker settings, order and message, but with a clock that the
  // test moves.
  const copy = new UnifiedTradingAccount(broker, { clock, log: { info: () => {}, warn: () => {} } });
  copy.stagePlaceOrder(order);
  const worked = new Set<string>();
  // Commits at each moment from the earliest to the latest, the last one included. If order,
  // message and time alone made the hash, one of these would match.
  for (; clock.now() <= latest; clock.set(1)) worked.add(copy.commit('Test').hash);
  expect(worked).not.toContain(expectedPendingHash);
});

test.concurrent('the connection is lost in the middle of a push', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  const first = (await service.post(`${wallet}/push`, await prepare(service, order))).body;
  await service.post(`${wallet}/stage-place-order`, order);
  await service.post(`${wallet}/stage-cancel-order`, { orderId: first.submitted[0].orderId });
  // The commit now holds three steps: a new order, the cancellation of the first one, and the
  // order that is to replace it.
  const approval = await prepare(service, order);
  venue.fail({ method: 'cancelOrder', act: 'drop', lasting: true });
  venue.fail({ method: 'getAccount', act: 'drop', lasting: true });
  const hash = approval.expectedPendingHash;
  const pushed = await service.post(`${wallet}/push`, approval);
  // The cancellation got no answer, so its outcome is unknown. The replacement is therefore held
  // back, since both orders could wait at once otherwise.
  expect(pushed).toMatchObject({ status: 200, body: { hash, rejected: [{ status: 'unknown' }, { status: 'rejected' }] } });
  expect((await service.post(`${wallet}/push`, approval)).status).toBe(400);
  // Newest first, with one commit for each push. The refused second push has left none.
  expect((await commits(service)).map((commit: { hash: string }) => commit.hash)).toEqual([hash, first.hash]);
  const unsent = { error: 'Not sent: the order that it was to replace still waits.' };
  expect(await resultsOf(service, hash)).toMatchObject([{ status: 'submitted' }, { status: 'unknown' }, unsent]);
  // The order of the first push and the one staged ahead of the cancellation. The replacement
  // never arrived.
  expect(venue.book().orders).toHaveLength(2);
});

test.concurrent('a broker pack leaves errors behind that nobody catches', async () => {
  await using account = await openAccount(startUTA);
  const { service, venue } = account;
  const approval = await prepare(service, order);
  venue.fail({ method: 'getMarketClock', act: 'stray' });
  await service.get(`${uta}/market-clock`);
  // The pattern [^]* also runs across line breaks, so other output may stand between the two
  // messages. Both name the account that they came from.
  await eventually(() => expect(service.output()).toMatch(/account paper: lost promise[^]*account paper: lost socket/));
  // The process has survived the two errors, and the approval given before them still holds.
  expect((await service.post(`${wallet}/push`, approval)).status).toBe(200);
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('the disk takes nothing more in the middle of a push', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue, home } = account;
  const approval = await prepare(service, order, order);
  const hash = approval.expectedPendingHash;
  // Holds the push at its first order, so that the disk can fail at a known moment.
  venue.fail({ method: 'placeOrder', act: 'hang' });
  const pushing = service.post(`${wallet}/push`, approval);
  const directory = home.path('data/trading/paper');
  await eventually(() => expect(venue.hasHung('placeOrder')).toBe(true));
  // A plain file now has the name of the directory, so whatever the service wants to write below
  // that path fails.
  await rename(directory, `${directory}-kept`);
  await writeFile(directory, '');
  // Lets the first order through. It reaches the exchange, but its result can't be written.
  venue.heal();
  // The error names the commit, so that the owner can see what was sent although the request
  // failed.
  expect(await pushing).toMatchObject({ status: 500, body: { error: expect.stringContaining(`see commit ${hash}`) } });
  expect((await service.post(`${wallet}/push`, approval)).status).toBe(400);
  const results = await resultsOf(service, hash);
  // The first result is known from memory. The second order isn't sent, because the ledger could
  // no longer note it beforehand.
  expect(results).toMatchObject([
    { status: 'submitted', orderId: 'v-1' },
    { status: 'rejected', error: expect.stringContaining('Not sent') },
  ]);

  await rm(directory);
  await rename(`${directory}-kept`, directory);
  // With the directory back in place, the result has to be on disk by the end of the stop: the
  // next service can read it only from there.
  await service.stop();
  const next = await account.next();
  expect(await resultsOf(next, hash)).toEqual(results);
  expect(await commits(next)).toHaveLength(1);
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('an order arrives, but its answer does not', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  venue.fail({ method: 'placeOrder', when: 'after', act: 'timeout' });
  const pushed = await service.post(`${wallet}/push`, await prepare(service, order));
  // Reported among the rejected, but worded as unknown: the order is in the book, and an owner who
  // reads it as refused might order again.
  expect(pushed.body.rejected).toMatchObject([{ error: expect.stringMatching(/timed out \(outcome unknown: look at the order history/) }]);
  // The ledger finds the order at the exchange later and adds a commit about it. The first commit
  // stays as it was.
  await eventually(async () => expect(await commits(service)).toHaveLength(2));
  expect((await service.get(`${uta}/orders`)).body.orders).toMatchObject([{ orderId: 'v-1', orderState: { status: 'Submitted' } }]);
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('everybody acts while a push runs', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  const market = { ...order, orderType: 'MKT', lmtPrice: '' };
  const approval = await prepare(service, market, order);
  const hash = approval.expectedPendingHash;
  // The exchange has filled the order, and the ledger hasn't heard of it yet.
  venue.fail({ method: 'placeOrder', when: 'after', act: 'hang' });
  const pushing = service.post(`${wallet}/push`, approval);
  await eventually(() => expect(venue.book().orders).toHaveLength(1));
  // The answers are compared by position: push and reject meet a conflict, a commit fails, staging
  // and placing are refused, while the sync and the three reads work.
  const others = await Promise.all([
    service.post(`${wallet}/push`, approval),
    service.post(`${wallet}/reject`, approval),
    service.post(`${wallet}/commit`, { message: 'Again' }),
    service.post(`${wallet}/stage-place-order`, order),
    service.post(`${wallet}/place-order`, { ...order, message: 'Me too' }),
    service.post(`${uta}/sync`),
    ...['positions', 'account', 'positions'].map((read) => service.get(`${uta}/${read}`)),
  ]);
  expect(others.map(({ status }) => status)).toEqual([409, 409, 500, 400, 400, 200, 200, 200, 200]);
  venue.heal();
  expect((await pushing).body).toMatchObject({ hash, submitted: [{ status: 'filled' }, { status: 'submitted' }], rejected: [] });
  // Further reads after the push give the ledger a chance to book the same fill twice, which the
  // next checks rule out.
  for (const read of ['positions', 'account', 'positions']) await service.get(`${uta}/${read}`);
  // If the fill that the sync saw during the push were taken for a change from outside, there
  // would be a second commit.
  expect(await commits(service)).toHaveLength(1);
  expect((await service.get(`${uta}/trade-history`)).body.trades).toMatchObject([{ quantity: '1', price: '100' }]);
  expect(venue.book().orders).toHaveLength(2);
});

test.concurrent.for([
  ['is built anew', async (service: UTA) => service.post(`${uta}/reconnect`)],
  ['is told to stop', async (service: UTA) => service.stop()],
] as const)('the account %s while a push runs', async ([, interrupt]) => {
  await using account = await openAccount(openUTA);
  const { service, venue } = account;
  const approval = await prepare(service, order, order);
  const hash = approval.expectedPendingHash;
  venue.fail({ method: 'placeOrder', when: 'after', act: 'hang' });
  const pushing = service.post(`${wallet}/push`, approval);
  await eventually(() => expect(venue.book().orders).toHaveLength(1));
  // Not awaited yet: it may have to wait for the push, which hangs until the exchange is healed.
  const interrupted = interrupt(service);
  // The order may arrive only once the account has closed: until then, the second one would be sent.
  const isClosed = async () => (await service.get(`${uta}/orders`).catch(() => ({ status: 503 }))).status === 503;
  await vi.waitUntil(isClosed, { timeout: 60_000 });
  venue.heal();
  // The order that was already at the exchange keeps its id, while the second one is no longer
  // sent, since the account has closed in between.
  expect((await pushing).body).toMatchObject({
    hash,
    submitted: [{ orderId: 'v-1' }],
    rejected: [{ error: expect.stringContaining('Not sent') }],
  });
  await interrupted;
  await service.stop();

  const next = await account.next();
  // What the push answered has also reached the disk, whichever way it was interrupted.
  expect(await resultsOf(next, hash)).toMatchObject([{ status: 'submitted', orderId: 'v-1' }, { status: 'rejected' }]);
  expect(await commits(next)).toHaveLength(1);
  expect(venue.book().orders).toHaveLength(1);
});

test.concurrent('an exchange that never answers does not keep the service from stopping in time', async () => {
  await using account = await openAccount(startUTA);
  const { service, venue } = account;
  const approval = await prepare(service, order);
  // Makes the exchange hang in whatever it is asked, so the stop can't count on any answer from
  // it.
  venue.fail({ method: '*', act: 'hang' });
  // Nobody waits for this answer. Without the catch, a connection that breaks at the stop would be
  // an unhandled rejection.
  service.post(`${wallet}/push`, approval).catch(() => undefined);
  await eventually(() => expect(venue.hasHung('placeOrder')).toBe(true));
  const asked = performance.now();
  // Exit code 0 and no signal: the process has ended by itself and wasn't killed.
  expect(await service.stop()).toEqual([0, null]);
  expect(performance.now() - asked).toBeLessThan(60_000); // an order has three minutes
  expect(service.output()).not.toContain('is dropped'); // it may have arrived
  // The next service needs an exchange that answers, or it would never become ready.
  venue.heal();
  const next = await account.next();
  expect(await resultsOf(next, approval.expectedPendingHash)).toMatchObject([
    { status: 'unknown', error: expect.stringContaining('unknown') },
  ]);
});

test.concurrent('a ledger that cannot be read is kept, and the account starts with a new one when the owner asks for it', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue, home } = account;
  await service.post(`${wallet}/push`, await prepare(service, order));
  await service.stop();
  // Without its last 20 characters the JSON isn't closed and can't be parsed.
  const damaged = (await readFile(home.path('data/trading/paper/commit.json'), 'utf8')).slice(0, -20);
  await writeFile(home.path('data/trading/paper/commit.json'), damaged);

  // Opened directly, since next waits until the account answers with 200, and this account doesn't
  // start. It isn't in the list of services either, so the test stops it itself.
  const next = await openUTA(home.root);
  const { startFailures } = (await next.get('/api/trading/uta')).body as { startFailures: Record<string, string> };
  expect(startFailures).toEqual({ paper: expect.stringContaining('Its ledger is missing') });
  expect((await next.get(`${uta}/account`)).body.error).toContain(startFailures['paper']);
  // Only this request lets the account begin a new ledger; the start alone has left it closed.
  await next.post(`${uta}/reconnect`);
  await isReady(next);
  await next.post(`${wallet}/push`, await prepare(next, order));
  await next.stop();
  const kept = (await readdir(home.path('data/trading/paper'))).filter((name) => name.startsWith('commit.json.unreadable-'));
  // The damaged text is kept under another name without any change, so that it can still be
  // repaired by hand.
  expect(await readFile(home.path('data/trading/paper', kept[0] ?? ''), 'utf8')).toBe(damaged);
  // One order from before the damage and one from after it: the new ledger hasn't sent the old one
  // again.
  expect(venue.book().orders).toHaveLength(2);
});

test.concurrent('a ledger that is copied into a running home stops its account, and is taken up when the owner connects it', async () => {
  await using account = await openAccount(openUTA);
  const { service, venue, home } = account;
  const path = home.path('data/trading/paper/commit.json');
  await service.post(`${wallet}/push`, await prepare(service, order));
  // Turns each hash and the head into 'other', as in "head": "other". The file stays well formed,
  // but it is no longer the ledger that the service has in memory.
  const other = (await readFile(path, 'utf8')).replaceAll(/"hash": "\w+"|"head": "\w+"/g, (member) => member.replace(/\w+"$/, 'other"'));
  await writeFile(path, other);

  // The order was staged and committed in memory, but the push sees the foreign file before it
  // sends anything.
  const refused = await service.post(`${wallet}/push`, await prepare(service, order));
  expect(refused.body.error).toContain('Nothing was sent: Another program has put a ledger');
  await eventually(async () => expect((await service.get(`${uta}/account`)).body.error).toContain('Press Reconnect to go on'));
  await service.post(`${uta}/reconnect`);
  // After the reconnect, the account works with the commits of the copied file and not with those
  // that it had in memory.
  expect((await commits(service)).map(({ hash }: { hash: string }) => hash)).toContain('other');
  // The last 40 characters are left out of the comparison, because the end of the file may change
  // when the ledger is written again.
  expect(await readFile(path, 'utf8')).toContain(other.slice(0, -40));
  expect(venue.book().orders).toHaveLength(1);
});
