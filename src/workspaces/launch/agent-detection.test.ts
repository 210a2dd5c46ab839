import { mkdir, utimes, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { normalizeLauncher } from '#src/core/runtime-profile.ts';
import { detectAgentBinary, detectBinary, findExecutableOnPath, runtimeInstallOverride } from './agent-detection.ts';

test.for([
  [' docker ', undefined, 'docker'],
  ['unheard-of', 'docker', 'docker'],
  ['', 'desktop', 'desktop-dev'],
  ['desktop-packaged', 'desktop', 'desktop-packaged'],
  [undefined, undefined, 'dev'],
] as const)('profile %s with launcher %s is %s', ([profile, launcher, expected]) => {
  expect(normalizeLauncher(profile, launcher)).toBe(expected);
});

test('a program is a regular file of its name in the first directory that has it', async () => {
  await using home = await tempHome({ 'one/claude.cmd': '', 'two/claude.exe': '', 'three/claude': '', 'three/tool.sh': '' });
  await mkdir(home.path('one/claude'));
  const paths = [home.path('one'), home.path('two'), home.path('three')];
  expect(findExecutableOnPath('claude', { env: { PATH: paths.join(':') }, platform: 'linux' })).toBe(home.path('three/claude'));
  const windows = { env: { Path: paths.join(';'), PATHEXT: '.EXE; .CMD' }, platform: 'win32' } as const;
  expect(findExecutableOnPath('claude', windows)).toBe(home.path('one/claude.cmd'));
  expect(findExecutableOnPath('tool.sh', { env: { PATH: home.path('three') } })).toBeUndefined();
  expect(findExecutableOnPath(home.path('three/tool.sh'), { env: {} })).toBe(home.path('three/tool.sh'));
  expect(detectBinary('codex', { env: { PATH: home.path('three') } })).toEqual({ installed: false, path: null, fingerprint: null });
});

test('the fingerprint changes with the file, and for a managed Pi with its interpreter too', async () => {
  await using home = await tempHome({ 'managed/pi.js': '', 'managed/node': '', 'bin/pi': '' });
  const env = {
    PATH: home.path('bin'),
    BRIVORA_MANAGED_PI_PATH: home.path('managed/pi.js'),
    BRIVORA_MANAGED_PI_NODE_PATH: home.path('managed/node'),
  };
  const before = detectAgentBinary('pi', 'pi', { env });
  expect(before.path).toBe(home.path('managed/pi.js'));
  expect(detectAgentBinary('pi', 'pi', { env })).toEqual(before);
  await utimes(home.path('managed/node'), 1, 1);
  const after = detectAgentBinary('pi', 'pi', { env });
  expect(after.fingerprint).not.toBe(before.fingerprint);

  // Without its interpreter the managed copy cannot run, and the owner's own one is found.
  expect(detectAgentBinary('pi', 'pi', { env: { ...env, BRIVORA_MANAGED_PI_NODE_PATH: home.path('gone') } }).path).toBe(
    home.path('bin/pi'),
  );
  await writeFile(home.path('bin/omp'), '');
  expect(detectAgentBinary('omp', 'omp', { env }).path).toBe(home.path('bin/omp'));
});

test.for([
  ['only: claude , codex', [true, false]],
  ['MISSING:codex', [false, true]],
  ['all', [true, true]],
  ['none', [false, false]],
  ['real', [undefined, undefined]],
  ['anything', [undefined, undefined]],
] as const)('an onboarding run with installs "%s"', ([installs, expected]) => {
  const env = { BRIVORA_ONBOARDING_TEST: '1', BRIVORA_AGENT_RUNTIME_INSTALLS: installs };
  expect(['codex', 'grok'].map((id) => runtimeInstallOverride(id, env)?.installed)).toEqual(expected);
  expect(runtimeInstallOverride('codex', { BRIVORA_AGENT_RUNTIME_INSTALLS: installs })).toBeUndefined();
});
