import type { AgentModels } from '../launch/native-models.ts';
import { parseNativeModelText } from './model-rows.ts';

export const agyModels = {
  hasOnlyOwnModels: true,
  efforts: ['low', 'medium', 'high'],
  ownModels: [
    { id: 'gemini-3.5-flash', label: 'Gemini 3.5 Flash' },
    { id: 'gemini-3.6-flash', label: 'Gemini 3.6 Flash' },
    { id: 'gemini-3.1-pro-preview', label: 'Gemini 3.1 Pro' },
    { id: 'gemini-3.7-flash-high', label: 'Gemini 3.7 Flash (High)' },
    { id: 'gemini-3.7-flash-medium', label: 'Gemini 3.7 Flash (Medium)' },
    { id: 'gemini-3.6-flash-high', label: 'Gemini 3.6 Flash (High)' },
    { id: 'gemini-3.6-flash-medium', label: 'Gemini 3.6 Flash (Medium)' },
    { id: 'gemini-3.5-flash-medium', label: 'Gemini 3.5 Flash (Medium)' },
    { id: 'gemini-3.1-pro-high', label: 'Gemini 3.1 Pro (High)' },
  ],
  createQuery: () => ({ args: ['models'], parse: (output) => parseNativeModelText(output, /^([\w./:-]+)\t(.+)$/) }),
} satisfies AgentModels;
