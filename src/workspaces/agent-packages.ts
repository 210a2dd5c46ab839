/** The npm packages of agent programs, by adapter. Cursor Agent and Antigravity are not published as packages. */
export const agentPackages: Readonly<Record<string, string>> = {
  claude: '@anthropic-ai/claude-code',
  codex: '@openai/codex',
  grok: '@xai-official/grok',
  opencode: 'opencode-ai',
  pi: '@earendil-works/pi-coding-agent',
};

/** The versions with which everything works, newest first, by adapter. `npm run try:agents` shows it for any version. */
export const triedVersions: Readonly<Record<string, readonly [newest: string, ...older: string[]]>> = {
  claude: ['2.1.358', '2.1.282', '2.1.191', '2.1.162'],
  codex: ['0.177.3', '0.156.1', '0.142.0'],
  grok: ['1.0.41'],
  omp: ['18.2.3', '14.9.9'],
  opencode: ['1.19.5', '1.18.32', '1.17.0'],
  pi: ['1.10.0', '0.87.1'],
};
