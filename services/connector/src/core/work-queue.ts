// What the owner typed or asked for in chat waits here until the runtime takes it. It outlives both processes: work is lent
// for a time, and comes back by itself when its taker does not settle it.
import { randomUUID } from 'node:crypto';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { isDiskFull } from '@corvask/base/disk-reserve.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { dataPath } from '#src/core/paths.ts';
import { unsealContent, writeSealedJson } from '#src/core/sealed-file.ts';
import { readStored, ownerNoticeLog } from '#src/core/stored-file.ts';

const text = z.string().min(1);
const instantMs = z.int().min(0);

const workItemSchema = z.object({
  /** Unique across kinds. */
  id: text,
  kind: z.enum(['inbound', 'artifact', 'uta']),
  enqueuedAt: instantMs,
  payload: z.json(),
  claim: z.object({ id: text, expiresAt: instantMs, taker: text.optional() }).optional(),
});
const stateSchema = z.object({ version: z.literal(1), entries: z.array(workItemSchema) });

type ConnectorWorkItem = z.infer<typeof workItemSchema>;
export type ConnectorWorkKind = ConnectorWorkItem['kind'];
export type ConnectorWorkQueue = ReturnType<typeof createConnectorWorkQueue>;

const capacities: Record<ConnectorWorkKind, number> = { inbound: 100, artifact: 20, uta: 20 };
const leaseMs = 30_000;

/** The file is read at the first use. */
export function createConnectorWorkQueue({ home, clock = systemClock }: { home: string; clock?: Clock }) {
  const path = dataPath(home, 'state/connector-work-queue.json');
  const parse = async (stored: unknown) => stateSchema.parse(await unsealContent(stored, home));
  const writes = new WriteQueue();
  let entries: readonly ConnectorWorkItem[] | undefined;

  /**
   * `apply` gives the list as it is to be, or the very same one to leave the file alone. While the disk is full, changes stay in memory: the
   * owner can approve a sale also then. Only what `mustLast` fails.
   */
  const change = (apply: (current: readonly ConnectorWorkItem[]) => readonly ConnectorWorkItem[], mustLast = false) =>
    writes.run(async () => {
      entries ??= (await readStored(path, parse, ownerNoticeLog(home)))?.entries ?? [];
      const next = apply(entries);
      if (next === entries) return;
      await writeSealedJson(path, { version: 1, entries: next }, home).catch((error: unknown) => {
        if (mustLast || !isDiskFull(error)) throw error;
      });
      entries = next;
    });
  /** Items that do not belong to the claim are skipped. */
  const settle = (claimId: string, itemIds: readonly string[], apply: (item: ConnectorWorkItem) => ConnectorWorkItem[]) =>
    change((current) => {
      const claimed = new Set(current.filter(({ id, claim }) => claim?.id === claimId && itemIds.includes(id)));
      return claimed.size === 0 ? current : current.flatMap((item) => (claimed.has(item) ? apply(item) : item));
    });

  return {
    /**
     * Keeps a record as JSON has it. An id that waits already, of whatever kind, is not added again. Fails when too much of the kind waits.
     */
    enqueue: (kind: ConnectorWorkKind, id: string, payload: unknown): Promise<void> =>
      change((current) => {
        if (current.some((item) => item.id === id)) return current;
        if (current.filter((item) => item.kind === kind).length >= capacities[kind]) {
          throw new Error(`Connector ${kind} queue is full. Try again.`);
        }
        return [...current, { id, kind, payload: payload as ConnectorWorkItem['payload'], enqueuedAt: clock.now() }];
      }, kind === 'inbound'),

    /**
     * Lends the oldest items that are not lent already. A taker who names himself also gets what was lent under another name: that one has
     * ended, and newer items must not go past it.
     */
    async claim(kind: ConnectorWorkKind, limit: number, taker?: string) {
      const claimId = `claim-${randomUUID()}`;
      let items: { id: string; payload: unknown }[] = [];
      await change((current) => {
        const now = clock.now();
        // A lease that ends later than one made now is from before the machine's clock was set back.
        const isOver = (end: number) => end <= now || end > now + leaseMs;
        const isFree = ({ claim }: ConnectorWorkItem) =>
          claim === undefined || isOver(claim.expiresAt) || (taker !== undefined && claim.taker !== undefined && claim.taker !== taker);
        const free = current.filter((item) => item.kind === kind && isFree(item));
        const lent = new Set(free.slice(0, Math.max(0, limit)));
        if (lent.size === 0) return current;
        items = Array.from(lent, ({ id, payload }) => ({ id, payload }));
        const claim = { id: claimId, expiresAt: now + leaseMs, taker };
        return current.map((item) => (lent.has(item) ? { ...item, claim } : item));
      });
      return { claimId, items };
    },

    /** Settles once all changes that were asked for so far are written. */
    idle: (): Promise<void> => writes.idle(),

    /** Removes the items that are done. */
    ack: (claimId: string, itemIds: readonly string[]): Promise<void> => settle(claimId, itemIds, () => []),
    /** Gives items back undone, to be claimed again at once. */
    release: (claimId: string, itemIds: readonly string[]): Promise<void> =>
      settle(claimId, itemIds, (item) => [{ ...item, claim: undefined }]),
  };
}
