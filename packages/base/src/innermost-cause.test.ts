import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('a proxy that wants a login is named, however deep its answer lies', async () => {
  const proxy = createServer().on('connect', (_, socket: Socket) => socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n'));
  await new Promise<void>((resolve) => {
    proxy.listen(0, '127.0.0.1', resolve);
  });
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const program = `import { innermostCause } from '${import.meta.resolve('./innermost-cause.ts')}';
    await fetch('https://broker.example').catch((error) => console.log(innermostCause(error).message));`;
  const env = { PATH: process.env['PATH'], NODE_USE_ENV_PROXY: '1', HTTPS_PROXY: address };
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', program], { env });
  proxy.close();
  expect(stdout).toBe('the proxy wants a login\n');
});
