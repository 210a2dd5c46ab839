/*
 * Feeds plain objects to `parseSupervisorConfig` and compares the whole result or the exact fault,
 * with no file read. The accepted cases cover the present form and the older one. The table pairs
 * a bad value with its message, so a change of wording in the parser shows up here too.
 */
import { expect, test } from 'vitest';
import { parseSupervisorConfig } from './supervisor-config.ts';

test('what a newer release adds stays, and what is usual is left out', () => {
  const config = parseSupervisorConfig({
    schemaVersion: 2,
    note: 1,
    defaultProject: 'desk',
    defaults: { displayName: 7, name: 'kept', port: 9 },
    projects: {
      desk: { displayName: ' My desk ', home: '/desk', appDir: null, product: 'trader', colour: 'red' },
      small: { product: 'nano' },
    },
  });
  // `product: 'trader'` and the `displayName` under `defaults` are dropped, while `note`, `colour`
  // and the `name` under `defaults` pass through unchecked. `small` gains a name from its key but
  // no `displayName`, since that is derived for the older form alone.
  expect(config).toEqual({
    schemaVersion: 2,
    note: 1,
    defaultProject: 'desk',
    defaults: { name: 'kept', port: 9 },
    projects: {
      desk: { name: 'desk', displayName: 'My desk', home: '/desk', appDir: null, colour: 'red' },
      small: { name: 'small', product: 'nano' },
    },
  });
  // A parsed result must parse to itself, so the names that were filled in have to pass the same
  // rules again.
  expect(parseSupervisorConfig(config)).toEqual(config);
});

test('the older form is read as the present one', () => {
  const instances = { 'build-box_2': { home: '/b' }, default: {} };
  expect(parseSupervisorConfig({ schemaVersion: 1, defaultInstance: 'build-box_2', defaults: { displayName: 'x' }, instances })).toEqual({
    schemaVersion: 2,
    defaultProject: 'build-box_2',
    defaults: {},
    projects: {
      'build-box_2': { name: 'build-box_2', displayName: 'Build Box 2', home: '/b' },
      default: { name: 'default', displayName: 'Default NerithProject' },
    },
  });
});

const keyRule = 'must begin with a lowercase letter and contain only lowercase letters, numbers, "_" or "-".';
/**
 * Wraps a value as `projects` of the present form, to keep the rows short.
 */
const projects = (value: unknown) => ({ schemaVersion: 2, projects: value });
test.for<[unknown, string]>([
  [[], 'Supervisor configuration must be a JSON object.'],
  [{ schemaVersion: '2' }, 'Supervisor configuration schemaVersion must be 2.'],
  [{ schemaVersion: 2.5 }, 'Supervisor configuration schemaVersion must be 2.'],
  [{ schemaVersion: 2, defaultProject: 'constructor' }, 'defaultProject "constructor" is not present in projects.'],
  [{ schemaVersion: 2, defaultProject: ' default' }, `defaultProject ${keyRule}`],
  [projects({ Desk: {} }), `projects.Desk ${keyRule}`],
  [projects({ desk: { name: 'other' } }), 'projects.desk.name must match its registry key.'],
  [projects({ desk: { home: null } }), 'projects.desk.home must be a non-empty string.'],
  [projects({ desk: { displayName: 'a'.repeat(81) } }), 'projects.desk.displayName must contain at most 80 characters.'],
  [projects({ desk: { product: 'pro' } }), 'projects.desk.product must be "trader" or "nano".'],
  [projects({ desk: { port: 65_536 } }), 'projects.desk.port must be an integer between 1 and 65535.'],
  [{ schemaVersion: 1, projects: {} }, 'Supervisor configuration contains unknown field "projects".'],
  [{ schemaVersion: 1, defaults: { name: 'x' } }, 'defaults contains unknown field "name".'],
  [{ schemaVersion: 1, instances: { a: { colour: 1 } } }, 'instances.a contains unknown field "colour".'],
])('%j is refused', ([value, message]) => {
  // Code and exit status are the same for the whole table. A `schemaVersion` of 3 would not fit in
  // it, because its code is `ESUPERVISORSCHEMA`.
  expect(() => parseSupervisorConfig(value)).toThrow(expect.objectContaining({ message, code: 'ESUPERVISORCONFIG', exitCode: 2 }));
});
