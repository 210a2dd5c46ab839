// What the owner's settings files have held. When one of them is missing or is an older copy, nothing else in the home can tell.
import { createHash } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { fileStamp } from '@corvask/base/own-file.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { readForeignFile } from '@corvask/base/read-text.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { timeOf } from './service-revival.ts';

/** In directories that backups replace whole: the day on which the system last ran. Such a directory is missing or old like a file. */
const DAY_FILE = 'last-day';

/** The files, and what is missing with each. */
const settingsFiles: Record<string, string> = {
  [`data/${DAY_FILE}`]: 'your settings, ledgers and reports',
  [`workspaces/state/${DAY_FILE}`]: 'your Sessions, and what your agents have done',
  'provider-keys.json': 'your keys of market data',
  'data/interface-preferences.json': 'how you want to see the pages',
  'data/preferences.json': 'what you have chosen for new sessions',
  'data/ui-layout.json': 'how you have arranged the pages',
  'data/update-preferences.json': 'which updates you want',
  'data/config/accounts.json': 'your trading accounts and their limits',
  'data/config/agent.json': 'what agents may do',
  'data/config/ai-provider-manager.json': 'your AI access',
  'data/config/auth.json': 'your login',
  'data/config/connector-service.json': 'whether you are reached by chat',
  'data/config/connectors.json': 'your chat connections',
  'data/config/crypto.json': 'your older settings of crypto exchanges',
  'data/config/engine.json': 'the settings of the engine',
  'data/config/market-data.json': 'your sources of market data',
  'data/config/mcp.json': 'the settings of MCP',
  'data/config/news.json': 'your sources of news',
  'data/config/ports.json': 'the ports that you have chosen',
  'data/config/securities.json': 'your older settings of brokers',
  'data/config/snapshot.json': 'how often your accounts are recorded',
  'data/config/tools.json': 'which tools you have switched off',
  'data/config/trading.json': 'your trading mode',
  'data/config/web-subchannels.json': 'your channels',
  'data/entities/entities.jsonl': 'what you track',
  'data/inbox/read-state.json': 'which reports you have read',
  'data/office/day.json': 'your working day in the Office',
};

const names = Object.keys(settingsFiles);

/** Its owner deletes it to get a new token, so the old one is not to be put back. */
const TOKEN_FILE = 'data/config/auth.json';

const [MISSING, UNREADABLE] = ['missing', 'unreadable'];
const MAX_BYTES = 1 << 24;
const MAX_VERSIONS = 100;
const LOOK_MS = 10_000;
/** The files of a home that was copied or given to another user have changed since the history was closed. */
const COPIED_AFTER_MS = 2000;
/** A backup that was put in its place keeps the time at which it was written. What is written here or by hand gets its place at once. */
const BACKUP_AGE_MS = 60_000;

const historySchema = z.object({
  /** When the servers had ended and all had been taken in; missing while they run, and after a crash. */
  closedAt: z.number().optional(),
  settings: z.partialRecord(
    z.string(),
    z.object({
      /** By hashes of the content, the newest last. */
      versions: z.array(z.object({ hash: z.string(), seenAt: z.number() })),
      /** What the file held before it was last changed while the system was stopped, or a backup took its place. */
      replaced: z.string().optional(),
    }),
  ),
});

export class SettingsHistory {
  readonly #home: string;
  readonly #history: z.infer<typeof historySchema>;
  /** Of the files as they were last taken in: most never change. */
  readonly #stamps = new Map<string, string>();
  readonly #lossNotices: { path: string; text: string }[] = [];
  #isStored = false;
  #day: string | undefined;
  #timer: NodeJS.Timeout | undefined;

  private constructor(home: string, history: z.infer<typeof historySchema>) {
    this.#home = home;
    this.#history = history;
  }

  /** To be called before the servers start, since they make missing files anew. Without the history, nothing is told. */
  static async open(home: string): Promise<SettingsHistory> {
    const none: z.infer<typeof historySchema> = { settings: {} };
    const { closedAt, settings } = await readJson(pathIn(home), historySchema, none).catch(() => none);
    const history = new SettingsHistory(home, { settings });
    const storedAt = timesOf(pathIn(home)).changed;
    // An earlier release keeps no history. It writes this log, as every release does while it runs.
    const lastLineAt = timesOf(join(home, 'logs/workspace-sessions.log')).written;
    const isAsClosed = closedAt !== undefined && storedAt - closedAt < COPIED_AFTER_MS && lastLineAt <= storedAt;
    await history.#withdrawMended(isAsClosed ? storedAt : Infinity);
    for (const name of names) await history.#compare(name, isAsClosed ? 0 : lastLineAt);
    return history;
  }

  /** A notice about a file is settled once another file is in its place. If that one can't be used either, its store says so. */
  #withdrawMended(closedAt: number): Promise<void> {
    return ownerNotices(this.#home).withdraw((text) =>
      pathsIn(text, this.#home).some((path) => {
        const placedAt = timesOf(join(path, DAY_FILE)).changed || timesOf(path).changed;
        return placedAt >= closedAt || isReadableAgain(text, path);
      }),
    );
  }

  /** Content that was never seen before is the owner's change by hand, or damaged, which the file's store tells. */
  async #compare(name: string, lastUnnotedUse: number): Promise<void> {
    const { versions = [], replaced } = this.#history.settings[name] ?? {};
    const [file, newest] = [join(this.#home, name), versions.at(-1)];
    const hash = hashOf(file);
    const path = name.endsWith(DAY_FILE) ? dirname(file) : file;
    if (newest === undefined || hash === newest.hash) return;
    const older = versions.find((version) => version.hash === hash);
    const isOwnWrite = hash !== MISSING && timesOf(file).changed <= lastUnnotedUse; // before a crash, or by an earlier release
    const backup = 'stop Brivora, put it in its place, and start again.';
    if (hash === replaced) {
      await ownerNotices(this.#home).withdraw((text) => pathsIn(text, this.#home).includes(path)); // the owner has put it back
    } else if (name === TOKEN_FILE && hash === MISSING) {
      const text = `${path} was missing, so the admin token has changed: Brivora's terminal or log shows the new one.`;
      this.#lossNotices.push({ path, text });
    } else if (hash === MISSING) {
      const text = `${path} is missing, and with it ${settingsFiles[name]}. If you have a backup of it, ${backup}`;
      this.#lossNotices.push({ path, text });
    } else if (older !== undefined && !isOwnWrite) {
      const text = `${path} is as it was on ${timeOf(older.seenAt)}: an older copy, unless you have changed it yourself. It holds ${settingsFiles[name]}. If you have a newer copy, ${backup}`;
      this.#lossNotices.push({ path, text });
    }
    this.#addVersion(name, hash, hash === replaced ? undefined : newest.hash);
  }

  #addVersion(name: string, hash: string, replaced: string | undefined): void {
    const others = this.#history.settings[name]?.versions.filter((version) => version.hash !== hash) ?? [];
    this.#history.settings[name] = { versions: [...others, { hash, seenAt: Date.now() }].slice(-MAX_VERSIONS), replaced };
    this.#isStored = false;
  }

  /** To be called once the servers have read their files: what the owner reads about one already isn't told again. */
  async watch(): Promise<void> {
    this.#timer = setInterval(() => void this.noteChanges(), LOOK_MS).unref();
    await this.#tellLosses();
    await this.noteChanges();
  }

  async #tellLosses(): Promise<void> {
    if (this.#lossNotices.length === 0) return;
    const notices = ownerNotices(this.#home);
    const current = await notices.list();
    const losses = this.#lossNotices.splice(0);
    for (const { path, text } of losses) {
      const isPartOfLoss = losses.some((loss) => path.startsWith(join(loss.path, sep)));
      if (!isPartOfLoss && !current.some((notice) => pathsIn(notice.text, this.#home).includes(path))) await notices.tell(text);
    }
  }

  /** To be called when the servers have ended. */
  async close(): Promise<void> {
    if (this.#timer === undefined) return; // a start that was cut off has told nothing yet
    clearInterval(this.#timer);
    this.#history.closedAt = Date.now();
    this.#isStored = false;
    await this.noteChanges();
  }

  #noteDay(): void {
    const day = new Date().toISOString().slice(0, 10);
    if (day === this.#day) return;
    this.#day = day;
    for (const name of names.filter((file) => file.endsWith(DAY_FILE))) {
      try {
        writeFileSync(join(this.#home, name), day);
      } catch {
        // The disk is full, or the directory is elsewhere.
      }
    }
  }

  /** Takes in what the files hold now. One that is missing may just be written anew, so it's left to the next start. */
  async noteChanges(): Promise<void> {
    this.#noteDay();
    for (const name of names) {
      const path = join(this.#home, name);
      const stamp = fileStamp(path);
      if (stamp === undefined || stamp === this.#stamps.get(name)) continue;
      const hash = hashOf(path);
      if (hash !== UNREADABLE) this.#stamps.set(name, stamp);
      const { versions = [], replaced } = this.#history.settings[name] ?? {};
      if (hash === UNREADABLE || hash === MISSING || hash === versions.at(-1)?.hash) continue;
      const { changed, written } = timesOf(path);
      // One that was put back without its old time looks like what a server has written anew: its notice stays until the owner takes it away.
      if (changed - written > BACKUP_AGE_MS) await this.#compare(name, 0);
      else this.#addVersion(name, hash, replaced);
    }
    await this.#tellLosses();
    if (this.#isStored) return;
    this.#isStored = true;
    const path = pathIn(this.#home);
    await inFileQueue(path, () => writeJson(path, this.#history, { mode: 0o600 })).catch(() => (this.#isStored = false));
  }
}

/** Outside of `data`, which may be replaced or missing as a whole. */
const pathIn = (home: string): string => join(home, 'state/settings-history.json');

/** The files of the home that a notice names. None of their names has a blank. */
const pathsIn = (text: string, home: string): string[] =>
  text
    .split(join(home, sep))
    .slice(1)
    .map((rest) => join(home, /^[^\s,:]*/.exec(rest)![0].replace(/\.$/, '')));

const isReadableAgain = (text: string, path: string): boolean =>
  text.startsWith(`${path} could not be read`) && hashOf(path) !== UNREADABLE;

/** A file also changes when it gets its place or its rights. 0 for what isn't there, or is another user's. */
function timesOf(path: string): { changed: number; written: number } {
  try {
    const { ctimeMs: changed, mtimeMs: written } = statSync(path);
    return { changed, written };
  } catch {
    return { changed: 0, written: 0 };
  }
}

/** What can't be read is told by the file's store. */
function hashOf(path: string): string {
  try {
    return createHash('sha256').update(readForeignFile(path, MAX_BYTES)).digest('base64url').slice(0, 16);
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? MISSING : UNREADABLE;
  }
}
