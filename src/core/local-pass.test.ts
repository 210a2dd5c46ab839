/*
 * Sends a table of callers through callerOf and holds the record it makes against two gates.
 * hasLocalPass looks at the peer address, the declared proxies and the headers, while
 * isLocalRequest judges only the headers and the signs of a proxy. That is why another machine
 * with a local Host expects false from the first and true from the second.
 */
import { expect, test } from 'vitest';
import { callerOf, hasLocalPass, isLocalRequest } from './local-pass.ts';

const own = { host: '127.0.0.1:47331' };
const local = '127.0.0.1';

// Whether the caller may use the API without a login, and whether the doors that know no login (the agents' tools) open.
test.for<[what: string, address: string | undefined, headers: Record<string, string>, api: boolean, tools: boolean, httpVersion?: string]>([
  ['a program of this machine', local, own, true, true],
  ['IPv6 with a zone', '::ffff:127.0.0.9%lo', { host: '[::1]:80' }, true, true],
  ['the desktop channel', local, { origin: 'app://brivora' }, true, true],
  ['a page on localhost, any port', local, { host: 'LOCALHOST', origin: 'http://localhost:5173' }, true, true],
  ['a foreign page', local, { ...own, origin: 'https://evil.example' }, false, false],
  ['a sandboxed page', local, { ...own, origin: 'null' }, false, false],
  ['a page of a workspace surface', local, { ...own, origin: 'http://bv-surface-0.localhost:47331' }, false, false],
  ['a site that points its name here', local, { host: 'evil.example:47331' }, false, false],
  ['the same with a name that looks local', local, { host: '127.0.0.1.evil.example' }, false, false],
  ['the same, as one origin', local, { host: 'evil.example', origin: 'http://evil.example' }, false, false],
  ['an undeclared reverse proxy', local, { ...own, 'x-forwarded-for': '1.2.3.4' }, false, false],
  ['one that names only the scheme', local, { ...own, 'x-forwarded-proto': 'https' }, false, false],
  ['one that names only itself', local, { ...own, via: '1.1 proxy' }, false, false],
  ['one that adds nothing and speaks an older HTTP', local, own, false, false, '1.0'],
  ['another machine', '192.168.0.7', own, false, true],
  ['the tool socket', undefined, { host: 'localhost' }, false, true],
])('%s', ([, remoteAddress, headers, api, tools, httpVersion = '1.1']) => {
  // The lookup is a plain property access, so the table writes header names in lower case, just as
  // callerOf asks for them. A name that is absent counts as not sent.
  const caller = callerOf({ socket: { remoteAddress }, httpVersion }, (name) => headers[name]);
  expect(hasLocalPass(caller, [])).toBe(api);
  // One declared proxy refuses even the rows that pass above, because hasLocalPass wants an empty
  // list first.
  expect(hasLocalPass(caller, ['10.0.0.1'])).toBe(false);
  expect(isLocalRequest(caller)).toBe(tools);
});
