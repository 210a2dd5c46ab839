// Reads and changes the files of the configuration sections: in the file's queue, in one step, with the keys sealed.
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { setAside, writeFileAtomic, type WriteOptions } from '@corvask/base/atomic-file.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { InvalidFileError, jsonText, loadJsonFile } from '@corvask/base/json-file.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { hasTradingAccounts } from '@corvask/guardian-runtime/trading-mode.ts';
import { sectionFiles, sectionSchemas, type ConfigSections, type SectionName } from './config-sections.ts';
import { noteFirstAllowed } from './permission-record.ts';
import { setAsideAndTell, readStored, ownerNoticeLog } from './stored-file.ts';
import { unsealFields, sealFields } from './sealed-fields.ts';

/** Compiling a schema pays only when it is used often. These are used about once a start. */
const withoutCompiling = { jitless: true };

/** An address may hold a key as well, such as that of a feed that is paid for. */
const ownerOnlyFile: WriteOptions = { mode: 0o600 };

/** The sections whose files may hold keys. */
export const secretSections: ReadonlySet<SectionName> = new Set(['crypto', 'securities', 'marketData', 'aiProvider']);
/** The desktop shell keeps its own port pins in the file of the ports section. */
const shellPortNames = ['mcp', 'uta', 'connector'];

export const sectionPath = (name: SectionName, home: string): string => resolve(home, 'data/config', sectionFiles[name]);

/** The stored section, undefined when there is no file. Throws `InvalidFileError` for a file that does not fit. */
export async function readSection<N extends SectionName>(name: N, home: string): Promise<ConfigSections[N] | undefined> {
  const content = await loadJsonFile(sectionPath(name, home));
  return content === undefined || isLost(name, content) ? undefined : parseContent(name, content, home);
}

/** Each file of the trading section has had some of its members, also where the owner never chose a mode. */
const isLost = (name: SectionName, content: unknown): boolean =>
  name === 'trading' && isRecord(content) && Object.keys(sectionSchemas.trading.shape).every((member) => content[member] === undefined);

/**
 * For the start: a file that does not fit counts as missing. It is kept under another name, and the owner is told. He may have
 * forbidden all orders in it, so none go out until he has chosen anew.
 */
export async function readSectionOrSetAside<N extends SectionName>(name: N, home: string): Promise<ConfigSections[N] | undefined> {
  const path = sectionPath(name, home);
  let isDamaged = existsSync(path);
  const section = await readStored(
    path,
    (content) => {
      if (!isLost(name, content)) return parseContent(name, content, home);
      isDamaged = false;
      return undefined;
    },
    ownerNoticeLog(home),
  );
  if (section !== undefined || !isDamaged || name !== 'trading') return section;
  return (await forbidOrders('damaged', home)) as ConfigSections[N];
}

/** The ban that then counts is not the owner's: his own section may come back. */
async function forbidOrders(state: 'damaged' | 'missing or empty', home: string): Promise<ConfigSections['trading']> {
  await noteFirstAllowed({ trading: ['orders'] }, home);
  const message = `${sectionPath('trading', home)} was ${state}. It may have forbidden all orders, so none go out until you choose a trading mode in the settings.`;
  ownerNoticeLog(home).tellOwner('config.trading_lost', message);
  return seedSection('trading', home, { mode: 'readonly' });
}

/**
 * Stores the first trading section. Where there are accounts, one that is missing or empty may have forbidden all orders, so none go out
 * until the owner has chosen anew.
 */
export async function seedTradingSection(home: string, hasRunBefore: boolean): Promise<ConfigSections['trading']> {
  if (!hasRunBefore || !(await hasTradingAccounts(home))) return seedSection('trading', home);
  const path = sectionPath('trading', home);
  if (existsSync(path)) await setAside(path);
  return forbidOrders('missing or empty', home);
}

/** Stores the defaults of a section that has no file; whatever has the name by then stays. Gives what the file holds. */
export async function seedSection<N extends SectionName>(name: N, home: string, overrides: object = {}): Promise<ConfigSections[N]> {
  const section = sectionSchemas[name].parse(overrides, withoutCompiling) as ConfigSections[N];
  const seeded = await writeFileAtomic(sectionPath(name, home), jsonText(section), { ...ownerOnlyFile, onlyIfFree: true });
  return seeded ? section : readSectionOr(name, home, section);
}

export const defaultSection = <N extends SectionName>(name: N): ConfigSections[N] =>
  sectionSchemas[name].parse({}, withoutCompiling) as ConfigSections[N];

/** For readers that must always get an answer: `otherwise` counts while the file is missing, can't be read or doesn't fit. */
export const readSectionOr = <N extends SectionName>(name: N, home: string, otherwise: ConfigSections[N]): Promise<ConfigSections[N]> =>
  readSection(name, home).then(
    (section) => section ?? otherwise,
    () => otherwise,
  );

/**
 * Changes a section; `change` gives the new value, or undefined to leave the file as it is. A file that does not fit
 * is refused, so that nothing in it is lost.
 */
export function updateSection<N extends SectionName>(
  name: N,
  change: (current: ConfigSections[N]) => ConfigSections[N] | undefined | Promise<ConfigSections[N] | undefined>,
  home: string,
): Promise<ConfigSections[N]> {
  const path = sectionPath(name, home);
  return inFileQueue(path, async () => {
    const content = await loadJsonFile(path);
    const current = await parseContent(name, content, home);
    const changed = await change(current);
    if (changed === undefined) return current;
    const next = sectionSchemas[name].parse(changed) as ConfigSections[N];
    await writeContent(name, next, content, home);
    return next;
  });
}

/** Replaces a section whole. A file that does not fit counts as the defaults for `make`, and is set aside before the write. */
export function replaceSection<N extends SectionName>(
  name: N,
  make: (stored: ConfigSections[N]) => Promise<ConfigSections[N]>,
  home: string,
): Promise<ConfigSections[N]> {
  const path = sectionPath(name, home);
  return inFileQueue(path, async () => {
    let content: unknown;
    let stored: ConfigSections[N];
    let invalid: InvalidFileError | undefined;
    try {
      content = await loadJsonFile(path);
      stored = await parseContent(name, content, home);
    } catch (error) {
      if (!(error instanceof InvalidFileError)) throw error;
      stored = defaultSection(name);
      invalid = error;
    }
    const next = await make(stored);
    if (invalid !== undefined) await setAsideAndTell(path, invalid.cause, ownerNoticeLog(home));
    await writeContent(name, next, content, home);
    return next;
  });
}

async function parseContent<N extends SectionName>(name: N, content: unknown, home: string): Promise<ConfigSections[N]> {
  const opened = secretSections.has(name) ? await unsealFields(content, home) : content;
  const parsed = sectionSchemas[name].safeParse(opened ?? {}, withoutCompiling);
  if (!parsed.success) throw new InvalidFileError(sectionPath(name, home), parsed.error);
  return parsed.data as ConfigSections[N];
}

async function writeContent<N extends SectionName>(name: N, value: ConfigSections[N], stored: unknown, home: string): Promise<void> {
  const pins = name === 'ports' && isRecord(stored) ? Object.entries(stored).filter(([member]) => shellPortNames.includes(member)) : [];
  const content = { ...value, ...Object.fromEntries(pins) };
  const sealed = secretSections.has(name) ? await sealFields(content, stored, home) : content;
  await writeFileAtomic(sectionPath(name, home), jsonText(sealed), ownerOnlyFile);
}
