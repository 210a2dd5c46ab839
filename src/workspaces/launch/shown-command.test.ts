/*
 * Checks that redaction hides all that follows the first equals sign, or else the argument after a
 * dashed option, and leaves the word after a bare `token` alone.
 */
import { expect, test } from 'vitest';
import { redactLaunchCommand } from './shown-command.ts';

test.for([
  ['--api-key s --model m', '--api-key <redacted> --model m'],
  ['OPENAI_API_KEY=s --keyboard us', 'OPENAI_API_KEY=<redacted> --keyboard us'],
  ['--session-key=a=b token x', '--session-key=<redacted> token x'],
  ['--no-auth --model --token', '--no-auth <redacted> --token'],
  ['--url=http://x?token=s', '--url=http://x?token=s'],
] as const)('%s is shown as %s', ([command, shown]) => {
  expect(redactLaunchCommand(command.split(' ')).join(' ')).toBe(shown);
});
