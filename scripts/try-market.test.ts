/*
 * Runs the script as a child process in the world of `outsideMarket`, with made-up keys, and
 * judges it by its output alone. One question is expected to fail, which also makes the exit
 * status 1. Each model that a provider supplies must be among the questions, so a new model
 * without one fails here.
 */
import { createProviders } from '@corvask/mercalto/providers.ts';
import { outsideMarket } from '#test/outside-market.ts';
import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('every provider is asked through the proxy of the environment, and told apart by what it answers', async () => {
  await using world = await outsideMarket();
  const keys = Object.fromEntries(['FRED', 'FMP', 'EIA', 'ECONDB', 'INTRINIO'].map((name) => [`${name}_API_KEY`, 'a-key-of-ours']));
  const script = fileURLToPath(new URL('try-market.ts', import.meta.url));
  // A status other than 0 rejects the promise, and the error carries `code` and `stdout`; a run
  // without failures would have no `code` and fail the last expectation.
  const failed = await promisify(execFile)(process.execPath, ['--max-http-header-size=65536', script], {
    env: { ...process.env, ...world.env, ...keys },
  }).catch((error: { code: number; stdout: string }) => error);
  // The details below each result are indented, so this keeps one line for each question.
  const lines = failed.stdout.split('\n').filter((line) => /^\S/.test(line));
  expect(lines.filter((line) => !line.startsWith('ok '))).toEqual(['FAILED deribit DerivativesOptionsChains {"symbol":"PAXG"}']);
  // `ok     yfinance PriceSpot {…}` becomes `yfinance PriceSpot`, since a run of blanks separates
  // once.
  const asked = new Set(lines.map((line) => line.split(/ +/).slice(1, 3).join(' ')));
  const supplied = createProviders().flatMap(({ name, models }) => Object.keys(models).map((model) => `${name} ${model}`));
  expect(supplied.filter((model) => !asked.has(model))).toEqual([]);
  expect(failed).toMatchObject({ code: 1 });
});
