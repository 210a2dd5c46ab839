/*
 * Pins down how the first prompt and the AI choice of a request are read: what is trimmed, what
 * counts as absent, and which message a refusal carries.
 */
import { expect, test } from 'vitest';
import { parseAiChoice, parseSeedPrompt } from './session-request.ts';

// The long value has 16,004 characters with its blanks and passes, because the limit applies after
// trimming.
test.for([
  [null, undefined],
  ['  \n', undefined],
  [`  ${'x'.repeat(16_000)}  `, 'x'.repeat(16_000)],
])('a first prompt is taken without the blanks around it', ([value, prompt]) => {
  expect(parseSeedPrompt(value)).toBe(prompt);
});

test.for([
  [5, 'bad_request', 'initialPrompt must be a string'],
  ['x'.repeat(16_001), 'prompt_too_long', 'max 16000 chars'],
] as const)('a first prompt is refused: %#', ([value, message, told]) => {
  expect(() => parseSeedPrompt(value)).toThrow(expect.objectContaining({ status: 400, message, details: { message: told } }));
});

test('an AI choice names one access', () => {
  // Null members vanish from the result. So does the source `vault` below, since a slug already
  // implies it.
  expect(parseAiChoice({ credentialSource: 'native', credentialSlug: null, model: ' m ', reasoningEffort: null })).toEqual({
    credentialSource: 'native',
    model: 'm',
  });
  expect(parseAiChoice({ credentialSource: 'vault', credentialSlug: 's', reasoningEffort: 'high' })).toEqual({
    credentialSlug: 's',
    reasoningEffort: 'high',
  });
});

// A row with `expect.any(String)` leaves the wording to the schema library; the others fix it.
test.for([
  [{ credentialSource: 'vault' }, 'credentialSlug is required for a vault credential'],
  [{ credentialSource: 'native', credentialSlug: 's' }, 'credentialSlug cannot be combined with native runtime authentication'],
  [{ credentialSource: 'native', wireShape: 'anthropic' }, expect.stringContaining('wireShape')],
  [{ credentialSource: 'native', reasoningEffort: 'enormous' }, expect.any(String)],
  [null, expect.any(String)],
] as const)('the AI choice %j is refused', ([body, message]) => {
  // The code is the message of the error, while the explanation sits in its details.
  expect(() => parseAiChoice(body)).toThrow(expect.objectContaining({ status: 400, message: 'bad_request', details: { message } }));
});
