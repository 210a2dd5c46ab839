// The interface's own files, for a page that has no system to ask yet.
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { sendJson } from './relay-forwarding.ts';
import { isStandaloneExecutable, resolveStandaloneResourceRoot } from './installed-release.ts';

const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.json': 'application/json',
};

export const interfaceRoot = (env: Record<string, string | undefined>): string =>
  isStandaloneExecutable()
    ? resolve(resolveStandaloneResourceRoot(env, process.execPath), 'ui/dist')
    : resolve(import.meta.dirname, '../../../ui/dist');

/** Whatever names no file is a page of the interface. */
export async function staticFile(root: string, path: string, outgoing: ServerResponse): Promise<void> {
  const isFile = path.startsWith('/assets/') || /\.[a-z\d]+$/i.test(path);
  const file = isFile ? resolve(root, `.${path}`) : resolve(root, 'index.html');
  if (file !== root && !file.startsWith(root + sep)) {
    sendJson(outgoing, 404, { error: 'Not found' });
    return;
  }
  const stats = await stat(file).catch(() => undefined);
  if (!stats?.isFile()) {
    sendJson(outgoing, 404, { error: 'UI bundle unavailable; build ui/dist first.' });
    return;
  }
  outgoing.writeHead(200, {
    'content-type': MIME[extname(file)] ?? 'application/octet-stream',
    'content-length': stats.size,
    'cache-control': 'no-store',
    // In a frame of another site the owner's clicks would serve that site.
    'content-security-policy': "frame-ancestors 'self'",
  });
  await pipeline(createReadStream(file), outgoing).catch(() => outgoing.destroy());
}
