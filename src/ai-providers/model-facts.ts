// Facts that the vendors publish and that their model lists leave out. A model id counts only under its own vendor:
// a gateway may offer the same model with other limits.
import type { CredentialVendor } from '#src/core/credential.ts';
import type { ModelReasoningEffort, ModelSemantics } from './model-semantics.ts';

type Facts = Record<string, ModelSemantics>;
type Reasoning = ModelSemantics['reasoning'];

/**
 * The entries below share these arrays by reference. Changing one in place would change every
 * model that uses it, so a model that differs needs its own array.
 */
const LOW_TO_HIGH: ModelReasoningEffort[] = ['low', 'medium', 'high'];
const LOW_TO_XHIGH: ModelReasoningEffort[] = [...LOW_TO_HIGH, 'xhigh'];
const LOW_TO_MAX: ModelReasoningEffort[] = [...LOW_TO_XHIGH, 'max'];
/**
 * Without medium, so it cannot be built from the ranges above.
 */
const LOW_HIGH_MAX: ModelReasoningEffort[] = ['low', 'high', 'max'];
const MINIMAL_TO_HIGH: ModelReasoningEffort[] = ['minimal', ...LOW_TO_HIGH];

const CLAUDE_ADAPTIVE: Reasoning = { mode: 'adaptive', efforts: LOW_TO_MAX, defaultEffort: 'high', interleaved: true };
/**
 * The mode has to follow the spread, or adaptive would win.
 */
const CLAUDE_REQUIRED: Reasoning = { ...CLAUDE_ADAPTIVE, mode: 'required' };

/**
 * A limit that is left out is unstated, not zero. Using satisfies instead of a type annotation
 * keeps the exact keys, so a misspelled id in the openrouter table below fails the type check.
 * claude-sonnet-4-6 spells out its efforts because LOW_TO_MAX would add xhigh.
 */
const anthropic = {
  'claude-fable-5-1': { contextWindow: 1_000_000, maxOutputTokens: 128_000, reasoning: CLAUDE_REQUIRED },
  'claude-fable-5': { contextWindow: 1_000_000, reasoning: CLAUDE_REQUIRED },
  'claude-opus-4-8': { contextWindow: 1_000_000, reasoning: CLAUDE_ADAPTIVE },
  'claude-opus-5': { contextWindow: 1_000_000, maxOutputTokens: 128_000, reasoning: CLAUDE_ADAPTIVE },
  'claude-sonnet-5': { contextWindow: 1_000_000, reasoning: CLAUDE_ADAPTIVE },
  'claude-haiku-4-5': { contextWindow: 200_000, reasoning: { mode: 'optional', interleaved: true } },
  'claude-sonnet-4-6': { contextWindow: 1_000_000, reasoning: { ...CLAUDE_ADAPTIVE, efforts: ['low', 'medium', 'high', 'max'] } },
} satisfies Facts;

/**
 * Limits only. Each model that spreads this adds its own reasoning.
 */
const GPT: ModelSemantics = { contextWindow: 1_050_000, maxOutputTokens: 128_000 };
/**
 * The efforts come to none, low, medium, high, xhigh and max. Here none is an effort that can be
 * chosen, which goes with the optional mode.
 */
const GPT_56: ModelSemantics = { ...GPT, reasoning: { mode: 'optional', efforts: ['none', ...LOW_TO_MAX], defaultEffort: 'medium' } };

/**
 * gpt-6-astra requires reasoning, so its efforts start at low, and it states no default.
 * gpt-5.6-luna overrides just the context window and keeps the 128,000 output tokens. gpt-5.5 and
 * gpt-5.4 take the same efforts but start at medium and at none.
 */
const openai = {
  'gpt-6-astra': { ...GPT, reasoning: { mode: 'required', efforts: LOW_TO_MAX } },
  'gpt-5.6': GPT_56,
  'gpt-5.6-sol': GPT_56,
  'gpt-5.6-terra': GPT_56,
  'gpt-5.6-luna': { ...GPT_56, contextWindow: 400_000 },
  'gpt-5.5': { ...GPT, reasoning: { mode: 'optional', efforts: ['none', ...LOW_TO_XHIGH], defaultEffort: 'medium' } },
  'gpt-5.4': { ...GPT, reasoning: { mode: 'optional', efforts: ['none', ...LOW_TO_XHIGH], defaultEffort: 'none' } },
} satisfies Facts;

/**
 * The effort lists differ by xhigh, which grok-4.5 does not take.
 */
const xai = {
  'grok-4.6': { contextWindow: 500_000, reasoning: { mode: 'required', efforts: LOW_TO_XHIGH, defaultEffort: 'high' } },
  'grok-4.5': { contextWindow: 500_000, reasoning: { mode: 'required', efforts: LOW_TO_HIGH, defaultEffort: 'high' } },
} satisfies Facts;

/**
 * Fixes both limits and the mode, so a model with other limits cannot use it unchanged. The
 * default should be one of the efforts passed in; the types do not enforce that.
 */
const gemini3 = (efforts: ModelReasoningEffort[], defaultEffort: ModelReasoningEffort): ModelSemantics => ({
  contextWindow: 1_048_576,
  maxOutputTokens: 65_536,
  reasoning: { mode: 'adaptive', efforts, defaultEffort },
});

/**
 * The effort lists have gaps: gemini-3.6-flash has no low, and gemini-3.5-flash-lite goes from
 * minimal to medium. The 2.5 models are written out because their modes differ and they state
 * neither efforts nor an output limit.
 */
const google = {
  'gemini-3.8-flash': gemini3(LOW_TO_HIGH, 'medium'),
  'gemini-3.7-flash': gemini3(LOW_TO_HIGH, 'medium'),
  'gemini-3.6-flash': gemini3(['medium', 'high'], 'medium'),
  'gemini-3.5-flash-lite': gemini3(['minimal', 'medium', 'high'], 'minimal'),
  'gemini-3.5-flash': gemini3(MINIMAL_TO_HIGH, 'medium'),
  'gemini-3.1-pro-preview': gemini3(LOW_TO_HIGH, 'high'),
  'gemini-3.1-flash-lite': gemini3(MINIMAL_TO_HIGH, 'minimal'),
  'gemini-2.5-pro': { contextWindow: 1_048_576, reasoning: { mode: 'required' } },
  'gemini-2.5-flash': { contextWindow: 1_048_576, reasoning: { mode: 'optional' } },
  'gemini-2.5-flash-lite': { contextWindow: 1_048_576, reasoning: { mode: 'optional' } },
} satisfies Facts;

/**
 * No efforts are named, so there is none to offer for these models.
 */
const MINIMAX_REASONING: Reasoning = { mode: 'adaptive', interleaved: true };

const minimax = {
  'MiniMax-M3': { contextWindow: 1_000_000, reasoning: MINIMAX_REASONING },
  'MiniMax-M2.7': { contextWindow: 204_800, reasoning: MINIMAX_REASONING },
  'MiniMax-M2.7-highspeed': { contextWindow: 204_800, reasoning: MINIMAX_REASONING },
  'MiniMax-M2.5': { contextWindow: 204_800, reasoning: MINIMAX_REASONING },
  'MiniMax-M2.5-highspeed': { contextWindow: 204_800, reasoning: MINIMAX_REASONING },
} satisfies Facts;

/**
 * Neither entry states a context window. Whoever reads these facts must cope with its absence.
 */
const glm = {
  'glm-5.3': { maxOutputTokens: 128_000, reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max' } },
  'glm-5.2': { reasoning: { mode: 'adaptive', efforts: ['high', 'max'] } },
} satisfies Facts;

/**
 * Only kimi-k3 names efforts. Of the others, kimi-k2.6 alone can go without reasoning.
 */
const kimi = {
  'kimi-k3': {
    contextWindow: 1_048_576,
    reasoning: { mode: 'required', efforts: LOW_HIGH_MAX, defaultEffort: 'max', interleaved: true },
  },
  'kimi-k2.7-code': { contextWindow: 256_000, reasoning: { mode: 'required', interleaved: true } },
  'kimi-k2.7-code-highspeed': { contextWindow: 256_000, reasoning: { mode: 'required', interleaved: true } },
  'kimi-k2.6': { contextWindow: 256_000, reasoning: { mode: 'optional', interleaved: true } },
} satisfies Facts;

const DEEPSEEK_FLASH: ModelSemantics = {
  contextWindow: 1_000_000,
  maxOutputTokens: 384_000,
  reasoning: { mode: 'optional', efforts: LOW_HIGH_MAX, defaultEffort: 'high', interleaved: true },
};

/**
 * Two ids share one object. For deepseek-v4-pro the inner spread matters: the outer one is
 * shallow, and a bare reasoning with efforts alone would lose the mode, the default high and
 * interleaved.
 */
const deepseek = {
  'deepseek-flash': DEEPSEEK_FLASH,
  'deepseek-v4-flash': DEEPSEEK_FLASH,
  'deepseek-v4-pro': { ...DEEPSEEK_FLASH, reasoning: { ...DEEPSEEK_FLASH.reasoning, efforts: ['high', 'max'] } },
} satisfies Facts;

/**
 * The keys are the gateway's own ids, and their spelling may differ: anthropic/claude-fable-5.1
 * here is claude-fable-5-1 above. Most entries point to the vendor's object, so a change there
 * shows here too. Where the gateway differs, the entry overrides: z-ai/glm-5.3 gains a context
 * window of 1,310,720 and 131,072 output tokens, and google/gemini-3.7-flash loses the effort low.
 */
const openrouter = {
  'openai/gpt-6-astra': openai['gpt-6-astra'],
  'anthropic/claude-fable-5.1': anthropic['claude-fable-5-1'],
  'google/gemini-3.8-flash': google['gemini-3.8-flash'],
  'deepseek/deepseek-v4.1-flash': { ...DEEPSEEK_FLASH, contextWindow: 1_048_576 },
  'z-ai/glm-5.3': { ...glm['glm-5.3'], contextWindow: 1_310_720, maxOutputTokens: 131_072 },
  'anthropic/claude-sonnet-5': anthropic['claude-sonnet-5'],
  'anthropic/claude-opus-5': anthropic['claude-opus-5'],
  'anthropic/claude-fable-5': anthropic['claude-fable-5'],
  'openai/gpt-5.6-sol': openai['gpt-5.6-sol'],
  'openai/gpt-5.6-terra': openai['gpt-5.6-terra'],
  'openai/gpt-5.6-luna': openai['gpt-5.6-luna'],
  'deepseek/deepseek-v4-flash-0731': DEEPSEEK_FLASH,
  'tencent/hy3': { contextWindow: 262_144, reasoning: { mode: 'optional', efforts: ['none', 'low', 'high'], defaultEffort: 'none' } },
  'z-ai/glm-5.2': glm['glm-5.2'],
  'xiaomi/mimo-v2.5': { contextWindow: 1_048_576 },
  'minimax/minimax-m3': minimax['MiniMax-M3'],
  'x-ai/grok-4.6': xai['grok-4.6'],
  'google/gemini-3.7-flash': gemini3(['medium', 'high'], 'medium'),
  'moonshotai/kimi-k3': kimi['kimi-k3'],
  'deepseek/deepseek-v4-pro': deepseek['deepseek-v4-pro'],
} satisfies Facts;

/**
 * Partial, because not every vendor has a table: custom, for one, has none, so a lookup can give
 * undefined. A new table takes effect only once it is listed here.
 */
export const MODEL_SEMANTICS_BY_VENDOR: Partial<Record<CredentialVendor, Facts>> = {
  anthropic,
  openai,
  xai,
  google,
  minimax,
  glm,
  kimi,
  deepseek,
  longcat: { 'LongCat-2.0': { maxOutputTokens: 131_072, reasoning: { mode: 'optional', defaultEnabled: true } } },
  openrouter,
};
