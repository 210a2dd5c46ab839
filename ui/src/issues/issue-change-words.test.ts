import { expect, test } from 'vitest';
import { changeWords } from './issue-change-words.ts';

const byAgent = { kind: 'session', workspaceId: 'ws', resumeId: 'resume-1', agent: 'pi' } as const;
const bound = { field: 'assignee', before: '@new-then-resume', after: '@resume-1' };
const done = { field: 'status', before: 'todo', after: 'done' };

test.for([
  ['its first run has given it to its conversation', byAgent, [bound], undefined],
  ['the same run has closed it', byAgent, [bound, done], 'Pi finished it'],
  ['an agent has changed more', byAgent, [bound, { field: 'title' }], 'Pi changed it'],
  ['an agent has given it away', byAgent, [{ ...bound, after: '@human' }], 'Pi changed it'],
  ['the owner has', { kind: 'human' }, [done], 'You changed it'],
  ['no agent was at work', { kind: 'unknown', reason: 'direct-file-edit' }, [done], 'Its file was changed'],
] as const)('nobody reads that an agent has changed what it has not: %s', ([, origin, fields, words]) => {
  expect(changeWords({ action: 'updated', origin, mutation: { fields: [...fields] } }, () => 'Pi')).toBe(words);
});
