// Top-level keys of a TOML file. The edits work on lines, which keeps the owner's comments.
import { isDeepStrictEqual } from 'node:util';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { readWorkspaceFile } from '../workspace-files.ts';
import {
  forgetOwnedFile,
  isInjected,
  ownershipStateSchema,
  readOriginal,
  readOwnershipState,
  recordInjection,
  restoreOriginal,
  writeOrRemove,
  writeOwnedFile,
  type OwnedFile,
} from './owned-file.ts';
import { isSameApartFrom } from './toml.ts';

const isSafeKey = (key: string): boolean => /^[A-Za-z_][A-Za-z0-9_-]*$/.test(key);

const savedLineSchema = z.discriminatedUnion('present', [
  z.object({ present: z.literal(true), line: z.string() }),
  z.object({ present: z.literal(false) }),
]);
type TomlSavedLine = z.infer<typeof savedLineSchema>;

const stateSchema = ownershipStateSchema({ key: z.string().refine(isSafeKey) }, savedLineSchema);

export interface OwnedTomlFile extends OwnedFile {
  /** What older versions wrote without a state. */
  legacyOwnedKeys?: readonly string[];
}

export interface OwnedTomlEntry {
  key: string;
  /** As TOML text; undefined removes the key. */
  value: string | undefined;
}

/** Sets or removes top-level keys, like `writeOwnedJsonConfig`. The file must hold no secret. */
export function writeOwnedTomlConfig({
  entries,
  legacyOwnedKeys = [],
  ...file
}: OwnedTomlFile & { entries: readonly OwnedTomlEntry[] }): Promise<void> {
  return inFileQueue(resolveInside(file.cwd, file.configPath), async () => {
    const text = await readWorkspaceFile(file.cwd, file.configPath);
    const lines = splitToml(text);
    const state = await readOwnershipState(file, 'TOML', stateSchema);
    const injections = entries.map(({ key, value }) => {
      if (!isSafeKey(key)) throw new Error(`Invalid Brivora TOML ownership key: ${key}`);
      const legacy = state === undefined && legacyOwnedKeys.includes(key);
      const current: TomlSavedLine = legacy ? { present: false } : snapshotTomlKey(lines, key);
      const injected: TomlSavedLine = value === undefined ? { present: false } : { present: true, line: `${key} = ${value}` };
      const ownedEntry = state?.entries.find((entry) => entry.key === key);
      applyTomlKey(lines, key, injected);
      return { key, ...recordInjection(ownedEntry, current, injected) };
    });
    const keys = entries.map(({ key }) => key);
    const edited = checkedEdit(file, text, lines, keys);
    const original = state === undefined ? await readOriginal(file) : state.original;
    await writeOwnedFile(file, { entries: injections, original, excluded: state?.excluded, text: edited, holdsKey: false });
  });
}

export function resetOwnedTomlConfig({ legacyOwnedKeys = [], ...file }: OwnedTomlFile): Promise<void> {
  return inFileQueue(resolveInside(file.cwd, file.configPath), async () => {
    const text = await readWorkspaceFile(file.cwd, file.configPath);
    const state = await readOwnershipState(file, 'TOML', stateSchema);
    if (text !== undefined) {
      const lines = splitToml(text);
      for (const key of state === undefined ? legacyOwnedKeys : []) applyTomlKey(lines, key, { present: false });
      for (const entry of state?.entries ?? []) {
        if (isInjected(entry, snapshotTomlKey(lines, entry.key))) applyTomlKey(lines, entry.key, entry.previous);
      }
      const keys = state?.entries.map(({ key }) => key) ?? legacyOwnedKeys;
      if (state?.original !== undefined && sameButForOrder(lines, splitToml(state.original.text), keys)) {
        await restoreOriginal(file, state.original);
      } else if (!isDeepStrictEqual(lines, splitToml(text)) || lines.every(isBlank)) {
        await writeOrRemove(file.cwd, file.configPath, checkedEdit(file, text, lines, keys));
      }
    }
    await forgetOwnedFile(file, state);
  });
}

/** The text of edited lines. Throws when the file is no TOML, before or after, or when anything but `keys` changed. */
function checkedEdit(
  { cwd, configPath }: OwnedFile,
  before: string | undefined,
  lines: readonly string[],
  keys: readonly string[],
): string {
  const after = joinToml(lines);
  const withoutOwned = (table: Record<string, unknown>) => keys.forEach((key) => delete table[key]);
  if (isSameApartFrom(before ?? '', after, withoutOwned)) return after;
  throw new Error(
    `${resolveInside(cwd, configPath)} cannot be changed without harm to the rest of it; set ${keys.join(' and ')} there by hand. Nothing was changed.`,
  );
}

const isBlank = (line: string): boolean => line.trim() === '';

/** Empty when no line says anything. */
export const joinToml = (lines: readonly string[]): string => (lines.every(isBlank) ? '' : `${lines.join('\n')}\n`);

export function splitToml(text: string | undefined): string[] {
  const lines = (text ?? '').split(/\r?\n/);
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** Where the first table begins: top-level keys stand before it. */
function sectionIndex(lines: readonly string[]): number {
  const index = lines.findIndex((line) => /^\s*\[/.test(line));
  return index < 0 ? lines.length : index;
}

function findTopLevelLine(lines: readonly string[], key: string): number {
  const assignmentPattern = new RegExp(`^\\s*${key}\\s*=`);
  const [index = -1, ...more] = lines
    .slice(0, sectionIndex(lines))
    .flatMap((line, position) => (assignmentPattern.test(line) ? [position] : []));
  if (more.length > 0) throw new Error(`TOML config contains duplicate top-level ${key} assignments`);
  return index;
}

function snapshotTomlKey(lines: readonly string[], key: string): TomlSavedLine {
  const line = lines[findTopLevelLine(lines, key)];
  return line === undefined ? { present: false } : { present: true, line };
}

function applyTomlKey(lines: string[], key: string, saved: TomlSavedLine): void {
  const index = findTopLevelLine(lines, key);
  const line = saved.present ? [saved.line] : [];
  if (index >= 0) lines.splice(index, 1, ...line);
  else lines.splice(sectionIndex(lines), 0, ...line);
}

/** Whether two files differ in nothing but the places of some top-level keys. */
function sameButForOrder(a: readonly string[], b: readonly string[], keys: readonly string[]): boolean {
  const split = (lines: readonly string[]) => {
    const owned = keys.map((key) => findTopLevelLine(lines, key));
    return [owned.map((index) => lines[index]), lines.filter((_, index) => !owned.includes(index))];
  };
  return isDeepStrictEqual(split(a), split(b));
}
