import { once } from 'node:events';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';

/** Stands between a page and the system, and breaks as networks do. */
export async function breakableLine(system: string) {
  const port = Number(new URL(system).port);
  const ends = new Set<Socket>();
  let isCut = false;
  const join = (from: Socket, to: Socket) => {
    ends.add(from);
    from
      .on('error', () => undefined)
      .on('close', () => {
        ends.delete(from);
        to.destroy();
      });
    from.pipe(to);
  };
  const line = createServer((page) => {
    if (isCut) {
      page.destroy();
      return;
    }
    const server = connect(port, '127.0.0.1');
    join(page, server);
    join(server, page);
  }).listen(0, '127.0.0.1');
  await once(line, 'listening');
  const drop = () => {
    for (const end of ends) end.destroy();
  };
  return {
    url: `http://127.0.0.1:${(line.address() as AddressInfo).port}`,
    /** Ends every connection. New ones are possible at once. */
    drop,
    /** Carries nothing any more over the open connections, without closing them. */
    hush() {
      for (const end of ends) end.unpipe().pause();
    },
    cut() {
      isCut = true;
      drop();
    },
    mend: () => (isCut = false),
    async [Symbol.asyncDispose]() {
      isCut = true;
      drop();
      line.close();
      await once(line, 'close');
    },
  };
}
