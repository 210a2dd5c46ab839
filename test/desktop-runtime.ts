// A process as the desktop shell starts it, with an application that tells what reached it and one terminal, "live", that echoes.
import { setTimeout as delay } from 'node:timers/promises';
import { Hono } from 'hono';
import { parentChannel } from '#src/webui/parent-channel.ts';
import type { AttachableTerminals } from '#src/webui/terminal-attach.ts';
import { attachWorkspacesIpc } from '#src/webui/terminal-ipc.ts';
import { attachWebIpc } from '#src/webui/web-ipc.ts';
import { recordedLogger } from './recorded-logger.ts';

const app = new Hono()
  .get('/slow', async (c) => {
    // Long enough for other requests to be answered while this one is still open.
    await delay(200);
    return c.text('slow');
  })
  .get('/bytes', (c) => c.body(new Uint8Array([0, 255, 10]), 200, { 'set-cookie': 'a=1' }))
  .get('/empty', (c) => c.body(null, 204))
  .all('/echo', async (c) => {
    // As hex, any bytes get through JSON unchanged: 0, 255, 10 comes back as 00ff0a.
    const body = Buffer.from(await c.req.arrayBuffer()).toString('hex');
    return c.json({ method: c.req.method, type: c.req.header('content-type') ?? null, query: c.req.query('q'), body });
  });

const channel = parentChannel();
// There is such a channel only if the parent started this process with one, so a start by hand
// ends here.
if (channel === undefined) throw new Error('This process needs a message channel to its parent');
const pool: AttachableTerminals = {
  get: (id) => (id === 'live' ? { wsId: 'ws' } : undefined),
  attachById(_id, client, ...attached) {
    // The text 'close' makes the terminal end the connection with a code and a reason; anything
    // else goes back as it came, text as text and bytes as bytes.
    client.on('message', (data: Buffer, binary: boolean) => {
      if (data.toString() === 'close') client.close(4409, 'locked');
      else client.send(data, { binary });
    });
    client.on('close', (...closed) => console.log('closed', ...closed));
    // The first message shows the remaining arguments that the attach call passed on.
    client.send(JSON.stringify(attached), { binary: false });
    return { ok: true };
  },
};
const web = attachWebIpc(app, channel);
const terminals = attachWorkspacesIpc({ workspaces: { pool }, channel, log: recordedLogger().logger });
channel.on('message', (message) => {
  if (message !== 'stop') return;
  // Both are detached before the answer, so 'stopped' tells the parent that the clean-up is over.
  terminals.dispose();
  web.dispose();
  channel.send('stopped');
});
