// An agent's own configuration in a workspace belongs to the owner. What the system puts into it is recorded in a state file
// beside it, with what stood there before, so that a reset gives back the owner's file and leaves alone what the owner changed
// meanwhile. This is what the JSON and the TOML form share: the record, and an order of writes that a crash cannot spoil.
import { readlink } from 'node:fs/promises';
import { dirname, relative, resolve } from 'node:path';
import { writeLinkAtomic } from '@corvask/base/atomic-file.ts';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { excludeFromGit, includeInGit, UNFINISHED_FILES } from '../git-exclude.ts';
import { readWorkspaceFile, removeWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import { parseJson } from './config-file.ts';

/** Both relative to the workspace. */
export interface OwnedFile {
  cwd: string;
  configPath: string;
  statePath: string;
}

const originalSchema = z.object({ text: z.string(), link: z.string().optional() });
type Original = z.infer<typeof originalSchema>;

/** The form of a state file: `key` says how an entry names its place, `saved` what a place held. */
export const ownershipStateSchema = <K extends z.ZodRawShape, S extends z.ZodType>(key: K, saved: S) =>
  z.object({
    version: z.literal(1),
    entries: z.array(
      z.object({
        ...key,
        /** What stood there before the first injection, however often the system wrote since. */
        previous: saved,
        injected: saved,
        /** The system's value before `injected`, while the configuration is being rewritten: after a crash it may still stand there. */
        replaced: saved.optional(),
      }),
    ),
    /** The owner's file before the first injection. */
    original: originalSchema.optional(),
    /** What git was told to leave out because of the injections. */
    excluded: z.array(z.string()).optional(),
  });

interface Injection<Saved> {
  previous: Saved;
  injected: Saved;
  replaced?: Saved | undefined;
}

const sameValue = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/** Whether a place still holds what the system put there. */
export const isInjected = <Saved>({ injected, replaced }: Injection<Saved>, current: Saved): boolean =>
  sameValue(current, injected) || (replaced !== undefined && sameValue(current, replaced));

export const recordInjection = <Saved>(earlier: Injection<Saved> | undefined, current: Saved, injected: Saved): Injection<Saved> => ({
  previous: earlier === undefined ? current : earlier.previous,
  injected,
  ...(earlier && isInjected(earlier, current) && !sameValue(current, injected) && { replaced: current }),
});

/** The parsed content of a state file, undefined when there is none. `form` names it in messages. */
export async function readOwnershipState<S extends z.ZodType>(
  { cwd, statePath }: OwnedFile,
  form: 'JSON' | 'TOML',
  schema: S,
): Promise<z.output<S> | undefined> {
  const text = await readWorkspaceFile(cwd, statePath);
  if (text === undefined) return undefined;
  const value = parseJson(text, `Brivora ${form} ownership state is not valid JSON: ${resolveInside(cwd, statePath)}`);
  const state = schema.safeParse(value);
  if (!state.success) throw new Error(`Unsupported Brivora ${form} ownership state: ${resolveInside(cwd, statePath)}`);
  return state.data;
}

/** Writes the configuration with its state. `holdsKey` makes the configuration private and keeps it out of the git history. */
export async function writeOwnedFile(
  { cwd, configPath, statePath }: OwnedFile,
  {
    entries,
    original,
    excluded = [],
    text,
    holdsKey,
  }: {
    entries: readonly Injection<unknown>[];
    original: Original | undefined;
    /** As an earlier write recorded it. */
    excluded: readonly string[] | undefined;
    text: string;
    holdsKey: boolean;
  },
): Promise<void> {
  const added = await excludeFromGit(cwd, [`/${statePath}`, ...(holdsKey ? [`/${configPath}`, UNFINISHED_FILES] : [])]);
  // The last one stays for good: others may count on it.
  const record = { ...(original && { original }), excluded: [...excluded, ...added].filter((line) => line !== UNFINISHED_FILES) };
  const writeState = (written: readonly unknown[]) =>
    writeWorkspaceFile(cwd, statePath, jsonText({ version: 1, entries: written, ...record }), { mode: 0o600 });
  // The state goes first: a crash before the configuration is written must not lose what the owner had there.
  await writeState(entries);
  await writeOrRemove(cwd, configPath, text, holdsKey ? { mode: 0o600 } : {});
  if (entries.some(({ replaced }) => replaced !== undefined)) {
    await writeState(entries.map((entry) => ({ ...entry, replaced: undefined })));
  }
}

/** To be called once the configuration is the owner's again, who may want it in the history. */
export async function forgetOwnedFile(
  { cwd, statePath }: OwnedFile,
  state: { excluded?: string[] | undefined } | undefined,
): Promise<void> {
  await removeWorkspaceFile(cwd, statePath);
  await includeInGit(cwd, state?.excluded ?? []);
}

/** An empty text stands for no file. */
export async function writeOrRemove(cwd: string, path: string, text: string, options: { mode?: number } = {}): Promise<void> {
  if (text === '') await removeWorkspaceFile(cwd, path);
  else await writeWorkspaceFile(cwd, path, text, options);
}

export async function readOriginal({ cwd, configPath }: OwnedFile): Promise<Original | undefined> {
  const text = await readWorkspaceFile(cwd, configPath);
  if (text === undefined) return undefined;
  const link = await readlink(resolveInside(cwd, configPath)).catch(() => undefined);
  return { text, ...(link !== undefined && { link }) };
}

/** Puts the owner's file back byte for byte; as the link that it was, when that still leads to the same content. */
export async function restoreOriginal({ cwd, configPath }: OwnedFile, { text, link }: Original): Promise<void> {
  if (link !== undefined) {
    const file = resolveInside(cwd, configPath);
    const target = relative(resolve(cwd), resolve(dirname(file), link));
    if ((await readWorkspaceFile(cwd, target).catch(() => undefined)) === text) {
      await writeLinkAtomic(file, link);
      return;
    }
  }
  await writeWorkspaceFile(cwd, configPath, text);
}
