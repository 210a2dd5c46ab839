/*
 * Sets APPIMAGE together with various APPDIR values, and checks when `ownAppImage` accepts the
 * file as this program's own.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { ownAppImage } from './app-image.ts';

test.for([
  ['its own', dirname(process.execPath), '/me/Brivora.AppImage'],
  ['that of an editor in whose terminal it was started', import.meta.dirname, undefined],
  ['that of an editor which has ended since', '/tmp/.mount_Editor', undefined],
  ['one that says nothing of a directory', undefined, undefined],
] as const)('the updater finds no other program’s file: %s', ([, mounted, own]) => {
  const env: NodeJS.ProcessEnv = { APPIMAGE: '/me/Brivora.AppImage', APPDIR: mounted };
  // The elements are evaluated from left to right, so the variable is read after the call, which
  // deletes it when it answers undefined.
  expect([ownAppImage(env), env['APPIMAGE']]).toEqual([own, own]);
});
