// What agents, pages, files and feeds can bring, honestly or not. None of it may hold up other users of the system.
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { mkdir, open, truncate } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { WebSocket } from 'ws';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import type { startRuntime } from './servers.ts';

type Answer = { status: number; body: Record<string, unknown> };

export interface Stage extends Awaited<ReturnType<typeof startRuntime>> {
  /** The directory of the workspace "desk". There is a "lab" too. */
  desk: string;
  call: (method: string, path: string, json?: unknown) => Promise<Answer>;
}

export interface HostileRow {
  name: string;
  /** Before the system starts. */
  prepare?: (place: { home: string; desk: string }) => Promise<unknown>;
  /** Whether it needs the trading accounts. */
  trades?: boolean;
  /** What the owner's page asks for meanwhile, if not for the version. */
  request?: string;
  /** Gives what came of it. */
  attack: (stage: Stage) => Promise<string>;
}

const summaryOf = ({ status, body }: Answer): string => `${status} ${JSON.stringify(body).slice(0, 70)}`;
const command =
  (program: string, tool: string, args: object) =>
  async ({ call }: Stage): Promise<string> =>
    summaryOf(await call('POST', `/cli/desk/${program}/invoke`, { tool, args }));
const get =
  (...paths: string[]) =>
  async ({ call }: Stage): Promise<string> =>
    [...new Set((await Promise.all(paths.map((path) => call('GET', path)))).map(summaryOf))].join(', ');

async function many(directory: string, count: number, content: (n: number) => [name: string, text: string | Uint8Array]): Promise<void> {
  await mkdir(directory, { recursive: true });
  for (let n = 0; n < count; n += 1) {
    const [name, text] = content(n);
    writeFileSync(join(directory, name), text);
  }
}

/** Runs a command in a terminal, and gives the page that shows it. */
async function openTerminal({ call, url }: Stage, line: string): Promise<WebSocket> {
  const { body } = await call('POST', '/api/workspaces/desk/sessions/spawn', { agent: 'shell' });
  const page = new WebSocket(
    `${url.replace('http', 'ws')}/api/workspaces/pty?session=${String(body['sessionId'])}&cols=80&rows=24&takeover=1`,
  );
  await once(page, 'message');
  page.send(Buffer.from(`${line}\r`));
  return page;
}

async function inUnwatchedTerminal(stage: Stage, line: string): Promise<void> {
  const page = await openTerminal(stage, line);
  await delay(100);
  page.close();
}

/** Opens a chat with an agent, and gives where it is. */
async function openChat({ call }: Stage, prompt: string): Promise<{ opened: Answer; path: string }> {
  const opened = await call('POST', '/api/workspaces/quick-chat', { surface: 'webpi', agent: 'claude', targetWsId: 'desk', prompt });
  const { sessionId } = (opened.body['session'] ?? {}) as { sessionId?: string };
  return { opened, path: `/api/workspaces/desk/sessions/${sessionId}/web` };
}

/** Has an order on paper prepared and approves it, so many times. Gives how long the longest approval took. */
async function approveOrders({ call }: Stage, account: string, times: number): Promise<number> {
  const wallet = `/api/trading/uta/${account}/wallet`;
  let longestMs = 0;
  for (let n = 0; n < times; n += 1) {
    const order = {
      nerithId: `${account}|AAPL`,
      action: 'BUY',
      orderType: 'LMT',
      totalQuantity: '1',
      lmtPrice: '95',
      commitMessage: 'Buy',
    };
    await call('POST', '/cli/desk/uta/invoke', { tool: 'placeOrder', args: order });
    const { pendingHash } = (await call('GET', `${wallet}/status`)).body;
    const began = performance.now();
    const { status, body } = await call('POST', `${wallet}/push`, { expectedPendingHash: pendingHash });
    longestMs = Math.max(longestMs, performance.now() - began);
    if (status !== 200) throw new Error(`The approval was refused: ${JSON.stringify(body)}`);
  }
  return longestMs;
}

/** Gives an agent that chats with the owner time for its answer. */
const inChat =
  (prompt: string) =>
  async (stage: Stage): Promise<string> => {
    const { opened } = await openChat(stage, prompt);
    await delay(6000);
    return summaryOf(opened);
  };

/** The conversation of the hostile agent. */
const KNOWN = '11111111-2222-4333-8444-555555555555';
const nestedPattern = encodeURIComponent('(?:(?:x*){5000}){5000}');

async function manyEvents({ home }: { home: string }): Promise<void> {
  const event = { type: 'runtime.turn.text', payload: { wsId: 'desk', text: 'word '.repeat(400) } };
  const state = join(home, 'workspaces/state');
  await mkdir(state, { recursive: true });
  await using file = await open(join(state, 'agent-runtime.jsonl'), 'w');
  for (let seq = 1; seq <= 100_000; seq += 1000) {
    const lines = Array.from({ length: 1000 }, (_, n) => `${JSON.stringify({ seq: seq + n, ts: seq + n, ...event })}\n`);
    await file.write(lines.join(''));
  }
}

export const hostileRows: readonly HostileRow[] = [
  { name: 'D1 an Issue of carriage returns', attack: command('workspace', 'issue_create', { title: 'big', what: '\r'.repeat(250_000) }) },
  {
    name: 'D1 a page edits an Issue into carriage returns',
    prepare: ({ desk }) => many(join(desk, '.nerith/issues'), 1, () => ['a.md', '---\ntitle: a\n---\nDo it']),
    attack: async ({ call }) => summaryOf(await call('PATCH', '/api/issues/desk/a', { what: `Do${'\r'.repeat(59_000)}it` })),
  },
  {
    name: 'D2 an agent that says much and then does much',
    attack: async ({ call }) => {
      const { body } = await call('POST', '/api/workspaces/desk/headless', { prompt: 'talk much', agent: 'claude' });
      for (;;) {
        const { body: runs } = await call('GET', `/api/headless/${String(body['taskId'])}`);
        if (!JSON.stringify(runs).includes('"running"')) return JSON.stringify(runs).slice(0, 70);
        await delay(200);
      }
    },
  },
  {
    name: 'D3 a program that asks its terminal and reads no answer',
    attack: async (stage) => {
      await inUnwatchedTerminal(stage, String.raw`stty raw -echo; timeout 5 yes $'\e[6n' | tr -d '\n'; cat > /dev/null`);
      await delay(9000);
      return 'asked for 5 s';
    },
  },
  {
    name: 'D4 paths to keep by the hundred thousand',
    attack: command('workspace', 'nerith_harness_upgrade', {
      apply: true,
      skill: 'nerith-uta',
      keepWorkspace: Array.from({ length: 500_000 }, () => 'a'),
      useTemplate: Array.from({ length: 500_000 }, () => 'b'),
    }),
  },
  {
    name: 'D6 Markdown full of links',
    prepare: ({ desk }) =>
      many(desk, 9, (n) => [
        `${n}.md`,
        Array.from({ length: 1_700_000 }, (_, link) => `[[${link % 1000}]]`)
          .join('')
          .padEnd(16 << 20, '[[1]]')
          .slice(0, 16 << 20),
      ]),
    attack: async (stage) => {
      await command('workspace', 'entity_upsert', { name: '1', type: 'topic', description: 'One' })(stage);
      return get('/api/entities')(stage);
    },
  },
  {
    name: 'D7 reports with a reference in every word',
    prepare: ({ desk }) => many(join(desk, 'r'), 21_900, (n) => [`${n}`, '']),
    attack: async (stage) => {
      const body = Array.from({ length: 21_900 }, (_, n) => `[[r/${n}]]`)
        .join('')
        .slice(0, 199_990);
      const sent = [];
      for (let n = 0; n < 3; n += 1) sent.push(await command('workspace', 'inbox_push', { body })(stage));
      return `${sent.at(-1)}; ${await get('/api/inbox/history')(stage)}`;
    },
  },
  {
    name: 'D8 pages of other sites that replay the office',
    prepare: manyEvents,
    attack: async ({ url }) => {
      const headers = { 'sec-fetch-site': 'cross-site', 'sec-fetch-mode': 'no-cors', 'sec-fetch-dest': 'image' };
      const asked = Array.from({ length: 12 }, async () => (await fetch(`${url}/api/office/floor?asOfSeq=1`, { headers })).status);
      return [...new Set(await Promise.all(asked))].join(', ');
    },
  },
  {
    name: 'D8 programs of this machine that replay the office',
    prepare: manyEvents,
    attack: get(...Array.from({ length: 12 }, () => '/api/office/floor?asOfSeq=1')),
  },
  {
    name: 'D9 a small file that unpacks to 500 MB',
    prepare: async ({ desk }) => {
      const packed = gzipSync(`{"schemaVersion":1,"files":{"a":[${'[],'.repeat(150_000_000)}[]]}}`);
      await many(join(desk, '.nerith/nerith-harness-upgrade'), 1, () => ['baseline.json.gz', packed]);
      const state = { schemaVersion: 1, template: 'nerith-harness', appliedVersion: '1', appliedAt: '' };
      writeFileSync(join(desk, '.nerith/nerith-harness-version.json'), JSON.stringify(state));
    },
    attack: get('/api/workspaces/desk/nerith-harness-upgrade'),
  },
  {
    name: 'D10 patterns that are costly to read',
    attack: get(...Array.from({ length: 6 }, (_, n) => `/api/bars?barId=yfinance%7C${[nestedPattern, nestedPattern, n].join('.')}`)),
  },
  {
    name: 'D11 Issues with thousands of settings',
    prepare: ({ desk }) => {
      const settings = Array.from({ length: 9500 }, (_, n) => `a${n}:`).join('\n');
      return many(join(desk, '.nerith/issues'), 10, (n) => [`${n}.md`, `---\ntitle: a\n${settings}\n---\nDo it`]);
    },
    attack: get('/api/issues'),
  },
  {
    name: 'D11 two thousand plain Issues',
    prepare: ({ desk }) =>
      many(join(desk, '.nerith/issues'), 2000, (n) => [`${n}.md`, `---\ntitle: Task ${n}\nstatus: todo\npriority: high\n---\nDo it`]),
    attack: get('/api/issues'),
  },
  { name: 'D12 the longest script', attack: command('data', 'calculateQuant', { script: '1+'.repeat(49_999) + '1' }) },
  { name: 'D12 a script of 4 MB', attack: command('data', 'calculateQuant', { script: '1+'.repeat(2_000_000) + '1' }) },
  {
    name: 'D13 a directory of 100,000 files',
    prepare: ({ desk }) => many(join(desk, 'data'), 100_000, (n) => [`${n}`, '']),
    attack: get('/api/workspaces/desk/files?path=data'),
  },
  {
    name: 'D14 taking over a workspace with a file of 4 TB',
    prepare: async ({ desk }) => {
      await many(join(desk, '../lab'), 1, () => ['data.bin', '']);
      await truncate(join(desk, '../lab/data.bin'), 4 * 2 ** 40);
    },
    attack: async (stage) => {
      const given = await Promise.race([get('/api/workspaces/desk/absorb/lab')(stage), delay(4000, 'no plan after 4 s')]);
      return given;
    },
  },
  {
    name: 'D20 descriptions of 4 MB',
    attack: async (stage) => {
      const sent = [];
      for (let n = 0; n < 8; n += 1) {
        sent.push(await command('workspace', 'entity_upsert', { name: `e${n}`, type: 'topic', description: 'x'.repeat(3_900_000) })(stage));
      }
      return `${sent.at(-1)}; ${await get('/api/entities')(stage)}`;
    },
  },
  {
    name: 'D21 50,000 notes',
    prepare: ({ desk }) => many(join(desk, 'notes'), 50_000, (n) => [`${n}.md`, `See [[gold]] and [[note ${n}]]`]),
    attack: async (stage) => {
      await command('workspace', 'entity_upsert', { name: 'gold', type: 'topic', description: 'Gold' })(stage);
      return get('/api/entities')(stage);
    },
  },
  {
    name: 'D15 fifty answered questions of long runs',
    prepare: async ({ home }) => {
      const state = join(home, 'workspaces/state');
      const step = { type: 'tool', id: 't', name: 'Read', status: 'completed', output: 'word '.repeat(1600) };
      const output = JSON.stringify({
        schemaVersion: 1,
        assistantText: 'Because',
        blocks: Array.from({ length: 280 }, () => step),
        metrics: {},
      });
      await many(join(state, 'headless-logs'), 50, (n) => [`run-${n}.structured.json`, output]);
      const inquiry = { subject: { kind: 'inbox', entryId: 'report' }, question: 'Why?' };
      const task = { resumeId: 'r', wsId: 'desk', agent: 'claude', prompt: 'Why?', status: 'done', startedAt: 1, inquiry };
      writeFileSync(
        join(state, 'headless-tasks.json'),
        JSON.stringify({ version: 1, tasks: Array.from({ length: 50 }, (_, n) => ({ taskId: `run-${n}`, ...task })) }),
      );
    },
    attack: async (stage) => `${await get('/api/inquiries/inbox/report')(stage)} ${await get('/api/inquiries/inbox/report')(stage)}`,
  },
  {
    name: 'D17 four thousand wrong logins',
    attack: async ({ call }) => {
      const answers = Array.from({ length: 4000 }, async () => (await call('POST', '/api/auth/login', { token: 'guess' })).status);
      await delay(300);
      const began = performance.now();
      await call('GET', '/api/workspaces');
      const ms = Math.round(performance.now() - began);
      return `${[...new Set(await Promise.all(answers))].join(', ')}; the list of workspaces took ${ms} ms`;
    },
  },
  {
    name: 'D25 characters that combine without end',
    attack: async (stage) => {
      await inUnwatchedTerminal(stage, String.raw`timeout 20 yes $(printf '\u0301%.0s' $(seq 500)) | tr -d '\n'`);
      await delay(21_000);
      return 'written for 20 s';
    },
  },
  {
    name: 'a request of nothing but names',
    attack: async (stage) => {
      const args = Object.fromEntries(Array.from({ length: 350_000 }, (_, n) => [`k${n}`, 1]));
      return command('workspace', 'issue_create', args)(stage);
    },
  },
  {
    name: 'comments and settings of 60 MB',
    prepare: async ({ desk }) => {
      const names = `{"version":1,"issueId":"a","comments":[${'{},'.repeat(20_000_000)}{}]}`;
      await many(join(desk, '.nerith/issues'), 2, (n) => (n === 0 ? ['a.md', '---\ntitle: a\n---\nDo it'] : ['a.comments.json', names]));
      await many(join(desk, '.nerith'), 3, (n) => [
        ['workspace.json', 'nerith-harness.json', 'sticker-transaction.json'][n] ?? '',
        names.slice(0, 15_000_000),
      ]);
    },
    attack: get('/api/issues/desk/a', '/api/workspaces', '/api/workspaces/desk/nerith-harness'),
  },
  {
    name: 'A3 a path that leads up 80,000 times',
    attack: command('workspace', 'issue_show', { id: '../'.repeat(80_000) }),
  },
  {
    name: 'A4 thousands of connections',
    attack: async ({ url }) => {
      const { hostname: host, port } = new URL(url);
      const sockets = Array.from({ length: 3000 }, () => connect({ host, port: Number(port) }).on('error', () => undefined));
      for (const socket of sockets) socket.write(`GET /api/version?currentOnly=1 HTTP/1.1\r\nhost: ${host}:${port}\r\n\r\n`);
      await Promise.all(sockets.map((socket) => once(socket, 'data').catch(() => undefined)));
      for (const socket of sockets) socket.destroy();
      return 'all were answered';
    },
  },
  {
    name: 'A5 questions about an Issue with a name of 240,000 characters',
    attack: async (stage) => {
      const args = { issueId: 'x'.repeat(240_000), prompt: 'Why?' };
      let answer = '';
      for (let n = 0; n < 40; n += 1) answer = await command('workspace', 'conversation_ask', args)(stage);
      return `${answer}; ${await get('/api/office/floor')(stage)}`;
    },
  },
  {
    name: 'A6 the state of the stickers, with millions of values',
    prepare: ({ desk }) => many(join(desk, '.nerith'), 1, () => ['stickers.json', `{"a":[${'[],'.repeat(5_400_000)}[]]}`]),
    attack: get('/api/workspaces/stickers'),
  },
  { name: 'A8 an agent that answers with one line of 180 MB', attack: inChat('one line') },
  { name: 'A9 an answer of 60,000 blocks', attack: inChat('many blocks') },
  {
    name: 'A10 a conversation of 300 MB, and a page that shows it',
    attack: async (stage) => {
      const { path } = await openChat(stage, 'talk 300 MB');
      for (;;) {
        await delay(1000);
        const { status, body } = await stage.call('GET', path);
        const { phase } = (body['snapshot'] ?? {}) as { phase?: string };
        if (phase !== 'working') return `${status}, the page gets ${(JSON.stringify(body).length / 1e6).toFixed(0)} MB`;
      }
    },
  },
  {
    name: 'A11 20,000 questions of one agent at once',
    attack: async ({ url }) => {
      const { hostname: host, port } = new URL(url);
      const body = JSON.stringify({ tool: 'conversation_ask', args: { resumeId: 'resume-nobody', prompt: 'Why?' } });
      const head = `POST /cli/desk/workspace/invoke HTTP/1.1\r\nhost: ${host}:${port}\r\ncontent-type: application/json\r\ncontent-length: ${body.length}`;
      const sockets = Array.from({ length: 20 }, () => connect({ host, port: Number(port) }));
      const answers = sockets.map(async (socket) => {
        socket.write(`${head}\r\n\r\n${body}`.repeat(1000));
        let answered = 0;
        for await (const data of socket) {
          answered += (data as Buffer).toString('latin1').split('HTTP/1.1 ').length - 1;
          if (answered >= 1000) break;
        }
        return answered;
      });
      return `${(await Promise.all(answers)).reduce((sum, count) => sum + count)} answers`;
    },
  },
  {
    name: 'A12 a message to a terminal of nothing but brackets',
    attack: async (stage) => {
      const page = await openTerminal(stage, 'cat');
      const closed = once(page, 'close');
      page.send(`{"type":"resize","cols":[${'[],'.repeat(30_000_000)}[]]}`);
      const [code] = await Promise.race([closed, delay(8000, ['taken'])]);
      return String(code);
    },
  },
  {
    name: 'A13 a gigabyte of keys for a program that reads none',
    attack: async (stage) => {
      const page = await openTerminal(stage, 'stty raw -echo; sleep 1000');
      const closed = once(page, 'close');
      const keys = Buffer.alloc(1 << 20, 'x');
      let sent = 0;
      const send = (async () => {
        for (; sent < 1000 && page.readyState === page.OPEN; sent += 1) {
          await Promise.race([new Promise((done) => page.send(keys, done)), closed]);
        }
      })();
      await Promise.race([send, delay(8000)]);
      return `${sent} MB were taken`;
    },
  },
  {
    name: 'A14 a transcript with a line of 180 MB',
    prepare: async ({ home }) => {
      const project = join(home, '.claude/projects/other');
      const line = { type: 'user', uuid: 'a', parentUuid: null, message: { role: 'user', content: 'Hello' } };
      await many(project, 1, () => [`${KNOWN}.jsonl`, `${JSON.stringify(line)}\n{"uuid":"b","content":[${'[],'.repeat(60_000_000)}[]]}\n`]);
    },
    attack: async (stage) => {
      const { opened } = await openChat(stage, 'short');
      const { sessionId } = opened.body['session'] as { sessionId: string };
      await delay(1000);
      await stage.call('POST', `/api/workspaces/desk/sessions/${sessionId}/pause`);
      return summaryOf(await stage.call('POST', `/api/workspaces/desk/sessions/${sessionId}/web/open`));
    },
  },
  {
    name: 'A15 a terminal that changes its size 100,000 times',
    attack: async (stage) => {
      const page = await openTerminal(stage, 'seq 1 20000; cat');
      await delay(500);
      for (let n = 1; n < 100_000; n += 1) page.send(JSON.stringify({ type: 'resize', cols: n % 1000 || 1, rows: (n * 7) % 1000 || 1 }));
      await delay(5000);
      return 'done';
    },
  },
  {
    name: 'A16 three thousand names, each in hundreds of notes',
    prepare: async ({ home, desk }) => {
      const names = Array.from({ length: 3000 }, (_, n) => `e${n}`);
      await many(join(desk, 'notes'), 300, (n) => [`${n}.md`, names.map((name) => `[[${name}]]`).join(' ')]);
      const lines = names.map((name) => JSON.stringify({ name, type: 'topic', description: 'One', createdAt: 1 }));
      await many(join(home, 'data/entities'), 1, () => ['entities.jsonl', lines.join('\n')]);
    },
    attack: get('/api/entities', '/api/entities/relationships/graph'),
  },
  {
    name: 'A17 an exchange with six hundred coins in its wallet',
    trades: true,
    request: '/api/simulator/utas',
    prepare: async ({ home }) => {
      const venue = await installFileVenue(home);
      venue.setPositions(Object.fromEntries(Array.from({ length: 600 }, (_, n) => [`C${n}`, { quantity: '1', avgCost: '1' }])));
      await writeUTAsConfig(() => [venue.account('coins')], home);
    },
    attack: get('/api/trading/uta/coins/positions'),
  },
  {
    name: 'A18 comments as long as reports',
    prepare: ({ desk }) => many(join(desk, '.nerith/issues'), 1, () => ['a.md', '---\ntitle: a\n---\nDo it']),
    attack: async (stage) => {
      const comment = command('workspace', 'issue_comment', { id: 'a', text: 'word '.repeat(40_000) });
      let answer = '';
      for (let n = 0; n < 120; n += 1) answer = await comment(stage);
      return `${answer}; ${await get('/api/issues/desk/a')(stage)}`;
    },
  },
  {
    name: 'approvals beside agents at full output',
    trades: true,
    attack: async (stage) => {
      const { body: account } = await stage.call('POST', '/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
      const id = String(account['id']);
      const aloneMs = await approveOrders(stage, id, 10);
      const page = await openTerminal(stage, 'yes');
      let drawnAt = 0;
      page.on('message', ({ length: bytes }: Buffer, isBinary) => {
        if (!isBinary) return;
        drawnAt = Math.max(drawnAt, performance.now()) + bytes / 8000; // as fast as a browser
        setTimeout(() => page.send(JSON.stringify({ type: 'drawn', bytes })), Math.max(0, drawnAt - performance.now()));
      });
      const { path } = await openChat(stage, 'talk 20 MB');
      await stage.call('POST', '/api/workspaces/desk/headless', { prompt: 'talk much', agent: 'claude' });
      const reading = (async () => {
        for (let n = 0; n < 5; n += 1) await stage.call('GET', path);
      })();
      const besideMs = await approveOrders(stage, id, 10);
      await reading;
      page.close();
      return `the slowest of ten took ${besideMs.toFixed(0)} ms, alone ${aloneMs.toFixed(0)} ms`;
    },
  },
];
