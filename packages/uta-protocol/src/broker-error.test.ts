import { expect, test } from 'vitest';
import { BrokerError, isTransportFailure } from './broker-error.ts';

test('own errors pass unchanged, and the copy that a pack brings keeps what it says', () => {
  const own = new BrokerError('CONFIG', 'no key');
  expect(own.permanent).toBe(true);
  expect(BrokerError.from(own)).toBe(own);
  const foreign = Object.assign(new Error('bad secret'), { name: 'BrokerError', code: 'AUTH', permanent: true });
  const taken = BrokerError.from(foreign);
  expect(taken).toBeInstanceOf(BrokerError);
  expect(taken).toMatchObject({ code: 'AUTH', message: 'bad secret', permanent: true });
  expect(BrokerError.from('boom')).toMatchObject({ code: 'UNKNOWN', message: 'boom', permanent: false });
});

test.for([
  [Object.assign(new Error('read'), { code: 'ECONNRESET' }), true],
  [new DOMException('The operation was aborted due to timeout', 'TimeoutError'), true],
  [Object.assign(new Error('okx POST'), { name: 'RequestTimeout' }), true],
  [new TypeError('fetch failed', { cause: new Error('other side closed') }), true],
  [new Error('wrapped', { cause: new Error('request timed out') }), true],
  [new Error('bybit POST /order 502 Bad Gateway'), true],
  [new Error('insufficient funds'), false],
  [Object.assign(new Error('no such order'), { code: 'ENOENT' }), false],
] as const)('%o failed on its way: %s', ([error, lost]) => expect(isTransportFailure(error)).toBe(lost));
