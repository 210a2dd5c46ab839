import type { AgentModels } from '../launch/native-models.ts';
import { parseNativeModelText } from './model-rows.ts';

export const grokModels = {
  efforts: ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'],
  defaultModelEfforts: ['low', 'medium', 'high', 'xhigh'],
  ownModels: [
    {
      id: 'grok-4.6',
      label: 'Grok 4.6',
      semantics: {
        contextWindow: 500_000,
        reasoning: { mode: 'required', efforts: ['low', 'medium', 'high', 'xhigh'], defaultEffort: 'high' },
      },
    },
    {
      id: 'grok-4.5',
      label: 'Grok 4.5',
      semantics: { contextWindow: 500_000, reasoning: { mode: 'required', efforts: ['low', 'medium', 'high'], defaultEffort: 'high' } },
    },
  ],
  createQuery: () => ({ args: ['models'], parse: (output) => parseNativeModelText(output, /^[-*] ([\w./:-]+)(?:\s+\(default\))?$/) }),
} satisfies AgentModels;
