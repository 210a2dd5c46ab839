/*
 * Starts small scripts in place of the real agent CLIs and asks them for their models through
 * `discoverNativeModels`. Each script lies in a directory that is the whole PATH, so an agent
 * installed on the machine isn't found instead. Most rows expect either the model ids or one fixed
 * failure sentence. The last test calls `queryNativeModels` itself, to set a time limit and to see
 * that no process is left.
 */
import { chmod, readFile } from 'node:fs/promises';
import { processAlive } from '@corvask/base/process-identity.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { nodeScript } from '@corvask/testing/node-script.ts';
import { expect, test } from 'vitest';
import { agyModels } from '../adapters/agy-models.ts';
import { createBuiltinAdapters } from '../adapters/builtin.ts';
import { discoverNativeModels, queryNativeModels } from './native-models.ts';

/**
 * `queryNativeModels` replaces whatever goes wrong with this sentence, so failures of very
 * different kinds expect the same text.
 */
const failure = 'Could not load native models; check the runtime login/configuration and retry.';

/** Reads frames and answers each by `answer(frame)`, which gives a list of frames. */
const frameServer = (answer: string) => `
  const answer = ${answer};
  let rest = '';
  process.stdin.on('data', (chunk) => {
    const lines = (rest + chunk).split('\\n');
    rest = lines.pop();
    for (const line of lines) for (const frame of answer(JSON.parse(line))) console.log('\\n' + JSON.stringify(frame));
  });
  setInterval(() => {}, 1000);`;

/** An agent of that name on a PATH of its own. */
async function agent(name: string, script: string) {
  const home = await tempHome({ [`bin/${name}`]: nodeScript(script) });
  // The script is started as a program, which needs the execute permission.
  await chmod(home.path('bin', name), 0o755);
  // The spread also carries over what `await using` calls to clean up the directory.
  return { ...home, env: { HOME: home.root, PATH: home.path('bin') } };
}

/**
 * Gives one model a page, and the number of the next page as the cursor: with 2 pages, `m1` comes
 * with cursor 2, then `m2` with null. The `news` frame has no id and has to be passed over.
 */
const codexServer = (pages: number) =>
  frameServer(`({ method, params, id }) => {
    if (method === 'initialize') return [{ id, result: {} }, { method: 'news' }];
    if (method !== 'model/list') return [];
    const page = params.cursor ?? 1;
    return [{ id, result: { data: [{ model: 'm' + page, displayName: 'M' + page }], nextCursor: page < ${pages} ? page + 1 : null } }];
  }`);

// Undefined ids mean a failure. Twenty pages are read to the end, while a twenty-first makes the
// query fail instead of giving a shortened list. A good line doesn't help a program that exits
// with code 3.
test.for([
  ['codex', 'codex', codexServer(20), Array.from({ length: 20 }, (_, index) => `m${index + 1}`)],
  ['codex', 'codex', codexServer(21), undefined],
  ['codex', 'codex', frameServer(`({ id }) => [{ id, error: { message: 'log in' } }]`), undefined],
  [
    'claude',
    'claude',
    frameServer(`({ request_id }) => [
      { type: 'system' },
      { type: 'control_response', response: { request_id, subtype: 'success', response: { models: [{ value: 'opus' }] } } },
    ]`),
    ['opus'],
  ],
  ['pi', 'pi', frameServer(`({ id }) => [{ type: 'response', id, data: { models: [{ id: 'a', provider: 'p' }] } }]`), ['p/a']],
  ['pi', 'pi', frameServer(`({ id }) => [{ type: 'response', id, success: false }]`), undefined],
  ['omp', 'omp', `console.log(JSON.stringify({ models: [{ id: 'a', provider: 'p', selector: 's' }] }))`, ['s']],
  ['opencode', 'opencode', `console.log('p/a\\n{\\n"id": "a", "providerID": "p"\\n}')`, ['p/a']],
  ['cursor', 'cursor-agent', `console.log('Models\\n\\nauto - Auto')`, ['auto']],
  ['cursor', 'cursor-agent', `console.log('auto - Auto'); process.exitCode = 3`, undefined],
  ['claude', 'claude', `console.log('Welcome!')`, undefined],
] as const)('%s through %s', async ([id, binary, script, ids]) => {
  await using home = await agent(binary, script);
  // The query comes from the built-in adapter, so its arguments and frames are tested along with
  // the reading.
  const known = createBuiltinAdapters({ env: home.env, appHome: home.root }).find((adapter) => adapter.id === id)?.models;
  const models = discoverNativeModels({ id, binary, models: known!, cwd: home.root, env: home.env });
  if (ids === undefined) await expect(models).rejects.toThrow(failure);
  else expect((await models).map((model) => model.id)).toEqual(ids);
});

// With no path found, the error is thrown before a query is made and outside `queryNativeModels`,
// so it keeps its own wording.
test('an agent that is not installed is not started', async () => {
  await using home = await tempHome();
  await expect(
    discoverNativeModels({ id: 'agy', binary: 'no-such-agent', models: agyModels, cwd: home.root, env: { PATH: home.root } }),
  ).rejects.toThrow('Agent runtime is not installed');
});

// Only the silent program gets a short limit. The other two have 20 seconds, which leaves room for
// the exit or the flood of output, a mebibyte at a time, to end the query first.
test.for([
  ['that never answers', 'setInterval(() => {}, 1000)', 300],
  ['that ends before them', 'process.exit(1)', 20_000],
  ['that never stops talking', `const text = 'x'.repeat(1 << 20); setInterval(() => process.stdout.write(text), 1)`, 20_000],
] as const)('a program %s is ended with its children', async ([, script, timeoutMs]) => {
  // Both process ids are written before the row's own script runs, since that may exit at once.
  // The child has a timer of its own and would go on running after its parent.
  await using home = await agent(
    'agent',
    `const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
     require('node:fs').writeFileSync('pids', process.pid + ' ' + child.pid);
     ${script}`,
  );
  // `discoverNativeModels` passes no time limit, hence the direct call. `parse` accepts anything,
  // so the rejection can't come from it.
  const query = queryNativeModels({ argv: [home.path('bin/agent')], cwd: home.root, env: home.env, timeoutMs, parse: () => [] });
  await expect(query).rejects.toThrow(failure);
  // On a busy machine it may have been ended before it could start a child, or take a moment to be gone.
  const pids = (await readFile(home.path('pids'), 'utf8').catch(() => '')).match(/\d+/g) ?? [];
  // Asks again until none of the processes is alive; without recorded ids it passes at once.
  await expect.poll(() => pids.filter((pid) => processAlive({ pid: Number(pid) }))).toEqual([]);
});
