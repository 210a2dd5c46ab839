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
  ['APCA-API-SECRET-KEY: abc, OK-ACCESS-PASSPHRASE: def', 'APCA-API-SECRET-KEY: [REDACTED], OK-ACCESS-PASSPHRASE: [REDACTED]'],
  ['AWS_SECRET_ACCESS_KEY=abc nerith_session=def', 'AWS_SECRET_ACCESS_KEY=[REDACTED] nerith_session=[REDACTED]'],
  [
    '{"secretKey":"a","apiSecretKey":"b","passphrase":"c"}',
    '{"secretKey":"[REDACTED]","apiSecretKey":"[REDACTED]","passphrase":"[REDACTED]"}',
  ],
  ['Authorization: Basic dTpw\nCookie: a=b; c=d\nHost: x', 'Authorization: Basic [REDACTED]\nCookie: [REDACTED]\nHost: x'],
  [
    "curl -H 'Authorization: Bot abc.def' --token abc --verbose yes",
    "curl -H 'Authorization: Bot [REDACTED]' --token [REDACTED] --verbose yes",
  ],
  [String.raw`{"text":"{\"apiKey\":\"a b\",\"n\":1}"}`, String.raw`{"text":"{\"apiKey\":\"[REDACTED]\",\"n\":1}"}`],
  [String.raw`secret: "a\"b" and "secret": "cut sh`, 'secret: "[REDACTED]" and "secret": "[REDACTED]'],
  [`Set-Cookie: nerith_session="abc"; Path=/\nHost: x`, 'Set-Cookie: [REDACTED]\nHost: x'],
  [`"Proxy-Authorization: Digest username='u', response='abc'"`, '"Proxy-Authorization: Digest [REDACTED]"'],
  ['-----BEGIN EC PRIVATE KEY-----\nabc+/=\n-----END EC PRIVATE KEY-----\nHost: x', '[REDACTED]\nHost: x'],
  [
    'apiKey2=abc, "apiKey" => "abc", api_key:               abc',
    'apiKey2=[REDACTED], "apiKey" => "[REDACTED]", api_key:               [REDACTED]',
  ],
  ['{"max_tokens":4096,"password":""}', '{"max_tokens":4096,"password":""}'],
  ['a tokenizer read 5 tokens', 'a tokenizer read 5 tokens'],
] as const)('%s', ([text, shown]) => expect(redact(text)).toBe(shown));

test('a hostile text takes no longer than another one', () => {
  const pieces = [
    'eyJ-',
    'eyJabcdefgh.',
    'key',
    'key ',
    'key:',
    'key="',
    'token=\\',
    '\\"',
    'Bearer ',
    'Authorization: ',
    'Cookie="',
    '-----BEGIN PRIVATE KEY-----',
    '://a:',
    '1234567:',
    ' ',
    '-',
    'a',
  ];
  for (const piece of pieces) {
    const began = process.cpuUsage();
    redact(piece.repeat(50_000));
    expect(process.cpuUsage(began).user / 1000, JSON.stringify(piece)).toBeLessThan(1000);
  }
});
