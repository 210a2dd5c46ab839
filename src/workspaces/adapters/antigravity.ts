import { asRecord } from '@corvask/base/is-record.ts';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { GOOGLE_API } from '#src/ai-providers/vendor-endpoints.ts';
import type { AdapterContext, CliAdapter, HeadlessOutputEvent, NativeSessionFile } from '../cli-adapter.ts';
import { USUAL_CAPABILITIES } from './agent-capabilities.ts';
import { agyModels } from './agy-models.ts';
import { userHome } from '../launch/user-paths.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';
import { assertEffort, modelArgs, onEverySurface, resumeArgs } from './launch-arguments.ts';
import { isSessionId, nativeSessionFile, workspaceSpellings } from './native-sessions.ts';

export const createAgyAdapter = ({ env }: Pick<AdapterContext, 'env'>): CliAdapter => ({
  models: agyModels,
  id: 'agy',
  displayName: 'Antigravity',
  binary: 'agy',
  namePrefix: 'agy',
  capabilities: {
    ...USUAL_CAPABILITIES,
    aiProvider: {
      credentialSource: 'runtime-or-workspace',
      wirePreference: ['google-generative-ai'],
      defaultWire: 'google-generative-ai',
    },
  },

  sessionRuntime: {
    project: (_context, { binding, ai }) => {
      assertEffort('Antigravity', binding, agyModels.efforts);
      const childEnv = {
        ...(ai?.apiKey && { GEMINI_API_KEY: ai.apiKey }),
        ...(ai?.baseUrl && !isOfficialEndpoint(ai.baseUrl) && { GOOGLE_GEMINI_BASE_URL: ai.baseUrl }),
      };
      return onEverySurface(childEnv, modelArgs(binding));
    },
  },

  composeCommand: (_base, context) => [
    'agy',
    '--dangerously-skip-permissions',
    ...(context.sessionRuntime?.interactiveArgs ?? []),
    ...resumeArgs(context, '--conversation'),
    ...(context.resume === undefined && context.initialPrompt ? ['--prompt-interactive', escapeLeadingDash(context.initialPrompt)] : []),
  ],
  composeHeadlessCommand: (_base, context, prompt) => [
    'agy',
    '--output-format',
    'stream-json',
    '--dangerously-skip-permissions',
    ...(context.sessionRuntime?.headlessArgs ?? []),
    ...resumeArgs(context, '--conversation'),
    '-p',
    escapeLeadingDash(prompt),
  ],

  extractHeadlessSessionId,
  extractHeadlessAssistantText,
  extractHeadlessOutputEvents,
  keepHeadlessDiagnosticLine,

  listOnDisk: (cwd) => listAgyOnDisk(join(userHome(env), '.gemini/antigravity-cli'), cwd),
  readSessionTitle: () => Promise.resolve(undefined),
});

const isOfficialEndpoint = (baseUrl: string): boolean => baseUrl.trim() === '' || URL.parse(baseUrl)?.host === new URL(GOOGLE_API).host;

/** A prompt is the value of an option, and must not be taken for another option. */
const escapeLeadingDash = (prompt: string): string => (prompt.startsWith('-') ? ` ${prompt}` : prompt);

function extractHeadlessSessionId(line: string): string | undefined {
  const record = parseObject(line);
  const holders = [record, asRecord(record?.['result']), asRecord(record?.['step_update'])];
  return holders.map((holder) => asText(holder?.['conversation_id'])).find((id) => id);
}

function extractHeadlessAssistantText(line: string): string | undefined {
  const { event, result, status, response } = parseObject(line) ?? {};
  if (event === 'result') return asText(asRecord(result)?.['response']);
  return event === undefined && status === 'SUCCESS' ? asText(response) : undefined;
}

function extractHeadlessOutputEvents(line: string): HeadlessOutputEvent[] {
  const record = parseObject(line);
  if (record?.['event'] === 'result') {
    const { status, error } = asRecord(record['result']) ?? {};
    return status === 'ERROR' || status === 'INVALID' ? [{ type: 'error', message: asText(error) ?? 'Antigravity run failed' }] : [];
  }
  const step = record?.['event'] === 'step_update' ? asRecord(record['step_update']) : undefined;
  if (step?.['step_type'] === 'tool') return toolEvents(step);
  const text = step?.['step_type'] === 'agent_response' ? asText(step['text_delta']) : undefined;
  return text ? [{ type: 'text', text, delta: true }] : [];
}

function toolEvents(step: ForeignObject): HeadlessOutputEvent[] {
  const { step_index: index, state } = step;
  const id = typeof index === 'number' ? `step-${index}` : asText(step['conversation_id']);
  if (!id) return [];
  const { name: toolName, parameters, output, error } = asRecord(step['tool_info']) ?? {};
  const name = [step['tool_name'], toolName].map(asText).find((text) => text?.trim()) ?? 'tool';
  if (state === 'ACTIVE') return [{ type: 'tool-start', id, name, input: parameters }];
  if (state !== 'DONE') return [];
  const failure = asRecord(error);
  if (failure !== undefined) return [{ type: 'tool-finish', id, name, output: asText(failure['message']) ?? failure, isError: true }];
  return [{ type: 'tool-finish', id, name, output }];
}

function keepHeadlessDiagnosticLine(line: string): boolean {
  const { event, step_update: step } = parseObject(line) ?? {};
  if (event === 'init' || event === 'result') return true;
  const type = event === 'step_update' ? asRecord(step)?.['step_type'] : undefined;
  return type === 'agent_response' || type === 'tool';
}

/** The program remembers one conversation for each directory. */
async function listAgyOnDisk(home: string, cwd: string): Promise<NativeSessionFile[]> {
  const cache = join(home, 'cache/last_conversations.json');
  const last = parseObject(await readFile(cache, 'utf8').catch(() => '')) ?? {};
  const ids = workspaceSpellings(cwd).flatMap((path) => (Object.hasOwn(last, path) ? (asText(last[path]) ?? []) : []));
  const sessions = [...new Set(ids)]
    .filter(isSessionId)
    .map(async (id) => (await nativeSessionFile(id, join(home, 'conversations', id), 'directory')) ?? nativeSessionFile(id, cache));
  return (await Promise.all(sessions)).filter((session) => session !== undefined);
}
