// For tests: the whole system with a workspace, a paper account and a stand-in agent. Its program does nothing by itself: the test runs
// the agents' commands with what the program was given, and says how it ends.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, readFile, readdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { writeJson } from '@corvask/base/json-file.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { nodeScript } from '@corvask/testing/node-script.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { startSystem } from './servers.ts';

const endings = { done: 'SIGUSR2', failed: 'SIGTERM', killed: 'SIGKILL' } as const;

const program = nodeScript(`
const { readFileSync, renameSync, writeFileSync } = require('node:fs');
const tell = (event) => process.stdout.write(JSON.stringify({ session_id: '11111111-2222-4333-8444-555555555555', ...event }) + '\\n');
const end = (status) => () => {
  tell({ type: 'result', subtype: 'success', is_error: false, result: 'Done' });
  setTimeout(() => process.exit(status), 50);
};
process.on('SIGUSR2', end(0)).on('SIGTERM', end(1));
tell({ type: 'system', subtype: 'init' });
tell({ type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text: 'At work' }] } });
const path = process.env.AGENTS_AT_WORK + '/' + process.pid;
writeFileSync(path, JSON.stringify({ pid: process.pid, prompt: readFileSync(0, 'utf8'), env: process.env }));
renameSync(path, path + '.json');
setInterval(() => undefined, 1000);
`);

interface AgentAtWork {
  pid: number;
  prompt: string;
  env: Record<string, string>;
}

export async function tradingDesk() {
  const home = await tempHome({ 'workspaces/workspaces/desk/README.md': '', 'bin/claude': program, 'agents/README.md': '' });
  await chmod(home.path('bin/claude'), 0o755);
  const workspace = { id: 'desk', tag: 'desk', dir: home.path('workspaces/workspaces/desk'), createdAt: new Date(0).toISOString() };
  await writeJson(home.path('workspaces/workspaces.json'), { version: 1, workspaces: [workspace] });
  await writeJson(home.path('data/config/news.json'), { enabled: false });
  const venue = await installFileVenue(home.root);
  await writeUTAsConfig(() => [venue.account('paper')], home.root);
  const [mcpPort] = await freePorts(1);
  const system = await startSystem(home.root, {
    PATH: `${home.path('bin')}:${process.env['PATH']}`,
    AGENTS_AT_WORK: home.path('agents'),
    BRIVORA_MCP_ENABLED: '1',
    BRIVORA_MCP_PORT: String(mcpPort),
  });
  const isReady = async () => {
    const { status } = await system.get('/api/trading/uta/paper/account');
    if (status !== 200) throw new Error(`The account answers ${status}`);
  };
  await eventually(isReady);
  const seen = new Set<string>();

  return {
    home,
    system,
    venue,
    isReady: () => eventually(isReady),
    /** Writes a file of the workspace. */
    async write(path: string, content: string) {
      await mkdir(dirname(join(workspace.dir, path)), { recursive: true });
      await writeFile(join(workspace.dir, path), content);
    },
    buy: (quantity: number, symbol: string) =>
      `nerith-uta order place --nerith-id 'paper|${symbol}' --action BUY --order-type MKT --total-quantity ${quantity}`,
    /** What was bought at the exchange, whatever the system knows of it. */
    bought: () => Object.fromEntries(Object.entries(venue.book().positions).map(([symbol, { quantity }]) => [symbol, quantity])),
    allow: (allowAiTrading: boolean) => system.put('/api/config/agent', { allowAiTrading }),
    /** Starts a run of its own; with `resumeId` in a Session that there is. */
    start: (more: { resumeId?: string } = {}) => system.post('/api/workspaces/desk/headless', { prompt: 'work', agent: 'claude', ...more }),

    /** The next agent that the system has started. */
    async nextAgent() {
      const file = await eventually(async () => {
        const name = (await readdir(home.path('agents'))).find((one) => one.endsWith('.json') && !seen.has(one));
        if (name === undefined) throw new Error('No agent was started');
        return name;
      });
      seen.add(file);
      const agent = JSON.parse(await readFile(home.path('agents', file), 'utf8')) as AgentAtWork;
      return {
        prompt: agent.prompt,
        end: (how: keyof typeof endings) => process.kill(agent.pid, endings[how]),
        /** Runs a line in its shell, which it gives up after `giveUpMs`. */
        async sh(line: string, { giveUpMs = 60_000 }: { giveUpMs?: number } = {}) {
          const shell = spawn('sh', ['-c', `exec 2>&1; ${line}`], {
            env: agent.env,
            cwd: workspace.dir,
            stdio: ['ignore', 'pipe', 'ignore'],
            timeout: giveUpMs,
          });
          const output = text(shell.stdout);
          const [status] = (await once(shell, 'close')) as [number | null];
          return { status, text: await output };
        },
      };
    },
    /** Calls a tool as a program that speaks MCP; gives its answer, the text of its error, or nothing when it has given up. */
    async mcp(name: string, args: object = {}, giveUpMs = 0): Promise<string> {
      const headers = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
      const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } });
      const signal = AbortSignal.timeout(giveUpMs || 60_000);
      const sent = fetch(`http://127.0.0.1:${mcpPort}/mcp`, { method: 'POST', headers, body, signal });
      const answer = await sent.then((response) => response.text()).catch(() => '');
      if (answer === '') return answer;
      const { result } = JSON.parse(/^data: (.*)$/m.exec(answer)?.[1] ?? answer) as { result: { content: { text: string }[] } };
      return result.content.map((block) => block.text).join('');
    },
    async [Symbol.asyncDispose]() {
      await system.stop();
      await home[Symbol.asyncDispose]();
    },
  };
}
