// For tests: an agent program that plays a list of steps, in the test's own process or, where only one shows the fault, as a process.
import { EventEmitter } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { PassThrough } from 'node:stream';
import type { WebSessionProcess } from '#src/workspaces/web-session/web-transport.ts';
import { playSteps, type CliAct, type CliStep, type Line } from './cli-steps.ts';
import { testProgram } from './test-programs.ts';

/** The program within the test's process, to be given in place of a spawned child. */
export function scriptedChild(steps: readonly CliStep[]) {
  const events = new EventEmitter();
  const [stdin, stdout, stderr] = [new PassThrough(), new PassThrough(), new PassThrough()];
  const received: Line[] = [];
  let hasEnded = false;
  const ended = Promise.withResolvers<void>();
  const end = (how: number | NodeJS.Signals) => {
    if (hasEnded) return;
    hasEnded = true;
    stdout.end();
    stderr.end();
    // What it has written arrives first.
    setImmediate(() => {
      events.emit('exit', ...(typeof how === 'number' ? [how, null] : [null, how]));
      ended.resolve();
    });
  };
  const child: WebSessionProcess = {
    stdin,
    stdout,
    stderr,
    on: events.on.bind(events),
    async terminateTree() {
      end('SIGTERM');
      await ended.promise;
    },
  };
  const act = (what: CliAct) => {
    if (what !== 'close-input') throw new Error(`"${what}" takes a real process`);
    stdin.destroy();
  };
  setImmediate(() => {
    events.emit('spawn');
    void playSteps(steps, { input: stdin, output: stdout, errors: stderr, received: (line) => received.push(line), act }).then(end);
  });
  return { child, received };
}

/** The program as a process: how to start it, and what it has been sent. `file` is a free name in a directory of the test. */
export async function scriptedProgram(file: string, steps: readonly CliStep[]) {
  await writeFile(file, JSON.stringify(steps));
  return {
    command: [process.execPath, await testProgram('scripted-cli'), file],
    received: async (): Promise<Line[]> => {
      const text = await readFile(`${file}.received`, 'utf8').catch(() => '');
      return text
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line) as Line);
    },
  };
}
