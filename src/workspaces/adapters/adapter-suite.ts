// What holds for every agent, whatever its program. Each adapter's own test runs this and adds what only its program has.
import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { inspect } from 'node:util';
import { temporarySibling } from '@corvask/base/atomic-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import { isAgentRuntime } from '../adapter-registry.ts';
import type { AdapterLaunchContext, CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';

/**
 * What an adapter's own test hands over. The lines of `run` have to be JSON one by one, because
 * `damaged` parses each of them. Without `ownConfig` the tests about provider files are left out.
 */
export interface AdapterCase {
  /** The adapter of a user with this home directory. */
  create: (home: string) => CliAdapter;
  /** A recorded headless run, and what it says. */
  run: { lines: readonly string[]; agentSessionId: string; answer: string; events: readonly HeadlessOutputEvent[] };
  /** The owner's own configuration in a workspace, by path, for programs that the system writes a provider for. */
  ownConfig?: Readonly<Record<string, string>>;
}

/**
 * A text that occurs nowhere else, so finding it in a file, an argument or an error means that the
 * key got there.
 */
const SECRET = 'key-that-nobody-may-see';

/**
 * Texts that a program or a shell could take for something other than a prompt: options, a file
 * reference, a command, quotes.
 */
const prompts = {
  'an option': '--help',
  'a short option': '-v',
  'a list': '- do this\n- and that',
  'a setting': '-cmodel="other"',
  'a file': '@secrets.txt',
  'a command': '$(reboot) `reboot` ; reboot',
  quotes: `say "it's" \\ 'so'`,
  'a very long text': 'long '.repeat(20_000),
};

export function describeAdapter({ create, run, ownConfig }: AdapterCase): void {
  // For the tests that only compose commands or decode lines. Those that look into a home create
  // an adapter of their own with a temporary one.
  const adapter = create('/home/nobody');
  const { capabilities } = adapter;
  const context: AdapterLaunchContext = { cwd: '/work/space', env: { VD_WS_ID: 'ws', BRIVORA_MCP_URL: 'http://127.0.0.1:1/mcp' } };

  test('has what its capabilities promise', () => {
    expect(isAgentRuntime(adapter)).toBe(true);
    // Compared as equal, so that a method without its capability fails as well as a capability
    // without its method.
    expect(adapter.composeHeadlessCommand !== undefined).toBe(capabilities.headless === true);
    expect(adapter.composeWebCommand !== undefined).toBe(capabilities.web !== undefined);
    expect(adapter.transcriptDir !== undefined).toBe(capabilities.transcriptDiscovery === 'fs-watch');
    expect(adapter.listOnDisk !== undefined).toBe(capabilities.transcriptDiscovery === 'subprocess');
    expect(adapter.models !== undefined && adapter.readSessionTitle !== undefined).toBe(true);
  });

  describe('a prompt that looks like', () => {
    test.for(Object.entries(prompts))('%s reaches the program as a prompt', ([, prompt]) => {
      // A fresh run, the last conversation where the program can resume it, and a certain one:
      // each may build its arguments in another way.
      const resumes = [undefined, ...(capabilities.resumeLast ? (['last'] as const) : []), { agentSessionId: 'session' }];
      const runs = resumes.map(
        (resume) => adapter.composeHeadlessCommand?.(['agent'], { ...context, ...(resume && { resume }) }, prompt) ?? [],
      );
      // A run that reads its prompt tells nobody of it.
      if (adapter.readsPrompt) expect(runs.flat().filter((argument) => argument.endsWith(prompt))).toEqual([]);
      // Such a program gets its prompt by another way than the arguments, so only its interactive
      // command is left to look through.
      const withPrompt = adapter.readsPrompt ? [] : runs;
      for (const command of [adapter.composeCommand(['agent'], { ...context, initialPrompt: prompt }), ...withPrompt]) {
        // Looks at the end of an argument, as a prompt may be joined to its option, in the form
        // `--prompt=text`. Index 0 would be the program itself, and -1 means that the prompt was
        // split or changed.
        const index = command.findIndex((argument) => argument.endsWith(prompt));
        expect(index, 'the prompt is one whole argument').toBeGreaterThan(0);
        // An argument that is nothing but the prompt must not be taken for an option.
        if (prompt.startsWith('-') && command[index] === prompt) expect(command.slice(0, index)).toContain('--');
      }
    });
  });

  test('no command line holds the key, and no launch needs it twice', () => {
    const { wirePreference = [], directVendors = [] } = capabilities.aiProvider ?? {};
    // One round for each wire shape and one without a shape for each direct vendor: two shapes and
    // one vendor make three rounds.
    for (const wireShape of [...wirePreference, ...directVendors.map(() => undefined)]) {
      const runtime: ResolvedSessionRuntime = {
        binding: {
          version: 1,
          credential: { source: 'vault', credentialSlug: 'slug', wireShape },
          model: 'model',
          reasoningEffort: 'high',
        },
        ai: { baseUrl: 'https://endpoint.example', apiKey: SECRET, model: 'model', wireShape, reasoningEffort: 'high' },
      };
      const projection = adapter.sessionRuntime?.project(context, runtime);
      // The key has to be in the environment, which also shows that the search below looks for a
      // key that was really handed over.
      expect(JSON.stringify(projection?.env)).toContain(SECRET);
      const launch = { ...context, ...(projection && { sessionRuntime: projection }) };
      const commands = [
        adapter.composeCommand(['agent'], launch),
        adapter.composeHeadlessCommand?.(['agent'], launch, 'prompt'),
        adapter.composeWebCommand?.(['agent'], { ...launch, resume: { agentSessionId: 'session' } }),
      ];
      // Other users of a machine can often read the command lines of its processes, so the key
      // must be in none of the three.
      expect(JSON.stringify(commands)).not.toContain(SECRET);
    }
  });

  test('the Web surface refuses to guess which conversation to open', () => {
    if (adapter.composeWebCommand)
      expect(() => adapter.composeWebCommand?.([], { ...context, resume: 'last' })).toThrow(/Web surface requires a concrete /);
  });

  test('decodes a recorded run', () => {
    // A run may say several things on its way, and only the last one has to be the answer.
    const answers = run.lines.map((line) => adapter.extractHeadlessAssistantText?.(line)).filter((text) => text !== undefined);
    // The first line that names a session decides; the lines before it may name none.
    expect(run.lines.map((line) => adapter.extractHeadlessSessionId?.(line)).find((id) => id !== undefined)).toBe(run.agentSessionId);
    expect(answers.at(-1)).toBe(run.answer);
    expect(run.lines.flatMap((line) => adapter.extractHeadlessOutputEvents?.(line) ?? [])).toEqual(run.events);
  });

  test('takes any other output for no news', () => {
    // Lines that are no JSON, JSON that is no object, and the recorded lines with one value wrong.
    // What the decoders return for them is left open: they only must not throw.
    const foreign = ['', 'Welcome!', '{', 'null', '1', '"text"', '[]', '[null]', '{}', ...run.lines.flatMap(damaged)];
    for (const line of foreign) {
      expect(() => {
        adapter.extractHeadlessSessionId?.(line);
        adapter.extractHeadlessAssistantText?.(line);
        adapter.extractHeadlessOutputEvents?.(line);
        adapter.keepHeadlessDiagnosticLine?.(line);
      }, line).not.toThrow();
    }
  });

  test('finds nothing in an empty home', async () => {
    await using home = await tempHome({ 'workspace/file': '' });
    const own = create(home.path('home'));
    expect(await own.readSessionTitle?.(home.path('workspace'), '00000000-0000-4000-8000-000000000000')).toBeUndefined();
    expect((await own.listOnDisk?.(home.path('workspace'))) ?? []).toEqual([]);
  });

  if (ownConfig !== undefined) describeProviderFiles(create, ownConfig);
}

/**
 * Only the `anthropic` shape is given an `authMode`.
 */
const provider = (wireShape: WorkspaceAiCred['wireShape']): WorkspaceAiCred => ({
  baseUrl: 'https://endpoint.example/v1',
  apiKey: SECRET,
  model: 'model',
  wireShape,
  ...(wireShape === 'anthropic' && { authMode: 'bearer' }),
});
/**
 * Writing this takes the provider out of the workspace again.
 */
const nothing: WorkspaceAiCred = { baseUrl: null, apiKey: null, model: null };

function describeProviderFiles(create: AdapterCase['create'], ownConfig: Readonly<Record<string, string>>): void {
  // Makes a temporary home for the user and a workspace beside it. The `.git/info/exclude` file is
  // there from the start, so an adapter finds a place for its ignore rules even in tests that do
  // not run git.
  async function workspace(files: Readonly<Record<string, string>> = {}) {
    const home = await tempHome({ 'home/file': '', 'ws/.git/info/exclude': '', ...prefixed('ws/', files) });
    const adapter = create(home.path('home'));
    const { defaultWire } = adapter.capabilities.aiProvider ?? {};
    // The spread brings along the disposer that `await using` needs in the tests.
    return {
      ...home,
      cwd: home.path('ws'),
      // Async, so that it gives a promise even for an adapter with nothing to prepare.
      prepare: async () => adapter.lifecycle?.prepareWorkspace?.({ wsId: 'ws', cwd: home.path('ws'), launcherRepoRoot: '/' }),
      write: () => adapter.writeAiConfig?.(home.path('ws'), provider(defaultWire)),
      reset: () => adapter.writeAiConfig?.(home.path('ws'), nothing),
      read: () => adapter.readAiConfig?.(home.path('ws')),
      expected: provider(defaultWire),
    };
  }

  test('a workspace provider is read back as written, and leaves the owner’s files as they were', async () => {
    await using ws = await workspace(ownConfig);
    const before = await filesBelow(ws.cwd);
    await ws.write();
    // The second write meets the first one's result, and must not take it for something of the
    // owner's that the reset has to keep.
    await ws.write();
    expect(await ws.read()).toMatchObject({ baseUrl: ws.expected.baseUrl, apiKey: SECRET, model: 'model' });
    await ws.reset();
    // Compares paths and texts, so a file that the adapter created has to be gone and one that it
    // changed has to read as before.
    expect(await filesBelow(ws.cwd)).toEqual(before);
  });

  test('a file that holds the key is private and stays out of the git history', async () => {
    await using ws = await workspace();
    execFileSync('git', ['init', '--quiet'], { cwd: ws.cwd });
    await ws.write();
    const texts = Object.entries(await filesBelow(ws.cwd));
    // Found by their content, so the test needs no names of the files that an adapter writes.
    const holders = texts.filter(([, text]) => text.includes(SECRET)).map(([path]) => path);
    expect(holders.length).toBeGreaterThan(0);
    for (const path of holders) {
      // No right for group or others: 0o600 leaves 0 here, while 0o644 would leave 0o044.
      expect((await stat(join(ws.cwd, path))).mode & 0o077).toBe(0);
      await writeFile(await temporarySibling(join(ws.cwd, path)), 'left by a writer that was killed');
    }
    // Without `all`, git would show a new folder as one entry and the names of the files in it
    // would be missing.
    const seen = execFileSync('git', ['status', '--short', '--untracked-files=all'], { cwd: ws.cwd, encoding: 'utf8' });
    for (const path of holders) expect(seen).not.toContain(basename(path));

    // What the owner makes there afterwards is his to commit.
    await ws.reset();
    for (const [path, text] of Object.entries(ownConfig)) {
      await mkdir(dirname(join(ws.cwd, path)), { recursive: true });
      await writeFile(join(ws.cwd, path), text);
      // Git refuses to add an ignored path and the call then throws, so this passes only if the
      // reset has taken the ignore rules for these files back.
      execFileSync('git', ['add', path], { cwd: ws.cwd, stdio: 'pipe' });
    }
  });

  test('what makes a workspace ready for the program is nothing for git, what the owner sets there is', async () => {
    await using ws = await workspace();
    const git = (...args: string[]) => execFileSync('git', args, { cwd: ws.cwd, encoding: 'utf8', stdio: 'pipe' });
    git('init', '--quiet');
    await ws.prepare();
    // Preparing runs before every launch, so a repetition has to leave git's view just as empty.
    await ws.prepare();
    expect(git('status', '--short')).toBe('');
    for (const [path, text] of Object.entries(ownConfig)) {
      await mkdir(dirname(join(ws.cwd, path)), { recursive: true });
      await writeFile(join(ws.cwd, path), text);
    }
    // Preparing again, now with the owner's files there, must not hide them: the `git add` after
    // it would fail on an ignored path.
    await ws.prepare();
    git('add', ...Object.keys(ownConfig));
  });

  test('what a broken configuration holds is in no message', async () => {
    await using clean = await workspace();
    await clean.write();
    // A normal write shows which files the adapter uses. Each of them is then broken in a
    // workspace of its own.
    for (const path of Object.keys(await filesBelow(clean.cwd))) {
      // Valid neither as JSON nor as TOML, with the key close to the errors, because parsers like
      // to quote the text that they stumble over.
      await using ws = await workspace({ [path]: `{ "apiKey": "${SECRET}", model = ${SECRET}` });
      const outcomes = await Promise.allSettled([ws.read(), ws.write(), ws.reset()]);
      // `inspect` shows the stack, the cause and further fields too, not only the message. Whether
      // a call fails or succeeds does not matter here.
      expect(outcomes.map((outcome) => (outcome.status === 'rejected' ? inspect(outcome.reason) : '')).join()).not.toContain(SECRET);
    }
  });

  test('nothing is written, changed or removed through a link that leads out', async () => {
    await using clean = await workspace();
    await clean.prepare();
    await clean.write();
    const files = Object.keys(await filesBelow(clean.cwd));
    // The top folder of each file, as a link can stand in for it as well: `a/b.json` gives `a`
    // here, and both are tried.
    const directories = files.flatMap((path) => (path.includes('/') ? (path.split('/')[0] ?? []) : []));
    for (const path of new Set([...directories, ...files])) {
      // The path leads out of `ws/` to a folder beside it, still inside the temporary home.
      await using ws = await workspace({ '../outside/file': '{"theme":"mine"}' });
      const isFile = files.includes(path);
      await mkdir(dirname(join(ws.cwd, path)), { recursive: true });
      await symlink(ws.path(isFile ? 'outside/file' : 'outside'), join(ws.cwd, path));
      const outcomes = await Promise.allSettled([ws.prepare(), ws.write()]);
      // Through a linked folder the write has to be refused. For a linked file it may also
      // succeed, as long as the file behind the link stays as it was.
      if (!isFile) expect(outcomes[1]).toMatchObject({ reason: { message: expect.stringContaining('refused to escape workspace') } });
      // The reset may be refused too; what counts is the folder outside, checked next.
      await ws.reset()?.catch(() => undefined);
      expect(await filesBelow(ws.path('outside')), path).toEqual({ file: '{"theme":"mine"}' });
    }
  });
}

const prefixed = (prefix: string, files: Readonly<Record<string, string>>): Record<string, string> =>
  Object.fromEntries(Object.entries(files).map(([path, text]) => [prefix + path, text]));

/** The text of every file of a workspace, by path; git's own left out. */
async function filesBelow(root: string): Promise<Record<string, string>> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  // Cuts off the root and the slash after it, which leaves paths relative to the workspace.
  const paths = entries.filter((entry) => !entry.isDirectory()).map((entry) => join(entry.parentPath, entry.name).slice(root.length + 1));
  const own = paths.filter((path) => !path.startsWith('.git/')).toSorted();
  return Object.fromEntries(await Promise.all(own.map(async (path) => [path, await readFile(join(root, path), 'utf8')] as const)));
}

/** The line with each of its values in turn replaced by something else. */
function damaged(line: string): string[] {
  // Gives five replacements for the value itself and, for an object or array, the whole with one
  // inner value damaged at a time. `{"a":1}` gives 10 results: five for the object and five for
  // `a`. As the rest stays intact, a decoder gets past its earlier checks to the damaged place.
  const damage = (value: unknown): unknown[] => {
    const replaced: unknown[] = [null, 7, [], {}, [null]];
    if (typeof value !== 'object' || value === null) return replaced;
    const inner = Object.entries(value).flatMap(([key, child]) =>
      damage(child).map((other) =>
        Array.isArray(value) ? value.map((item: unknown, index) => (String(index) === key ? other : item)) : { ...value, [key]: other },
      ),
    );
    return [...replaced, ...inner];
  };
  return damage(JSON.parse(line)).map((value) => JSON.stringify(value));
}
