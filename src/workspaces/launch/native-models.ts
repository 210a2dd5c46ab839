// Asks an installed agent CLI, with its own login, which models it runs.
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { z } from 'zod';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import { runtimeProfileFromEnv } from '#src/core/runtime-profile.ts';
import { detectAgentBinary } from './agent-detection.ts';
import { buildSpawnEnv } from './child-environment.ts';
import { resolveLaunchCommand } from './launch-command.ts';
import { parseNativeModels, parseNativeModelText } from './native-model-rows.ts';

const frameSchema = z.record(z.string(), z.unknown());
type Frame = z.infer<typeof frameSchema>;

/** Takes one line of the answer; gives the models once they are complete. Throwing ends the query. */
type FrameHandler = (frame: Frame, send: (frame: Frame) => void) => DiscoveredModel[] | undefined;

export interface NativeModelQuery {
  argv: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Sent at once. Without it and without `onFrame` the program gets no input at all. */
  initial?: Frame;
  onFrame?: FrameHandler;
  /** Reads the whole output of a program that ends by itself. */
  parse?: (output: string) => DiscoveredModel[];
  timeoutMs?: number;
}

const OUTPUT_LIMIT = 8 * 1024 * 1024;
const PAGE_LIMIT = 20;

/** How to ask each kind of agent; any other prints its models as text. */
const exchanges: Record<string, () => { args: string[] } & Pick<NativeModelQuery, 'initial' | 'onFrame' | 'parse'>> = {
  codex: () => ({
    args: ['app-server'],
    initial: { id: 'init', method: 'initialize', params: { clientInfo: { name: 'brivora_models', version: '1' }, capabilities: {} } },
    onFrame: codexPages(),
  }),
  claude: () => ({
    args: ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose', '--no-session-persistence'],
    initial: { type: 'control_request', request_id: 'models', request: { subtype: 'initialize' } },
    onFrame: ({ type, response }) => {
      const answer = asFrame(response);
      if (type !== 'control_response' || answer?.['request_id'] !== 'models') return undefined;
      if (answer['subtype'] === 'error') throw new Error('refused');
      return parseNativeModels('claude', asFrame(answer['response'])?.['models']);
    },
  }),
  pi: () => ({
    args: ['--mode', 'rpc', '--no-session'],
    initial: { id: 'models', type: 'get_available_models' },
    onFrame: ({ type, id, success, data }) => {
      if (type !== 'response' || id !== 'models') return undefined;
      if (success === false) throw new Error('refused');
      return parseNativeModels('pi', asFrame(data)?.['models']);
    },
  }),
  omp: () => ({
    args: ['models', '--json'],
    parse: (output) => parseNativeModels('omp', asFrame(JSON.parse(output))?.['models']),
  }),
  opencode: () => ({ args: ['models', '--verbose'], parse: (output) => parseNativeModelText('opencode', output) }),
};

function codexPages(): FrameHandler {
  const models: DiscoveredModel[] = [];
  let pages = 0;
  return (frame, send) => {
    if (frame['error']) throw new Error('refused');
    const request = (cursor?: unknown) => send({ id: 'models', method: 'model/list', params: { limit: 100, cursor } });
    if (frame['id'] === 'init') {
      send({ method: 'initialized', params: {} });
      request();
    }
    if (frame['id'] !== 'models') return undefined;
    const result = asFrame(frame['result']);
    models.push(...parseNativeModels('codex', result?.['data']));
    if (!result?.['nextCursor']) return models;
    pages += 1;
    if (pages === PAGE_LIMIT) throw new Error('too many pages');
    request(result['nextCursor']);
    return undefined;
  };
}

const asFrame = (value: unknown): Frame | undefined => frameSchema.safeParse(value).data;

/** The models of an agent in a workspace. Its failures are sentences for the owner and hold nothing that the program said. */
export async function discoverNativeModels(
  kind: string,
  executable: string,
  cwd: string,
  parentEnv: NodeJS.ProcessEnv = process.env,
): Promise<DiscoveredModel[]> {
  const env = buildSpawnEnv(parentEnv, {}, cwd);
  const { path } = detectAgentBinary(kind, executable, { env });
  if (path === null) throw new Error('Agent runtime is not installed');
  const { managedPiPath, managedPiNodePath } = runtimeProfileFromEnv(env);
  const interpreter = kind === 'pi' && path === managedPiPath && managedPiNodePath !== undefined ? [managedPiNodePath] : [];
  const exchange = Object.hasOwn(exchanges, kind) ? exchanges[kind]?.() : undefined;
  const { args, ...query } = exchange ?? { args: ['models'], parse: (output: string) => parseNativeModelText(kind, output) };
  return queryNativeModels({ argv: [...interpreter, path, ...args], cwd, env, ...query });
}

/** Runs one query. Settles once the program and all that it started have ended. */
export async function queryNativeModels(query: NativeModelQuery): Promise<DiscoveredModel[]> {
  const { cwd, env, timeoutMs = 30_000 } = query;
  const [command = '', ...args] = resolveLaunchCommand(query.argv, { env, cwd }).argv;
  // In a process group of its own, so that its children are found after it ended.
  const child = spawn(command, args, { cwd, env, stdio: 'pipe', windowsHide: true, detached: process.platform !== 'win32' });
  const failure = Promise.withResolvers<never>();
  const timer = setTimeout(failure.reject, timeoutMs);
  child.on('error', failure.reject);
  child.stdin.on('error', failure.reject);
  child.stderr.resume();
  try {
    return await Promise.race([readAnswer(child, query), failure.promise]);
  } catch {
    throw new Error('Could not load native models; check the runtime login/configuration and retry.');
  } finally {
    clearTimeout(timer);
    if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) {
      await terminateProcessTree(child.pid, { graceMs: 500, forceMs: 500 });
    }
  }
}

async function readAnswer(
  child: ChildProcessWithoutNullStreams,
  { initial, onFrame, parse }: NativeModelQuery,
): Promise<DiscoveredModel[]> {
  const exitCode = new Promise<number | null>((resolve) => child.once('close', resolve));
  const send = (frame: Frame) => void child.stdin.write(`${JSON.stringify(frame)}\n`);
  if (initial !== undefined) send(initial);
  else if (onFrame === undefined) child.stdin.end();

  let received = 0;
  let rest = '';
  for await (const chunk of child.stdout.setEncoding('utf8') as AsyncIterable<string>) {
    received += Buffer.byteLength(chunk);
    if (received > OUTPUT_LIMIT) throw new Error('too much output');
    rest += chunk;
    if (onFrame === undefined || !chunk.includes('\n')) continue;
    const lines = rest.split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines.filter((text) => text.trim() !== '')) {
      const models = onFrame(frameSchema.parse(JSON.parse(line)), send);
      if (models !== undefined) return models;
    }
  }
  if ((await exitCode) !== 0 || parse === undefined) throw new Error('no answer');
  return parse(rest);
}
