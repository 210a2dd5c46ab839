// Logins of callers that are not on this machine. A session lives on while it is used at least once in seven days.
import { createHash, randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { loadJsonFile, writeJson } from '@corvask/base/json-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';

const defaultTtlMs = 7 * 24 * 60 * 60 * 1000;
const touchIntervalMs = 30_000;

const sessionSchema = z.object({
  sid: z.string(),
  createdAt: z.string(),
  lastSeenAt: z.string(),
  expiresAt: z.string(),
  userAgent: z.string().optional(),
  ip: z.string().optional(),
  /** The hash of the key that only pages of one address know: the first that was shown. A program has none. */
  page: z.string().optional(),
});
const fileSchema = z.object({ version: z.literal(1), sessions: z.array(z.unknown()) });

/** `sid` is what the caller's cookie carries; in the file and in lists it is a hash, with which no login is possible. */
export type LoginSession = z.infer<typeof sessionSchema>;
export type LoginSessions = Awaited<ReturnType<typeof openLoginSessions>>;

export const loginSessionsPath = (env: NodeJS.ProcessEnv, home: string): string =>
  env['BRIVORA_SESSIONS_FILE'] || resolve(home, 'data/config/sessions.json');

const hashPrefix = 'sha256:';
const hashOf = (sid: string): string => `${hashPrefix}${createHash('sha256').update(sid).digest('base64url')}`;

/** Opens the list; one a file and process. A file that cannot be used counts as empty: its owners log in again. */
export async function openLoginSessions(file: string, clock: Pick<Clock, 'now'> = systemClock) {
  const stored = fileSchema.safeParse(await loadJsonFile(file).catch(() => undefined)).data?.sessions ?? [];
  let sessions = stored.flatMap((record) => sessionSchema.safeParse(record).data ?? []);
  const writes = new WriteQueue();
  const write = () => writes.run(() => writeJson(file, { version: 1, sessions }, { mode: 0o600 }));
  const time = (later = 0) => new Date(clock.now() + later).toISOString();

  if (sessions.some(({ sid }) => !sid.startsWith(hashPrefix))) {
    // Older releases stored the ids themselves.
    sessions = sessions.map((session) => (session.sid.startsWith(hashPrefix) ? session : { ...session, sid: hashOf(session.sid) }));
    await write();
  }

  /** Changes the list in memory at once; a failed write is the caller's to know, but undoes nothing. */
  const remove = async (gone: (session: LoginSession) => boolean) => {
    const left = sessions.filter((session) => !gone(session));
    if (left.length === sessions.length) return;
    sessions = left;
    await write();
  };

  return {
    async createSession({ userAgent, ip }: Pick<LoginSession, 'userAgent' | 'ip'> = {}): Promise<LoginSession> {
      const sid = randomBytes(32).toString('base64url');
      const session = { sid: hashOf(sid), createdAt: time(), lastSeenAt: time(), expiresAt: time(defaultTtlMs), userAgent, ip };
      sessions = [...sessions, session];
      await write();
      return { ...session, sid };
    },
    /**
     * The live session with this id, prolonged by this use; null when there is none or it has expired, or when it belongs to a page
     * and the caller does not know its key.
     */
    async validateAndTouch(sid: string, page?: string): Promise<(LoginSession & { isProlonged: boolean }) | null> {
      const hash = hashOf(sid);
      const session = sessions.find((candidate) => candidate.sid === hash);
      if (session === undefined) return null;
      const pageHash = page ? hashOf(page) : undefined;
      if (session.page !== undefined && session.page !== pageHash) return null;
      // Written so that a time that does not parse counts as past.
      if (!(Date.parse(session.expiresAt) >= clock.now())) {
        await remove((candidate) => candidate === session);
        return null;
      }
      const isFirstPage = session.page === undefined && pageHash !== undefined;
      const isProlonged = isFirstPage || !(clock.now() - Date.parse(session.lastSeenAt) <= touchIntervalMs);
      if (isProlonged) {
        if (isFirstPage) session.page = pageHash;
        session.lastSeenAt = time();
        session.expiresAt = time(defaultTtlMs);
        // On a full disk, too, the owner may have to stop his trading from elsewhere.
        await write().catch((error: unknown) => console.warn('auth:', errorMessage(error)));
      }
      return { ...session, sid, isProlonged };
    },
    async revokeSession(sid: string): Promise<void> {
      const hash = hashOf(sid);
      await remove((session) => session.sid === hash);
    },
    revokeSessionsBefore: (end: string) => remove(({ createdAt }) => createdAt < end),
    listSessions: (): LoginSession[] => sessions.map((session) => ({ ...session })),
  };
}
