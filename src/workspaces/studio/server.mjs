// The Studio: shows the owner what came of this workspace's work. It reads the workspace's files and writes nothing.
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { readWorkspace } from './workspace.mjs';

const host = process.env.HARNESS_HOST ?? '127.0.0.1';
const port = JSON.parse(process.env.HARNESS_PORTS ?? '{}').web ?? 0;
/** Only the owner's page knows this name. Other users of the machine can ask at the port, too. */
const pageHost = process.env.HARNESS_PAGE_HOST;
const files = new Map([
  ['/', ['page.html', 'text/html']],
  ['/page.css', ['page.css', 'text/css']],
  ['/page.js', ['page.js', 'text/javascript']],
]);
const headers = {
  'cache-control': 'no-cache',
  'x-content-type-options': 'nosniff',
  // Agents write what the page shows.
  'content-security-policy': "default-src 'none'; script-src 'self'; style-src 'self'; connect-src 'self'; img-src data:",
};

async function answer({ method, url = '/', headers: { host: asked, 'x-brivora-page-host': page } }) {
  const path = url.split('?', 1)[0];
  // A web site can point its name at this machine, and would read the workspace.
  if (asked !== `${host}:${server.address().port}`) return [403, 'text/plain', 'The Studio is not at this address.'];
  if (method !== 'GET' && method !== 'HEAD') return [405, 'text/plain', 'The Studio only shows.'];
  if (path === '/ready') return [200, 'text/plain', 'ready'];
  if (pageHost && page !== pageHost) return [403, 'text/plain', 'Open the Studio in Brivora.'];
  if (path === '/data.json') return [200, 'application/json', JSON.stringify(await readWorkspace(process.cwd()))];
  const [name, type] = files.get(path) ?? [];
  return name ? [200, type, await readFile(join(import.meta.dirname, name))] : [404, 'text/plain', 'There is no such page.'];
}

async function respond(request, response) {
  const [status, type, body] = await answer(request).catch((error) => [500, 'text/plain', error.message]);
  response.writeHead(status, { ...headers, 'content-type': `${type}; charset=utf-8` }).end(body);
}

const server = createServer((request, response) => void respond(request, response));
server.listen(port, host, () => console.log(`Studio is ready on port ${server.address().port}`));

// A killed runtime cannot stop what it started.
const parent = process.ppid;
setInterval(() => {
  if (process.ppid !== parent || !isAlive(parent)) process.exit();
}, 2000);

function isAlive(pid) {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}
