import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';
import { Hono } from 'hono';

const imageTypes = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.svg', 'image/svg+xml'],
]);

/** Serves stored images by the day and the name. */
export const createMediaRoutes = (directory: string) =>
  new Hono().get('/:date/:name', async (c) => {
    const { date, name } = c.req.param();
    const file = resolve(directory, date, name);
    // A part of the path may decode to ".." or to a separator.
    const bytes = file.startsWith(directory + sep) ? await readFile(file).catch(() => undefined) : undefined;
    if (bytes === undefined) return c.json({ error: 'not_found' }, 404);
    return c.body(bytes, 200, {
      'content-type': imageTypes.get(extname(name).toLowerCase()) ?? 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      // An SVG opened by itself would run its scripts as a page of the owner's.
      'content-security-policy': 'sandbox',
    });
  });
