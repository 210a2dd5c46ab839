import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { templatesPath } from '../core/paths.ts';
import { loadConfig, parseCommand, type WorkspaceServiceConfig } from './config.ts';
import { rootsIn } from '#test/roots.ts';

const origins = (...list: string[]) => new Set(list);

test('an empty environment gives the defaults', () => {
  expect(loadConfig({ env: {}, roots: rootsIn('/home/x') })).toEqual({
    command: ['claude'],
    allowedOrigins: origins(),
    allowAnyOrigin: false,
    bpHighWatermarkBytes: 1_048_576,
    bpLowWatermarkBytes: 262_144,
    replayBufferBytes: 524_288,
    launcherRoot: resolve('/home/x/workspaces'),
    templatesDir: templatesPath(process.cwd()),
    legacyBootstrapScript: null,
    templateDir: '',
    bootstrapTimeoutMs: 60_000,
    launcherRepoRoot: process.cwd(),
  });
});

test.for<[Record<string, string>, Partial<WorkspaceServiceConfig>]>([
  [{ WEB_TERMINAL_ALLOWED_ORIGINS: ' *, http://a:1 ,,' }, { allowedOrigins: origins('http://a:1'), allowAnyOrigin: true }],
  [{ WEB_TERMINAL_BP_HIGH: '512' }, { bpHighWatermarkBytes: 1024, bpLowWatermarkBytes: 262_144 }],
  [{ WEB_TERMINAL_BP_HIGH: '2048', WEB_TERMINAL_BP_LOW: '4096' }, { bpLowWatermarkBytes: 2048 }],
  [{ WEB_TERMINAL_BP_HIGH: ' 9999999999' }, { bpHighWatermarkBytes: 1_073_741_824 }],
  [{ WEB_TERMINAL_REPLAY_BYTES: '1e6' }, { replayBufferBytes: 1024 }],
  [{ VD_BOOTSTRAP_TIMEOUT_MS: '5' }, { bootstrapTimeoutMs: 1000 }],
  [{ VD_BOOTSTRAP_TIMEOUT_MS: 'soon' }, { bootstrapTimeoutMs: 60_000 }],
  [{ VD_TEMPLATES_DIR: '' }, { templatesDir: process.cwd() }],
  [
    { VD_BOOTSTRAP_SCRIPT: 'a.mjs', VD_TEMPLATE_DIR: '' },
    { legacyBootstrapScript: resolve('a.mjs'), templateDir: '' },
  ],
])('%j', ([env, expected]) => expect(loadConfig({ env, roots: rootsIn('/home/x') })).toMatchObject(expected));

test.for([
  ['  ', ['claude']],
  ['codex  --yes\t-v', ['codex', '--yes', '-v']],
  ['["a b", " c"]', ['a b', ' c']],
  ['[1,2]', ['[1,2]']],
  ['[]', ['[]']],
  ['[a b', ['[a', 'b']],
] as const)('the command %s', ([raw, command]) => expect(parseCommand(raw)).toEqual(command));
