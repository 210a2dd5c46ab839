// Whether the release in use has proved itself by a first good start. Its installer writes the receipt, a start confirms it.
import { errorMessage } from '@corvask/base/error-code.ts';
import { exclusively, writeJson } from '@corvask/base/json-file.ts';
import { readText } from '@corvask/base/read-text.ts';
import * as z from 'zod';
import { RELEASE_NAME, type InstalledLayout } from './install-layout.ts';

const releaseName = z.string().regex(RELEASE_NAME);
const dateTime = z.iso.datetime({ offset: true, local: true });
/** Installers leave empty what they don't know. */
const emptyAsUndefined = <S extends z.ZodType>(schema: S) => z.preprocess((value) => (value === '' ? undefined : value), schema.optional());

const receiptSchema = z
  .object({
    schemaVersion: z.literal(1),
    activeRelease: releaseName,
    previousRelease: releaseName.nullable(),
    /** The last one that had proved itself when this one was activated. */
    provenRelease: emptyAsUndefined(releaseName),
    productVersion: z.string().regex(/^[0-9A-Za-z][0-9A-Za-z.+_-]{0,127}$/),
    state: z.enum(['pending', 'confirmed', 'rolled_back']),
    activatedAt: dateTime,
    confirmedAt: emptyAsUndefined(dateTime),
    rolledBackAt: emptyAsUndefined(dateTime),
    failureCode: emptyAsUndefined(z.string().regex(/^[A-Z][A-Z0-9_]{0,63}$/)),
  })
  .refine(({ activeRelease, previousRelease }) => activeRelease !== previousRelease);
export type ActivationReceipt = z.output<typeof receiptSchema>;

export function requireActivationReceipt(value: unknown): ActivationReceipt {
  const parsed = receiptSchema.safeParse(value);
  if (parsed.success) return parsed.data;
  throw new Error('Brivora CLI activation metadata is invalid', { cause: parsed.error });
}

/** Null where none was written. */
export async function readActivationReceipt(layout: InstalledLayout): Promise<ActivationReceipt | null> {
  let stored: unknown;
  try {
    const text = await readText(layout.activationPath);
    if (text === undefined) return null;
    stored = JSON.parse(text);
  } catch (error) {
    throw new Error(`Brivora CLI activation metadata is unreadable: ${errorMessage(error)}`, { cause: error });
  }
  return requireActivationReceipt(stored);
}

/** Changes of the receipt run one after another, also between processes: a confirmation must never overwrite a rollback. */
const withReceiptLock = <T>({ activationPath }: InstalledLayout, task: () => Promise<T>): Promise<T> =>
  exclusively(activationPath, `${activationPath}.lock`, task);

async function replaceReceipt({ activationPath }: InstalledLayout, receipt: ActivationReceipt): Promise<ActivationReceipt> {
  const next = requireActivationReceipt(receipt);
  await writeJson(activationPath, next, { mode: 0o600 });
  return next;
}

export const writeActivationReceipt = (layout: InstalledLayout, receipt: ActivationReceipt): Promise<ActivationReceipt> =>
  withReceiptLock(layout, () => replaceReceipt(layout, receipt));

/** Gives the receipt as it then is. One that another launcher has changed since it was read stays as it is. */
export async function confirmActivation(layout: InstalledLayout, before: ActivationReceipt | null): Promise<ActivationReceipt | null> {
  if (before?.state !== 'pending') return before;
  return withReceiptLock(layout, async () => {
    const current = await readActivationReceipt(layout);
    const isSame =
      current?.state === 'pending' &&
      (['activeRelease', 'previousRelease', 'productVersion', 'activatedAt'] as const).every((field) => current[field] === before[field]);
    if (!isSame) return current;
    return replaceReceipt(layout, { ...current, state: 'confirmed', confirmedAt: new Date().toISOString() });
  });
}
