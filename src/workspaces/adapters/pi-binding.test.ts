import { execFile } from 'node:child_process';
import { lstat, mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { createPiAdapter } from './pi.ts';
import { forgetPiWorkspace, piWorkspaceProviderId } from './pi-binding.ts';

const run = promisify(execFile);
const cred: WorkspaceAiCred = { baseUrl: 'https://e/v1', apiKey: 'k', model: 'm', wireShape: 'openai-chat' };
const nothing: WorkspaceAiCred = { baseUrl: null, apiKey: null, model: null, reasoningEffort: 'high' };
const extension = '.pi/extensions/brivora-provider.ts';
const state = '.pi/brivora-provider.json';

/** A workspace with its user's home, in which `ID` stands for the workspace's own provider. */
async function workspace(files: Record<string, unknown> = {}, env: NodeJS.ProcessEnv = {}) {
  const home = await tempHome({ 'ws/file': '' });
  const id = piWorkspaceProviderId(home.path('ws'));
  for (const [name, content] of Object.entries(files)) {
    await mkdir(join(home.path(name), '..'), { recursive: true });
    await writeFile(home.path(name), JSON.stringify(content).replaceAll('ID', id));
  }
  const adapter = createPiAdapter({ env: { PATH: process.env['PATH'], HOME: home.path('home'), ...env }, appHome: process.cwd() });
  const cwd = home.path('ws');
  return {
    ...home,
    id,
    cwd,
    prepare: () => adapter.lifecycle?.prepareWorkspace?.({ wsId: 'w', cwd, launcherRepoRoot: '' }),
    write: (value: WorkspaceAiCred) => adapter.writeAiConfig?.(cwd, value),
    read: () => adapter.readAiConfig?.(cwd),
    json: async (name: string) => JSON.parse((await readFile(home.path(name), 'utf8')).replaceAll(id, 'ID')) as unknown,
  };
}

const settings = 'ws/.pi/settings.json';

describe('a workspace’s own provider', () => {
  test('takes the place of the user’s settings, which come back however often it changed', async () => {
    const own = { defaultModel: 'mine', defaultThinkingLevel: 'low', other: 1 };
    await using ws = await workspace({ [settings]: own }, { BRIVORA_MANAGED_SHELL_PATH: '/bash' });
    await ws.write({ ...cred, reasoningEffort: 'none' });
    expect(await ws.json(settings)).toEqual({
      ...own,
      defaultModel: 'm',
      defaultThinkingLevel: 'off',
      defaultProvider: 'ID',
      shellPath: '/bash',
    });
    expect(await ws.read()).toEqual({ ...cred, reasoningEffort: 'none' });
    await ws.write({ ...cred, model: null });
    expect(await ws.json(settings)).toEqual({ defaultThinkingLevel: 'low', other: 1, defaultProvider: 'ID', shellPath: '/bash' });
    await ws.prepare();
    await ws.write(nothing);
    expect(await ws.json(settings)).toEqual({ ...own, theme: 'light/dark' });
    expect(await fileExists(join(ws.cwd, state))).toBe(false);
    expect(await fileExists(join(ws.cwd, extension))).toBe(false);
  });

  test('is given back after a crash between its state and the settings', async () => {
    await using ws = await workspace({ [settings]: { defaultModel: 'mine' } });
    await ws.write(cred);
    const before = await readFile(ws.path(settings), 'utf8');
    await ws.write({ ...cred, model: 'other' });
    const replaced = { defaultModel: { present: true, value: 'm' } };
    const cut = { ...((await ws.json(`ws/${state}`)) as object), providerId: ws.id, replaced };
    await writeFile(join(ws.cwd, state), JSON.stringify(cut));
    await writeFile(ws.path(settings), before);
    await ws.write(nothing);
    expect(await ws.json(settings)).toMatchObject({ defaultModel: 'mine' });
  });

  test('gives way to the provider that the user chose in Pi', async () => {
    await using ws = await workspace();
    await ws.write(cred);
    await writeFile(ws.path(settings), '{"defaultProvider":"other","defaultModel":"m"}');
    expect(await ws.read()).toBeUndefined();
    await ws.write(nothing);
    expect(await ws.json(settings)).toEqual({ defaultProvider: 'other' });
  });

  test('is written to where the user linked the settings, unless that is outside of the workspace', async () => {
    await using ws = await workspace({ 'ws/shared.json': {}, 'outside.json': {} });
    await mkdir(ws.path('ws/.pi'));
    await symlink('../shared.json', ws.path(settings));
    await ws.write(cred);
    expect((await lstat(ws.path(settings))).isSymbolicLink()).toBe(true);
    expect(await ws.json('ws/shared.json')).toMatchObject({ defaultProvider: 'ID' });
    await rm(ws.path(settings));
    await symlink(ws.path('outside.json'), ws.path(settings));
    await expect(ws.write(cred)).rejects.toThrow('refused to escape workspace');
    await ws.prepare();
    await ws.write(nothing);
    expect(await ws.json('outside.json')).toEqual({});
    expect([await fileExists(join(ws.cwd, state)), await fileExists(join(ws.cwd, extension))]).toEqual([false, false]);
  });

  test('leaves no key behind when it is refused or when the settings have become unreadable', async () => {
    await using ws = await workspace({ 'outside.json': {}, 'ws/.pi/other': '' });
    await symlink(ws.path('outside.json'), ws.path(settings));
    await expect(ws.write(cred)).rejects.toThrow('refused to escape workspace');
    expect(await fileExists(join(ws.cwd, state))).toBe(false);
    await rm(ws.path(settings));
    await ws.write(cred);
    await writeFile(ws.path(settings), 'not json');
    await expect(ws.write(nothing)).rejects.toThrow('Pi project settings is not valid JSON');
    expect(await fileExists(join(ws.cwd, state))).toBe(false);
  });

  test('is not waited for when a pipe stands in the place of the settings', async () => {
    await using ws = await workspace({ 'ws/.pi/other': '' });
    await run('mkfifo', [ws.path(settings)]);
    await expect(ws.prepare()).rejects.toThrow('is not a regular file');
  });

  test('an edited extension is never touched', async () => {
    await using ws = await workspace();
    await ws.write(cred);
    await writeFile(join(ws.cwd, extension), '// mine');
    const before = await readFile(join(ws.cwd, state), 'utf8');
    const refusal = `Refusing to overwrite user-edited Pi extension: ${join(ws.cwd, extension)}`;
    await expect(ws.write({ ...cred, model: 'other' })).rejects.toThrow(refusal);
    await expect(ws.prepare()).rejects.toThrow(refusal);
    expect(await readFile(join(ws.cwd, state), 'utf8')).toBe(before);
    await ws.write(nothing);
    expect(await readFile(join(ws.cwd, extension), 'utf8')).toBe('// mine');
    expect(await fileExists(ws.path(settings))).toBe(false);
    expect(await fileExists(join(ws.cwd, state))).toBe(true);
  });

  test('an extension of an earlier release is renewed', async () => {
    await using ws = await workspace();
    await ws.write(cred);
    const current = await readFile(join(ws.cwd, extension), 'utf8');
    await writeFile(join(ws.cwd, extension), 'earlier');
    const earlier = { ...((await ws.json(`ws/${state}`)) as object), providerId: ws.id, extensionSha256: '' };
    const { stdout } = await run('sha256sum', [join(ws.cwd, extension)]);
    await writeFile(join(ws.cwd, state), JSON.stringify({ ...earlier, extensionSha256: stdout.slice(0, 64) }));
    await ws.prepare();
    expect(await readFile(join(ws.cwd, extension), 'utf8')).toBe(current);
  });
});

test.for([
  ['{"version":3}', /^Unsupported Brivora Pi binding state: \/.*brivora-provider.json$/],
  ['[]', /^Brivora Pi binding state must contain a JSON object: /],
  ['{"apiKey":"secret', /^Brivora Pi binding state is not valid JSON: [^"]*$/],
] as const)('a state %s fails with a sentence', async ([text, sentence]) => {
  await using ws = await workspace();
  await mkdir(ws.path('ws/.pi'));
  await writeFile(join(ws.cwd, state), text);
  await expect(ws.prepare()).rejects.toThrow(sentence);
  await expect(ws.write(nothing)).rejects.toThrow(sentence);
  await ws.write(nothing);
});

describe('bindings of earlier releases', () => {
  const name = 'Brivora workspace provider (ws)';
  const provider = { name, api: 'anthropic-messages', baseUrl: 'https://e', headers: { authorization: 'bearer  k' } };
  const models = 'home/.pi/agent/models.json';

  test('a provider in the user’s list moves into the workspace', async () => {
    await using ws = await workspace({
      [models]: { own: 1, providers: { mine: {}, ID: provider } },
      [settings]: { defaultProvider: 'ID', defaultModel: 'm' },
    });
    await ws.prepare();
    expect(await ws.json(models)).toEqual({ own: 1, providers: { mine: {} } });
    expect(await ws.read()).toEqual({ baseUrl: 'https://e', apiKey: 'k', model: 'm', wireShape: 'anthropic', authMode: 'bearer' });
    await ws.write(nothing);
    expect(await ws.json(settings)).toEqual({ theme: 'light/dark' });
  });

  test('an entry of the user’s own stays, whatever its id', async () => {
    const list = { providers: { ID: { ...provider, name: 'Mine' } } };
    await using ws = await workspace({ [models]: list });
    await ws.write(cred);
    await ws.write(nothing);
    expect(await ws.json(models)).toEqual(list);
  });

  const legacy = {
    'ws/.pi-agent/models.json': { providers: { workspace: { ...provider, models: [{ id: 'm' }] }, both: 'legacy', added: {} } },
    'ws/.pi-agent/settings.json': { defaultProvider: 'workspace', shellPath: '/bash', theme: 'legacy', added: 1 },
    'ws/.pi-agent/auth.json': { openai: 'legacy' },
    'ws/.pi-agent/sessions/a/old.jsonl': 'legacy',
    'ws/.pi-agent/sessions/a/both.jsonl': 'legacy',
    'home/.pi/agent/sessions/a/both.jsonl': 'own',
    'home/.pi/agent/settings.json': { theme: 'own' },
    [models]: { providers: { both: 'own' } },
  };

  test('a Pi directory in the workspace adds to the user’s what that lacks', async () => {
    await using ws = await workspace(legacy);
    // A deleted workspace takes its own provider away, and leaves the user nothing.
    const providers = { ID: { name: 'Brivora workspace provider x' }, mine: { name: 'Mine' } };
    await using gone = await workspace({ ...legacy, 'home/.pi/agent/models.json': { providers }, [`ws/${state}`]: 'broken' });
    await forgetPiWorkspace({ activeDir: gone.cwd, directory: gone.cwd, env: { HOME: gone.path('home') } });
    expect(await gone.json('home/.pi/agent/models.json')).toEqual({ providers: { mine: { name: 'Mine' } } });
    expect(await fileExists(gone.path('home/.pi/agent/auth.json'))).toBe(false);
    await Promise.all([ws.prepare(), ws.prepare()]);
    expect(await ws.json(models)).toEqual({ providers: { both: 'own', added: {} } });
    expect(await ws.json('home/.pi/agent/settings.json')).toEqual({ theme: 'own', added: 1 });
    expect(await ws.json('home/.pi/agent/auth.json')).toEqual({ openai: 'legacy' });
    expect(await ws.json('home/.pi/agent/sessions/a/old.jsonl')).toBe('legacy');
    expect(await ws.json('home/.pi/agent/sessions/a/both.jsonl')).toBe('own');
    expect(await ws.json(settings)).toEqual({ defaultProvider: 'ID', defaultModel: 'm', shellPath: '/bash', theme: 'light/dark' });
    expect(await fileExists(ws.path('ws/.pi-agent'))).toBe(false);
  });

  test('one that came with a repository stays there', async () => {
    await using ws = await workspace(legacy);
    await run('git', ['init', '-q'], { cwd: ws.cwd });
    await run('git', ['add', '.pi-agent/auth.json'], { cwd: ws.cwd });
    await ws.prepare();
    expect(await ws.json(models)).toEqual(legacy[models]);
    expect(await fileExists(ws.path('ws/.pi-agent/auth.json'))).toBe(true);
  });
});

test('both extensions register complete providers', async () => {
  await using ws = await workspace();
  await ws.write({ baseUrl: null, apiKey: 'a$b', model: 'm', wireShape: 'anthropic', authMode: 'bearer', reasoning: true });
  const given = { providerId: 'session', provider: { apiKey: 'k', models: [{ id: 'm', contextWindow: 9 }] } };
  const session = join(import.meta.dirname, '../cli/bin/pi-session-provider.ts');
  const script = `
    for (const file of ${JSON.stringify([join(ws.cwd, extension), session])}) {
      (await import(file)).default({ registerProvider: (...call) => console.log(JSON.stringify(call)) });
    }`;
  const env = { BRIVORA_PI_SESSION_PROVIDER: JSON.stringify(given) };
  const { stdout } = await run(process.execPath, ['--input-type=module', '-e', script], { cwd: ws.cwd, env });
  const model = { name: 'm', input: ['text'], cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }, maxTokens: 16384, id: 'm' };
  const calls = stdout
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as unknown);
  expect(calls).toEqual([
    [
      ws.id,
      {
        name: 'Brivora workspace provider (ws)',
        api: 'anthropic-messages',
        baseUrl: 'https://api.anthropic.com',
        apiKey: 'a$$b',
        headers: { Authorization: 'Bearer a$$b' },
        models: [{ ...model, reasoning: true, contextWindow: 128000 }],
      },
    ],
    ['session', { apiKey: 'k', models: [{ ...model, reasoning: false, contextWindow: 9 }] }],
  ]);
});
