/*
 * Asks the omp program for its models as JSON and turns each row of the `models` member into the
 * shape that all adapters share. The effort list also serves the adapter, which checks a Session's
 * effort against it before a launch.
 */
import { asRecord } from '@corvask/base/is-record.ts';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import type { AgentModels } from '../launch/native-models.ts';
import { effortsOf, providerModel, parseNativeModels } from './model-rows.ts';

export const ompModels = {
  efforts: ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'],
  createQuery: () => ({
    args: ['models', '--json'],
    parse: (output) => readOmpModels(asRecord(JSON.parse(output))?.['models']),
  }),
} satisfies AgentModels;

export const readOmpModels = (list: unknown): DiscoveredModel[] =>
  parseNativeModels(list, (row) => {
    const { provider, contextWindow, maxTokens: maxOutputTokens, reasoning, thinking } = row;
    return providerModel({ row, provider, contextWindow, maxOutputTokens, reasoning, efforts: effortsOf(thinking) });
  });
