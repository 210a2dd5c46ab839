// What the owner's settings files have held. When one of them is missing or is an older copy, nothing else in the home can tell.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { exclusively, readJson, writeJson } from '@corvask/base/json-file.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { readForeignFile } from '@corvask/base/read-text.ts';
import * as z from 'zod';
import { timeOf } from './service-revival.ts';

/** The files, and what is missing with each. */
const settingsFiles = {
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

type SettingsFile = keyof typeof settingsFiles;
const names = Object.keys(settingsFiles) as SettingsFile[];

const MISSING = 'missing';
const MAX_BYTES = 1 << 24;
const MAX_VERSIONS = 100;
const LOOK_MS = 10_000;

const historySchema = z.partialRecord(
  z.string(),
  z.object({
    /** By hashes of the content, the newest last. */
    versions: z.array(z.object({ hash: z.string(), seenAt: z.number() })),
    /** What the file held before it was last changed while the system was stopped. */
    replaced: z.string().optional(),
  }),
);

export class SettingsHistory {
  readonly #home: string;
  readonly #openedAt = Date.now();
  readonly #history: z.infer<typeof historySchema>;
  #losses: { path: string; text: string }[] = [];
  #isStored = true;
  #timer: NodeJS.Timeout | undefined;

  private constructor(home: string, history: z.infer<typeof historySchema>) {
    this.#home = home;
    this.#history = history;
  }

  /** To be called before the servers start, since they make missing files anew. Without the history, nothing is told. */
  static async open(home: string): Promise<SettingsHistory> {
    const history = new SettingsHistory(home, await readJson(pathIn(home), historySchema, {}).catch(() => ({})));
    for (const name of names) await history.#compare(name);
    return history;
  }

  /** Content that was never seen before is the owner's change by hand, or damaged, which the file's store tells. */
  async #compare(name: SettingsFile): Promise<void> {
    const { versions = [], replaced } = this.#history[name] ?? {};
    const [path, newest] = [join(this.#home, name), versions.at(-1)];
    const hash = hashOf(path);
    if (hash === undefined || newest === undefined || hash === newest.hash) return;
    const older = versions.find((version) => version.hash === hash);
    const backup = 'stop Brivora, put it in its place, and start again.';
    if (hash === replaced) {
      await ownerNotices(this.#home).withdraw((text) => text.includes(path)); // the owner has put it back
    } else if (hash === MISSING) {
      const text = `${path} is missing, and with it ${settingsFiles[name]}. If you have a backup of it, ${backup}`;
      this.#losses.push({ path, text });
    } else if (older !== undefined) {
      const text = `${path} is an older copy, of ${timeOf(older.seenAt)}, so what has changed since is missing. It holds ${settingsFiles[name]}. If you have a newer copy, ${backup}`;
      this.#losses.push({ path, text });
    }
    this.#add(name, hash, newest.hash);
  }

  #add(name: SettingsFile, hash: string, replaced = this.#history[name]?.replaced): void {
    const others = this.#history[name]?.versions.filter((version) => version.hash !== hash) ?? [];
    this.#history[name] = { versions: [...others, { hash, seenAt: Date.now() }].slice(-MAX_VERSIONS), replaced };
    this.#isStored = false;
  }

  /** To be called once the servers have read their files: what they have told the owner about one isn't told again. */
  async follow(): Promise<void> {
    this.#timer = setInterval(() => void this.look(), LOOK_MS).unref();
    const notices = ownerNotices(this.#home);
    const recent = (await notices.list()).filter(({ at }) => at >= this.#openedAt);
    for (const { path, text } of this.#losses) if (!recent.some((notice) => notice.text.includes(path))) await notices.tell(text);
    await this.look();
  }

  /** To be called when the servers have ended. */
  async close(): Promise<void> {
    if (this.#timer === undefined) return; // a start that was cut off has told nothing yet
    clearInterval(this.#timer);
    await this.look();
  }

  /** Takes in what the files hold now. One that is missing may just be written anew, so it's left to the next start. */
  async look(): Promise<void> {
    for (const name of names) {
      const hash = hashOf(join(this.#home, name));
      if (hash !== undefined && hash !== MISSING && hash !== this.#history[name]?.versions.at(-1)?.hash) this.#add(name, hash);
    }
    if (this.#isStored) return;
    this.#isStored = true;
    const path = pathIn(this.#home);
    await exclusively(path, undefined, () => writeJson(path, this.#history, { mode: 0o600 })).catch(() => (this.#isStored = false));
  }
}

const pathIn = (home: string): string => join(home, 'data/state/settings-history.json');

/** Undefined for what can't be read, which the file's store tells. */
function hashOf(path: string): string | undefined {
  try {
    return createHash('sha256').update(readForeignFile(path, MAX_BYTES)).digest('base64url').slice(0, 16);
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? MISSING : undefined;
  }
}
