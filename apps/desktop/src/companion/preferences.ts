// Where the companion stands, how large it is and whether it is shown, from one start to the next.
import { readFileSync } from 'node:fs';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { COMPANION_SIZES, type CompanionSize } from './placement.ts';

export interface CompanionPreferences {
  size: CompanionSize;
  enabled: boolean;
  /** Of the window's upper left corner. */
  position?: { x: number; y: number };
}

/** Invalid values get their defaults without a notice to the owner: little is lost. */
export function readCompanionPreferences(file: string): CompanionPreferences {
  const { x, y, size, enabled } = readObject(file);
  return {
    size: COMPANION_SIZES.find((known) => known === size) ?? 220,
    enabled: typeof enabled === 'boolean' ? enabled : true,
    ...(isCoordinate(x) && isCoordinate(y) && { position: { x, y } }),
  };
}

/** The toolkit throws at larger numbers. */
const isCoordinate = (value: unknown): value is number => typeof value === 'number' && Math.abs(value) < 2 ** 31;

const readObject = (file: string): Record<string, unknown> => membersOf(ifPossible((): unknown => JSON.parse(readFileSync(file, 'utf8'))));

/** Returns a function that stores the preferences. Writes run in order, so the last change stays. */
export function companionPreferenceWriter(file: string) {
  const writes = new WriteQueue();
  return ({ position, size, enabled }: Required<CompanionPreferences>): void => {
    writes
      .run(() => writeFileAtomic(file, JSON.stringify({ ...position, size, enabled })))
      .catch((error: unknown) => console.error(`[companion] preference save failed: ${errorMessage(error)}`));
  };
}
