// `brivora relay`: one page for every system that the owner reaches.
import { once } from 'node:events';
import { resolve } from 'node:path';
import { isPort } from '@corvask/base/web-port.ts';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';
import { isStandaloneExecutable } from './installed-release.ts';
import { inspectLocalMachine } from './machine-inventory.ts';
import { LOCAL_MACHINE } from './machine-record.ts';
import { openBrowser } from './runtime-client.ts';
import { LauncherError } from './launcher-error.ts';
import { WebRelay } from './web-relay.ts';

const usage = `Usage: brivora relay [--port <port>] [--no-open]
Serve the local Web GUI and switch its one active Machine/NerithProject.`;

const stopSignals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

/** Settles with the exit status once the relay has been stopped. */
export async function runWebRelay(args: readonly string[], env: NodeJS.ProcessEnv): Promise<number> {
  if (args.includes('--help') || args.includes('-h')) {
    console.log(usage);
    return 0;
  }
  const { port, isOpened } = parseOptions(args);
  // On this computer a system may never have started, which makes it as well.
  if (!isStandaloneExecutable()) await buildInterface(resolve(import.meta.dirname, '../../..'));
  const relay = new WebRelay({ env, ...(port !== undefined && { port }) });
  const origin = await relay.listen();
  const stopped = new AbortController();
  const stop = () => stopped.abort();
  for (const name of stopSignals) process.once(name, stop);
  const stopping = once(stopped.signal, 'abort');
  try {
    await Promise.race([stopping, connectToLocalSystem(relay, env)]);
    if (!stopped.signal.aborted) {
      console.log(`Brivora relay: ${origin}`);
      if (isOpened) openBrowser(`${origin}/settings`);
    }
    await stopping;
  } finally {
    for (const name of stopSignals) process.off(name, stop);
    await relay.close(); // with every `ssh` of it
  }
  return 0;
}

/** The system of this computer comes first, when one runs. */
async function connectToLocalSystem(relay: WebRelay, env: NodeJS.ProcessEnv): Promise<void> {
  const { machine } = await inspectLocalMachine({ env });
  const running = machine.projects.filter(({ runtime }) => runtime.webEndpoint !== null);
  const project = running.find(({ key }) => key === machine.defaultProject) ?? running[0];
  if (project === undefined) return;
  await relay.connect(LOCAL_MACHINE, project.key).catch((error: unknown) => console.error(`Local Runtime unavailable: ${String(error)}`));
}

function parseOptions(args: readonly string[]): { port?: number; isOpened: boolean } {
  let port: number | undefined;
  let isOpened = true;
  for (let index = 0; index < args.length; index += 1) {
    const option = args[index];
    if (option === '--no-open') isOpened = false;
    else if (option === '--port') {
      index += 1;
      const text = args[index] ?? '';
      port = /^\d{1,5}$/.test(text) ? Number(text) : 0;
      if (!isPort(port)) throw new LauncherError('EPORT', '--port requires a TCP port from 1 to 65535');
    } else throw new LauncherError('EUSAGE', `Unknown relay option: ${option}`);
  }
  return { ...(port !== undefined && { port }), isOpened };
}
