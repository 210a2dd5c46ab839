/*
 * Checks how account-bound ids are parsed, resolved and merged into contracts. The tests share one
 * identity for account `acc`, whose resolver gives the same `perpetual` object for every key, so a
 * change to that object in one test would reach the others.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import { expect, test } from 'vitest';
import { contractIdentity } from './contract-identity.ts';

const perpetual = Object.assign(new Contract(), { symbol: 'BTC', localSymbol: 'BTC/USDT:USDT', exchange: 'okx', strike: 5 });
const identity = contractIdentity('acc', {
  getNativeKey: ({ localSymbol, symbol }) => localSymbol || symbol,
  resolveNativeKey: () => perpetual,
});

// Only the first bar separates, so a key may contain bars itself; an empty account part or no bar
// gives undefined.
test.for([
  ['acc|BTC/USDT:USDT', { utaId: 'acc', nativeKey: 'BTC/USDT:USDT' }],
  ['a|b|c', { utaId: 'a', nativeKey: 'b|c' }],
  ['|X', undefined],
  ['abc', undefined],
] as const)('%s names %o', ([text, parsed]) => expect(parseNerithId(text)).toEqual(parsed));

test('an identity of another account, or none, is refused', () => {
  expect(identity.resolve('acc|btc').nerithId).toBe('acc|BTC/USDT:USDT'); // named as its broker does
  expect(() => identity.resolve('other|X')).toThrow('nerithId "other|X" belongs to UTA "other", not "acc".');
  expect(() => identity.resolve('AAPL')).toThrow('Invalid nerithId "AAPL". Use searchContracts');
});

test('a stub is filled up, what it sets wins, and the record of the broker stays as it was', () => {
  const stub = Object.assign(new Contract(), { nerithId: 'acc|BTC/USDT:USDT', exchange: 'bybit' });
  expect(identity.expandNerithIdIfNeeded(stub)).toMatchObject({
    symbol: 'BTC',
    strike: 5,
    nerithId: 'acc|BTC/USDT:USDT',
    exchange: 'bybit',
  });
  const named = Object.assign(new Contract(), { nerithId: 'acc|X', symbol: 'X' });
  // `toBe` demands the very same object: a contract that already has its symbol isn't expanded.
  expect(identity.expandNerithIdIfNeeded(named)).toBe(named);
  expect(identity.stamp(Object.assign(new Contract(), perpetual, { nerithId: 'stale|1' })).nerithId).toBe('acc|BTC/USDT:USDT');
  // The result is dropped on purpose: what counts is that the argument gains no `nerithId`.
  identity.stamp(perpetual);
  expect(perpetual).toMatchObject({ exchange: 'okx' });
  expect(perpetual.nerithId).toBeUndefined();
});
