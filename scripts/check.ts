// Format, types and lint, side by side; the exit status is the number of those that failed.
import { spawn } from 'node:child_process';

const checks = {
  format: ['oxfmt', '--check'],
  types: ['tsc'],
  'types of the interface': ['tsc', '-p', 'ui'],
  lint: ['oxlint', '--type-aware', '--deny-warnings'],
};

const results = await Promise.all(
  Object.entries(checks).map(async ([name, [command = '', ...args]]) => {
    const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'pipe'], shell: process.platform === 'win32' });
    let output = '';
    child.stdout.on('data', (data) => (output += data));
    child.stderr.on('data', (data) => (output += data));
    const status = await new Promise((done) => {
      child.on('close', done);
      child.on('error', (error) => {
        output += error.message;
        done(1);
      });
    });
    console.log(status === 0 ? `${name}: ok` : `${name}: failed\n${output}`);
    return status === 0 ? 0 : 1;
  }),
);
process.exitCode = results.reduce<number>((sum, failed) => sum + failed, 0);
