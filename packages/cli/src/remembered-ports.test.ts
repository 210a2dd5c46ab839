import { readFile, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { readRememberedRemotePort, rememberRemotePort } from './remembered-ports.ts';

const target = (destination: string) => ({ destination });

test('the newest machines keep their ports, whatever lies in the file', async () => {
  await using home = await tempHome();
  const file = home.path('state/remote-targets.json');
  expect(await readRememberedRemotePort(file, target('a'))).toBeNull();
  for (let index = 0; index < 33; index += 1) await rememberRemotePort(file, target(`m${index}`), 1000 + index, new Date(index * 1000));
  expect(await readRememberedRemotePort(file, target('m0'))).toBeNull();
  expect(await readRememberedRemotePort(file, { destination: 'm32', sshPort: 22, remoteHome: '~/.brivora' })).toBe(1032);
  await rememberRemotePort(file, target('a'), 70_000);
  expect(await readRememberedRemotePort(file, target('a'))).toBeNull();
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  for (const damaged of [JSON.stringify({ version: 2, targets: { x: 1 } }), '{"version":1,"targ']) {
    await writeFile(file, damaged);
    expect(await readRememberedRemotePort(file, target('m32'))).toBeNull();
    await rememberRemotePort(file, target('b'), 2000);
    expect(Object.values((JSON.parse(await readFile(file, 'utf8')) as { targets: object }).targets)).toMatchObject([{ localPort: 2000 }]);
  }
});
