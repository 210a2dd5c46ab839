// The owner's own configuration of every agent, through launches that run side by side and are killed in the middle.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, readFile, readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { testProgram } from './test-programs.ts';

/**
 * These texts hold what parsing and printing again would lose: comments, CRLF line ends, uneven
 * spaces, and a `[model]` that stands inside a multi-line string and so opens no table.
 */
const workspaceFiles = {
  '.git/info/exclude': '*.log',
  '.claude/settings.local.json': '{"env": {"OWN":"1", "ANTHROPIC_API_KEY":"mine"},\n\n  "model":"opus" }',
  '.codex/config.toml': '# mine\r\nmodel = \'own\' # why\r\n\r\n[projects."/a b".x]\r\ntrust_level = """\r\n[model]"""',
  '.pi/settings.json': '{ "theme":"dark","defaultModel" : "mine"}',
  'settings/opencode.json': '{"theme":"dark",  "model":"mine/m", "provider":{"mine":{}}}\n\n',
};
/**
 * A decision made before any launch. It must still be false at the end, beside the new entries.
 */
const trusted = '{"/decided":false}';
const userFiles = {
  'dotfiles/codex.toml': "model = 'own' # mine\n\n[projects.'/a' ] # odd\ntrust_level = \"trusted\"",
  '.claude.json': '{"projects":{}}',
  '.claude/settings.json': '{ "model":"opus"}',
  '.config/opencode/opencode.json': '{ /* mine */ }',
  '.gemini/settings.json': '{ }',
  '.grok/config.toml': '# mine',
  '.omp/agent/config.yml': '# mine',
  '.pi/agent/models.json': '{"providers":{ "mine":{"name":"Mine"}}}',
  '.pi/agent/settings.json': '{ "theme":"dark"}',
  '.pi/agent/trust.json': trusted,
};

/** Workspaces in which agents are launched at the same time. */
const names = ['a', 'b', 'c', 'd'];

/** What every path below a directory holds: a text, or where a link leads. git's own files are left out. */
async function contentBelow(root: string): Promise<Record<string, string>> {
  // The listing does not follow links. If a launch replaced a link by a plain file, the file's
  // text would stand where the target was, and the comparison would show it.
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const paths = entries.filter((entry) => !entry.isDirectory() && !entry.parentPath.includes('/.git'));
  const contents = paths.map(async (entry) => {
    const path = join(entry.parentPath, entry.name);
    return [path.slice(root.length + 1), await (entry.isSymbolicLink() ? readlink(path) : readFile(path, 'utf8'))] as const;
  });
  return Object.fromEntries(await Promise.all(contents));
}

test('comes through a hundred launches', { timeout: 300_000 }, async () => {
  await using user = await tempHome(userFiles);
  await mkdir(user.path('.codex'));
  // The target is relative to `.codex`. Saving by renaming a new file over this path would destroy
  // the link and leave the real file in `dotfiles` behind.
  await symlink('../dotfiles/codex.toml', user.path('.codex/config.toml'));
  await using lanes = await tempHome(
    Object.fromEntries(names.flatMap((name) => Object.entries(workspaceFiles).map(([path, text]) => [`${name}/${path}`, text]))),
  );
  const workspaces = names.map((name) => lanes.path(name));
  await Promise.all(workspaces.map((workspace) => symlink('settings/opencode.json', join(workspace, 'opencode.json'))));
  // Taken before the first launch. The four workspaces start out alike, so 'a' speaks for each of
  // them.
  const before = { user: await contentBelow(user.root), workspace: await contentBelow(lanes.path('a')) };

  const program = await testProgram('agent-launcher');
  const start = (workspace: string, ...task: string[]) => {
    const args = [program, workspace, ...task];
    // HOME points to the temporary user, which keeps the launches away from the configuration of
    // whoever runs the test.
    const env = { HOME: user.root, PATH: '/usr/bin:/bin', NODE_COMPILE_CACHE: process.env['NODE_COMPILE_CACHE'] };
    return spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'], env });
  };
  await Promise.all(
    workspaces.map(async (root) => {
      // Each of the four lanes goes on until it has counted at least 25 launches, across as many
      // restarts as that takes.
      for (let launches = 0; launches < 100 / names.length;) {
        const launcher = start(root);
        // Listened for before the output is read, since the event may come before the loop is over
        // and would then be missed.
        const closed = once(launcher, 'close');
        const last = launches + Math.ceil(Math.random() * 12);
        for await (const _ of createInterface(launcher.stdout)) {
          launches += 1;
          // The launcher goes on working during the random delay, so the kill can fall at any
          // point of a later launch, also in the middle of a write.
          if (launches === last) void delay(Math.random() * 150).then(() => launcher.kill('SIGKILL'));
        }
        // No exit code but a signal: the launcher was killed and did not fail by itself.
        expect(await closed).toEqual([null, 'SIGKILL']);
      }
      // One last run takes the providers out. The comparison covers paths as well as texts, so a
      // temporary file left by a killed launch would fail it too.
      expect(await once(start(root, 'reset'), 'close')).toEqual([0, null]);
      expect(await contentBelow(root)).toEqual(before.workspace);
    }),
  );

  // Two files of the user are meant to gain entries and are checked on their own; the others must
  // be as they were.
  const { 'dotfiles/codex.toml': codex = '', '.pi/agent/trust.json': pi = '', ...others } = await contentBelow(user.root);
  const { 'dotfiles/codex.toml': ownCodex = '', '.pi/agent/trust.json': _, ...ownOthers } = before.user;
  expect(others).toEqual(ownOthers);
  expect(JSON.parse(pi)).toEqual({ '/decided': false, ...Object.fromEntries(workspaces.map((root) => [root, true])) });
  // The owner's text must remain the exact beginning of the file, although it has no line end of
  // its own.
  expect(codex.slice(0, ownCodex.length)).toBe(ownCodex);
  const added = codex
    .slice(ownCodex.length)
    .split('\n\n')
    .map((table) => table.trim());
  const tables = workspaces.map((root) => `[projects."${root}"]\ntrust_level = "trusted"`);
  // Which lane wrote first is a matter of chance, so both sides are sorted. A table lost between
  // lanes that write at once, or one added twice, would still show.
  expect(added.filter((table) => table !== '').toSorted((a, b) => a.localeCompare(b))).toEqual(
    tables.toSorted((a, b) => a.localeCompare(b)),
  );
});
