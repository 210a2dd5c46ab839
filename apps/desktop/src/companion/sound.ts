// The sound of the companion's clicks. The owner may bring one of his own, which is kept in the file itself.
import { readFileSync, statSync } from 'node:fs';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';

export const MAX_SOUND_BYTES = 2 * 1024 * 1024;
const MAX_FILE_BYTES = 3 * 1024 * 1024;
const NO_AUDIO = 'Choose a valid WAV, MP3 or OGG audio file (up to 2 MB).';

const sourceSchema = z.strictObject({
  name: z.string().min(1).max(160),
  dataUrl: z.string(NO_AUDIO).refine(isAudio, NO_AUDIO),
});
const soundSchema = z.strictObject({
  enabled: z.boolean(),
  volume: z.number().min(0).max(1),
  source: sourceSchema.nullable(),
});
export type CompanionSound = z.infer<typeof soundSchema>;
const patchSchema = soundSchema.partial();

export const DEFAULT_SOUND: CompanionSound = { enabled: true, volume: 0.5, source: null };

/** Whether the address holds what it says, whole and in the one way to write it. */
function isAudio(dataUrl: string): boolean {
  if (dataUrl.length > 4 * Math.ceil(MAX_SOUND_BYTES / 3) + 64) return false;
  const [, type, payload = ''] = /^data:audio\/(wav|mpeg|ogg);base64,([A-Za-z0-9+/]+={0,2})$/.exec(dataUrl) ?? [];
  const bytes = Buffer.from(payload, 'base64');
  if (bytes.length < 12 || bytes.length > MAX_SOUND_BYTES || bytes.toString('base64') !== payload) return false;
  const text = (from: number, to: number) => bytes.toString('latin1', from, to);
  if (type === 'wav') return text(0, 4) === 'RIFF' && text(8, 12) === 'WAVE';
  if (type === 'ogg') return text(0, 4) === 'OggS';
  const beginsWithFrame = bytes[0] === 0xff && ((bytes[1] ?? 0) & 0xe0) === 0xe0;
  return text(0, 3) === 'ID3' || beginsWithFrame;
}

/** The owner reads the message beside the file that he has chosen. */
function parseForOwner<S extends z.ZodType>(schema: S, value: unknown): z.output<S> {
  const { data, error } = schema.safeParse(value);
  if (!error) return data;
  const isSound = error.issues.some(({ message }) => message === NO_AUDIO);
  throw new Error(isSound ? NO_AUDIO : errorMessage(error), { cause: error });
}

/** A file that is missing, damaged or too large means the defaults; the next change replaces it. */
function readStored(file: string, defaults: CompanionSound): CompanionSound {
  try {
    if (statSync(file).size > MAX_FILE_BYTES) return defaults;
    const settings = soundSchema.parse(JSON.parse(readFileSync(file, 'utf8')));
    return { ...settings, source: settings.source ?? defaults.source };
  } catch {
    return defaults;
  }
}

export function createCompanionSoundStore(file: string, defaults = DEFAULT_SOUND) {
  const original = parseForOwner(soundSchema, defaults);
  let current = readStored(file, original);
  const writes = new WriteQueue();
  const persist = async (next: CompanionSound) => {
    await writeFileAtomic(file, JSON.stringify(next), { mode: 0o600 });
    current = next;
    return structuredClone(next);
  };
  return {
    get: (): CompanionSound => structuredClone(current),
    async update(patch: unknown): Promise<CompanionSound> {
      const changes = parseForOwner(patchSchema, patch);
      return writes.run(() => persist(parseForOwner(soundSchema, { ...current, ...changes })));
    },
    reset: (): Promise<CompanionSound> => writes.run(() => persist(original)),
  };
}
