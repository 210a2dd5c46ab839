import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { ifPossible } from './error-code.ts';

/** The path with its links resolved, or only made absolute where there is nothing. */
export const canonicalPath = (path: string): string => ifPossible(() => realpathSync(path)) ?? resolve(path);
