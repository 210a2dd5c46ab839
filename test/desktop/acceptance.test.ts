// The checks that the application carries along, on an installed one with its agent program. A model stands in behind both.
import { mkdir, readFile, symlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, vi } from 'vitest';
import { ACCEPTANCE } from '../../apps/desktop/src/acceptance/typed-lines.ts';
import type { WorkspaceAcceptanceReceipt } from '../../apps/desktop/src/acceptance/workspace-run.ts';
import { packDesktop } from '../../scripts/pack-desktop.ts';
import { installProgram, openCache } from '../../scripts/try-agents/programs.ts';
import { browserTest } from '../browser/owner-browser.ts';
import { startDesktop, type Desktop } from './start-desktop.ts';

/** What each check has come to, by its name. */
const outcomes = ({ output }: Desktop) =>
  Object.fromEntries([...output().matchAll(/electron smoke ([\w ]+) → (.*)/g)].map(([, name, outcome]) => [name, outcome]));

/**
 * The details are read as a pattern and tied only to the start, so text after them is free unless
 * they end in `$`. `ok('{')` becomes `^ok {`, where the lone brace stands for itself.
 */
const ok = (details: string) => expect.stringMatching(new RegExp(`^ok ${details}`)) as string;

browserTest('an installed application passes its own checks: terminal, data home, trading mode, a workspace, first steps', async () => {
  await using home = await tempHome();
  const [resources, { bin }] = await Promise.all([
    packDesktop(home.path('pack')),
    openCache().then((cache) => installProgram(cache, 'pi')),
  ]);
  await mkdir(join(resources, 'runtime/vendor'));
  // The program goes in as a link to the folder two levels above `bin`. The last expectation looks
  // for `/vendor/pi/` in the path reported, so it fails if a `pi` from elsewhere on the machine is
  // used.
  await symlink(resolve(bin, '../..'), join(resources, 'runtime/vendor/pi'));
  const { apiKey, assistantText: text, agentIssueId } = ACCEPTANCE;
  await using model = await modelEndpoint({ apiKey, text, command: `nerith-workspace issue create --id ${agentIssueId} --title Made` });
  // Each start has a root and a data home under its own name, so the two applications share no
  // state. A check such as `PTY` becomes `BRIVORA_DESKTOP_SMOKE_PTY=1`, and what `env` gives wins
  // over both.
  const start = (name: string, checks: string[], env: Record<string, string>) => {
    const switches = Object.fromEntries(checks.map((check) => [`BRIVORA_DESKTOP_SMOKE_${check}`, '1']));
    return startDesktop({
      root: home.path(name),
      resources,
      entry: join(resources, 'app/programs/desktop.mjs'),
      env: { BRIVORA_HOME: home.path(name, 'data'), ...switches, ...env },
    });
  };

  // The way through the first steps needs the page for itself, and trading as it was.
  await using newcomer = await start('newcomer', ['ONBOARDING', 'EXIT'], {
    BRIVORA_ONBOARDING_TEST: '1',
    BRIVORA_CREDENTIAL_TEST_MODE: 'mock',
    BRIVORA_ONBOARDING_AI_BASE_URL: `${model.url}/v1`,
  });
  await using desktop = await start('owner', ['PTY', 'DATA_HOME', 'TRADING_MODE', 'WORKSPACE_ACCEPTANCE'], {
    BRIVORA_WORKSPACE_ACCEPTANCE_AI_BASE_URL: `${model.url}/v1`,
    BRIVORA_SMOKE_RECEIPT_PATH: home.path('receipt.json'),
  });
  // A failed check counts here too, since its line also gives a name. The wait then ends, and the
  // comparison below shows which one failed and how.
  await vi.waitFor(() => expect(Object.keys(outcomes(desktop))).toHaveLength(4), { timeout: 180_000, interval: 100 });
  expect(outcomes(desktop)).toEqual({
    pty: ok('workspace=\\S+ session=\\S+ inputSource=unknown$'),
    'data home': `ok source=environment lock=brivora-home-env data=${home.path('owner/data')}`,
    'trading mode': 'ok lite -> readonly -> lite',
    'workspace acceptance': ok('{'),
  });
  const { checks } = JSON.parse(await readFile(home.path('receipt.json'), 'utf8')) as WorkspaceAcceptanceReceipt;
  // One false check puts `false` into the set, and a receipt without checks leaves it empty.
  // Either differs from a set of just `true`.
  expect(new Set(Object.values(checks))).toEqual(new Set([true]));
  // The output is complete only after the end, so this comes before its outcomes are read. It is
  // also the message if the exit code is wrong.
  expect(await newcomer.ended, newcomer.output()).toEqual({ code: 0, signal: null });
  expect(outcomes(newcomer)).toEqual({ onboarding: ok('step=broker mode=lite pi=\\S+/vendor/pi/\\S+ runtime=ready/') });
});
