// Does something to a workspace as a process of its own, and is killed before its nth step on the disk.
// node killed-lifecycle.ts <root> <operation> <nth step>
import { createRequire, syncBuiltinESMExports } from 'node:module';
import { openLifecycle } from '#src/workspaces/lifecycle/lifecycle-fixture.ts';

const [root = '', operation = '', last = ''] = process.argv.slice(2);
const { lifecycle, absorb } = await openLifecycle(root);
const plan = operation === 'absorb' ? await absorb.plan('b', 'a') : undefined;
const operations: Record<string, () => Promise<unknown>> = {
  offboard: () => lifecycle.offboard({ id: 'a', successors: { 'a-1': 'b-1' } }),
  restore: () => lifecycle.restore('a'),
  purge: () => lifecycle.purge('a'),
  absorb: () =>
    absorb.apply({
      targetWorkspaceId: 'b',
      sourceWorkspaceId: 'a',
      planDigest: plan?.planDigest ?? '',
      resolutions: { 'notes.md': 'source' },
    }),
  async recover() {
    await lifecycle.recover();
    await absorb.recover();
  },
};

type Functions = Record<string, (...args: unknown[]) => unknown>;
const fs = createRequire(import.meta.url)('node:fs') as Functions & { promises: Functions };
let steps = 0;
function counted(functions: Functions, names: string[]): void {
  for (const name of names) {
    const original = functions[name];
    functions[name] = (...args) => {
      steps += 1;
      if (steps === Number(last)) process.kill(process.pid, 'SIGKILL');
      return original?.(...args);
    };
  }
}
counted(fs, ['renameSync', 'mkdirSync']);
counted(fs.promises, ['rename', 'rm', 'mkdir', 'open', 'symlink', 'lstat']);
syncBuiltinESMExports();
await operations[operation]?.();
console.log(steps);
