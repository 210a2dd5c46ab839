// What the agents printed in runs of `npm run try:agents`, without repetitions: the model runs a command and then speaks.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { headlessTaskStatus, runHeadlessTask } from '../headless/headless-run.ts';
import { createBuiltinAdapterRegistry } from './builtin.ts';

const agents = createBuiltinAdapterRegistry({ env: {}, appHome: '/' });

test.for(['claude', 'codex', 'grok', 'omp', 'opencode', 'pi'])('%s', async (id) => {
  const agent = agents.resolve(id);
  const lines = (await readFile(new URL(`recorded-runs/${id}.jsonl`, import.meta.url), 'utf8')).trimEnd().split('\n');
  const events = lines.flatMap((line) => agent.extractHeadlessOutputEvents?.(line) ?? []);
  const tools = events.filter((event) => event.type === 'tool-start' || event.type === 'tool-finish');
  expect(events.flatMap((event) => (event.type === 'text' ? event.text : [])).join('')).toBe('This is the stand-in speaking.');
  expect(JSON.stringify(tools[0])).toContain('echo stand-in');
  expect(tools.at(-1)).toMatchObject({ type: 'tool-finish', id: tools[0]?.id });
  expect(JSON.stringify(tools.at(-1))).toMatch(/"output":.*stand-in/);

  // A run's output is read again from its log, which does not keep every line.
  const kept = lines.filter((line) => agent.keepHeadlessDiagnosticLine?.(line) !== false);
  expect(kept.flatMap((line) => agent.extractHeadlessOutputEvents?.(line) ?? [])).toEqual(events);
  expect(lines.map((line) => agent.extractHeadlessSessionId?.(line)).find((found) => found !== undefined)).toMatch(
    /^(ses_|[0-9a-f-]{36}$)/,
  );
});

test.for(['claude', 'codex', 'grok', 'omp', 'opencode', 'pi'])(
  'a run of %s whose lines have other names for their members is not read as one that went well',
  async (id) => {
    await using output = await tempHome();
    const file = join(import.meta.dirname, 'recorded-runs', `${id}.jsonl`);
    const sed = (program: string) =>
      runHeadlessTask({
        command: ['sed', program, file],
        cwd: output.root,
        env: { PATH: process.env['PATH'] },
        decoders: agents.resolve(id),
        log: recordedLogger().logger,
      });
    expect(headlessTaskStatus(await sed('s/"type":/"type":/'))).toBe('done');
    expect(headlessTaskStatus(await sed('s/"type":/"kind":/g'))).toBe('failed');
    expect(headlessTaskStatus(await sed('s/"type":/"kind":/'))).toBe('failed');
  },
);

const emptyAnswers = {
  claude: '{"type":"result","subtype":"success","is_error":false,"result":""}',
  codex: '{"type":"item.completed","item":{"id":"item_1","type":"agent_message","text":""}}',
  omp: '{"type":"message_end","message":{"role":"assistant","content":[],"stopReason":"stop"}}',
  opencode: '{"type":"step_finish","part":{"type":"step-finish","reason":"stop","tokens":{"output":5}}}',
  pi: '{"type":"message_end","message":{"role":"assistant","content":[{"type":"thinking","thinking":"So."}],"stopReason":"stop"}}',
};
test.for(Object.entries(emptyAnswers))('%s that answers with nothing has done its work', async ([id, line]) => {
  await using output = await tempHome();
  const run = (answer: string) =>
    runHeadlessTask({
      command: ['printf', '%s\\n', '{"type":"system"}', answer],
      cwd: output.root,
      env: { PATH: process.env['PATH'] },
      decoders: agents.resolve(id),
      log: recordedLogger().logger,
    });
  expect(headlessTaskStatus(await run(line))).toBe('done');
  expect(headlessTaskStatus(await run(line.replace(/"(result|text|content|reason)":/, '"words":')))).toBe('failed');
});

test.for(['codex', 'grok', 'omp', 'opencode', 'pi'])('%s whose words can not be read has not answered with nothing', async (id) => {
  const run = await runHeadlessTask({
    command: ['sed', '/tool/d; s/"\\(text\\|data\\)"/"words"/g', join(import.meta.dirname, 'recorded-runs', `${id}.jsonl`)],
    cwd: import.meta.dirname,
    env: { PATH: process.env['PATH'] },
    decoders: agents.resolve(id),
    log: recordedLogger().logger,
  });
  expect(headlessTaskStatus(run)).toBe('failed');
});

test.for(['omp', 'pi'])('the lines of %s are read in whatever order their members come', async (id) => {
  const agent = agents.resolve(id);
  const lines = (await readFile(join(import.meta.dirname, 'recorded-runs', `${id}.jsonl`), 'utf8')).trimEnd().split('\n');
  const events = (line: string) => agent.extractHeadlessOutputEvents?.(line) ?? [];
  const reversed = lines.map((line) => JSON.stringify(Object.fromEntries(Object.entries(JSON.parse(line) as object).toReversed())));
  expect(reversed.flatMap(events)).toEqual(lines.flatMap(events));
});
