// The scripted agent program as a process of its own; its steps stand in the file that it is given.
import { spawn } from 'node:child_process';
import { appendFileSync, closeSync, readFileSync } from 'node:fs';
import { playSteps, type CliStep } from './cli-steps.ts';

const [file = ''] = process.argv.slice(2);

const ending = await playSteps(JSON.parse(readFileSync(file, 'utf8')) as CliStep[], {
  input: process.stdin,
  output: process.stdout,
  errors: process.stderr,
  received: (line) => appendFileSync(`${file}.received`, `${JSON.stringify(line)}\n`),
  act(what) {
    if (what === 'close-input') closeSync(0);
    if (what === 'close-output') closeSync(1);
    if (what === 'ignore-sigterm') process.on('SIGTERM', () => undefined);
    if (what !== 'leave-child') return;
    const child = spawn(process.execPath, ['-e', 'setTimeout(() => undefined, 60_000)'], { stdio: 'inherit' });
    child.unref();
    appendFileSync(`${file}.received`, `${JSON.stringify({ left: child.pid })}\n`);
  },
});
// Pipes are written in the background; nothing may be cut off.
await Promise.all([process.stdout, process.stderr].map((stream) => new Promise((written) => stream.write('', written))));
if (typeof ending === 'number') process.exit(ending);
process.kill(process.pid, ending);
