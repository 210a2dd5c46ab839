import { asRecord } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import type { AgentModels } from '../launch/native-models.ts';
import type { ForeignObject } from './agent-json.ts';
import { effortsOf, parseNativeModels, type Reasoning } from './model-rows.ts';

export const claudeModels = {
  loginPreset: 'claude-oauth',
  efforts: ['low', 'medium', 'high', 'max'],
  createQuery: () => ({
    args: ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose', '--no-session-persistence'],
    initial: { type: 'control_request', request_id: 'models', request: { subtype: 'initialize' } },
    onFrame: ({ type, response }) => {
      const answer = asRecord(response);
      if (type !== 'control_response' || answer?.['request_id'] !== 'models') return undefined;
      if (answer['subtype'] === 'error') throw new Error('refused');
      return readClaudeModels(asRecord(answer['response'])?.['models']);
    },
  }),
} satisfies AgentModels;

const rowSchema = z.object({ value: z.string().min(1), displayName: z.string().optional() });

export const readClaudeModels = (list: unknown): DiscoveredModel[] =>
  parseNativeModels(list, (row: ForeignObject) => {
    const { value: id, displayName } = rowSchema.parse(row);
    const efforts = effortsOf(row['supportedEffortLevels']) ?? (row['supportsEffort'] === false ? [] : undefined);
    const reasoning: Reasoning = {
      ...(row['supportsAdaptiveThinking'] === true && { supported: true, mode: 'adaptive' }),
      ...(efforts && { efforts }),
    };
    return { id, label: displayName ?? id, ...(Object.keys(reasoning).length > 0 && { semantics: { reasoning } }) };
  });
