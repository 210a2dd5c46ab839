import { expect, test } from 'vitest';
import { CLI_EXPORTS, getExport, withCommandNames, isWorkspaceTool, policyCommands, mappedToolNames } from './cli-commands.ts';

test('every program has all of its commands', () => {
  const verbs = Object.values(CLI_EXPORTS).map(({ groups }) =>
    Object.values(groups).reduce((count, { commands }) => count + Object.keys(commands).length, 0),
  );
  // The first has those of the workspace besides its own, and none of them twice.
  expect(verbs).toEqual([12 + 26, 37, 26, 26]);
  expect(new Set(Object.values(CLI_EXPORTS).flatMap((cliExport) => [...mappedToolNames(cliExport)])).size).toBe(100);
  expect(Object.keys(policyCommands)).toEqual(['nerith', 'helmspar', 'nerith-uta']);
  expect(policyCommands['nerith']).toMatchObject({ rss: ['glob', 'grep', 'window', 'read'], track: ['add', 'search'] });
});

test('whoever works with commands reads of commands', () => {
  expect(withCommandNames('marketSnapshot --query XLE; see inbox_read, searchBars/searchContracts and marketSnapshots')).toBe(
    'nerith analysis snapshot --query XLE; see nerith inbox read, nerith market search-bars/nerith-uta contract search and marketSnapshots',
  );
});

test('only known names lead to commands', () => {
  expect(['uta', 'constructor', ''].map((key) => getExport(key)?.binary)).toEqual(['nerith-uta', undefined, undefined]);
  expect(['inbox_push', 'searchBars', 'constructor'].map(isWorkspaceTool)).toEqual([true, false, false]);
});
