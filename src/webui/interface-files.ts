import { existsSync } from 'node:fs';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { html } from 'hono/html';

/** The browser interface. Any path that is no file of it is a page of it. */
export function interfaceFiles(bundle: string, apiPaths: readonly string[]): Hono {
  const app = new Hono().use(async (c, next) => {
    await next();
    // Another site must not show the interface in a frame, where it could lead the owner's clicks.
    c.header('content-security-policy', "frame-ancestors 'self'");
    // The page names the files of one version, which the next one replaces. Their names change with what is in them.
    const isPage = c.res.headers.get('content-type')?.startsWith('text/html') ?? false;
    if (c.res.ok) c.header('cache-control', isPage ? 'no-cache' : 'max-age=31536000, immutable');
  });
  if (existsSync(bundle)) {
    return app.use('*', serveStatic({ root: bundle, precompressed: true })).get('*', serveStatic({ root: bundle, path: 'index.html' }));
  }
  return app
    .get('/', (c) => c.html(runtimePage(apiPaths)))
    .get('*', (c) => c.json({ error: 'There is nothing here: the browser interface is not installed.' }, 404));
}

/** Served in place of the interface when it was not built. */
const runtimePage = (apiPaths: readonly string[]) =>
  html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>Brivora</title>
      <h1>Brivora is running</h1>
      <p>The browser interface is not installed. These parts of the web API are up:</p>
      <ul>
        ${apiPaths.map((path) => html`<li><code>${path}</code></li>`)}
      </ul>
    </html>`;
