import { readdirSync, rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { defineConfig } from 'vitest/config';
import { hasPs } from './packages/testing/src/machine-tools.ts';

/** What the tests and the programs that they start have compiled. */
const compiled = resolve(import.meta.dirname, '.cache/compiled-tests');
try {
  // Each run leaves its test files there under new names.
  if (readdirSync(compiled, { recursive: true }).length > 10_000) rmSync(compiled, { recursive: true, force: true });
} catch {
  // There is nothing yet, or another run removes it.
}

const asMac = `--import=${new URL('test/other-system.mjs', import.meta.url).href}`;

const likeOnMac = {
  extends: true,
  test: {
    name: 'as a Mac',
    include: ['packages/{base,guardian-runtime}/**/*.test.ts', 'packages/supervisor/src/ports.test.ts'],
    exclude: ['**/spawn-child.test.ts'], // it opens terminals
    execArgv: [asMac],
    env: { NODE_OPTIONS: asMac, AS_COMPUTER: '4C5A0F21' },
  },
};

export default defineConfig({
  test: {
    projects: [
      { extends: true, test: { name: 'here', include: ['{src,packages,services,apps,test,scripts,ui}/**/*.test.ts'] } },
      ...(hasPs ? [likeOnMac] : []),
    ],
    exclude: ['**/node_modules/**'],
    pool: 'forks',
    isolate: false,
    // Most processors have two threads a core: with a worker on each, the tests take a third more CPU time and are done no sooner.
    maxWorkers: '50%',
    // The name of the window toolkit leads to its stand-in.
    execArgv: ['--import', new URL('test/desktop/register.ts', import.meta.url).href],
    env: { NODE_COMPILE_CACHE: compiled },
    globalSetup: 'test/left-out.ts',
    setupFiles: ['test/setup.ts'],
    // Node loads the TypeScript itself, as in production. No test puts another module in the place of one.
    experimental: { viteModuleRunner: false, nodeLoader: false },
    // For tests that hang: on a busy machine, real processes take their time.
    testTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // What a test that passes logs is of no use to anybody.
    silent: 'passed-only',
  },
});
