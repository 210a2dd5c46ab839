/*
 * Measures the event log and the provenance store against bare `appendFile` calls in a temporary
 * home, and throws when a limit is passed. The first two parts run both sides in turn within this
 * process and compare the medians. The last part writes a log of a million lines and opens it in a
 * process of its own, whose printed numbers are then checked.
 */
import { execFileSync } from 'node:child_process';
import { appendFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '../../test/recorded-logger.ts';
import { createEventLog } from './event-log.ts';
import { ArtifactProvenanceStore } from './provenance-store.ts';

const artifact = (n: number) => ({ kind: 'report', workspaceId: 'w', path: `reports/${n}.md`, revision: 'a'.repeat(40) }) as const;
/** Besides the line, a record gets its place in some lists. */
const maxFactor = 4;
const maxMegabytes = 200;

/** What the files of the runtime cost beside the same bytes written with plain calls, and the memory that a long log takes. */
export default async function benchFiles(): Promise<void> {
  await using home = await tempHome();
  const payload = { workspaceId: 'w', resumeId: 'r', surface: 'headless', text: 'some words '.repeat(20) };

  const log = await createEventLog({ logPath: home.path('log.jsonl') });
  // A real entry goes through the log first, and its JSON is what the plain side writes, so both
  // sides put nearly the same bytes on the disk.
  const line = `${JSON.stringify(await log.append('runtime.turn.text', payload))}\n`;
  await compare('1,000 appends to the event log', 15, {
    ours: () => repeat(1000, () => log.append('runtime.turn.text', payload)),
    plain: () => repeat(1000, () => appendFile(home.path('plain.jsonl'), line)),
  });

  const origin = { kind: 'session', workspaceId: 'w', resumeId: 'r', agent: 'claude' } as const;
  const store = await ArtifactProvenanceStore.load(home.path('provenance.json'), recordedLogger().logger);
  // Goes up with each `record()`, so the store gets a new path and time for each record, while the
  // plain side repeats the one line built with 0.
  let at = 0;
  const record = () => ({ artifact: artifact(at), action: 'updated', origin, at: at++ }) as const;
  const one = `${JSON.stringify(record())}\n`;
  await compare('100 records with an index', 15, {
    ours: () => repeat(100, () => store.append(record())),
    plain: () => repeat(100, () => appendFile(home.path('plain.jsonl'), one)),
  });

  const long = home.path('long.jsonl');
  // Twenty rounds of 50,000 lines, so that the million lines are never held as text all at once;
  // `seq` runs from 1 to 1,000,000.
  for (let written = 0; written < 1_000_000; written += 50_000) {
    const lines = Array.from({ length: 50_000 }, (_, n) =>
      JSON.stringify({ seq: written + n + 1, ts: n, type: 'runtime.turn.text', payload }),
    );
    await appendFile(long, `${lines.join('\n')}\n`);
  }
  // `maxRSS` is the peak of a whole process, and this one has just built the long log, so the
  // opening is measured in a fresh one. The value comes in kilobytes, hence the 1024. With `-e`
  // there is no script file, so `argv[1]` is the path of the log.
  const script = `import { createEventLog } from '${new URL('event-log.ts', import.meta.url).href}';
    const started = performance.now();
    const log = await createEventLog({ logPath: process.argv[1] });
    console.log((await log.append('a', 1)).seq, Math.round(process.resourceUsage().maxRSS / 1024), Math.round(performance.now() - started));`;
  const output = execFileSync(process.execPath, ['--input-type=module', '-e', script, long], { encoding: 'utf8' });
  // Without a second number in the output, `megabytes` is Infinity and the check below fails.
  const [lines, megabytes = Infinity, ms] = output.split(' ').map(Number);
  console.log(`  opening a log of ${lines} lines: ${megabytes} MB of memory (at most ${maxMegabytes}), ${ms} ms`);
  // The highest stored number is 1,000,000, so the child's one append must get 1,000,001.
  if (lines !== 1_000_001 || megabytes > maxMegabytes) throw new Error('opening a long log takes too much memory');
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
  // With 15 rounds, place 7 of the sorted times is the middle one, so a few slow rounds don't
  // shift the result.
  const [ours = 0, plain = 0] = [times.ours, times.plain].map((list) => list.toSorted((a, b) => a - b)[Math.floor(rounds / 2)]);
  const factor = ours / plain;
  console.log(
    `  ${name}: ${ours.toFixed(1)} ms, plain fs calls ${plain.toFixed(1)} ms, factor ${factor.toFixed(2)} (at most ${maxFactor})`,
  );
  if (factor > maxFactor) throw new Error(`${name} took ${factor.toFixed(2)} times as long as plain fs calls`);
}
