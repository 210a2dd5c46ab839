// Facts that the vendors publish and that their model lists leave out. A model id counts only under its own vendor:
// a gateway may offer the same model with other limits.
import type { CredentialVendor } from '#src/core/credential.ts';
import type { ModelReasoningEffort, ModelSemantics } from './model-semantics.ts';

const GEMINI_3_CONTEXT = 1_048_576;
const LOW_TO_HIGH: ModelReasoningEffort[] = ['low', 'medium', 'high'];
const LOW_TO_MAX: ModelReasoningEffort[] = ['low', 'medium', 'high', 'xhigh', 'max'];
const LOW_HIGH_MAX: ModelReasoningEffort[] = ['low', 'high', 'max'];
const OPENAI_56_REASONING: ModelSemantics['reasoning'] = {
  mode: 'optional',
  efforts: ['none', ...LOW_TO_MAX],
  defaultEffort: 'medium',
};

export const MODEL_SEMANTICS_BY_VENDOR: Partial<Record<CredentialVendor, Record<string, ModelSemantics>>> = {
  anthropic: {
    'claude-fable-5-1': {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'required', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'claude-fable-5': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'required', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'claude-opus-4-8': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'claude-opus-5': {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'claude-sonnet-5': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'claude-haiku-4-5': { contextWindow: 200_000, reasoning: { mode: 'optional', interleaved: true } },
    'claude-sonnet-4-6': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'adaptive', efforts: ['low', 'medium', 'high', 'max'], defaultEffort: 'high', interleaved: true },
    },
  },
  openai: {
    'gpt-6-astra': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: { mode: 'required', efforts: LOW_TO_MAX } },
    'gpt-5.6': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'gpt-5.6-sol': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'gpt-5.6-terra': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'gpt-5.6-luna': { contextWindow: 400_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'gpt-5.5': {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'optional', efforts: ['none', 'low', 'medium', 'high', 'xhigh'], defaultEffort: 'medium' },
    },
    'gpt-5.4': {
      contextWindow: 1_050_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'optional', efforts: ['none', 'low', 'medium', 'high', 'xhigh'], defaultEffort: 'none' },
    },
  },
  xai: {
    'grok-4.6': {
      contextWindow: 500_000,
      reasoning: { mode: 'required', efforts: ['low', 'medium', 'high', 'xhigh'], defaultEffort: 'high' },
    },
    'grok-4.5': { contextWindow: 500_000, reasoning: { mode: 'required', efforts: LOW_TO_HIGH, defaultEffort: 'high' } },
  },
  google: {
    'gemini-3.8-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_HIGH, defaultEffort: 'medium' },
    },
    'gemini-3.7-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_HIGH, defaultEffort: 'medium' },
    },
    'gemini-3.6-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: ['medium', 'high'], defaultEffort: 'medium' },
    },
    'gemini-3.5-flash-lite': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: ['minimal', 'medium', 'high'], defaultEffort: 'minimal' },
    },
    'gemini-3.5-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: ['minimal', 'low', 'medium', 'high'], defaultEffort: 'medium' },
    },
    'gemini-3.1-pro-preview': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_HIGH, defaultEffort: 'high' },
    },
    'gemini-3.1-flash-lite': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: ['minimal', 'low', 'medium', 'high'], defaultEffort: 'minimal' },
    },
    'gemini-2.5-pro': { contextWindow: GEMINI_3_CONTEXT, reasoning: { mode: 'required' } },
    'gemini-2.5-flash': { contextWindow: GEMINI_3_CONTEXT, reasoning: { mode: 'optional' } },
    'gemini-2.5-flash-lite': { contextWindow: GEMINI_3_CONTEXT, reasoning: { mode: 'optional' } },
  },
  minimax: {
    'MiniMax-M3': { contextWindow: 1_000_000, reasoning: { mode: 'adaptive', interleaved: true } },
    'MiniMax-M2.7': { contextWindow: 204_800, reasoning: { mode: 'adaptive', interleaved: true } },
    'MiniMax-M2.7-highspeed': { contextWindow: 204_800, reasoning: { mode: 'adaptive', interleaved: true } },
    'MiniMax-M2.5': { contextWindow: 204_800, reasoning: { mode: 'adaptive', interleaved: true } },
    'MiniMax-M2.5-highspeed': { contextWindow: 204_800, reasoning: { mode: 'adaptive', interleaved: true } },
  },
  glm: {
    'glm-5.3': { maxOutputTokens: 128_000, reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max' } },
    'glm-5.2': { reasoning: { mode: 'adaptive', efforts: ['high', 'max'] } },
  },
  kimi: {
    'kimi-k3': {
      contextWindow: 1_048_576,
      reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max', interleaved: true },
    },
    'kimi-k2.7-code': { contextWindow: 256_000, reasoning: { mode: 'required', interleaved: true } },
    'kimi-k2.7-code-highspeed': { contextWindow: 256_000, reasoning: { mode: 'required', interleaved: true } },
    'kimi-k2.6': { contextWindow: 256_000, reasoning: { mode: 'optional', interleaved: true } },
  },
  deepseek: {
    'deepseek-flash': {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: LOW_HIGH_MAX, defaultEffort: 'high', interleaved: true },
    },
    'deepseek-v4-flash': {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: LOW_HIGH_MAX, defaultEffort: 'high', interleaved: true },
    },
    'deepseek-v4-pro': {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: ['high', 'max'], defaultEffort: 'high', interleaved: true },
    },
  },
  longcat: {
    'LongCat-2.0': { maxOutputTokens: 131_072, reasoning: { mode: 'optional', defaultEnabled: true } },
  },
  openrouter: {
    'openai/gpt-6-astra': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: { mode: 'required', efforts: LOW_TO_MAX } },
    'anthropic/claude-fable-5.1': {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'required', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'google/gemini-3.8-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_HIGH, defaultEffort: 'medium' },
    },
    'deepseek/deepseek-v4.1-flash': {
      contextWindow: 1_048_576,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: LOW_HIGH_MAX, defaultEffort: 'high', interleaved: true },
    },
    'z-ai/glm-5.3': {
      contextWindow: 1_310_720,
      maxOutputTokens: 131_072,
      reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max' },
    },
    'anthropic/claude-sonnet-5': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'anthropic/claude-opus-5': {
      contextWindow: 1_000_000,
      maxOutputTokens: 128_000,
      reasoning: { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'anthropic/claude-fable-5': {
      contextWindow: 1_000_000,
      reasoning: { mode: 'required', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true },
    },
    'openai/gpt-5.6-sol': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'openai/gpt-5.6-terra': { contextWindow: 1_050_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'openai/gpt-5.6-luna': { contextWindow: 400_000, maxOutputTokens: 128_000, reasoning: OPENAI_56_REASONING },
    'deepseek/deepseek-v4-flash-0731': {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: LOW_HIGH_MAX, defaultEffort: 'high', interleaved: true },
    },
    'tencent/hy3': { contextWindow: 262_144, reasoning: { mode: 'optional', efforts: ['none', 'low', 'high'], defaultEffort: 'none' } },
    'z-ai/glm-5.2': { reasoning: { mode: 'adaptive', efforts: ['high', 'max'] } },
    'xiaomi/mimo-v2.5': { contextWindow: 1_048_576 },
    'minimax/minimax-m3': { contextWindow: 1_000_000, reasoning: { mode: 'adaptive', interleaved: true } },
    'x-ai/grok-4.6': {
      contextWindow: 500_000,
      reasoning: { mode: 'required', efforts: ['low', 'medium', 'high', 'xhigh'], defaultEffort: 'high' },
    },
    'google/gemini-3.7-flash': {
      contextWindow: GEMINI_3_CONTEXT,
      maxOutputTokens: 65_536,
      reasoning: { mode: 'adaptive', efforts: ['medium', 'high'], defaultEffort: 'medium' },
    },
    'moonshotai/kimi-k3': {
      contextWindow: 1_048_576,
      reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max', interleaved: true },
    },
    'deepseek/deepseek-v4-pro': {
      contextWindow: 1_000_000,
      maxOutputTokens: 384_000,
      reasoning: { mode: 'optional', efforts: ['high', 'max'], defaultEffort: 'high', interleaved: true },
    },
  },
};
