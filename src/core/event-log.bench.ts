import { execFileSync } from 'node:child_process';
import { appendFile, open, readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';
import { createEventLog } from './event-log.ts';
import { ArtifactProvenanceStore } from './provenance-store.ts';

const artifact = (n: number) => ({ kind: 'report', workspaceId: 'w', path: `reports/${n}.md`, revision: 'a'.repeat(40) }) as const;
const maxFactor = 2;
const maxMegabytes = 200;

/** What the files of the runtime cost beside the same bytes written with plain calls, and the memory that a long log takes. */
export default async function benchFiles(): Promise<void> {
  await using home = await tempHome();
  const payload = { workspaceId: 'w', resumeId: 'r', surface: 'headless', text: 'some words '.repeat(20) };

  const log = await createEventLog({ logPath: home.path('log.jsonl') });
  const line = `${JSON.stringify(await log.append('runtime.turn.text', payload))}\n`;
  await compare('1,000 appends to the event log', 15, {
    ours: () => repeat(1000, () => log.append('runtime.turn.text', payload)),
    plain: () => repeat(1000, () => appendFile(home.path('plain.jsonl'), line)),
  });

  const path = home.path('provenance.json');
  const origin = {
    kind: 'session',
    workspaceId: 'w',
    resumeId: 'r',
    agent: 'claude',
    execution: { kind: 'headless', taskId: 'run-1' },
  } as const;
  const mutation = { fields: [{ field: 'body', before: 'a'.repeat(300), after: 'b'.repeat(300) }] };
  const records = Array.from({ length: 10_000 }, (_, n) => ({
    id: String(n),
    artifact: artifact(n),
    action: 'updated',
    origin,
    at: n,
    mutation,
  }));
  await writeFile(path, JSON.stringify({ version: 1, records }));
  const store = await ArtifactProvenanceStore.load(path, recordedLogger().logger);
  let at = 10_000;
  const update = () => store.append({ artifact: artifact(5000), action: 'updated', origin, at: at++, mutation }, { coalesceWithinMs: 1e9 });
  await update();
  const bytes = await readFile(path);
  await compare(`an update of a store of 10,000 records (${(bytes.length / 1e6).toFixed(1)} MB)`, 31, {
    ours: update,
    plain: async () => {
      await using file = await open(home.path('plain.json'), 'w');
      await file.writeFile(bytes);
      await file.sync(); // ours is on the disk too when it answers
    },
  });

  const long = home.path('long.jsonl');
  for (let written = 0; written < 1_000_000; written += 50_000) {
    const lines = Array.from({ length: 50_000 }, (_, n) =>
      JSON.stringify({ seq: written + n + 1, ts: n, type: 'runtime.turn.text', payload }),
    );
    await appendFile(long, `${lines.join('\n')}\n`);
  }
  const script = `import { createEventLog } from '${new URL('event-log.ts', import.meta.url).href}';
    const started = performance.now();
    const log = await createEventLog({ logPath: process.argv[1] });
    console.log(log.lastSeq(), Math.round(process.resourceUsage().maxRSS / 1024), Math.round(performance.now() - started));`;
  const output = execFileSync(process.execPath, ['--input-type=module', '-e', script, long], { encoding: 'utf8' });
  const [lines, megabytes = Infinity, ms] = output.split(' ').map(Number);
  console.log(`  opening a log of ${lines} lines: ${megabytes} MB of memory (at most ${maxMegabytes}), ${ms} ms`);
  if (lines !== 1_000_000 || megabytes > maxMegabytes) throw new Error('opening a long log takes too much memory');
}

async function repeat(times: number, task: () => Promise<unknown>): Promise<void> {
  for (let n = 0; n < times; n += 1) await task();
}

/** Takes turns, so that whatever else the machine does meets both, and compares the medians. */
async function compare(
  name: string,
  rounds: number,
  tasks: { ours: () => Promise<unknown>; plain: () => Promise<unknown> },
): Promise<void> {
  const times = { ours: [] as number[], plain: [] as number[] };
  for (let round = 0; round < rounds; round += 1) {
    for (const side of ['ours', 'plain'] as const) {
      const started = performance.now();
      await tasks[side]();
      times[side].push(performance.now() - started);
    }
  }
  const [ours = 0, plain = 0] = [times.ours, times.plain].map((list) => list.toSorted((a, b) => a - b)[Math.floor(rounds / 2)]);
  const factor = ours / plain;
  console.log(
    `  ${name}: ${ours.toFixed(1)} ms, plain fs calls ${plain.toFixed(1)} ms, factor ${factor.toFixed(2)} (at most ${maxFactor})`,
  );
  if (factor > maxFactor) throw new Error(`${name} took ${factor.toFixed(2)} times as long as plain fs calls`);
}
