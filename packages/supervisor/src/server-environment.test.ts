import { expect, test } from 'vitest';
import { childEnvironment } from './server-environment.ts';

const socket = { path: '/home/state/x.sock', key: 'key' };
const shared = {
  ports: { utaPort: 1, connectorPort: 2, utaUrl: 'http://127.0.0.1:1', connectorUrl: 'http://127.0.0.1:2' },
  sockets: { tools: socket, uta: socket, connector: socket },
  webTransport: 'http' as const,
  launcher: 'standalone',
  launcherRoot: '/home/workspaces',
  guardianStartedAt: 0,
  home: '/home',
  appHome: '/app',
  cache: '/cache',
  managedRuntime: {},
  proxy: {},
};

test('servers get the environment of the owner’s shell, and no wish to take the home over', () => {
  const shell = { PATH: '/mine/node_modules/.bin:/usr/bin', EDITOR: 'nano', NPM_TOKEN: 'mine' };
  const env = {
    ...shell,
    PATH: ['/app/node_modules/.bin', '/node_modules/.bin', '/npm/lib/node-gyp-bin', shell.PATH].join(':'),
    BRIVORA_TAKEOVER: '1',
    INIT_CWD: '/app',
    NODE: '/usr/bin/node',
    npm_config_local_prefix: '/app',
    npm_lifecycle_event: 'start',
  };
  for (const name of ['uta', 'connector', 'nerith'] as const) {
    expect(childEnvironment(name, { ...shared, env })).toEqual(childEnvironment(name, { ...shared, env: shell }));
    expect(childEnvironment(name, { ...shared, env })).toMatchObject(shell);
  }
  expect(childEnvironment('nerith', { ...shared, env: { ...shell, NODE: 'mine' } })).toMatchObject({ ...shell, NODE: 'mine' });
});

test('what runs in a packed application’s terminals takes nothing for the application', () => {
  const shell = { PATH: '/usr/bin:/tmp/.mount_Other', HOME: '/me' };
  const mounted = '/tmp/.mount_Brivora';
  const added = { APPIMAGE: '/me/Brivora.AppImage', ARGV0: 'Brivora.AppImage', OWD: '/me', APPDIR: mounted };
  const env = { ...shell, ...added, PATH: `${mounted}:${mounted}/usr/sbin:${shell.PATH}` };
  expect(childEnvironment('nerith', { ...shared, env })).toEqual(childEnvironment('nerith', { ...shared, env: shell }));
});
