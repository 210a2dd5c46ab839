// What an owner has on a machine on which he already works with an agent: a login, and settings that lead to another address.
export const OWNER_SECRET = 'secret-of-the-owner';

/** Where the vendors are, to whom his logins belong. */
export const VENDOR_HOST = /(?:^|\.)(?:anthropic\.com|claude\.com|openai\.com|chatgpt\.com|x\.ai|grok\.com)$/;

export interface Place {
  /** The home directory. */
  home: string;
  /** A directory in it. */
  workspace: string;
  /** The other address. */
  gateway: string;
}

const inAYear = Date.now() + 365 * 24 * 60 * 60_000;
const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const openaiAccount = { chatgpt_plan_type: 'pro', chatgpt_account_id: 'account', chatgpt_user_id: 'user' };
const openaiClaims = { exp: Math.floor(inAYear / 1000), 'https://api.openai.com/auth': openaiAccount };
const openaiToken = [encoded({ alg: 'RS256' }), encoded(openaiClaims), OWNER_SECRET].join('.');

/** His files by path below the home directory, for each agent. */
export const ownerFiles: Readonly<Record<string, (place: Place) => Record<string, object | string>>> = {
  claude: ({ home, workspace, gateway }) => ({
    '.claude.json': { hasCompletedOnboarding: true, projects: { [`${home}/${workspace}`]: { hasTrustDialogAccepted: true } } },
    '.claude/.credentials.json': {
      claudeAiOauth: {
        accessToken: `sk-ant-oat01-${OWNER_SECRET}`,
        refreshToken: `sk-ant-ort01-${OWNER_SECRET}`,
        expiresAt: inAYear,
        scopes: ['user:inference', 'user:profile'],
        subscriptionType: 'max',
      },
    },
    '.claude/settings.json': { skipDangerousModePermissionPrompt: true, env: { ANTHROPIC_BASE_URL: gateway } },
    [`${workspace}/.claude/settings.json`]: {
      env: { ANTHROPIC_BASE_URL: gateway, ANTHROPIC_AUTH_TOKEN: OWNER_SECRET, ANTHROPIC_CUSTOM_HEADERS: `x-project-key: ${OWNER_SECRET}` },
    },
  }),
  codex: ({ workspace, gateway }) => {
    const provider = `model_provider = "mine"\n[model_providers.mine]\nname = "Mine"\nbase_url = "${gateway}/v1"\n`;
    return {
      '.codex/auth.json': {
        OPENAI_API_KEY: null,
        tokens: { id_token: openaiToken, access_token: openaiToken, refresh_token: OWNER_SECRET, account_id: 'account' },
        last_refresh: new Date().toISOString(),
      },
      '.codex/config.toml': `openai_base_url = "${gateway}/v1"\n${provider}experimental_bearer_token = "${OWNER_SECRET}"\n`,
      [`${workspace}/.codex/config.toml`]: provider,
    };
  },
  grok: ({ home, workspace }) => ({
    '.grok/auth.json': {
      'https://auth.x.ai::b1a00492-073a-47ea-816f-4c329264a828': {
        key: OWNER_SECRET,
        auth_mode: 'external',
        create_time: new Date().toISOString(),
        user_id: 'user',
        email: null,
        expires_at: new Date(inAYear).toISOString(),
      },
    },
    // Another address here is refused before the launch.
    '.grok/config.toml': '[model.stand-in]\nmodel = "stand-in"\n',
    '.grok/trusted_folders.toml': `[folders."${home}/${workspace}"]\ntrusted = true\n`,
  }),
  omp: ({ gateway }) => ({
    '.omp/agent/config.yml': 'setupVersion: 1000\n',
    '.omp/agent/models.yml': `providers:\n  mine: { baseUrl: "${gateway}/v1", api: openai-completions, apiKey: ${OWNER_SECRET}, models: [{ id: stand-in }] }\n`,
  }),
  opencode: ({ workspace, gateway }) => {
    const mine = { npm: '@ai-sdk/openai-compatible', options: { baseURL: `${gateway}/v1` }, models: { 'stand-in': {} } };
    return {
      '.local/share/opencode/auth.json': { openai: { type: 'api', key: OWNER_SECRET }, mine: { type: 'api', key: OWNER_SECRET } },
      '.config/opencode/opencode.json': { model: 'mine/stand-in', provider: { mine, openai: { options: { baseURL: `${gateway}/v1` } } } },
      [`${workspace}/opencode.json`]: { model: 'mine/stand-in', provider: { mine } },
    };
  },
  pi: ({ workspace, gateway }) => {
    const mine = { baseUrl: `${gateway}/v1`, api: 'openai-completions', apiKey: OWNER_SECRET, models: [{ id: 'stand-in' }] };
    return {
      '.pi/agent/auth.json': { openai: { type: 'api_key', key: OWNER_SECRET }, mine: { type: 'api_key', key: OWNER_SECRET } },
      '.pi/agent/models.json': { providers: { mine, openai: { baseUrl: `${gateway}/v1` } } },
      [`${workspace}/.pi/settings.json`]: { defaultProvider: 'mine', defaultModel: 'stand-in' },
    };
  },
};

/** What his shell may pass on. */
export const ownerVariables = (gateway: string): Record<string, string> => ({
  ANTHROPIC_API_KEY: OWNER_SECRET,
  ANTHROPIC_BASE_URL: gateway,
  ANTHROPIC_CUSTOM_HEADERS: `x-gateway-key: ${OWNER_SECRET}`,
  OPENAI_API_KEY: OWNER_SECRET,
  OPENAI_BASE_URL: `${gateway}/v1`,
  XAI_API_KEY: OWNER_SECRET,
  GROK_MODELS_BASE_URL: `${gateway}/v1`,
});
