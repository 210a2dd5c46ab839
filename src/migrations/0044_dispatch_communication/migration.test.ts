/*
 * Runs the migration on registries of headless tasks and checks the new field, the formatting and
 * the backup. It also covers homes with nothing to migrate or no registry at all, and registries
 * that are refused. Looking at the state directory afterwards shows whether a backup was made.
 */
import { readdir, readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { dispatchCommunicationSchema } from '#src/workspaces/dispatch-communication.ts';
import { migrateDispatchCommunication } from './migration.ts';

const path = 'state/headless-tasks.json';
const task = { taskId: 'run-1', wsId: 'w', resumeId: 'r', agent: 'claude' };

test('earlier runs say that nobody waits for them; the first backup stays', async () => {
  // The second task has the key already, so its null must survive.
  const before = { tasks: [task, { ...task, communication: null }], version: 2 };
  await using home = await tempHome({ [path]: before, 'other/state/headless-tasks.json': { tasks: [{ ...task, communication: 1 }] } });
  await migrateDispatchCommunication(home.root);
  const text = await readFile(home.path(path), 'utf8');
  const after = JSON.parse(text) as { tasks: { communication: unknown }[] };
  const communication = {
    version: 1,
    origin: { kind: 'unknown' },
    target: { workspaceId: 'w', resumeId: 'r', agent: 'claude' },
    reply: { kind: 'none' },
  };
  expect(after).toEqual({
    tasks: [
      { ...task, communication },
      { ...task, communication: null },
    ],
    version: 2,
  });
  // The migration writes this object without the schema, so the test checks that the schema
  // accepts it unchanged.
  expect(dispatchCommunicationSchema.parse(communication)).toEqual(communication);
  expect(text).toBe(JSON.stringify(after, null, 2));
  // By now each task has the key, so this run ends before it gets to the backup, which still holds
  // the first content.
  await migrateDispatchCommunication(home.root);
  expect(JSON.parse(await readFile(home.path(`${path}.pre-0044.bak`), 'utf8'))).toEqual(before);

  await migrateDispatchCommunication(home.path('other'));
  expect(await readdir(home.path('other/state'))).toEqual(['headless-tasks.json']);
  // This home has no registry, and the call must simply resolve.
  await migrateDispatchCommunication(home.path('none'));
});

test.for([
  ['{}', 'Invalid headless task registry'],
  ['{"tasks":[[]]}', 'Invalid headless task'],
  ['{"tasks":[{"wsId":"w","resumeId":"","agent":"a"}]}', 'Headless task lacks its execution identity'],
] as const)('%s: %s', async ([text, reason]) => {
  await using home = await tempHome({ [path]: text });
  await expect(migrateDispatchCommunication(home.root)).rejects.toThrow(reason);
  // The checks come before the first write, so a refused registry gets no backup.
  expect(await readdir(home.path('state'))).toEqual(['headless-tasks.json']);
});
