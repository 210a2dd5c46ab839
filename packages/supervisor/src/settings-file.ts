import { ifPossible } from '@corvask/base/error-code.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { readForeignText } from '@corvask/base/read-text.ts';

const MAX_BYTES = 1 << 20;

/** What a settings file of the runtime holds; nothing when that can't be used. The runtime sets a damaged file aside, and tells. */
export const settingsIn = (path: string): Record<string, unknown> =>
  membersOf(ifPossible((): unknown => JSON.parse(readForeignText(path, MAX_BYTES))));
