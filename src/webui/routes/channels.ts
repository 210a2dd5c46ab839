import { Hono } from 'hono';
import * as z from 'zod';
import { HttpError, readBody } from '../../core/http-error.ts';
import type { WebChannels } from '../../core/web-channels.ts';

const bodySchema = z.record(z.string(), z.unknown());

export const createChannelsRoutes = (channels: WebChannels) =>
  new Hono()
    .get('/', async (c) => c.json({ channels: await channels.list() }))
    .post('/', async (c) => {
      const body = await readBody(c, bodySchema);
      const label = typeof body['label'] === 'string' ? body['label'].trim() : '';
      if (label === '') throw new HttpError(400, 'name is required');
      const channel = await channels.create(label, body);
      if (channel === undefined) throw new HttpError(409, `A channel named "${label}" already exists`);
      return c.json({ channel }, 201);
    })
    .put('/:id', async (c) => {
      const channel = await channels.update(c.req.param('id'), await readBody(c, bodySchema));
      if (channel === undefined) throw new HttpError(404, 'channel not found');
      return c.json({ channel });
    })
    .delete('/:id', async (c) => {
      const id = c.req.param('id');
      if (id === 'default') throw new HttpError(400, 'cannot delete default channel');
      if (!(await channels.remove(id))) throw new HttpError(404, 'channel not found');
      return c.json({ success: true });
    });
