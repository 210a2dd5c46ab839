/** The npm packages of agent programs, by adapter. Cursor Agent and Antigravity are not published as packages. */
export const agentPackages: Readonly<Record<string, string>> = {
  claude: '@anthropic-ai/claude-code',
  codex: '@openai/codex',
  grok: '@xai-official/grok',
  opencode: 'opencode-ai',
  pi: '@earendil-works/pi-coding-agent',
};
