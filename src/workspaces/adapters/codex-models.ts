import { asRecord, membersOf } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import { type FrameHandler } from '../launch/agent-query.ts';
import type { AgentModels } from '../launch/native-models.ts';
import { effortsOf, parseNativeModels, type Reasoning } from './model-rows.ts';

const PAGE_LIMIT = 20;

export const codexModels: AgentModels = {
  loginPreset: 'codex-oauth',
  createQuery: () => ({
    args: ['app-server'],
    initial: { id: 'init', method: 'initialize', params: { clientInfo: { name: 'brivora_models', version: '1' }, capabilities: {} } },
    onFrame: pages(),
  }),
};

function pages(): FrameHandler<DiscoveredModel[]> {
  const models: DiscoveredModel[] = [];
  let read = 0;
  return (frame, send) => {
    if (frame['error']) throw new Error('refused');
    const request = (cursor?: unknown) => send({ id: 'models', method: 'model/list', params: { limit: 100, cursor } });
    if (frame['id'] === 'init') {
      send({ method: 'initialized', params: {} });
      request();
    }
    if (frame['id'] !== 'models') return undefined;
    const result = asRecord(frame['result']);
    models.push(...readCodexModels(result?.['data']));
    if (!result?.['nextCursor']) return models;
    read += 1;
    if (read === PAGE_LIMIT) throw new Error('too many pages');
    request(result['nextCursor']);
    return undefined;
  };
}

const rowSchema = z.object({ model: z.string().min(1), displayName: z.string().optional() });

export const readCodexModels = (list: unknown): DiscoveredModel[] =>
  parseNativeModels(list, (row) => {
    const { model: id, displayName } = rowSchema.parse(row);
    const levels = row['supportedReasoningEfforts'];
    const efforts = effortsOf(Array.isArray(levels) ? levels.map((level) => membersOf(level)['reasoningEffort']) : undefined);
    const [defaultEffort] = effortsOf([row['defaultReasoningEffort']]) ?? [];
    const reasoning: Reasoning = {
      ...(efforts && { efforts }),
      ...(defaultEffort && efforts?.includes(defaultEffort) && { defaultEffort }),
    };
    return { id, label: displayName ?? id, semantics: { reasoning } };
  });
