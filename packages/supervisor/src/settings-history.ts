// What the owner's settings files have held. When one of them is missing or is an older copy, nothing else in the home can tell.
import { createHash } from 'node:crypto';
import { statSync, utimesSync, writeFileSync } from 'node:fs';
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
  'data/stickers/settings.json': 'which stickers new workspaces get',
};

const names = Object.keys(settingsFiles);

/** Its owner deletes it to get a new token, so the old one is not to be put back. */
const TOKEN_FILE = 'data/config/auth.json';

const [MISSING, UNREADABLE] = ['missing', 'unreadable'];
const MAX_BYTES = 1 << 24;
const MAX_VERSIONS = 100;
const LOOK_MS = 10_000;
/** All files of a home that was copied or given to another user have changed since the last look, and the history keeps its time. */
const COPIED_AFTER_MS = 2000;

const historySchema = z.object({
  settings: z.partialRecord(
    z.string(),
    z.object({
      /** What the file has held, by hashes of the content, the newest last. */
      versions: z.array(z.object({ hash: z.string(), seenAt: z.number() })),
      /** The one in whose place another was put while the system was stopped: it is no older copy when it is back. */
      replaced: z.string().optional(),
    }),
  ),
});

/** Its file is touched at each look: what has changed since the last one was changed while the system was stopped. */
export class SettingsHistory {
  readonly #home: string;
  readonly #settings: z.infer<typeof historySchema>['settings'];
  /** Of the files as they were last looked at: most never change. */
  readonly #stamps = new Map<string, string>();
  readonly #losses: { path: string; text: string }[] = [];
  #isStored = false;
  #day: string | undefined;
  #timer: NodeJS.Timeout | undefined;

  private constructor(home: string, { settings }: z.infer<typeof historySchema>) {
    this.#home = home;
    this.#settings = settings;
  }

  /** To be called before the servers start, since they make missing files anew. Without the history, nothing is told. */
  static async open(home: string): Promise<SettingsHistory> {
    const none = { settings: {} };
    const history = new SettingsHistory(home, await readJson(pathIn(home), historySchema, none).catch(() => none));
    const lastLook = lastLookAt(home);
    // A notice about a file is settled once another file is in its place. If that one can't be used either, its store says so.
    const isReplaced = (path: string) => (changeTimeOf(join(path, DAY_FILE)) || changeTimeOf(path)) >= lastLook;
    await ownerNotices(home).withdraw((text) => pathsIn(text, home).some((path) => isReplaced(path) || isReadableAgain(text, path)));
    for (const name of names) history.#compare(name);
    return history;
  }

  /** Content that was never seen before is the owner's change by hand, or damaged, which the file's store tells. */
  #compare(name: string): void {
    const { versions = [], replaced } = this.#settings[name] ?? {};
    const [file, newest] = [join(this.#home, name), versions.at(-1)];
    const hash = hashOf(file);
    if (newest === undefined || hash === newest.hash) return;
    const path = name.endsWith(DAY_FILE) ? dirname(file) : file;
    const addLoss = (loss: string) => this.#losses.push({ path, text: `${path} ${loss}` });
    const backup = 'stop Brivora, put it in its place, and start again.';
    const older = versions.find((version) => version.hash === hash);
    if (name === TOKEN_FILE && hash === MISSING) {
      addLoss("was missing, so the admin token has changed: Brivora's terminal or log shows the new one.");
    } else if (hash === MISSING) {
      addLoss(`is missing or empty, and with it ${settingsFiles[name]}. If you have a backup of it, ${backup}`);
    } else if (older !== undefined && hash !== replaced && hash !== UNREADABLE) {
      const what = `an older copy, unless you have changed it yourself. It holds ${settingsFiles[name]}`;
      addLoss(`is as it was on ${timeOf(older.seenAt)}: ${what}. If you have a newer copy, ${backup}`);
    }
    this.#addVersion(name, hash, hash === replaced ? undefined : newest.hash);
  }

  #addVersion(name: string, hash: string, replaced: string | undefined): void {
    const others = this.#settings[name]?.versions.filter((version) => version.hash !== hash) ?? [];
    this.#settings[name] = { versions: [...others, { hash, seenAt: Date.now() }].slice(-MAX_VERSIONS), replaced };
    this.#isStored = false;
  }

  /** To be called once the servers have read their files: what the owner reads about one already isn't told again. */
  async watch(): Promise<void> {
    this.#timer = setInterval(() => void this.noteChanges(), LOOK_MS).unref();
    const notices = ownerNotices(this.#home);
    const pathsTold = (await notices.list()).flatMap(({ text }) => pathsIn(text, this.#home));
    for (const { path, text } of this.#losses) {
      const isPartOfLoss = this.#losses.some((loss) => path.startsWith(join(loss.path, sep)));
      if (!isPartOfLoss && !pathsTold.includes(path)) await notices.tell(text);
    }
    await this.noteChanges();
  }

  /** To be called when the servers have ended. */
  async close(): Promise<void> {
    if (this.#timer === undefined) return; // a start that was cut off has told nothing yet
    clearInterval(this.#timer);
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
      const { versions = [], replaced } = this.#settings[name] ?? {};
      const hash = hashOf(path);
      if (hash !== UNREADABLE) this.#stamps.set(name, stamp);
      if (hash !== MISSING && hash !== UNREADABLE && hash !== versions.at(-1)?.hash) this.#addVersion(name, hash, replaced);
    }
    const path = pathIn(this.#home);
    try {
      if (this.#isStored) utimesSync(path, new Date(), new Date());
      else await inFileQueue(path, () => writeJson(path, { settings: this.#settings }, { mode: 0o600 }));
      this.#isStored = true;
    } catch {
      this.#isStored = false; // the disk is full, or the file is gone
    }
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

/** Infinity where the times of the files don't tell what has changed since. */
function lastLookAt(home: string): number {
  try {
    const { ctimeMs, mtimeMs } = statSync(pathIn(home));
    return ctimeMs - mtimeMs < COPIED_AFTER_MS ? ctimeMs : Infinity;
  } catch {
    return Infinity;
  }
}

/** A file also changes when it gets its place or its rights. 0 for what isn't there, or is another user's. */
function changeTimeOf(path: string): number {
  try {
    return statSync(path).ctimeMs;
  } catch {
    return 0;
  }
}

/** What can't be read is told by the file's store. An empty file holds as little as a missing one. */
function hashOf(path: string): string {
  try {
    const content = readForeignFile(path, MAX_BYTES);
    return content.length === 0 ? MISSING : createHash('sha256').update(content).digest('base64url').slice(0, 16);
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? MISSING : UNREADABLE;
  }
}
