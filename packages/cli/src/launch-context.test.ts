import { expect, test } from 'vitest';
import { resolveLaunchContext, resolveSupervisorRootPath, type LaunchContextOptions } from './launch-context.ts';

const machine = { env: {}, cwd: '/work', homeDir: '/home/owner', platform: 'linux' };
const contextOf = (options: Partial<LaunchContextOptions>) => resolveLaunchContext({ ...machine, ...options });

test.for([{}, { BRIVORA_HOME: '' }])('with %j the usual home is started from a checkout', (env) => {
  expect(contextOf({ env })).toMatchObject({
    project: 'default',
    nerithProject: { id: 'nerith-project-ec62eaf7fa13ef0d184d0c18', displayName: 'Default NerithProject' },
    home: '/home/owner/.brivora',
    port: 47_331,
    appDir: null,
    runtimeProvider: { kind: 'source', contentIdentity: null },
    updateChecks: true,
    supervisorRoot: '/home/owner/.config/brivora',
    managedPi: { sessionDir: '/home/owner/.brivora/runtime/pi/sessions' },
    provenance: { port: { source: 'default' } },
  });
});

test('flags win over the environment, that over the project, and that over the machine', () => {
  const machineConfig = { defaults: { home: '~/all', port: 1, appDir: '/machine' } };
  const projectConfig = { home: '~/desk', port: 2, appDir: null, displayName: 'My desk' };
  const given = contextOf({ machineConfig, projectConfig, env: { BRIVORA_WEB_PORT: '3' }, flags: { project: 'desk', home: 'here' } });
  expect(given).toMatchObject({ home: '/work/here', port: 3, appDir: null, nerithProject: { displayName: 'My desk' } });
  expect(given.provenance).toMatchObject({
    home: { detail: '--home' },
    port: { detail: 'BRIVORA_WEB_PORT' },
    appDir: { detail: 'project.desk.appDir' },
  });
  expect(Object.isFrozen(given.provenance.home)).toBe(true);
});

const managed = { BRIVORA_MANAGED_RUNTIME_PATH: '/opt/runtime' };
test.for<[Partial<LaunchContextOptions>, string]>([
  [{ env: { BRIVORA_PROJECT: '' } }, 'EPROJECTNAME'],
  [{ flags: { project: 'a' }, projectConfig: { name: 'b' } }, 'EPROJECTCONFIG'],
  [{ flags: { project: 'research' }, machineConfig: { defaults: { home: '/all' } } }, 'EPROJECTHOME'],
  [{ machineConfig: { defaults: { port: 65_536 } }, flags: { port: 1 } }, 'EPORT'],
  [{ env: { BRIVORA_WEB_PORT: '' } }, 'EPORT'],
  [{ env: { BRIVORA_NO_UPDATE_CHECK: 'TRUE' } }, 'EBOOLEAN'],
  [{ env: { ...managed, BRIVORA_MANAGED_RUNTIME_CONTENT_IDENTITY: '0123456789ABCDEF' } }, 'ERUNTIMEIDENTITY'],
])('%j is refused with %s', ([options, code]) => {
  expect(() => contextOf(options)).toThrow(expect.objectContaining({ code, exitCode: 1 }));
});

test('an installed runtime is the weakest choice of an application', () => {
  const env = { ...managed, BRIVORA_MANAGED_RUNTIME_CONTENT_IDENTITY: '0123456789abcdef' };
  expect(contextOf({ env }).runtimeProvider).toEqual({ kind: 'bundle', contentIdentity: '0123456789abcdef' });
  expect(contextOf({ env: managed, flags: { appDir: '/clone' } }).runtimeProvider.kind).toBe('source');
});

test.for([
  ['darwin', {}, '/home/owner/Library/Application Support/Brivora/Supervisor'],
  ['win32', { LOCALAPPDATA: '/local' }, '/local/Brivora/Supervisor'],
  ['linux', { XDG_CONFIG_HOME: '~/conf' }, '/home/owner/conf/brivora'],
  ['linux', { BRIVORA_SUPERVISOR_HOME: 'here' }, '/work/here'],
] as const)('on %s with %j the machine keeps its settings in %s', ([platform, env, path]) => {
  expect(resolveSupervisorRootPath({ ...machine, platform, env })).toBe(path);
});
