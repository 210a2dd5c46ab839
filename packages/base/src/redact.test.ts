import { expect, test } from 'vitest';
import { redact } from './redact.ts';

test.for([
  ['Authorization: Bearer abcdefgh12345', 'Authorization: Bearer [REDACTED]'],
  ['token: abc, password=def&x=1', 'token: [REDACTED], password=[REDACTED]&x=1'],
  ['{"apiKey": "abc def","n":1}', '{"apiKey": "[REDACTED]","n":1}'],
  ['Incorrect API key provided: sk-ant-REDACTED', 'Incorrect API key provided: [REDACTED]'],
  ["fatal: unable to access 'https://me:pass-word@git.example/x'", "fatal: unable to access 'https://[REDACTED]@git.example/x'"],
  [`POST https://api.example/bot1234567:${'aB-_'.repeat(9)}/sendMessage`, 'POST https://api.example/bot[REDACTED]/sendMessage'],
  [`push with ghp_${'aB1'.repeat(12)} and eyJhbGciOiJI.eyJzdWIi.c2ln`, 'push with [REDACTED] and [REDACTED]'],
  ['http://localhost:47331/a@b at 12:30:45, sha 1234567:9', 'http://localhost:47331/a@b at 12:30:45, sha 1234567:9'],
  ['a tokenizer read 5 tokens', 'a tokenizer read 5 tokens'],
] as const)('%s', ([text, shown]) => expect(redact(text)).toBe(shown));
