// For tests: the server processes as the owner runs them, each with ports of its own.
import { join, resolve } from 'node:path';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { accountServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { deriveNerithProjectId } from '@corvask/guardian-runtime/project-identity.ts';
import { cacheDirectory, serverPrograms } from '@corvask/supervisor/program-build.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { startProgram, type ProgramOptions } from '@corvask/testing/program.ts';
import { rootsFromEnv } from '#src/core/paths.ts';
import { StopList } from '#src/core/stop-list.ts';
import { composeRuntime } from '#src/runtime.ts';
import { openUTAService } from '#uta/uta-service.ts';

const root = resolve(import.meta.dirname, '..');

/** Whose the processes are, and on what kind of machine they run. */
export type Surroundings = Pick<ProgramOptions, 'user' | 'before'>;

/** What the supervisor gives every server. */
const serverVariables = (home: string) => ({
  HOME: home,
  BRIVORA_HOME: home,
  BRIVORA_APP_HOME: root,
  NODE_COMPILE_CACHE: join(cacheDirectory(root), 'compiled'),
});

/** Where a runtime looks for the other servers, unless it is told: never at those of a system that runs beside the tests. */
async function unusedServerPorts() {
  const [uta, connector] = await freePorts(2);
  return { BRIVORA_UTA_PORT: String(uta), BRIVORA_CONNECTOR_PORT: String(connector) };
}

/** The runtime alone. */
export async function startRuntime(home: string, { args = [], env = {} }: { args?: string[]; env?: Record<string, string> } = {}) {
  const [port] = await freePorts(1);
  const runtime = await startProgram((await serverPrograms(root))('nerith'), {
    args,
    env: {
      ...serverVariables(home),
      ...(await unusedServerPorts()),
      BRIVORA_WEB_PORT: String(port),
      BRIVORA_LOCAL_CLI_ON_WEB: '1',
      ...env,
    },
    readyLine: 'engine: started',
  });
  return { ...runtime, url: `http://127.0.0.1:${port}` };
}

/** The trading account service, wherever it runs. */
export type UTA = ReturnType<typeof utaClient> & { stop: () => Promise<unknown> } & AsyncDisposable;

/** The trading account service as a process, for what only a process shows. */
export async function startUTA(home: string, env: Record<string, string> = {}, as: Surroundings = {}) {
  const [port] = await freePorts(1);
  const service = await startProgram((await serverPrograms(root))('uta'), {
    env: { ...serverVariables(home), BRIVORA_UTA_PORT: String(port), ...env },
    ...as,
    readyLine: '[uta] listening',
  });
  return { ...service, ...utaClient(home, port) };
}

/** The trading account service within this process, which takes a tenth of the time. */
export async function openUTA(home: string, env: Record<string, string> = {}): Promise<UTA> {
  const [port] = await freePorts(1);
  const stops = new StopList();
  const stop = await opened(openUTAService({ ...within(home), BRIVORA_UTA_PORT: String(port), ...env }, stops), stops);
  return { ...utaClient(home, port), stop, [Symbol.asyncDispose]: stop };
}

const offline = () => Promise.reject(new TypeError('fetch failed'));

/** The runtime within this process, without the internet. */
export async function openRuntime(home: string, env: Record<string, string> = {}, stops = new StopList()) {
  const [port] = await freePorts(1);
  // A collector would go on trying, and tell of its failures in the middle of a later test.
  await writeJson(join(home, 'data/config/news.json'), { enabled: false });
  // The owner has a token already, so that no test shows him a new one.
  await writeJson(join(home, 'data/config/auth.json'), { version: 1, scheme: 'scrypt' });
  const settings = {
    ...within(home),
    ...(await unusedServerPorts()),
    BRIVORA_WEB_PORT: String(port),
    BRIVORA_LOCAL_CLI_ON_WEB: '1',
    ...env,
  };
  const stop = await opened(composeRuntime({ roots: rootsFromEnv(settings), env: settings, fetch: offline, stops }), stops);
  const url = `http://127.0.0.1:${port}`;
  return { url, ...clientOf(url), stop, [Symbol.asyncDispose]: stop };
}

/** Nothing of the home of the user who runs the tests is used. */
const within = (home: string) => ({ BRIVORA_HOME: home, BRIVORA_GLOBAL_DIR: home, BRIVORA_APP_HOME: root });

/** Gives the way to stop what has started. */
async function opened(starting: Promise<unknown>, stops: StopList): Promise<() => Promise<void>> {
  const stop = () => stops.stop(starting, 4000);
  await starting.catch(async (error: unknown) => {
    await stop();
    throw error;
  });
  return stop;
}

function utaClient(home: string, port: number | undefined) {
  const url = `http://127.0.0.1:${port}`;
  return { url, uta: { baseUrl: url, project: deriveNerithProjectId(home) }, ...clientOf(url) };
}

/** The connector service alone. */
export async function startConnector(home: string, env: Record<string, string> = {}, as: Surroundings = {}) {
  const [port] = await freePorts(1);
  const service = await startProgram((await serverPrograms(root))('connector'), {
    env: { ...serverVariables(home), BRIVORA_CONNECTOR_PORT: String(port), ...env },
    ...as,
    readyLine: '[connector] listening',
  });
  const url = `http://127.0.0.1:${port}`;
  return { ...service, url, ...clientOf(url) };
}

/** All processes of a home, as `npm start` starts them. Throws unless the owner can open the interface. */
export async function startSystem(home: string, env: Record<string, string> = {}, as: Surroundings = {}) {
  const [web, uta, connector] = await freePorts(3);
  const system = await startProgram(resolve(root, 'packages/supervisor/src/start.ts'), {
    env: {
      HOME: home,
      BRIVORA_HOME: home,
      BRIVORA_WEB_PORT: String(web),
      BRIVORA_UTA_PORT: String(uta),
      BRIVORA_CONNECTOR_PORT: String(connector),
      ...env,
    },
    ...as,
    readyLine: 'Brivora is running',
  });
  if (system.child.exitCode !== null) throw new Error(`The system did not start:\n${system.output()}`);
  const url = `http://127.0.0.1:${web}`;
  return {
    ...system,
    ...clientOf(url),
    url,
    uta: { baseUrl: `http://127.0.0.1:${uta}`, project: deriveNerithProjectId(home) },
    /** As if the terminal were gone. */
    closeOutput() {
      system.child.stdout?.destroy();
      system.child.stderr?.destroy();
    },
    /** kill -9 for the supervisor and the trading service; the runtime is left behind without a supervisor. */
    async kill() {
      const service = await lockHolder(accountServiceLock(home));
      system.child.kill('SIGKILL');
      if (service !== undefined) process.kill(service.pid, 'SIGKILL');
      await system.ended;
    },
    async [Symbol.asyncDispose]() {
      await system.stop();
    },
  };
}

function clientOf(url: string) {
  const call = async (method: string, path: string, json?: unknown) => {
    const { status, body } = await callLoopback(url + path, { method, ...(json !== undefined && { json }) });
    return { status, body: body as Body };
  };
  return {
    get: (path: string) => call('GET', path),
    post: (path: string, json: unknown = {}) => call('POST', path, json),
    put: (path: string, json: unknown) => call('PUT', path, json),
    patch: (path: string, json: unknown) => call('PATCH', path, json),
    delete: (path: string) => call('DELETE', path),
  };
}

// What the tests look at is compared as a whole.
// oxlint-disable-next-line typescript/no-explicit-any
type Body = any;
