// Ids that people read out and type: a prefix, then an adjective, a material and a place.
import { randomInt as secureRandomInt } from 'node:crypto';

const WORDS = [
  'calm clear quiet gentle steady bright soft fresh plain warm cool mild light smooth open still even tidy simple brisk lucid patient modest neat solid crisp sunny level polished rounded nimble stable',
  'amber copper silver pearl marble quartz cedar maple willow linen cotton paper glass stone granite slate violet indigo olive ivory coral saffron mint juniper laurel bamboo canvas clay walnut birch brass opal',
  'river harbor meadow lantern compass bridge garden valley field cloud rain orbit notebook pencil window studio courtyard terrace path grove spring brook summit cove ridge plaza porch tide dawn horizon arch marker',
].map((list) => list.split(' '));
const SUFFIX_CHARACTERS = '0123456789abcdefghijklmnopqrstuvwxyz';
const PREFIX_MAX = 24;

export interface PetnameOptions {
  /** Whether an id is in use; asked for every candidate. */
  isTaken?: (id: string) => boolean;
  /** Takes the place of a prefix in which no letter or digit is left. */
  fallbackPrefix?: string;
  /** For large numbers of ids: adds that many random characters. */
  randomSuffixLength?: number;
  /** How often to try each form. */
  maxAttempts?: number;
  /** Gives a whole number from 0 up to, but not including, its argument. */
  randomInt?: (below: number) => number;
}

/** A free id. Throws when none is found. */
export function generatePetnameId(prefix: string, options: PetnameOptions = {}): string {
  const { isTaken = () => false, fallbackPrefix = 'item', randomSuffixLength, maxAttempts = 128, randomInt = secureRandomInt } = options;
  if (randomSuffixLength !== undefined && !(Number.isInteger(randomSuffixLength) && randomSuffixLength > 0)) {
    throw new Error('randomSuffixLength must be a positive integer');
  }
  const begin = normalizeIdPrefix(prefix, fallbackPrefix);
  const pick = (from: ArrayLike<string>) => from[randomInt(from.length)] ?? '';
  const words = () => [begin, ...WORDS.map(pick)];
  const suffix = () => Array.from({ length: randomSuffixLength ?? 0 }, () => pick(SUFFIX_CHARACTERS)).join('');
  const number = () => String(randomInt(10_000)).padStart(4, '0');
  const forms = randomSuffixLength === undefined ? [words, () => [...words(), number()]] : [() => [...words(), suffix()]];
  for (const form of forms) {
    for (let attempt = 0; attempt < maxAttempts; attempt += 1) {
      const id = form().join('-');
      if (!isTaken(id)) return id;
    }
  }
  throw new Error(`could not allocate a petname id for prefix "${begin}"`);
}

/** The id of a Session's identity. */
export const generateResumeId = (options: Pick<PetnameOptions, 'isTaken' | 'randomInt'> = {}): string =>
  generatePetnameId('resume', { ...options, randomSuffixLength: 6 });

/** Lower-case letters and digits with single hyphens between them, at most 24 characters. */
export function normalizeIdPrefix(input: string, fallback: string): string {
  const words = input
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-');
  return words.replace(/^-/, '').slice(0, PREFIX_MAX).replace(/-$/, '') || fallback;
}
