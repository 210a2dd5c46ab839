/*
 * Sends a thousand requests at once to one service with a simulated account, and checks that the
 * malformed half is refused without a trace in the other half. The valid half places orders for
 * one share or reads positions, so the number of accepted orders is also the expected position and
 * the expected number of commits. That number is compared with what the service tells and, once it
 * has stopped, with the ledger on disk.
 */
import { readFile } from 'node:fs/promises';
import { requestLoopback } from '@corvask/base/loopback-client.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { text } from 'node:stream/consumers';
import type { GitExportState } from '@corvask/uta-protocol/ledger.ts';
import { expect, test } from 'vitest';
import { utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { openUTA } from '#test/servers.ts';

const uta = '/api/trading/uta/paper';
const order = { nerithId: 'paper|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: '1', message: 'One' };

/**
 * Covers broken JSON, wrong types, numbers out of range, names that belong to another account,
 * undecodable and climbing paths, and a wrong method.
 */
const malformed: [method: string, path: string, body?: string][] = [
  ['POST', `${uta}/wallet/place-order`, '{"nerithId":'],
  ['POST', `${uta}/wallet/place-order`, JSON.stringify({ ...order, totalQuantity: '1e999999999' })],
  ['POST', `${uta}/wallet/place-order`, JSON.stringify({ ...order, action: ['BUY'] })],
  ['POST', `${uta}/wallet/place-order`, JSON.stringify({ ...order, nerithId: 'other|AAPL' })],
  ['POST', `${uta}/wallet/stage-place-order`, 'null'],
  ['POST', `${uta}/wallet/stage-modify-order`, '{"orderId":{"a":1},"lmtPrice":"NaN"}'],
  ['POST', `${uta}/wallet/stage-cancel-order`, '[]'],
  ['POST', `${uta}/wallet/commit`, '{"message":5}'],
  ['POST', `${uta}/wallet/push`, '{"expectedPendingHash":{}}'],
  ['POST', `${uta}/historical`, '{"contract":"x","params":{"end":"never"}}'],
  ['POST', `${uta}/contract/order-book`, '"\\u0000"'],
  ['POST', '/api/trading/test-connection', '{"presetId":"__proto__"}'],
  ['POST', '/api/simulator/uta/paper/mark-price', '{"nativeKey":"AAPL","price":"abc"}'],
  ['GET', '/api/trading/uta/%E0%A4%A/account'],
  ['DELETE', '/api/trading/uta/..%2F..%2Fconfig/snapshots/x'],
  ['GET', `${uta}/wallet/show/${'f'.repeat(4000)}`],
  ['PUT', `${uta}/wallet/push`, '{}'],
];

test('a thousand requests at once, half of them malformed', async () => {
  await using home = await tempHome();
  const account = utaConfigSchema.parse({ id: 'paper', presetId: 'mock-simulator' });
  await writeUTAsConfig(() => [account], home.root);
  await using service = await openUTA(home.root);
  const send = async ([method, path, body]: (typeof malformed)[number]) => {
    // The body is left out where the row has none, as with GET and DELETE here.
    const response = await requestLoopback(service.url + path, { method, ...(body !== undefined && { body }) });
    return { request: `${method} ${path.slice(0, 80)} ${body}`, status: response.statusCode ?? 0, body: await text(response) };
  };
  const answers = await Promise.all(
    Array.from({ length: 500 }, (_, index) =>
      Promise.all([
        send(malformed[index % malformed.length] ?? ['GET', '/']),
        send(index % 2 === 0 ? ['POST', `${uta}/wallet/place-order`, JSON.stringify(order)] : ['GET', `${uta}/positions`]),
      ]),
    ),
  );

  for (const [bad] of answers) {
    expect(bad.status, bad.request).toBeGreaterThanOrEqual(400);
    // A 404 may have any body; other refusals have to give a reason that isn't empty, as JSON.
    if (bad.status !== 404) expect(JSON.parse(bad.body), bad.request).toMatchObject({ error: expect.stringMatching(/./) });
  }
  // The answers keep the order of the requests, so an even index still marks a purchase.
  const bought = answers.filter(([, good], index) => index % 2 === 0 && good.status === 200).length;
  expect(bought).toBeGreaterThan(0);
  expect((await service.get(`${uta}/positions`)).body.positions).toMatchObject([{ quantity: String(bought) }]);
  const status = (await service.get(`${uta}/wallet/status`)).body;
  // Nothing staged and nothing pending shows that no malformed request got halfway into the
  // wallet.
  expect(status).toMatchObject({ staged: [], pendingHash: null, commitCount: bought });
  await service.stop();
  // Read only after the stop, so that the service writes no more meanwhile.
  const stored = JSON.parse(await readFile(home.path('data/trading/paper/commit.json'), 'utf8')) as GitExportState;
  expect([stored.commits.length, stored.head]).toEqual([bought, status.head]);
});
