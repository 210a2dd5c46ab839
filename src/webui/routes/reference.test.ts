/*
 * Checks that the reference boards can be read over HTTP and through the agents' tools, both on
 * top of one stub. The stub answers with the name of the method called and the options it got, so
 * an expected answer shows where a request ended up. The two ways treat `days` differently: the
 * route pulls it into range, the tool rejects what lies outside.
 */
import { expect, test } from 'vitest';
import type { ReferenceBoardService } from '#src/domain/market-data/reference/reference-data.ts';
import { createReferenceBoardTools, createSectorRotationTools } from '#src/tool/market-board.ts';
import { routeClient } from '#test/route-client.ts';
import { createReferenceRoutes } from './reference.ts';

const meta = { provider: 'x', asOf: '' };
/** Boards that tell their own name; `fed` always fails. */
const reference = new Proxy({} as ReferenceBoardService, {
  // Any property read gives an async function, so no board needs a stub of its own. `options`
  // shows up only if the caller passed an argument.
  get: (_target, name) => async (options: object | undefined) => {
    if (name === 'fed') throw new Error('no key');
    return { name, ...(options && { options }), meta };
  },
});
/**
 * Only 'fmp' has its key here, so '/' must still list `macro` with its provider.
 */
const missingKey = (provider: string) => (provider === 'fmp' ? undefined : `${provider} needs a key`);
const options = { toolCallId: '', messages: [] };

// The calendar rows walk through the limits: 'abc' becomes 14, 100 becomes 60, -5 becomes 1 and
// 2.5 stays. Without a query the options are `{}`, as JSON drops the undefined `days`.
// `/macro?days=3` shows no options because that route ignores the query.
test.for<[path: string, status: number, answer: object]>([
  ['/', 200, { macro: 'federal_reserve' }],
  ['/movers', 200, { name: 'movers', meta }],
  ['/term-structure', 200, { name: 'termStructure', meta }],
  ['/shipping', 200, { name: 'shipping', meta }],
  ['/global-macro', 200, { name: 'globalMacro', meta }],
  ['/valuation', 200, { name: 'valuation', meta }],
  ['/macro?days=3', 200, { name: 'macro', meta }],
  ['/fed', 502, { error: 'no key' }],
  ['/calendar', 200, { name: 'calendar', options: {}, meta }],
  ['/calendar?days=abc', 200, { name: 'calendar', options: { days: 14 }, meta }],
  ['/calendar?days=100', 200, { name: 'calendar', options: { days: 60 }, meta }],
  ['/calendar?days=-5', 200, { name: 'calendar', options: { days: 1 }, meta }],
  ['/calendar?days=2.5', 200, { name: 'calendar', options: { days: 2.5 }, meta }],
])('GET %s answers %i', async ([path, status, answer]) =>
  expect(await routeClient(createReferenceRoutes({ reference, missingKey }))('GET', path)).toEqual([status, answer]),
);

test('agents read the same boards', async () => {
  const { marketGetBoard } = createReferenceBoardTools(reference);
  // Parsing happens inside the async function, so input that the schema refuses shows as a
  // rejection, like a failing board.
  const read = async (input: object) => marketGetBoard.execute(marketGetBoard.inputSchema.parse(input), options);
  expect(await read({ board: 'global-macro', days: 30 })).toEqual({ name: 'globalMacro', meta });
  // 370 is the last value accepted, far above the 60 of the route.
  expect(await read({ board: 'calendar', days: 370 })).toMatchObject({ options: { days: 370 } });
  await expect(read({ board: 'calendar', days: 371 })).rejects.toThrow();
  await expect(read({ board: 'fed' })).rejects.toThrow('no key');
});

test('agents read the rotation of sectors', async () => {
  const { sectorRotation } = createSectorRotationTools({ rotation: async () => ({ meta }) });
  expect(await sectorRotation.execute({}, options)).toEqual({ meta });
});
