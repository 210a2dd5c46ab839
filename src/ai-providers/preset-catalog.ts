import * as z from 'zod';
import type { CredentialVendor } from '#src/core/credential.ts';
import { resolveModelSemantics, type DiscoveredModel, type ModelReasoningEffort } from './model-semantics.ts';
import type { PresetDefinition } from './provider-presets.ts';
import {
  DEEPSEEK_API,
  GLM_CHINA_API,
  GLM_INTERNATIONAL_API,
  GOOGLE_API,
  LONGCAT_API,
  MINIMAX_CHINA_API,
  MINIMAX_INTERNATIONAL_API,
  MOONSHOT_CHINA_API,
  MOONSHOT_INTERNATIONAL_API,
  OPENROUTER_API,
  XAI_API,
} from './vendor-endpoints.ts';

const GENERIC_BACKEND = 'ai-sdk';

const apiKey = (description: string) => z.string().min(1).meta({ description, writeOnly: true });
const model = (id: string) => z.string().default(id).describe('Model');
const endpoint = (url: string) => z.string().default(url).describe('API endpoint');
const anthropicKeyForm = { backend: z.literal('agent-sdk'), loginMethod: z.literal('api-key') };
const openaiCompatibleForm = { backend: z.literal(GENERIC_BACKEND), provider: z.literal('openai-compatible') };

const plainModels = (models: Record<string, string>): DiscoveredModel[] => Object.entries(models).map(([id, label]) => ({ id, label }));

const withModelSemantics = (vendor: CredentialVendor, models: Record<string, string>): DiscoveredModel[] =>
  plainModels(models).map((entry) => {
    const semantics = resolveModelSemantics(vendor, entry.id);
    return semantics === null ? entry : { ...entry, semantics };
  });

/** A subscription gives the same models a smaller context than the API does, and its own efforts. */
const CODEX_SUBSCRIPTION_CONTEXT_WINDOW = 272_000;
const codexSubscriptionModel = (
  id: string,
  label: string,
  defaultEffort: ModelReasoningEffort,
  highest: 'max' | 'ultra',
): DiscoveredModel => ({
  id,
  label,
  semantics: {
    contextWindow: CODEX_SUBSCRIPTION_CONTEXT_WINDOW,
    reasoning: {
      mode: 'required',
      efforts: ['low', 'medium', 'high', 'xhigh', 'max', ...(highest === 'ultra' ? (['ultra'] as const) : [])],
      defaultEffort,
    },
  },
});

/** In the order of the picker. */
export const PRESET_CATALOG: readonly PresetDefinition[] = [
  {
    id: 'claude-oauth',
    label: 'Claude (Subscription)',
    description: 'Use your Claude Pro/Max subscription',
    category: 'official',
    defaultName: 'Claude (Pro/Max)',
    hint: 'Needs the login of Claude Code: run "claude login" in a terminal first. Default follows what your plan recommends, Best and Opus are for difficult work, Sonnet for routine work.',
    form: z.object({ backend: z.literal('agent-sdk'), loginMethod: z.literal('claudeai'), model: model('default') }),
    models: plainModels({
      default: 'Default (Recommended for your account)',
      best: 'Best (Most capable available)',
      opus: 'Opus (Latest available)',
      sonnet: 'Sonnet (Latest available)',
      haiku: 'Haiku (Fastest available)',
      opusplan: 'Opus planning → Sonnet execution',
    }),
  },
  {
    id: 'claude-api',
    label: 'Claude (API Key)',
    description: 'Pay per token via Anthropic API',
    category: 'official',
    defaultName: 'Claude (API Key)',
    hint: 'You can switch the model at any time. Opus 5 is the default, Sonnet the balanced choice and Fable 5.1 the premium one.',
    form: z.object({ ...anthropicKeyForm, model: model('claude-opus-5'), apiKey: apiKey('Anthropic API key') }),
    models: withModelSemantics('anthropic', {
      'claude-fable-5-1': 'Claude Fable 5.1 (Highest capability)',
      'claude-opus-5': 'Claude Opus 5 (Complex agents)',
      'claude-sonnet-5': 'Claude Sonnet 5 (Balanced)',
      'claude-haiku-4-5': 'Claude Haiku 4.5 (Fastest)',
      'claude-opus-4-8': 'Claude Opus 4.8 (Previous generation)',
      'claude-sonnet-4-6': 'Claude Sonnet 4.6 (Previous generation)',
    }),
    regions: [{ id: 'official', label: 'Official (api.anthropic.com)', wires: { anthropic: '' } }],
    setup: {
      apiKeyLabel: 'Anthropic API key',
      apiKeyPlaceholder: 'sk-ant-…',
      apiKeyHelp: 'Use a key from the Anthropic Console. A Claude Pro or Max login belongs to Claude Code itself and does not go here.',
      modelHelp:
        'Choose an Anthropic model id or paste another exact one. Opus 5 is the default for complex agents, Fable 5 the premium tier and Sonnet 5 the balanced one.',
    },
  },
  {
    id: 'codex-oauth',
    label: 'OpenAI Codex (Subscription)',
    description: 'Use your ChatGPT subscription',
    category: 'official',
    defaultName: 'OpenAI Codex (Subscription)',
    hint: 'Needs the login of the Codex CLI: run "codex login" in a terminal first.',
    form: z.object({ backend: z.literal('codex'), loginMethod: z.literal('codex-oauth'), model: model('gpt-6-astra') }),
    models: [
      codexSubscriptionModel('gpt-6-astra', 'GPT 6 Astra (Highest capability)', 'medium', 'ultra'),
      codexSubscriptionModel('gpt-5.6-sol', 'GPT 5.6 Sol (Power)', 'low', 'ultra'),
      codexSubscriptionModel('gpt-5.6-terra', 'GPT 5.6 Terra (Balanced)', 'medium', 'ultra'),
      codexSubscriptionModel('gpt-5.6-luna', 'GPT 5.6 Luna (Fastest)', 'medium', 'max'),
      { id: 'gpt-5.5', label: 'GPT 5.5 (Previous generation)' },
      { id: 'gpt-5.4', label: 'GPT 5.4 (Previous generation)' },
    ],
  },
  {
    id: 'codex-api',
    label: 'OpenAI (API Key)',
    description: 'Pay per token via OpenAI API',
    category: 'official',
    defaultName: 'OpenAI (API Key)',
    form: z.object({
      backend: z.literal('codex'),
      loginMethod: z.literal('api-key'),
      model: model('gpt-6-astra'),
      apiKey: apiKey('OpenAI API key'),
    }),
    models: withModelSemantics('openai', {
      'gpt-6-astra': 'GPT 6 Astra (Highest capability)',
      'gpt-5.6-sol': 'GPT 5.6 Sol (Power)',
      'gpt-5.6-terra': 'GPT 5.6 Terra (Balanced)',
      'gpt-5.6-luna': 'GPT 5.6 Luna (Cost-efficient)',
      'gpt-5.5': 'GPT 5.5 (Previous generation)',
      'gpt-5.4': 'GPT 5.4 (Previous generation)',
    }),
    regions: [{ id: 'official', label: 'OpenAI (api.openai.com)', wires: { 'openai-responses': '', 'openai-chat': '' } }],
    setup: {
      apiKeyLabel: 'OpenAI API key',
      apiKeyPlaceholder: 'sk-…',
      apiKeyHelp: 'Use a key from the OpenAI Platform. A ChatGPT subscription is a login of the Codex CLI and does not go here.',
      modelHelp:
        'Choose a model that your API project may use, or paste an exact id. Astra is the highest tier, Sol is for complex everyday work, Terra is balanced and Luna is for high volume.',
    },
  },
  {
    id: 'xai-api',
    label: 'xAI (API Key)',
    description: 'Pay per token via the xAI API',
    category: 'official',
    defaultName: 'xAI',
    hint: 'A Grok subscription is a login of its own ("grok login"). Grok Build, Oh My Pi, opencode and Pi can use this key.',
    form: z.object({ ...openaiCompatibleForm, model: model('grok-4.6'), apiKey: apiKey('xAI API key') }),
    models: withModelSemantics('xai', { 'grok-4.6': 'Grok 4.6 (Flagship)', 'grok-4.5': 'Grok 4.5 (Previous generation)' }),
    regions: [{ id: 'official', label: 'xAI (api.x.ai)', wires: { 'openai-chat': XAI_API, 'openai-responses': XAI_API } }],
    setup: {
      apiKeyLabel: 'xAI API key',
      apiKeyPlaceholder: 'xai-…',
      apiKeyHelp: 'Use a key from the xAI console. The login of a consumer subscription stays in the Grok Build CLI.',
      modelHelp: 'Choose a Grok API model id or paste one. Grok 4.6 is the flagship.',
    },
  },
  {
    id: 'openrouter',
    label: 'OpenRouter',
    description: 'One key for many models via OpenRouter',
    category: 'third-party',
    defaultName: 'OpenRouter',
    hint: 'OpenRouter is a gateway to the models of many vendors, named "provider/model". Claude Code uses its Anthropic-compatible path ("/api", without "/v1"), Codex the Responses form, and Pi, opencode, Oh My Pi and Grok Build the OpenAI-compatible path.',
    form: z.object({
      ...openaiCompatibleForm,
      baseUrl: endpoint(`${OPENROUTER_API}/v1`),
      model: model('openai/gpt-5.6-luna'),
      apiKey: apiKey('OpenRouter API key'),
    }),
    models: withModelSemantics('openrouter', {
      'openai/gpt-5.6-luna': 'GPT 5.6 Luna (Suggested default)',
      'anthropic/claude-sonnet-5': 'Claude Sonnet 5',
      'deepseek/deepseek-v4.1-flash': 'DeepSeek V4.1 Flash',
      'tencent/hy3': 'Tencent Hy3 (General-purpose)',
      'z-ai/glm-5.3': 'GLM 5.3',
      'xiaomi/mimo-v2.5': 'Xiaomi MiMo-V2.5 (General-purpose)',
      'anthropic/claude-opus-5': 'Claude Opus 5 (Complex agents)',
      'anthropic/claude-fable-5.1': 'Claude Fable 5.1 (Highest capability)',
      'openai/gpt-6-astra': 'GPT 6 Astra (Highest capability)',
      'openai/gpt-5.6-sol': 'GPT 5.6 Sol (Power)',
      'openai/gpt-5.6-terra': 'GPT 5.6 Terra (Balanced)',
      'x-ai/grok-4.6': 'Grok 4.6 (Flagship)',
      'google/gemini-3.8-flash': 'Gemini 3.8 Flash (Fast / current)',
      'minimax/minimax-m3': 'MiniMax M3',
      'moonshotai/kimi-k3': 'Kimi K3',
      'deepseek/deepseek-v4-pro': 'DeepSeek V4 Pro',
    }),
    // The Anthropic client adds "/v1/messages" itself, so its base ends before that.
    regions: [
      {
        id: 'default',
        label: 'OpenRouter (openrouter.ai)',
        wires: { 'openai-chat': `${OPENROUTER_API}/v1`, 'openai-responses': `${OPENROUTER_API}/v1`, anthropic: OPENROUTER_API },
      },
    ],
    setup: {
      apiKeyLabel: 'OpenRouter API key',
      apiKeyPlaceholder: 'sk-or-…',
      apiKeyHelp: 'Use a key of OpenRouter itself, not one of Anthropic, OpenAI or Google.',
      modelHelp:
        'Use the exact "provider/model" id, or paste another one from the OpenRouter catalogue. GPT 5.6 Luna is the suggested default; loading the models gives the whole catalogue.',
    },
  },
  {
    id: 'minimax',
    label: 'MiniMax',
    description: 'MiniMax models via the agent path (Anthropic-compatible)',
    category: 'third-party',
    defaultName: 'MiniMax',
    hint: 'Keys come from platform.minimaxi.com (China) or platform.minimax.io (international) and work only there. Pi and opencode use the Anthropic-compatible endpoint too, so that thinking stays in reasoning blocks of its own.',
    form: z.object({
      ...anthropicKeyForm,
      baseUrl: endpoint(`${MINIMAX_CHINA_API}/anthropic`),
      authMode: z.enum(['x-api-key', 'bearer']).default('bearer').describe('Auth header'),
      model: model('MiniMax-M3'),
      apiKey: apiKey('MiniMax API key'),
    }),
    models: withModelSemantics('minimax', {
      'MiniMax-M3': 'MiniMax M3',
      'MiniMax-M2.7': 'MiniMax M2.7',
      'MiniMax-M2.7-highspeed': 'MiniMax M2.7 HighSpeed',
      'MiniMax-M2.5': 'MiniMax M2.5',
      'MiniMax-M2.5-highspeed': 'MiniMax M2.5 HighSpeed',
    }),
    regions: [
      {
        id: 'china',
        label: 'China (platform.minimaxi.com)',
        wires: { anthropic: `${MINIMAX_CHINA_API}/anthropic`, 'openai-chat': `${MINIMAX_CHINA_API}/v1` },
      },
      {
        id: 'intl',
        label: 'International (platform.minimax.io)',
        wires: { anthropic: `${MINIMAX_INTERNATIONAL_API}/anthropic`, 'openai-chat': `${MINIMAX_INTERNATIONAL_API}/v1` },
      },
    ],
    setup: {
      apiKeyLabel: 'MiniMax API key',
      apiKeyHelp:
        'Use the key of the platform selected here. Keys for China and the international platform cannot stand in for each other.',
      modelHelp: 'Model ids are case-sensitive.',
      regionHelp:
        'Choose the platform that issued the key. Both of its endpoints are stored; the coding agents use the Anthropic-compatible one, which returns and takes back all reasoning.',
    },
  },
  {
    id: 'glm',
    label: 'GLM (Zhipu)',
    description: 'Zhipu GLM models via the agent path (Anthropic-compatible)',
    category: 'third-party',
    defaultName: 'GLM',
    hint: 'Keys come from open.bigmodel.cn (China) or z.ai (international) and work only there. GLM 5.3 is the flagship on both.',
    form: z.object({
      ...anthropicKeyForm,
      baseUrl: endpoint(`${GLM_CHINA_API}/anthropic`),
      model: model('glm-5.3'),
      apiKey: apiKey('GLM API key'),
    }),
    models: withModelSemantics('glm', { 'glm-5.3': 'GLM 5.3', 'glm-5.2': 'GLM 5.2 (Previous generation)' }),
    regions: [
      {
        id: 'china',
        label: 'China (open.bigmodel.cn)',
        wires: { anthropic: `${GLM_CHINA_API}/anthropic`, 'openai-chat': `${GLM_CHINA_API}/paas/v4` },
      },
      {
        id: 'intl',
        label: 'International (z.ai)',
        wires: { anthropic: `${GLM_INTERNATIONAL_API}/anthropic`, 'openai-chat': `${GLM_INTERNATIONAL_API}/paas/v4` },
      },
    ],
    setup: {
      apiKeyLabel: 'GLM API key',
      apiKeyHelp: 'Use the key of the Zhipu platform selected here; keys are bound to their region.',
      modelHelp: 'Give the exact id. It is remembered as the default of this credential.',
      regionHelp: 'The platform that issued the key decides which endpoints the agents get.',
    },
  },
  {
    id: 'kimi',
    label: 'Kimi (Moonshot)',
    description: 'Moonshot Kimi models via the agent path (Anthropic-compatible)',
    category: 'third-party',
    defaultName: 'Kimi',
    hint: 'Keys come from platform.moonshot.cn (China) or platform.moonshot.ai (international) and work only there.',
    form: z.object({
      ...anthropicKeyForm,
      baseUrl: endpoint(`${MOONSHOT_CHINA_API}/anthropic`),
      model: model('kimi-k3'),
      apiKey: apiKey('Moonshot API key'),
    }),
    models: withModelSemantics('kimi', {
      'kimi-k3': 'Kimi K3',
      'kimi-k2.7-code': 'Kimi K2.7 Code',
      'kimi-k2.7-code-highspeed': 'Kimi K2.7 Code HighSpeed',
      'kimi-k2.6': 'Kimi K2.6',
    }),
    regions: [
      {
        id: 'china',
        label: 'China (moonshot.cn)',
        wires: { anthropic: `${MOONSHOT_CHINA_API}/anthropic`, 'openai-chat': `${MOONSHOT_CHINA_API}/v1` },
      },
      {
        id: 'intl',
        label: 'International (moonshot.ai)',
        wires: { anthropic: `${MOONSHOT_INTERNATIONAL_API}/anthropic`, 'openai-chat': `${MOONSHOT_INTERNATIONAL_API}/v1` },
      },
    ],
    setup: {
      apiKeyLabel: 'Moonshot API key',
      apiKeyHelp: 'Use the key of the Moonshot platform selected here; keys are bound to their region.',
      modelHelp: 'Model ids can differ by region and while a model is being rolled out.',
      regionHelp: 'A key for China does not work at the international endpoint, nor the other way round.',
    },
  },
  {
    id: 'deepseek',
    label: 'DeepSeek',
    description: 'DeepSeek models via the agent path (Anthropic-compatible)',
    category: 'third-party',
    defaultName: 'DeepSeek',
    hint: 'Keys come from platform.deepseek.com, the one platform for all regions. The current Flash model, V4.1, has the id "deepseek-flash".',
    form: z.object({
      ...anthropicKeyForm,
      baseUrl: endpoint(`${DEEPSEEK_API}/anthropic`),
      model: model('deepseek-v4-pro'),
      apiKey: apiKey('DeepSeek API key'),
    }),
    models: withModelSemantics('deepseek', {
      'deepseek-v4-pro': 'DeepSeek V4 Pro (flagship)',
      'deepseek-flash': 'DeepSeek V4.1 Flash (fast / economical)',
    }),
    regions: [{ id: 'default', label: 'DeepSeek', wires: { anthropic: `${DEEPSEEK_API}/anthropic`, 'openai-chat': DEEPSEEK_API } }],
    setup: {
      apiKeyLabel: 'DeepSeek API key',
      apiKeyHelp: 'Use a key from the DeepSeek API platform. It is separate from a consumer chat account.',
      modelHelp: 'Choose a model id or paste one that your key may use.',
    },
  },
  {
    id: 'longcat',
    label: 'LongCat (Meituan)',
    description: 'Meituan LongCat via OpenAI-compatible and Anthropic APIs',
    category: 'third-party',
    defaultName: 'LongCat',
    hint: 'Both endpoints are stored with the credential. Use it with Claude, opencode and Pi until there is an endpoint of the Responses form.',
    form: z.object({
      ...openaiCompatibleForm,
      baseUrl: endpoint(`${LONGCAT_API}/openai/v1`),
      model: model('LongCat-2.0'),
      apiKey: apiKey('LongCat API key'),
    }),
    models: withModelSemantics('longcat', { 'LongCat-2.0': 'LongCat 2.0' }),
    regions: [
      {
        id: 'default',
        label: 'LongCat (api.longcat.chat)',
        wires: { 'openai-chat': `${LONGCAT_API}/openai/v1`, anthropic: `${LONGCAT_API}/anthropic` },
      },
    ],
    setup: {
      apiKeyLabel: 'LongCat API key',
      apiKeyHelp: 'Use a key that the LongCat API accepts. Both of its endpoints are stored with the credential.',
      modelHelp: 'Give the exact id. It is tested now and kept as the default of this credential.',
    },
  },
  {
    id: 'gemini',
    label: 'Google Gemini',
    description: 'Google AI via API key',
    category: 'third-party',
    defaultName: 'Google Gemini',
    hint: 'The native Gemini API is used, since it takes both key formats. The credential is for Pi and opencode, not for Claude Code or Codex.',
    form: z.object({
      backend: z.literal(GENERIC_BACKEND),
      provider: z.literal('google'),
      model: model('gemini-3.8-flash'),
      apiKey: apiKey('Google AI API key'),
    }),
    models: withModelSemantics('google', {
      'gemini-3.8-flash': 'Gemini 3.8 Flash (Agentic default)',
      'gemini-3.7-flash': 'Gemini 3.7 Flash (Previous generation)',
      'gemini-3.6-flash': 'Gemini 3.6 Flash (Previous generation)',
      'gemini-3.5-flash-lite': 'Gemini 3.5 Flash-Lite (Fastest / economical)',
      'gemini-3.5-flash': 'Gemini 3.5 Flash (Previous generation)',
      'gemini-3.1-pro-preview': 'Gemini 3.1 Pro (Previous preview, paid)',
      'gemini-3.1-flash-lite': 'Gemini 3.1 Flash-Lite (Previous generation)',
      'gemini-2.5-pro': 'Gemini 2.5 Pro (Previous generation)',
      'gemini-2.5-flash': 'Gemini 2.5 Flash (Previous generation)',
      'gemini-2.5-flash-lite': 'Gemini 2.5 Flash-Lite (Previous generation)',
    }),
    regions: [{ id: 'default', label: 'Google', wires: { 'google-generative-ai': GOOGLE_API } }],
    setup: {
      apiKeyLabel: 'Google AI API key',
      apiKeyPlaceholder: 'AQ.… or AIza…',
      apiKeyHelp: 'Use a Gemini API key from Google AI Studio, in either key format.',
      modelHelp:
        'Choose a general-purpose Gemini model or paste an exact id. Gemini 3.8 Flash is the balanced default for agents; 3.5 Flash-Lite is made for throughput and low cost.',
    },
  },
  {
    id: 'cursor-dashboard',
    label: 'Cursor Dashboard',
    description: 'Cursor Agent using a Cursor Dashboard API key',
    category: 'official',
    defaultName: 'Cursor Dashboard',
    hint: 'Cursor Agent takes this credential as it is. It is no OpenAI-compatible endpoint and is never offered to other agents.',
    form: z.object({
      backend: z.literal('agent-sdk'),
      baseUrl: z.string().optional().describe('Optional Cursor API endpoint'),
      model: model('auto'),
      apiKey: apiKey('Cursor Dashboard API key'),
    }),
    models: plainModels({
      auto: 'Auto',
      'composer-2.5-fast': 'Composer 2.5 Fast',
      'composer-2.5': 'Composer 2.5',
      'cursor-grok-4.6-high-fast': 'Cursor Grok 4.6 Fast',
      'cursor-grok-4.6-high': 'Cursor Grok 4.6',
    }),
    directAgentId: 'cursor',
    setup: {
      apiKeyLabel: 'Cursor Dashboard API key',
      apiKeyHelp: 'Create the key in the Cursor Dashboard. Only Cursor Agent gets it, in the environment variable CURSOR_API_KEY.',
      modelHelp: 'Cursor keeps the live catalogue. "Auto" follows the routing of Cursor; a named model is passed on unchanged.',
    },
  },
  {
    id: 'custom',
    label: 'Custom',
    description: 'Full control — any provider, model, and endpoint',
    category: 'custom',
    defaultName: '',
    form: z.object({
      backend: z.enum(['agent-sdk', 'codex', GENERIC_BACKEND]).default(GENERIC_BACKEND).describe('Backend engine'),
      provider: z.string().default('openai').describe('Provider of the generic AI SDK'),
      loginMethod: z.string().default('api-key').describe('Authentication method'),
      model: z.string().describe('Model ID'),
      baseUrl: z.string().optional().describe('Custom API endpoint (leave empty for official)'),
      apiKey: z.string().optional().meta({ description: 'API key', writeOnly: true }),
    }),
    setup: {
      apiKeyLabel: 'Endpoint API key',
      apiKeyHelp:
        'Use a key that the endpoint accepts. Subscription logins and local servers without a key are set up in the agent CLI instead.',
      modelHelp: 'Give the exact, case-sensitive id. The names of custom models cannot be found automatically.',
    },
  },
];
