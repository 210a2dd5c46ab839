import { resolve } from 'node:path';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{src,packages,services,apps,test,scripts}/**/*.test.ts'],
    exclude: ['**/node_modules/**'],
    pool: 'forks',
    isolate: false,
    // The name of the window toolkit leads to its stand-in.
    execArgv: ['--import', new URL('test/desktop/register.ts', import.meta.url).pathname],
    // What tests start needn't compile anew what others have compiled.
    env: { NODE_COMPILE_CACHE: resolve(import.meta.dirname, '.cache/compiled') },
    // Node loads the TypeScript itself, as in production.
    experimental: { viteModuleRunner: false },
    // For tests that hang: on a busy machine, real processes take their time.
    testTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // What a test that passes logs is of no use to anybody.
    silent: 'passed-only',
  },
});
