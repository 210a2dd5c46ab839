// Models that agents bring themselves, whichever account they run with.
import type { DiscoveredModel } from './model-semantics.ts';

/** The effort is part of the id. */
export const CURSOR_FIRST_PARTY_MODELS: readonly DiscoveredModel[] = [
  { id: 'auto', label: 'Auto' },
  { id: 'composer-2.5-fast', label: 'Composer 2.5 Fast' },
  { id: 'composer-2.5', label: 'Composer 2.5' },
  { id: 'cursor-grok-4.6-high-fast', label: 'Cursor Grok 4.6 Fast' },
  { id: 'cursor-grok-4.6-high', label: 'Cursor Grok 4.6' },
  { id: 'cursor-grok-4.6-xhigh-fast', label: 'Cursor Grok 4.6 Extra High Fast' },
  { id: 'cursor-grok-4.6-xhigh', label: 'Cursor Grok 4.6 Extra High' },
  { id: 'cursor-grok-4.6-medium-fast', label: 'Cursor Grok 4.6 Medium Fast' },
  { id: 'cursor-grok-4.6-medium', label: 'Cursor Grok 4.6 Medium' },
  { id: 'cursor-grok-4.6-low-fast', label: 'Cursor Grok 4.6 Low Fast' },
  { id: 'cursor-grok-4.6-low', label: 'Cursor Grok 4.6 Low' },
  { id: 'cursor-grok-4.5-high-fast', label: 'Cursor Grok 4.5 Fast' },
  { id: 'cursor-grok-4.5-high', label: 'Cursor Grok 4.5' },
  { id: 'cursor-grok-4.5-medium-fast', label: 'Cursor Grok 4.5 Medium Fast' },
  { id: 'cursor-grok-4.5-medium', label: 'Cursor Grok 4.5 Medium' },
  { id: 'cursor-grok-4.5-low-fast', label: 'Cursor Grok 4.5 Low Fast' },
  { id: 'cursor-grok-4.5-low', label: 'Cursor Grok 4.5 Low' },
];

/**
 * Some ids name a model alone and others end in an effort, so gemini-3.6-flash,
 * gemini-3.6-flash-high and gemini-3.6-flash-medium are three separate choices. A label cannot be
 * worked out from its id: gemini-3.1-pro-preview is shown as Gemini 3.1 Pro. No entry has
 * semantics, so this list alone tells nothing of context windows or efforts.
 */
export const AGY_FIRST_PARTY_MODELS: readonly DiscoveredModel[] = [
  { id: 'gemini-3.5-flash', label: 'Gemini 3.5 Flash' },
  { id: 'gemini-3.6-flash', label: 'Gemini 3.6 Flash' },
  { id: 'gemini-3.1-pro-preview', label: 'Gemini 3.1 Pro' },
  { id: 'gemini-3.7-flash-high', label: 'Gemini 3.7 Flash (High)' },
  { id: 'gemini-3.7-flash-medium', label: 'Gemini 3.7 Flash (Medium)' },
  { id: 'gemini-3.6-flash-high', label: 'Gemini 3.6 Flash (High)' },
  { id: 'gemini-3.6-flash-medium', label: 'Gemini 3.6 Flash (Medium)' },
  { id: 'gemini-3.5-flash-medium', label: 'Gemini 3.5 Flash (Medium)' },
  { id: 'gemini-3.1-pro-high', label: 'Gemini 3.1 Pro (High)' },
];

/**
 * Here the effort is not part of the id; the semantics list what may be chosen. Both models
 * require reasoning and start at high, but only grok-4.6 goes on to xhigh. The figures equal those
 * under xai in model-facts.ts, yet they are written out separately, so a change in one place does
 * not reach the other.
 */
export const GROK_FIRST_PARTY_MODELS: readonly DiscoveredModel[] = [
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
];
