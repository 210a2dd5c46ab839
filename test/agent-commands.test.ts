// The commands on the agents' PATH, as an agent runs them.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { listen } from '#src/core/listen.ts';
import { cliBinPath } from '#src/core/paths.ts';
import { defineTool } from '#src/core/tool-center.ts';
import { findExecutableOnPath } from '#src/workspaces/launch/agent-detection.ts';
import { ptyBackend } from '#src/workspaces/terminal/pty-backend.ts';
import { publishCliEndpoint } from '#src/server/cli-endpoint.ts';
import { project, toolWorkspaces } from './tool-workspaces.ts';
import { rootsIn } from './roots.ts';

const programs = cliBinPath(join(import.meta.dirname, '..'));

/** Gives back what it was given. */
const echo = defineTool({
  description: 'Says it again.\nAll of it.',
  inputSchema: z
    .object({
      body: z.string().optional().describe('What to say'),
      lmtPrice: z.string().nullable().optional(),
      start_date: z.string().optional(),
      count: z.int().default(1).describe('How often'),
      taskId: z.array(z.string()).optional(),
      when: z.discriminatedUnion('kind', [z.object({ kind: z.literal('at'), at: z.string() })]).optional(),
      effort: z.enum(['low', 'high']).nullable().optional(),
      stop: z.object({ price: z.string(), limitPrice: z.string() }).optional(),
      side: z.enum(['BUY', 'SELL']).optional(),
      apply: z.boolean().default(false),
      self: z.union([z.boolean(), z.stringbool()]).optional(),
    })
    .meta({ examples: [{ body: "it's", count: 2 }] }),
  // The result is what the schema made of the flags, defaults included: with no flags at all it is
  // count 1 and apply false.
  execute: (args) => args,
});

const answer = (result: unknown) => defineTool({ inputSchema: z.object({}), execute: () => result });

/**
 * Serves the command gateway over a real socket in a temporary home, with tools that each end in a
 * different way, and gives `run`, which starts one command against it as a process of its own.
 */
async function openCommands() {
  const opened = await toolWorkspaces({
    factories: [
      {
        name: 'session_signature',
        // Gives back the origin out of the request's context, not out of an argument, so the
        // output shows whom the server takes the caller for.
        build: ({ origin }) => defineTool({ inputSchema: z.object({}), execute: () => ({ ok: true, origin }) }),
      },
    ],
    service: { nerithHarnessUpgrades: { upgradeNotice: async () => 'There are newer skills.' } as never },
  });
  // The message carries an escape character. The status test expects `[2J` on stderr without it.
  const broken = defineTool({ inputSchema: z.object({}), execute: () => Promise.reject(new Error('no feed \u001B[2J')) });
  // 1 << 20 is 1,048,576 characters, far more than a pipe usually buffers. A command that exits
  // before its output has drained would cut the text short.
  const much = answer({ content: [{ type: 'text', text: 'x'.repeat(1 << 20) }] });
  // A row takes 30 characters as JSON, so 500 of them with commas and brackets make 15,501, nearly
  // twice the 8000 at which output is cut unless --all is given.
  const history = answer(Array.from({ length: 500 }, () => ({ symbol: 'AAPL', side: 'buy' })));
  // U+009B starts a control sequence in a single character and U+007F is delete. JSON leaves both
  // unescaped, so they would reach a terminal as they are.
  const hostile = answer({ headline: 'Gold \u009B2J\u007F falls' });
  const tools = { echo, refuse: answer({ ok: false, error: 'no' }), fail: answer({ error: 'offline' }), broken, much, hostile, history };
  // The keys are the tool names that the command lines lead to: `contract quote` ends at getQuote,
  // `order list` at getOrders, `board get` at marketGetBoard. A renamed key would leave its
  // command without a tool.
  const commands = {
    getQuote: tools.echo,
    getAccount: tools.refuse,
    listUTAs: tools.fail,
    getPortfolio: tools.broken,
    getOrders: tools.much,
    getMarketClock: tools.hostile,
    orderHistory: tools.history,
    marketGetBoard: defineTool({ inputSchema: z.object({ board: z.string() }), execute: () => undefined }),
  };
  opened.toolCenter.register(commands, 'group');
  const socket = opened.home.path('tools.sock');
  const server = await listen(new Hono().route('/cli', opened.gateway.cli), { path: socket });
  // The address has the shape that Git's shell on Windows gives to `/cli`. The help test sees that
  // the requests still go to `/cli/desk/uta/manifest`.
  const launch: Record<string, string> = { ...opened.launch, BRIVORA_TOOL_SOCKET: socket, BRIVORA_TOOL_URL: 'C:/Program Files/Git/cli' };

  async function run(line: readonly string[], { env = launch, input = '' }: { env?: Record<string, string>; input?: string } = {}) {
    const [program = '', ...args] = line;
    // No shell comes between, so the arguments arrive as written, and nothing of the tester's own
    // environment is passed on. Node refuses to start when NODE_OPTIONS holds an unknown option,
    // and the proxy address leads nowhere, so a command succeeds only if it keeps both from taking
    // effect.
    const child = spawn(join(programs, program), args, {
      env: {
        PATH: '/usr/bin:/bin',
        BRIVORA_NODE: process.execPath,
        NODE_OPTIONS: '--no-such-option',
        HTTP_PROXY: 'http://127.0.0.1:1',
        ...env,
      },
    });
    // Closes stdin even when there is no input; a command that reads from `-` would otherwise wait
    // for its end.
    child.stdin.end(input);
    // Reading starts before the wait for 'close'. That event comes once the streams have ended,
    // and a child blocked on a full pipe would never get there.
    const output = Promise.all([text(child.stdout), text(child.stderr)]);
    const [status] = (await once(child, 'close')) as [number];
    const [out, err] = await output;
    return { status, out, err };
  }
  return {
    home: opened.home,
    socket,
    launch,
    run,
    // Runs at the end of each `await using` scope, also when an expectation in it has failed.
    async [Symbol.asyncDispose]() {
      server.close();
      await opened[Symbol.asyncDispose]();
    },
  };
}

test('flags become arguments, whatever characters they hold', async () => {
  await using commands = await openCommands();
  // Begins with a dash, which must not make it a flag, and ends with a line end, which must
  // survive both as an argument and from stdin.
  const body = '- & | < > ^ % ! "quoted" \'it\' $HOME `x` 中文\n';
  const when = { kind: 'at', at: '2026-01-01T00:00:00.000Z' };
  const quote = ['nerith-uta', 'contract', 'quote'];
  // The schema decides how a text is read: `0.10` stays text while `3` becomes a number, `null`
  // becomes null where the field allows it, and a repeated --task-id gathers a list in which `7`
  // stays text. `--` right after a flag is its value, `--body=a=b` splits at the first equals
  // sign, and `buy` finds `BUY`. With `-file`, a text keeps its last line end, while an object or
  // a list is parsed as JSON.
  const cases: [flags: string[], args: object, input?: string][] = [
    [['--body', body, '--lmt-price', '0.10', '--start-date', '--', '--count', '3'], { body, lmtPrice: '0.10', start_date: '--', count: 3 }],
    [
      ['--lmt-price', 'null', '--task-id', 'a', '--task-id', '7', '--apply', '--self'],
      { lmtPrice: null, taskId: ['a', '7'], apply: true, self: true },
    ],
    [
      ['--when', JSON.stringify(when), '--apply', 'false', '--side', 'buy', '--body=a=b', '--startDate', '1'],
      { when, apply: false, side: 'BUY', body: 'a=b', start_date: '1' },
    ],
    [['--body', '"Buy\\nthe dip"', '--lmt-price', '"1"'], { body: '"Buy\\nthe dip"', lmtPrice: '"1"' }],
    [['--body-file', '-', '--taskId', '["a","b"]'], { body, taskId: ['a', 'b'] }, body],
    [['--when-file', '-'], { when }, `${JSON.stringify(when)}\n`],
    [['--task-id-file', '-'], { taskId: ['a', 'b'] }, '["a","b"]\n'],
  ];
  for (const [flags, args, input = ''] of cases) {
    const { status, out } = await commands.run([...quote, ...flags], { input });
    // The defaults come first, so a case overrides them only where it names the field: count 3
    // replaces count 1.
    expect([status, JSON.parse(out)]).toEqual([0, { apply: false, count: 1, ...args }]);
  }
});

test('on Windows, where a batch file starts each command, the help names what `cmd` takes out of a text', async () => {
  for (const program of ['nerith', 'nerith-workspace', 'nerith-uta', 'helmspar']) {
    // Told that it runs on Windows, the lookup has to find the batch file, not the file without an
    // ending that `run` starts.
    const path = findExecutableOnPath(program, { env: { PATH: programs }, platform: 'win32' });
    expect(path).toBe(join(programs, `${program}.cmd`));
  }
  await using commands = await openCommands();
  const asWindows = join(import.meta.dirname, 'other-system.mjs');
  const node = commands.home.path('node');
  // BRIVORA_NODE names the program that runs the commands. This script takes its place, loads one
  // more module before the command's own code and hands the arguments on unchanged; through `exec`
  // the status remains that of Node.
  await writeFile(node, `#!/bin/sh\nexec '${process.execPath}' --import '${asWindows}' "$@"\n`, { mode: 0o755 });
  const env = { ...commands.launch, BRIVORA_NODE: node, AS_PLATFORM: 'win32' };
  const { out } = await commands.run(['nerith-uta', 'contract', 'quote', '--help'], { env });
  expect(out).toContain('any of & | < > ^ % " or a line end in it, can come from a file');
});

test('help comes step by step from what the system offers, and warnings beside it', async () => {
  await using commands = await openCommands();
  const debugged = await commands.run(['nerith-uta', '--help'], { env: { ...commands.launch, BRIVORA_CLI_DEBUG: '1' } });
  expect(debugged).toMatchObject({ status: 0, out: expect.stringMatching(/^ {2}contract {2}Resolve broker/m) });
  // The notice belongs on stderr, so a program that reads stdout never has to tell it from the
  // result.
  expect(debugged.err).toMatch(/^There are newer skills\.$/m);
  expect(debugged.err).toMatch(/^GET \/cli\/desk\/uta\/manifest: 200 /m);
  // The debug lines name the request and its status, but must not give away the value by which a
  // caller is known.
  expect(debugged.err).not.toContain(commands.launch['BRIVORA_CALLER']);
  // The list of commands takes the first line of a description; the second one, `All of it.`,
  // appears in the help of the command itself.
  expect((await commands.run(['nerith-uta', 'contract'])).out).toMatch(/^ {2}quote {2}Says it again\.$/m);
  // --help wins although --body is given: the tool is described and not run.
  const { out } = await commands.run(['nerith-uta', 'contract', 'quote', '--body', 'x', '--help']);
  expect(out).toContain('All of it.');
  expect(out).toMatch(/^ {2}--start-date +\(string\)$/m);
  expect(out).toMatch(/^ {2}--effort +\(one of low, high or null\)$/m);
  expect(out).toMatch(/^ {2}--stop +\(object with price, limitPrice\)$/m);
  // The example is made from the schema's metadata and can be pasted into a shell: the single
  // quote closes, an apostrophe follows in double quotes, and the single quote opens again.
  expect(out).toContain(`nerith-uta contract quote --body 'it'"'"'s' --count 2`);
});

test('the status tells how a command ended, and much output arrives whole', async () => {
  await using commands = await openCommands();
  const gone = { ...commands.launch, BRIVORA_TOOL_SOCKET: '/nowhere' };
  // Status 0 is a result, 1 a tool that reported an error or threw, 2 a line that names no command
  // or breaks its flags, and 3 a system that could not be reached. The last two cases differ: in
  // one a socket is named but nobody answers there, in the other the home holds no word of a
  // running system.
  const cases: [line: string, status: number, out: RegExp, err: RegExp, env?: Record<string, string>][] = [
    ['nerith signature show', 0, /resume-ada/, /^There are newer/],
    ['nerith-uta order list', 0, /^x{1048576}\n$/, /newer/],
    ['nerith-uta order history', 0, /^.{7900,8000}\n$/, /Cut to 8000 characters\. rows: the first \d+ of 500\. Add --all/],
    ['nerith-uta order history --all', 0, /^\[(\{"symbol":"AAPL","side":"buy"\},?){500}\]\n$/, /newer/],
    ['nerith-uta account info', 1, /"ok":false/, /newer/],
    ['nerith-uta account list', 1, /offline/, /newer/],
    ['nerith-uta account portfolio', 1, /^$/, /Error: no feed \[2J$/m],
    ['nerith peer list', 2, /^$/, /peer works in a workspace only, or is switched off .* There are: signature/],
    ['nerith-uta account nothing', 2, /^$/, /There are: list, info, portfolio/],
    ['nerith-uta contract quote --no', 2, /^$/, /no flag --no\. The flags are: --body, --lmt-price/],
    ['nerith-uta contract quote --body', 2, /^$/, /--body needs a value/],
    ['nerith-uta contract quote --count x', 2, /^$/, /Validation failed\ncount: .*\n--count: How often \(integer\)$/m],
    ['helmspar board get', 2, /^$/, /There must be --board\. The flags are: --board, --all/],
    ['nerith-uta account list', 3, /^$/, /Brivora does not answer/, gone],
    ['nerith-uta account list', 3, /^$/, /Brivora is not running/, { BRIVORA_HOME: '/nowhere' }],
  ];
  // The commands run side by side against one server. Where a case has no environment, `env && {
  // env }` is undefined and `run` falls back to its defaults.
  const ended = await Promise.all(cases.map(([line, , , , env]) => commands.run(line.split(' '), env && { env })));
  for (const [index, { status, out, err }] of ended.entries()) {
    const [line, expected, shown, said] = cases[index]!;
    // The line stands on both sides so that a failure names the command.
    expect([line, status]).toEqual([line, expected]);
    expect(out).toMatch(shown);
    expect(err).toMatch(said);
  }
  // 5 << 20 is 5,242,880 characters, more than the 4 MB that are taken.
  const tooLong = await commands.run(['nerith-uta', 'contract', 'quote', '--body-file', '-'], { input: 'x'.repeat(5 << 20) });
  expect(tooLong).toMatchObject({ status: 1, err: expect.stringContaining('at most 4 MB') });
});

test('outside of a workspace the data home tells where to ask, and a reader that has seen enough disturbs nothing', async () => {
  await using commands = await openCommands();
  // Leaves word of the socket in the data home, so that BRIVORA_HOME alone is enough to find it.
  await publishCliEndpoint(rootsIn(commands.home.root), project, '/cli', commands.socket);
  const env = { BRIVORA_HOME: commands.home.root };
  // The mask drops the bits for the file type. What is left lets the owner read and write, and
  // nobody else.
  expect((await stat(commands.socket)).mode & 0o777).toBe(0o600);
  expect(await commands.run(['nerith-uta', 'contract', 'quote', '--count', '2'], { env })).toMatchObject({ status: 0, err: '' });
  expect((await commands.run(['nerith-workspace'], { env })).out).toMatch(/^Only in a workspace, .*: peer, conversation, inbox/m);
  // `head` closes the pipe after three characters of a megabyte, so the command's later writes
  // fail. It has to take that as the end and leave stderr empty.
  const child = spawn('/bin/sh', ['-c', `"${programs}/nerith-uta" order list | head -c 3`], {
    env: { ...env, PATH: '/usr/bin:/bin', BRIVORA_NODE: process.execPath },
  });
  expect([await text(child.stdout), await text(child.stderr)]).toEqual(['xxx', '']);
});

test('a result cannot steer the terminal that shows it, and is unchanged for a program that reads it', async () => {
  await using commands = await openCommands();
  const line = ['nerith-uta', 'market', 'clock'];
  // Here stdout is a pipe, so both control characters must still be in the text.
  expect((await commands.run(line)).out).toBe('{"headline":"Gold \u009B2J\u007F falls"}\n');
  // `/usr/bin/env` looks the command up by its name, so the PATH must contain the folder of the
  // commands.
  const env = { PATH: `${programs}:/usr/bin:/bin`, BRIVORA_NODE: process.execPath, ...commands.launch };
  // On a pseudo-terminal the command finds that stdout is a terminal and leaves both characters
  // out; of the sequence only the plain text `2J` remains.
  const terminal = ptyBackend.spawn('/usr/bin/env', line, { cols: 80, rows: 24, cwd: commands.home.root, env });
  const shown: Buffer[] = [];
  terminal.onData((chunk) => shown.push(chunk));
  await new Promise((resolve) => terminal.onExit(resolve));
  expect(Buffer.concat(shown).toString()).toContain('{"headline":"Gold 2J falls"}');
});
