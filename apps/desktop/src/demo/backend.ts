// Answers the demonstration's window in the runtime's place, with prepared content. What is not prepared is refused.
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { followInside } from '@corvask/base/inside-directory.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import type { OperationReadings } from '@corvask/uta-protocol/account-readings.ts';
import { BUILTIN_BROKER_PRESETS } from '@corvask/uta-protocol/presets.ts';
import { readingWith } from '@corvask/uta-protocol/reading.ts';
import { Hono } from 'hono';
import { errorHandler, readBody } from '#src/core/http-error.ts';
import { createInboxStore } from '#src/core/inbox-store.ts';
import {
  changeInterfacePreferences,
  interfaceChangeSchema,
  interfacePreferencesPath,
  readInterfacePreferences,
} from '#src/core/interface-preferences.ts';
import { emptyPreferences } from '#src/core/preferences.ts';
import { defaultUiLayout, type ActivityPageId, type UiLayout } from '#src/core/ui-layout.ts';
import { listWorkspaceFiles, readWorkspaceFile } from '../workspace-files.ts';
// It speaks the runtime's side of the window's channel.
/* oxlint-disable no-restricted-imports */
import { interfaceFiles } from '#src/webui/interface-files.ts';
import { parentChannel } from '#src/webui/parent-channel.ts';
import { createInboxRoutes } from '#src/webui/routes/inbox.ts';
import { serveFile } from '#src/webui/served-file.ts';
import { attachWebIpc } from '#src/webui/web-ipc.ts';
/* oxlint-enable no-restricted-imports */
import * as portfolio from './portfolio.ts';
import { REPORT_FILES } from './report-files.ts';
import { AGENTS, CONVERSATION, FLOOR, INBOX, ISSUES, issueDetail, RESEARCH, WORKSPACES } from './work.ts';

/**
 * An empty value counts as missing, and the check below also narrows both to plain strings for the
 * code after it. It stands before the first write, so a start without a parent process leaves no
 * files behind.
 */
const { BRIVORA_DEMO_UI: interfaceBundle, VD_LAUNCHER_ROOT: launcherRoot } = process.env;
const channel = parentChannel();
if (channel === undefined || !interfaceBundle || !launcherRoot) throw new Error('The demonstration starts this by itself.');

/**
 * The inbox and the preferences belong to the home, the workspaces to the launcher root inside it.
 * With a launcher root of /tmp/demo/launcher, the inbox goes to /tmp/demo/data/inbox and the chat
 * workspace to /tmp/demo/launcher/workspaces/chat.
 */
const home = dirname(launcherRoot);
const directoryOf = (id: string) => join(launcherRoot, 'workspaces', id);
for (const [path, content] of Object.entries(REPORT_FILES)) await writeFileAtomic(join(directoryOf(RESEARCH), path), content);
/**
 * The prepared workspaces carry no directory, since it depends on the launcher root of this start.
 * The same list then feeds workspaces.json and the '/workspaces' answer, so both name the same
 * directories.
 */
const workspaces = WORKSPACES.map((workspace) => ({ ...workspace, dir: directoryOf(workspace.id) }));
// The chat workspace has no prepared files, so nothing else makes its directory. With recursive,
// one that exists already is no error.
for (const { dir } of workspaces) await mkdir(dir, { recursive: true });
// The window reads files by itself, and finds the workspaces there.
await writeJson(join(launcherRoot, 'workspaces.json'), {
  version: 1,
  workspaces: workspaces.map(({ id, tag, dir }) => ({ id, tag, dir })),
});
// One JSON object to a line, each ended by a line break. The whole file is replaced at each start,
// so entries begin again as prepared, and it is in place before the store is created.
await writeFileAtomic(join(home, 'data/inbox/entries.jsonl'), INBOX.map((entry) => `${JSON.stringify(entry)}\n`).join(''));
const inbox = await createInboxStore({ home, log: { warn: console.warn, tellOwner: console.warn } });

/**
 * Replaces the hidden list of the default layout instead of adding to it.
 */
const UNPREPARED_PAGES: ActivityPageId[] = ['verdane', 'prediction', 'office', 'connectors', 'tracked', 'market', 'automation', 'dev'];
const preferencesPath = interfacePreferencesPath(home);
/**
 * Fixed answers to GET requests, keyed by the path after '/api'. They are built once, at the
 * start, so times in them do not move on while the window stays open.
 */
const answers: Record<string, object> = {
  '/auth/status': { authed: true, tokenConfigured: false, passthrough: 'localhost' },
  '/ui-layout': { ...defaultUiLayout(), hidden: UNPREPARED_PAGES } satisfies UiLayout,
  '/agent-runtime': { entries: [], lastSeq: 0 },
  '/workspaces': { workspaces },
  '/workspaces/manager': { manager: { id: 'manager', tag: 'manager', sessions: [] } },
  '/workspaces/session-takeovers': { requests: [] },
  '/workspaces/project-setup': { schemaVersion: 1, pending: [], errors: {}, phase: 'idle' },
  '/workspaces/agents': { agents: AGENTS },
  '/workspaces/agent-requests': { requests: [], atWork: [] },
  '/workspaces/templates': { templates: [] },
  '/preferences/quick-chat': emptyPreferences().quickChat,
  '/office/floor': FLOOR,
  '/office/routine-follow-ups': { followUps: [], decisions: [] },
  '/headless': { tasks: [], page: { nextCursor: null } },
  '/notices': { notices: [] },
  '/workspaces/departed': { workspaces: [] },
  [`/workspaces/${RESEARCH}/sessions/${CONVERSATION.recordId}/web`]: { snapshot: CONVERSATION },
  '/issues': ISSUES,
  '/issues/held-up': { plan: null },
  '/trade-decisions': {},
  '/trading/status': { available: true, state: 'available', mode: 'pro', modeSource: 'config', envLocked: false, hasUTAConfig: true },
  '/trading/config': { utas: portfolio.STORED_ACCOUNTS, setAside: [] },
  '/trading/config/broker-presets': { presets: BUILTIN_BROKER_PRESETS },
  '/trading/uta': { utas: portfolio.ACCOUNTS },
  '/trading/wallets': { wallets: Object.fromEntries(portfolio.BOOK_ANSWERS.map(({ id, wallet }) => [id, wallet])) },
  '/trading/equity': portfolio.EQUITY,
  '/trading/snapshots/equity-curve': { points: portfolio.EQUITY_CURVE, lastWorths: {} },
  ...Object.fromEntries(
    portfolio.BOOK_ANSWERS.flatMap(({ id, account, positions, commits, trades, venue }) => {
      // Each account becomes a list of pairs, which flatMap joins and fromEntries turns into keys
      // such as '/trading/uta/long-term/account'.
      const path = `/trading/uta/${id}`;
      // Only the paper account has a venue, so there is a state for 'practice' and none for
      // 'long-term'. The cast keeps path and answer a pair, where TypeScript would infer an array
      // of mixed values.
      return [
        [`${path}/account`, account],
        [`${path}/positions`, { positions }],
        [`${path}/orders`, { orders: [] }],
        [`${path}/order-history`, { orders: [] }],
        [`${path}/wallet/log`, { commits }],
        [`${path}/trade-history`, { trades }],
        ...(venue ? [[`/simulator/uta/${id}/state`, venue]] : []),
      ] as [string, object][];
    }),
  ),
};

const app = new Hono().onError(errorHandler('demo'));
for (const [path, answer] of Object.entries(answers)) app.get(`/api${path}`, (c) => c.json(answer));
for (const { id, quote, account, positions } of portfolio.BOOK_ANSWERS) {
  // The request's body is not read: the quote is for the symbol of the account's proposed order,
  // AMBE for 'long-term' and LNSB for 'practice'.
  app.post(`/api/trading/uta/${id}/quote`, (c) => c.json(quote));
  // Built from the same account and positions as the GET answers, so both tell the same figures.
  // The quote is keyed by its contract, as in 'long-term|AMBE'; the empty string only satisfies
  // the optional type, since each contract here has an id.
  app.post(`/api/trading/uta/${id}/operation-readings`, (c) =>
    c.json({
      namedOrders: readingWith([]),
      openOrders: readingWith([]),
      positions: readingWith(positions),
      accountInfo: readingWith(account),
      rates: readingWith({}),
      quotes: [[quote.contract.nerithId ?? '', readingWith(quote)]],
      quantitySteps: [],
    } satisfies OperationReadings),
  );
}
// What a fixed object cannot answer: these routes read files, take parameters or keep a change. A
// changed preference is written to its file, and the inbox goes through its store.
app
  .get('/api/preferences/interface', async (c) => c.json(await readInterfacePreferences(preferencesPath)))
  .patch('/api/preferences/interface', async (c) =>
    c.json(await changeInterfacePreferences(await readBody(c, interfaceChangeSchema), preferencesPath)),
  )
  .post('/api/updates/activate', (c) => c.json({}))
  .get('/api/inquiries/*', (c) => c.json({ inquiries: [] }))
  .route('/api/inbox', createInboxRoutes(inbox, directoryOf))
  .get(`/api/issues/${RESEARCH}/:id`, (c, next) => {
    const detail = issueDetail(c.req.param('id'));
    // An unknown id is passed on and ends at the refusal with 501, like any other path that is not
    // prepared.
    return detail === undefined ? next() : Promise.resolve(c.json(detail));
  })
  .get('/api/workspaces/:id/files', async (c) =>
    c.json(await listWorkspaceFiles(launcherRoot, { id: c.req.param('id'), path: c.req.query('path') ?? '' })),
  )
  .get('/api/workspaces/:id/file', async (c) => {
    const file = await readWorkspaceFile(launcherRoot, { id: c.req.param('id'), path: c.req.query('path') });
    // Every outcome but 'ok' becomes a 404 that carries its kind as the error.
    return file.kind === 'ok' ? c.json(file) : c.json({ error: file.kind }, 404);
  })
  .get('/api/workspaces/:id/content', async (c) => {
    const path = c.req.query('path') ?? '';
    return serveFile(c, await followInside(directoryOf(c.req.param('id')), path), path);
  })
  .all('/api/*', (c) => c.json({ error: 'not_prepared', message: 'The demonstration does not show this.' }, 501))
  .route('/', interfaceFiles(interfaceBundle, []));

channel.on('disconnect', () => process.exit()); // the window that would end this process is gone
attachWebIpc(app, channel);
// Sent last: by now the files are written, the routes added and the app attached to the channel,
// so a request made on this message finds its answer.
channel.send({ type: 'demo:ready' });
