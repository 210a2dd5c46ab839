// Runs as a process of its own: a runtime with one agent, which is killed at a certain moment.
// node execution-owner.ts <journal> <notes> <moment>
import { once } from 'node:events';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { SessionExecutionManager } from '#src/workspaces/sessions/execution-manager.ts';

const [path = '', notes = '', moment = ''] = process.argv.slice(2);
const end = () => process.kill(process.pid, 'SIGKILL');

/** Notes its id and that of its child; one of them heeds no request to end. */
const agent = `${moment === 'while it runs' ? 'trap "" TERM HUP; ' : ''}sleep 600 & echo "$$ $!" >> "$0"; wait; wait`;

const silent = () => undefined;
const manager = await SessionExecutionManager.open({
  path,
  project: async () => undefined,
  log: { warn: silent, error: silent, tellOwner: silent },
});
await manager.run(
  {
    workspaceId: 'w1',
    resumeId: 'amber-fox',
    recordId: 'r1',
    agent: 'pi',
    surface: 'headless',
    intent: 'fresh',
    origin: { kind: 'user', entry: 'headless-api' },
    configuration: { credentialSource: 'native' },
  },
  async ({ ready }) => {
    const env = { ...process.env, BRIVORA_RESUME_ID: 'amber-fox' };
    const child = spawnChild('sh', ['-c', agent, notes], { detached: true, stdio: 'ignore', env });
    if (moment === 'before the process is noted') end();
    ready(child.pid);
    if (moment === 'while it runs') setTimeout(end, 500);
    if (moment === 'together with the launcher of its agent') {
      setTimeout(() => {
        child.kill('SIGKILL');
        end();
      }, 500);
    }
    await once(child, 'exit');
  },
  () => ({ reason: 'child-exit:0', failed: false }),
);
