// Asks an installed agent CLI, with its own login, which models it runs.
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import { runtimeProfileFromEnv } from '#src/core/runtime-profile.ts';
import { detectAgentBinary } from './agent-detection.ts';
import { asFrame, queryAgent, type AgentQuery, type FrameHandler } from './agent-query.ts';
import { buildSpawnEnv } from './agent-environment.ts';
import { parseNativeModels, parseNativeModelText } from './native-model-rows.ts';

const PAGE_LIMIT = 20;

/** How to ask each kind of agent; any other prints its models as text. */
const exchanges: Record<string, () => { args: string[] } & Pick<AgentQuery<DiscoveredModel[]>, 'initial' | 'onFrame' | 'parse'>> = {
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

function codexPages(): FrameHandler<DiscoveredModel[]> {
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

/** The models of an agent in a workspace. Its failures are sentences for the owner and hold nothing that the program said. */
export async function discoverNativeModels(
  kind: string,
  executable: string,
  cwd: string,
  parentEnv: NodeJS.ProcessEnv,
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

export async function queryNativeModels(query: AgentQuery<DiscoveredModel[]>): Promise<DiscoveredModel[]> {
  try {
    return await queryAgent(query);
  } catch {
    throw new Error('Could not load native models; check the runtime login/configuration and retry.');
  }
}
