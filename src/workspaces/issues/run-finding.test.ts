import { expect, test } from 'vitest';
import { PREVIEW_CHARS, runFinding } from './run-finding.ts';

test.for([
  ['I read 14 articles. Nothing has changed.', 'Nothing has changed.'],
  ['# Bonds\n\nThe yield rose to 4.31%. **They lose little.**\n\n| a | b |\n| - | - |\n', 'They lose little.'],
  ['- Dr. Lee was right\n- No figures yet\n\n---\n', 'No figures yet'],
  [`# Long\n\nThe contract is signed. ${'And so on. '.repeat(100)}`.slice(0, PREVIEW_CHARS), 'The contract is signed.'],
  ['。。。', undefined],
] as const)('of %s', ([assistantPreview, finding]) => {
  expect(runFinding({ output: { hasAssistantReply: true, assistantPreview, blockCount: 1, toolCalls: 0, toolFailures: 0 } })).toBe(finding);
});
