/*
 * Puts a shell script in the place of the Codex program, hands `misfitOf` the words of a failure
 * and compares its judgement. The version that the script prints, the failure's words and whether
 * the script runs at all decide the problem and the advice.
 */
import { chmod, mkdir, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { triedVersions } from '../agent-packages.ts';
import { createProgramFit, type FailedProgram, type ProgramMisfit } from './program-fit.ts';

/**
 * Taken from the list of tried versions, so the expected sentences follow when that list changes.
 */
const newest = triedVersions['codex']![0];
const program = { id: 'codex', displayName: 'Codex', binary: 'codex', composeCommand: () => ['codex', '-c', 'x'] };

/** A program that prints its version, or that doesn't load. Whatever it does counts as an agent's work. */
const prints = (version: string) =>
  `#!/bin/sh\n[ "$BRIVORA_RESUME_ID" = none ] || exit 1\necho "WARNING: 1.2.3" >&2\necho "codex-cli ${version}"\n`;
/**
 * Prints no version, so the 0.39.0 in its expected advice has to come from `package.json`.
 */
const broken = '#!/bin/sh\necho "Cannot find module" >&2\nexit 1\n';

const [update, replace] = [
  `Codex 0.39.0 doesn't fit Brivora: update it to ${newest}.`,
  `Codex 9.190.0 doesn't fit Brivora: version ${newest} works.`,
];

// The last column is undefined where the failure says nothing about the version, as with a refused
// key or a killed process. A version that was tried can still have a problem, but then gets no
// advice.
test.for<[string, string, FailedProgram, Partial<ProgramMisfit> | undefined]>([
  [
    'an old version refuses an option',
    prints('0.39.0'),
    { words: "error: unexpected argument '--json' found" },
    { problem: 'option', advice: update },
  ],
  [
    'an old version that prints its number as if that was an error refuses an option',
    '#!/bin/sh\necho 0.39.0 >&2\n',
    { words: 'Error: Unknown option: --session-id' },
    { problem: 'option', advice: update },
  ],
  ['a new version is not understood', prints('9.190.0'), { words: '{}', isUnread: true }, { problem: 'output', advice: replace }],
  ['a version that was tried is not understood', prints(newest), { words: '{}', isUnread: true }, { problem: 'output', advice: undefined }],
  ['a key is refused', prints('0.39.0'), { words: '401 Unauthorized' }, undefined],
  ['the computer has killed it', '#!/bin/sh\nkill -9 $$\n', { words: '' }, undefined],
  ['it does not load', broken, { words: 'at auth-storage.js' }, { problem: 'load', advice: update }],
])('%s', async ([, script, failure, misfit]) => {
  await using home = await tempHome({ 'lib/bin/codex': script, 'lib/package.json': { version: '0.39.0' } });
  await chmod(home.path('lib/bin/codex'), 0o755);
  await mkdir(home.path('bin'));
  // PATH leads to a link, and `package.json` lies beside the link's target, not beside the link.
  await symlink('../lib/bin/codex', home.path('bin/codex'));
  const env = { HOME: home.root, PATH: `${home.path('bin')}:/usr/bin:/bin` };
  const whole = misfit && { program: 'Codex', ...misfit };
  expect(await createProgramFit({ env, command: [] }).misfitOf(program, failure)).toEqual(whole);
});
