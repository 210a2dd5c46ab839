// Runs as a process of its own: a runtime with one agent, which is killed at a certain moment.
// node execution-owner.ts <home> <notes> <moment>
import { once } from 'node:events';
import { join } from 'node:path';
import { systemClock } from '@corvask/base/clock.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { SessionExecutionManager } from '#src/workspaces/sessions/execution-manager.ts';
import { sessionRequest } from './session-request.ts';

const [home = '', notes = '', moment = ''] = process.argv.slice(2);
const path = join(home, 'state/session-executions.json');
const end = () => process.kill(process.pid, 'SIGKILL');

/** Notes its id and that of its child; one of them heeds no request to end. */
const agent = `${moment === 'while it runs' ? 'trap "" TERM HUP; ' : ''}sleep 600 & echo "$$ $!" >> "$0"; wait; wait`;

/** Some machines know the time only once they are on the network. */
const clock = { ...systemClock, now: () => Date.now() + 3_600_000 };

const silent = () => undefined;
const manager = await SessionExecutionManager.open({
  path,
  home,
  clock,
  project: async () => undefined,
  log: { warn: silent, error: silent, tellOwner: silent },
});
await manager.run(
  sessionRequest({ surface: 'headless', origin: { kind: 'user', entry: 'headless-api' } }),
  async ({ ready }) => {
    const env = { ...process.env, BRIVORA_HOME: home, BRIVORA_RESUME_ID: 'amber-fox' };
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
