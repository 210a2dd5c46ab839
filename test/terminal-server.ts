// Live terminals as a process of their own, with the endpoint that pages use. `GET /start/ID?command=[...]` starts one, `GET /stop/ID` ends it.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { systemClock } from '@corvask/base/clock.ts';
import { openLogger } from '#src/core/logger.ts';
import { attachWorkspacesWS } from '#src/webui/terminal-websocket.ts';
import { answerUpgrades } from '#src/webui/websocket-upgrades.ts';
import { readWebSettings } from '#src/webui/web-settings.ts';
import { shellAdapter } from '#src/workspaces/adapters/shell.ts';
import { loadConfig } from '#src/workspaces/config.ts';
import { SessionPool } from '#src/workspaces/terminal/session-pool.ts';

const { env } = process;
const home = env['HOME'] ?? tmpdir();
/**
 * The environment is spread last, so a log level set there wins over `warn`.
 */
const log = openLogger(home, { WEB_TERMINAL_LOG_LEVEL: 'warn', ...env });
const config = loadConfig({ env, roots: { launcherRoot: home, appHome: home } });
/**
 * Carries a command from the request to the launch below, which is given only the context of the
 * spawn and finds the command by its record ID.
 */
const commands = new Map<string, string[]>();
const pool = new SessionPool({
  log,
  clock: systemClock,
  launch: (_wsId, { recordId }) => ({
    adapter: shellAdapter,
    opts: {
      command: commands.get(recordId) ?? [],
      cwd: home,
      env,
      initialCols: 80,
      initialRows: 24,
      logger: log,
      replayBufferBytes: config.replayBufferBytes,
      highWatermarkBytes: config.bpHighWatermarkBytes,
      lowWatermarkBytes: config.bpLowWatermarkBytes,
    },
  }),
});
/**
 * As much of the workspaces as the terminal endpoint is given here; this process never reports
 * that it is shutting down.
 */
const workspaces = { config, pool, isShuttingDown: () => false };
const answer = async (request: IncomingMessage, response: ServerResponse) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://localhost');
  // For `/start/t1` the parts are an empty one, `start` and `t1`.
  const [, what, recordId = ''] = pathname.split('/');
  if (what === 'start') {
    // Has to be set before the spawn, since the launch looks it up. Without a command in the
    // address the list is empty.
    commands.set(recordId, JSON.parse(searchParams.get('command') ?? '[]') as string[]);
    pool.spawn('ws', { recordId, recordName: recordId, agentId: 'shell' });
  }
  // The answer waits until the terminal has been disposed of, so a caller can count on its end. An
  // ID without a terminal is answered with `ok` too.
  if (what === 'stop') await pool.get(recordId)?.disposeAndWait('asked');
  response.end('ok');
};
const server = createServer((request, response) => void answer(request, response));
const sessions = { validateAndTouch: () => Promise.resolve(null) };
answerUpgrades(server, {
  surfaces: [],
  runtime: [attachWorkspacesWS({ project: 'own', workspaces, settings: readWebSettings(env), sessions, log })],
});
// Printed only once the port accepts connections, so whoever started this process can wait for
// that word before connecting.
server.listen(Number(env['PORT']), '127.0.0.1', () => console.log('listening'));
