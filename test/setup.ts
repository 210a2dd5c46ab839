// Runs before each test file, after Vitest's own way to load modules is in place.
import * as fc from 'fast-check';
import { leaveNoOrphans } from './orphans.ts';
import { importSourcesDirectly } from './source-imports.ts';

// Vitest needs to know the imports only to run tests again after a change.
if (process.env['VITEST_MODE'] !== 'WATCH') importSourcesDirectly();
leaveNoOrphans();
// A change can't fail by bad luck: random tests run the same cases each time, unless `SEED` asks for others.
fc.configureGlobal({ seed: Number(process.env['SEED'] ?? 2) });
