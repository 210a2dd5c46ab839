import { asRecord, membersOf } from '@corvask/base/is-record.ts';
import type { DiscoveredModel } from '#src/ai-providers/model-semantics.ts';
import type { AgentModels } from '../launch/native-models.ts';
import type { ForeignObject } from './agent-json.ts';
import { effortsOf, providerModel, parseNativeModels } from './model-rows.ts';

export const piModels: AgentModels = {
  createQuery: () => ({
    args: ['--mode', 'rpc', '--no-session'],
    initial: { id: 'models', type: 'get_available_models' },
    onFrame: ({ type, id, success, data }) => {
      if (type !== 'response' || id !== 'models') return undefined;
      if (success === false) throw new Error('refused');
      return readPiModels(asRecord(data)?.['models']);
    },
  }),
};

export const readPiModels = (list: unknown): DiscoveredModel[] =>
  parseNativeModels(list, (row) => {
    const { provider, contextWindow, maxTokens: maxOutputTokens, reasoning } = row;
    return providerModel({ row, provider, contextWindow, maxOutputTokens, reasoning, efforts: offeredLevels(row) });
  });

function offeredLevels({ reasoning, thinkingLevelMap }: ForeignObject) {
  if (reasoning !== true) return undefined;
  const levels = membersOf(thinkingLevelMap);
  const offered = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'].filter((level) =>
    // The strongest two exist only for models that name them.
    level === 'xhigh' || level === 'max' ? (levels[level] ?? null) !== null : levels[level] !== null,
  );
  return effortsOf(offered);
}
