/*
 * Checks what an agent is started with: its environment, the credential it gets, the conversation
 * it resumes and the agent chosen by default. Each test opens a launch on a temporary home with an
 * environment of its own, so neither the machine's settings nor its agents' files play a part.
 * composeSpawnInputs prepares a real start and may write files, while computeSpawnPlan only tells
 * what would happen; the test with the moved workspace depends on that difference.
 */
import { existsSync } from 'node:fs';
import { appendFile, cp, mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createCallerProofs } from '#src/core/caller-proof.ts';
import { writeIssueDefaultAgent, writeWorkspaceDefaultAgent } from '#src/core/credential-vault.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { createBuiltinAdapterRegistry } from '../adapters/builtin.ts';
import { launchEnvironmentDisclosure } from './environment-disclosure.ts';
import { createAgentLaunch } from './launch.ts';

/**
 * `settings` are those of the workspace and `env` is what the runtime itself was started with.
 * Given neither, the desk is an empty folder.
 */
async function openLaunch({ env = {}, settings }: { env?: Record<string, string>; settings?: object } = {}) {
  const home = await tempHome({
    'app/src/workspaces/cli/bin/nerith': '',
    ...(settings && { 'desk/.nerith/settings.json': { version: 3, ...settings } }),
  });
  // Without settings tempHome has made no desk. With them it exists already, which `recursive`
  // allows.
  await mkdir(home.path('desk'), { recursive: true });
  // HOME points into the temporary home, which is why Pi's sessions are looked for below it. `env`
  // comes last and can replace either default.
  const ownEnv = { PATH: '/usr/bin', HOME: home.root, ...env };
  const adapters = createBuiltinAdapterRegistry({ env: ownEnv, appHome: home.path('app') });
  const proofs = createCallerProofs();
  const launch = createAgentLaunch({
    home: home.root,
    appHome: home.path('app'),
    projectId: 'nerith-project-x',
    env: ownEnv,
    config: { command: ['claude'], launcherRepoRoot: '/repo' },
    tools: { toolBaseUrl: '/cli', toolSocketPath: '/tmp/tools.sock' },
    proofs,
    adapters,
    log: recordedLogger().logger,
  });
  const workspace = { id: 'desk-1', tag: 'My desk', dir: home.path('desk') };
  // Handing on the disposal lets a test write `await using` for the whole and have its home
  // cleared away at the end.
  return { home, adapters, proofs, launch, workspace, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('an agent knows where it is and as whom it calls, and nothing of the agent in whose terminal the runtime was started', async () => {
  // Two kinds are mixed here: the first three and GIT_DIR must vanish, while GIT_AUTHOR_NAME must
  // be replaced by the workspace's tag.
  const env = { VD_SESSION_ID: 'other', BRIVORA_MCP_URL: 'http://other', NO_COLOR: '1', GIT_AUTHOR_NAME: 'owner', GIT_DIR: '/other/.git' };
  await using it = await openLaunch({ env });
  const adapter = it.adapters.resolve('claude');
  const caller = { kind: 'run', id: 'run-1', resumeId: 'r-1' } as const;
  const inputs = it.launch.composeSpawnInputs({ workspace: it.workspace, adapter, caller });
  expect(inputs.env).toMatchObject({
    PWD: it.workspace.dir,
    VD_WS_ID: 'desk-1',
    VD_RUN_ID: 'run-1',
    BRIVORA_RESUME_ID: 'r-1',
    BRIVORA_SIGNATURE: '@r-1',
    BRIVORA_TOOL_URL: '/cli',
    GIT_AUTHOR_NAME: 'My desk',
  });
  // The proof is checked against the same kind and id as the caller's, so a proof made for another
  // run would fail here.
  expect(it.proofs.verifies('run', 'run-1', inputs.env['BRIVORA_CALLER'] ?? '')).toBe(true);
  // The workspace's own tools must come first in PATH, or a program of the same name elsewhere
  // would be run in their place.
  expect(inputs.env['PATH']?.split(':')[0]).toBe(it.home.path('app/src/workspaces/cli/bin'));
  for (const name of ['VD_SESSION_ID', 'BRIVORA_MCP_URL', 'NO_COLOR', 'GIT_DIR', 'BRIVORA_WORKSPACE_CLI_BIN_PATH']) {
    expect(inputs.env).not.toHaveProperty(name);
  }
  // The proof is in the environment the agent gets, but must not appear in the description of it
  // that is shown.
  expect(JSON.stringify(inputs.environment)).not.toContain(inputs.env['BRIVORA_CALLER']);
});

test('the key of a credential goes with its own address only, and is never shown', async () => {
  // The inherited address stands for one that the runtime happened to be started with. Sent along
  // with the vault's key, it would take that key to the wrong host.
  await using it = await openLaunch({ env: { ANTHROPIC_BASE_URL: 'https://inherited.example' } });
  const credential = { source: 'vault', credentialSlug: 'mine', wireShape: 'anthropic' } as const;
  const runtime = { binding: { version: 1, credential, model: 'm' }, ai: { apiKey: 'the-key', model: 'm' } } as const;
  const { env, environment } = it.launch.composeSpawnInputs({ workspace: it.workspace, adapter: it.adapters.resolve('claude'), runtime });
  expect(JSON.stringify(env)).toContain('the-key');
  expect(JSON.stringify(env)).not.toContain('inherited.example');
  expect(JSON.stringify(environment)).not.toContain('the-key');
  // The shell has no way to take a credential. It must refuse with an error, since starting
  // without one would hide that the choice had no effect.
  const shell = it.adapters.resolve('shell');
  expect(() => it.launch.composeSpawnInputs({ workspace: it.workspace, adapter: shell, runtime })).toThrow(
    'has no Session runtime projection',
  );
});

test('Pi goes on with its conversation wherever the workspace has come to, also when that comes back', async () => {
  await using it = await openLaunch();
  const { home, launch, workspace } = it;
  const resume = { agentSessionId: '01a2aabb-c201-7773-96ed-adf4c76afd12' };
  const adapter = it.adapters.resolve('pi');
  // Pi's folder is named after the workspace's path: the leading slash goes and the others become
  // dashes, so /tmp/x/desk gives --tmp-x-desk--. A moved workspace therefore has another folder.
  const fileAt = (dir: string) =>
    home.path('.pi/agent/sessions', `--${dir.slice(1).replaceAll('/', '-')}--`, `t_${resume.agentSessionId}.jsonl`);
  // Does a launch in `dir` and gives what Pi would then read there: the head as an object, then
  // the lines of the conversation.
  const launchAt = async (dir: string) => {
    launch.composeSpawnInputs({ workspace: { ...workspace, dir }, adapter, resume });
    const [head = '', ...said] = (await readFile(fileAt(dir), 'utf8')).split('\n');
    return [JSON.parse(head), ...said] as unknown[];
  };
  const [here, there, copy] = [workspace.dir, home.path('moved/desk'), home.path('copy/desk')];
  await mkdir(dirname(fileAt(here)), { recursive: true });
  await writeFile(fileAt(here), `${JSON.stringify({ type: 'session', version: 3, cwd: here })}\none`);

  await mkdir(dirname(there));
  await rename(here, there);
  // A plan must leave the disk as it is. The conversation is known to exist all the same, although
  // no file is at the new place yet.
  launch.computeSpawnPlan({ ...workspace, dir: there }, adapter, resume); // the owner only looks
  expect(existsSync(fileAt(there))).toBe(false);
  expect(adapter.hasConversation?.(there, resume.agentSessionId)).toBe(true);
  expect(await launchAt(there)).toEqual([{ type: 'session', version: 3, cwd: there }, 'one']);
  // Added only to the file of the moved workspace, so that it is now ahead of what was first
  // written at the old place.
  await appendFile(fileAt(there), '\ntwo');

  await rename(there, here);
  // 'two' was never written here, so finding it shows that the newer state came back along with
  // the workspace. The head must name this folder again.
  expect(await launchAt(here)).toEqual([{ type: 'session', version: 3, cwd: here }, 'one', 'two']);
  // A copy leaves the first workspace where it is, so from here on both must be able to go on with
  // the conversation.
  await cp(here, copy, { recursive: true });
  expect(await launchAt(copy)).toMatchObject([{ cwd: copy }, 'one', 'two']);
  expect(await launchAt(here)).toMatchObject([{ cwd: here }, 'one', 'two']);
});

test('what is shown of an environment', () => {
  // PATH has an empty part between its colons, which isn't counted: '/a::/b' gives 2. OTHER
  // belongs to no known group and is left out altogether.
  const env = { TERM: 'x', PATH: '/a::/b', GIT_AUTHOR_NAME: 'n', GIT_COMMITTER_NAME: 'n', BRIVORA_TOOL_URL: '/cli', OTHER: 'o' };
  const adapterEnv = { CODEX_HOME: '/c', MY_API_KEY: 'k', MODE: 'm' };
  // The order counts as well, and it isn't that of the input. A name is either shown with its
  // value, merely told to be configured, or redacted; MODE, from the adapter, is of the second
  // kind and MY_API_KEY of the third.
  expect(launchEnvironmentDisclosure({ ...env, ...adapterEnv }, adapterEnv)).toEqual([
    { key: 'TERM', source: 'terminal', presentation: 'value', value: 'x' },
    { key: 'GIT_AUTHOR_NAME', source: 'workspace', presentation: 'redacted' },
    { key: 'GIT_COMMITTER_NAME', source: 'workspace', presentation: 'value', value: 'n' },
    { key: 'PATH', source: 'tools', presentation: 'path-count', count: 2 },
    { key: 'BRIVORA_TOOL_URL', source: 'tools', presentation: 'configured' },
    { key: 'CODEX_HOME', source: 'adapter', presentation: 'value', value: '/c' },
    { key: 'MODE', source: 'adapter', presentation: 'configured' },
    { key: 'MY_API_KEY', source: 'adapter', presentation: 'redacted' },
  ]);
});

/**
 * Keys without a value are left out and not set to undefined, so that the settings look like a
 * file in which nobody chose anything.
 */
const mode = (defaultAgent?: string, recent?: string) => ({
  ...(defaultAgent && { defaultAgent }),
  agents: {},
  recent: { ...(recent && { agent: recent }), agents: {} },
});

// A workspace's choice goes before the owner's, and in the fourth case a recent agent, 'omp',
// counts where no default is set. In the last, 'gone' and 'shell' are passed over for the owner's
// defaults, and the recent 'grok' isn't taken in place of 'gone'. Without an owner's default for
// Issues, the one for workspaces serves both, as with 'codex' and null.
test.for<[settings: object | undefined, owner: (string | null)[], expected: string[]]>([
  [undefined, [null, null], ['claude', 'claude']],
  [undefined, ['codex', null], ['codex', 'codex']],
  [undefined, ['codex', 'pi'], ['codex', 'pi']],
  [{ runtime: { interactive: mode('grok'), headless: mode(undefined, 'omp') } }, ['codex', 'pi'], ['grok', 'omp']],
  [{ runtime: { interactive: mode('gone', 'grok'), headless: mode('shell') } }, ['codex', 'pi'], ['codex', 'pi']],
])('with the settings %j and the owner’s defaults %j the agents are %j', async ([settings, [ownAgent, issueAgent], expected]) => {
  await using it = await openLaunch(settings && { settings });
  // Both are written after the launch was made, so the defaults must be read when they are asked
  // for.
  await writeWorkspaceDefaultAgent(ownAgent, it.home.root);
  await writeIssueDefaultAgent(issueAgent, it.home.root);
  const { resolveDefaultAgentId, resolveHeadlessDefaultAgentId } = it.launch;
  expect([await resolveDefaultAgentId(it.workspace), await resolveHeadlessDefaultAgentId(it.workspace)]).toEqual(expected);
});

test('the plan of a launch tells which conversation goes on', async () => {
  await using it = await openLaunch();
  // The conversation's id is given, so the plan must resume by that id and not merely go on with
  // the latest.
  const plan = it.launch.computeSpawnPlan(it.workspace, it.adapters.resolve('claude'), { agentSessionId: 'n-1' });
  expect(plan).toMatchObject({ resumeMode: 'by-id', agentSessionId: 'n-1', spawnCwd: it.workspace.dir });
});
