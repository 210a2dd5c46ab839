// Serves a directory at a port of this network: release-server.ts DIRECTORY PORT. While a file `hold` lies there, of an archive only
// the beginning goes out, and `held` tells of it.
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const [directory = '', port] = process.argv.slice(2);
createServer((request, response) => {
  void (async () => {
    const name = basename(request.url ?? '');
    const content = await readFile(join(directory, name));
    response.writeHead(200, { 'content-length': content.length });
    if (name.endsWith('.tar.gz') && existsSync(join(directory, 'hold'))) {
      response.write(content.subarray(0, 1000));
      await writeFile(join(directory, 'held'), '');
      while (existsSync(join(directory, 'hold'))) await delay(50);
      response.end(content.subarray(1000));
    } else response.end(content);
  })().catch((error: unknown) => response.destroy(error as Error));
}).listen(Number(port), '127.0.0.1', () => console.log('serving'));
