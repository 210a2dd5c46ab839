// Runs as a process of its own, to be killed: takes over the runs and the Sessions of an older release.
// node takeover-owner.ts <launcher root>
import { createLogger } from '#src/core/logger.ts';
import { HeadlessTaskRegistry } from '#src/workspaces/headless/task-registry.ts';
import { SessionRegistry } from '#src/workspaces/session-registry.ts';

const [root = ''] = process.argv.slice(2);
const log = createLogger({ threshold: 50, console: () => undefined, file: () => undefined });
process.send?.('begins');
const tasks = await HeadlessTaskRegistry.load(`${root}/state/headless-tasks.json`, log);
const sessions = await SessionRegistry.load(`${root}/state`, log);
process.send?.({ runs: tasks.count(), sessions: sessions.count(), newest: tasks.list({ limit: 1 })[0]?.taskId });
process.disconnect();
