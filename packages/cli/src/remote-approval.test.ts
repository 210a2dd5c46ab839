import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { confirmRemotePlan } from './remote-approval.ts';

const terminal = () => Object.assign(new PassThrough(), { isTTY: true });
const never = new AbortController().signal;

test.for([
  [' YES \n', true],
  ['y\n', true],
  ['\n', false],
  ['yep\n', false],
  ['', false],
] as const)('%j approves: %s', async ([answer, approves]) => {
  const input = terminal();
  input.end(answer);
  expect(await confirmRemotePlan('Apply this remote plan?', input, terminal(), never)).toBe(approves);
});

test('nobody is asked without a terminal, or once the launcher ends', async () => {
  const pipe = Object.assign(new PassThrough(), { isTTY: false });
  await expect(confirmRemotePlan('?', pipe, terminal(), never)).rejects.toThrow('No interactive terminal is available.');
  await expect(confirmRemotePlan('?', terminal(), terminal(), AbortSignal.timeout(10))).rejects.toThrow('aborted');
});
