// What has not arrived in the owner's chats. He may rely on hearing of his money there, so a chat that takes messages again says how many
// these are, also after a restart.
import { pause, type Clock } from '@corvask/base/clock.ts';
import { succeeds } from '@corvask/base/error-code.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import { dataPath } from '#src/core/paths.ts';
import { foreignChangeListener, ownerNoticeLog, readStored } from '#src/core/stored-file.ts';
import type { AdapterHost } from './adapter-host.ts';

const RETRY_MS = 60_000;
/** The runtime asks every few seconds whether there is a way to the chat. */
const KEPT_MS = 60_000;

const fileSchema = z.object({ version: z.literal(1), missing: z.record(z.string(), z.array(z.string())) });

export interface MissedMessagesOptions {
  home: string;
  host: AdapterHost;
  ownerOf: (connectorId: string) => string | undefined;
  clock: Clock;
}

export class MissedMessages {
  readonly #host: AdapterHost;
  readonly #ownerOf: MissedMessagesOptions['ownerOf'];
  readonly #clock: Clock;
  /** By connector, the ids of messages that aren't there, each with how long it may still come, on the clock of elapsed time. */
  readonly #missing = new Map<string, Map<string, number>>();
  /** Connectors whose owner is to be told. */
  readonly #untold = new Set<string>();
  readonly #file: SnapshotFile;
  readonly #stored: Promise<void>;
  #saving: Promise<void> | undefined;

  constructor({ home, host, ownerOf, clock }: MissedMessagesOptions) {
    this.#host = host;
    this.#ownerOf = ownerOf;
    this.#clock = clock;
    const path = dataPath(home, 'state/missed-messages.json');
    const onForeignChange = foreignChangeListener(ownerNoticeLog(home));
    this.#file = new SnapshotFile(path, () => this.#content(), { mode: 0o600, onForeignChange });
    this.#stored = this.#readStored(path, home);
  }

  async #readStored(path: string, home: string): Promise<void> {
    const { missing = {} } = (await readStored(path, (content) => fileSchema.parse(content), ownerNoticeLog(home))) ?? {};
    for (const [connectorId, ids] of Object.entries(missing)) {
      for (const id of ids) if (!this.#missing.get(connectorId)?.has(id)) this.#expect(connectorId, id, 0);
    }
  }

  async #content(): Promise<string> {
    await this.#stored;
    const missing = Object.fromEntries(Array.from(this.#missing, ([connectorId, messages]) => [connectorId, [...messages.keys()]]));
    return JSON.stringify({ version: 1, missing });
  }

  async follow(connectorId: string, id: string, sending: Promise<void>): Promise<void> {
    this.#expect(connectorId, id, Infinity);
    if (await succeeds(sending)) this.#forget(connectorId, [id]);
    else this.#expect(connectorId, id, 0);
  }

  /** The runtime keeps a message that can't be sent now, and says so again every few seconds. */
  keptByRuntime(connectorId: string, id: string): void {
    this.#expect(connectorId, id, KEPT_MS);
  }

  /** To be called once the host has stopped. */
  async stop(): Promise<void> {
    await this.#saving;
  }

  /** A chat that is not linked yet misses nothing: no message could have reached its owner there. */
  #expect(connectorId: string, id: string, ms: number): void {
    if (this.#ownerOf(connectorId) === undefined) return;
    const messages = this.#missing.get(connectorId) ?? new Map<string, number>();
    this.#missing.set(connectorId, messages);
    const isNew = !messages.has(id);
    messages.set(id, this.#clock.elapsed() + ms);
    if (isNew) this.#save();
    if (ms < Infinity && !this.#untold.has(connectorId)) void this.#tellOwner(connectorId, messages);
  }

  #forget(connectorId: string, ids: readonly string[]): void {
    for (const id of ids) this.#missing.get(connectorId)?.delete(id);
    this.#save();
  }

  #save(): void {
    this.#saving = this.#file.save().catch(() => undefined); // on a full disk it lasts as long as this process
  }

  async #tellOwner(connectorId: string, messages: ReadonlyMap<string, number>): Promise<void> {
    this.#untold.add(connectorId);
    while (messages.size > 0) {
      await pause(RETRY_MS, this.#clock);
      if (this.#host.stopped) return;
      if (!this.#host.ids().includes(connectorId)) this.#forget(connectorId, [...messages.keys()]);
      const lost = [...messages].flatMap(([id, until]) => (until <= this.#clock.elapsed() ? id : []));
      if (lost.length === 0) continue;
      const which = lost.length === 1 ? 'A message' : `${lost.length} messages`;
      const text = `${which} of Brivora did not arrive here. Look into your Inbox and your conversations there.`;
      const isTold = await succeeds(this.#host.callAdapter(connectorId, (adapter) => adapter.sendOwnerText(text, 'report')));
      if (isTold) this.#forget(connectorId, lost);
    }
    this.#untold.delete(connectorId);
  }
}
