// Damages each file of a home that has everything in use, one at a time. The system starts, names the file, and has all the rest; with the
// good file back, the next start has everything. Every damage of every file takes some minutes:
//   EVERY_DAMAGE=1 npx vitest run test/damaged-files.test.ts
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { chmod, cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { SettingsHistory } from '@corvask/supervisor/settings-history.ts';
import { fillWithZeros } from '@corvask/testing/zeros.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { createEntityStore } from '#src/core/entity-store.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { hostileAgent } from './hostile-agent.ts';
import { recordedLogger } from './recorded-logger.ts';
import { openRuntime, openUTA, startSystem } from './servers.ts';

const DAY_MS = 86_400_000;

/**
 * Each damage gets the path of the file and that of yesterday's copy, which only 'older' uses.
 * Cutting, emptying and 'older' change the file in place, so it stays the same file on disk.
 */
const damages = {
  // Rounds down: of 101 bytes the first 50 stay, which as a rule ends in the middle of a record.
  cut: (path: string) => truncateSync(path, Math.floor(statSync(path).size / 2)),
  emptied: (path: string) => truncateSync(path, 0),
  zeros: (path: string) => fillWithZeros(path),
  deleted: (path: string) => rmSync(path),
  // The file has to go first, since a folder cannot be made where a file lies.
  directory: (path: string) => (rmSync(path), mkdirSync(path)),
  older: (path: string, yesterday: string) => writeFileSync(path, readFileSync(yesterday)),
};
type Damage = keyof typeof damages;

/**
 * Taken from what stateOf returns, so that a misspelt name in a row's costs does not compile.
 */
type State = Awaited<ReturnType<typeof stateOf>>;
/**
 * An empty row is the strictest one: no damage may change what the owner sees, and each damage
 * must be told with the file's name.
 */
interface Row {
  /** What may be missing while the file is damaged. */
  costs?: (keyof State)[];
  /** Damages that cost nothing, or that are told without the file's name. */
  untold?: Damage[];
}

/** The records beside it know the same. */
const derived = { untold: ['deleted', 'older'] } satisfies Row;
/**
 * Lists all the damages, so no notice is asked for. The rest of the state must still be whole.
 */
const worthless = { untold: ['cut', 'emptied', 'zeros', 'deleted', 'directory', 'older'] } satisfies Row;

/** Every file that a home has, but for what is made anew, such as indexes, and what agents keep in their workspaces. */
const rows: Record<string, Row> = {
  'sealing.key': { costs: ['accounts', 'trades', 'connectors', 'aiKeys'] },
  'provider-keys.json': {},
  'data/interface-preferences.json': { costs: ['theme'] },
  'data/preferences.json': { costs: ['harness'] },
  'data/ui-layout.json': { costs: ['layout'] },
  'data/update-preferences.json': { costs: ['updates'] },
  'data/config/_meta.json': derived,
  'data/config/accounts.json': { costs: ['accounts', 'trades'] },
  'data/config/agent.json': {},
  'data/config/ai-provider-manager.json': { costs: ['aiKeys'] },
  'data/config/connector-service.json': { costs: ['chatsAreOn'] },
  'data/config/connectors.json': { costs: ['connectors'] },
  'data/config/crypto.json': {},
  'data/config/engine.json': {},
  'data/config/market-data.json': {},
  'data/config/mcp.json': {},
  'data/config/securities.json': {},
  'data/config/snapshot.json': { costs: ['snapshots'] },
  'data/config/tools.json': { costs: ['tools'] },
  'data/config/trading.json': {},
  'data/config/web-subchannels.json': { costs: ['channels'] },
  'data/control/restart-connector.flag': worthless,
  'data/control/restart-uta.flag': worthless,
  'data/entities/entities.jsonl': { costs: ['tracked'] },
  'data/event-log/events.jsonl': worthless,
  'data/inbox/entries.jsonl': { costs: ['reports', 'unread'] },
  'data/inbox/read-state.json': { costs: ['unread'] },
  'data/last-day': worthless,
  'data/office/day.json': { costs: ['day'] },
  'data/state/home-place.json': worthless,
  'data/state/permissions.json': worthless,
  'data/state/schedule-markers.json': derived,
  'data/stickers/settings.json': {},
  'data/trading/mine/commit.json': { costs: ['trades'] },
  // Its account says what is to be installed.
  'runtime/broker-packs/ccxt/active.json': { costs: ['trades'], untold: ['deleted', 'older'] },
  'state/permissions.json': worthless,
  'state/settings-history.json': worthless,
  'state/spare-room': worthless,
  'workspaces/workspaces.json': {},
  'workspaces/state/agent-runtime.jsonl': {},
  'workspaces/state/artifact-provenance.jsonl': {},
  'workspaces/state/headless-tasks.jsonl': { costs: ['runs'] },
  'workspaces/state/issue-audit-snapshots.json': derived,
  'workspaces/state/last-day': worthless,
  'workspaces/state/resume-identities.jsonl': {},
  'workspaces/state/schedule-markers.json': derived,
  'workspaces/state/session-executions.json': derived,
  'workspaces/state/session-records.jsonl': {},
  'workspaces/state/spare-room': worthless,
  'workspaces/state/workspace-catalog.json': {},
};

/** What the supervisor does with the runtime and the trading service. Issues are looked at ten times a second. */
async function start(home: string) {
  // Opened before the servers start, but watched only once both of them run.
  const settings = await SettingsHistory.open(home);
  // Both servers get the same socket path and key. The path is made from the home, so two homes do
  // not meet on one socket.
  const socket = { BRIVORA_UTA_SOCKET: `${home}-uta`, BRIVORA_SERVER_KEY: 'key' };
  const uta = await openUTA(home, socket);
  // The home's own bin folder comes first, so the agent script put there is found before a program
  // of the same name on the machine. That script writes its notes below HOME.
  const env = { PATH: `${home}/bin:${process.env['PATH']}`, HOME: home, BRIVORA_UTA_URL: uta.url, ...socket };
  const runtime = await openRuntime(home, { ...env, BRIVORA_DESKTOP_SMOKE_WORKSPACE_ACCEPTANCE: '1' });
  await settings.watch();
  // The runtime stops before the trading service it talks to, and the settings history closes
  // last.
  const stop = async () => {
    await runtime.stop();
    await uta.stop();
    await settings.close();
  };
  // The runtime's own stop is replaced by the one above. Code that holds the system with "await
  // using" thus stops all three at the end of its block.
  return { ...runtime, stop, [Symbol.asyncDispose]: stop };
}
type System = Awaited<ReturnType<typeof start>>;

const tags = (list: { tag: string }[]) => list.map(({ tag }) => tag).toSorted();
/**
 * Turns a changing time into a steady yes or no. An issue that repeats every 24 hours and has just
 * run is due in about 24 hours, so it gives true; one that is due now gives false.
 */
const isLater = ({ nextDueAtMs }: { nextDueAtMs: number }) => nextDueAtMs > Date.now() + DAY_MS / 2;

const aiKeysIn = ({ credentials }: { credentials: { hasApiKey: boolean }[] }) => credentials.filter(({ hasApiKey }) => hasApiKey).length;

/** What the owner sees on his pages. */
async function stateOf(system: System) {
  // The result is compared as a whole between starts. Lists whose order could differ are sorted,
  // and times are reduced to flags, so that equal homes give equal states.
  const body = async (path: string) => (await system.get(path)).body;
  const { workspaces } = await body('/api/workspaces');
  const { workspaces: departed } = await body('/api/workspaces/departed');
  const { workspaces: schedules } = await body('/api/schedule');
  const { config: chats } = await body('/api/connectors');
  const settings = await body('/api/config');
  return {
    workspaces: tags(workspaces),
    departed: tags(departed),
    sessions: workspaces
      .flatMap(({ sessions }: { sessions: { resumeId: string }[] }) => sessions.map(({ resumeId }) => resumeId))
      .toSorted(),
    schedules: schedules.flatMap(({ tasks }: { tasks: { nextDueAtMs: number }[] }) => tasks.map(isLater)),
    runs: (await body('/api/headless')).tasks.length,
    reports: (await body('/api/inbox/history')).entries.length,
    unread: (await body('/api/inbox/history?unread=1')).entries.length,
    accounts: (await body('/api/trading/config')).utas.map(({ id }: { id: string }) => id),
    trades: (await body('/api/trading/uta/mine/trade-history')).trades?.length,
    mode: (await body('/api/trading/status')).mode,
    tools: settings.tools.disabled,
    snapshots: settings.snapshot.every,
    marketKey: settings.marketData.providerKeys.fred,
    aiKeys: aiKeysIn(await body('/api/config/credentials')),
    connectors: chats.adapters.telegram.configuredSecrets,
    chatsAreOn: chats.serviceEnabled,
    tracked: (await body('/api/entities')).entities.length,
    layout: (await body('/api/ui-layout')).hidden,
    theme: (await body('/api/preferences/interface')).theme,
    updates: (await body('/api/preferences/updates')).autoUpdateVerdane,
    stickers: (await body('/api/workspaces/stickers')).defaultPackId,
    harness: (await body('/api/preferences/harness')).showUnverifiedHarnessReleases,
    day: (await body('/api/office/day')).revision > 0, // also once midnight has passed
    channels: (await body('/api/channels')).channels.length,
  };
}

/**
 * The workspace is made through the API, but its issue is a file written straight into the folder,
 * where the running system has to find it. Each such issue leads to one agent run on the day it is
 * made.
 */
const makeWorkspaceWithIssue = async (system: System, tag: string): Promise<string> => {
  const { workspace } = (await system.post('/api/workspaces', { tag, template: 'chat' })).body;
  await mkdir(join(workspace.dir, '.nerith/issues'), { recursive: true });
  await writeFile(
    join(workspace.dir, '.nerith/issues/daily.md'),
    '---\ntitle: Buy\nassignee: "@new-each-run"\nwhen: { kind: every, every: 24h }\n---\nBuy\n',
  );
  return workspace.id;
};

/**
 * A callback for replace: it gets the whole match, which it ignores, and then the digits. "fired":
 * 1000000000000 becomes "fired": 999913600000.
 */
const dayBefore = (_: string, at: string) => `"fired": ${Number(at) - DAY_MS}`;

/** A home as it was yesterday and as it is today. Its agent notes each of its runs: each would buy. */
async function usedHome(disk: Awaited<ReturnType<typeof tempHome>>) {
  const home = disk.path('home');
  // Each run appends one character, so the length of the file is the number of runs, counted
  // without asking the system under test.
  const [noteRun, runsFile] = [`require('node:fs').appendFileSync(process.env.HOME + '/agent-runs', '1');`, join(home, 'agent-runs')];
  await mkdir(join(home, 'bin'), { recursive: true });
  await writeFile(join(home, 'bin/claude'), hostileAgent.replace('const prompt', `${noteRun}\nconst prompt`));
  await chmod(join(home, 'bin/claude'), 0o755);
  const venue = await installFileVenue(home);
  // Written before the first start, so that the trading service finds the account when it opens.
  await writeUTAsConfig(() => [venue.account('mine')], home);
  // The file appears with the first run; until then there were none.
  const runs = () => (existsSync(runsFile) ? readFileSync(runsFile, 'utf8').length : 0);
  // One day of use: start, buy once, do what the day brings, wait for the agent runs, stop.
  // runsThen is the total since the home was made and not the number of the day: 2 after the first
  // day, 3 after the second.
  const use = async (day: (system: System) => Promise<void>, runsThen: number) => {
    await using system = await start(home);
    // The account may not answer at once after a start, and the order below needs it.
    await eventually(async () => expect((await system.get('/api/trading/uta/mine/account')).status).toBe(200));
    const order = { nerithId: 'mine|BTC', action: 'BUY', orderType: 'MKT', totalQuantity: '1', message: 'Buy' };
    expect((await system.post('/api/trading/uta/mine/wallet/place-order', order)).body).toMatchObject({
      submitted: [{ status: 'filled' }],
    });
    // Comes after the order, so a day may end by switching trading to read-only without blocking
    // its own purchase.
    await day(system);
    // Waits for the script's count and for the system's finished tasks. Stopping earlier could
    // catch a run halfway, and the copies of the home would then hold an unfinished task.
    await eventually(async () => {
      const { tasks } = (await system.get('/api/headless')).body;
      expect([runs(), tasks.filter(({ status }: { status: string }) => status === 'done').length]).toEqual([runsThen, runsThen]);
    });
  };

  const ids: string[] = [];
  await use(async (system) => {
    // Two workspaces with an issue each make the two runs that this day waits for.
    for (const tag of ['desk', 'lab']) ids.push(await makeWorkspaceWithIssue(system, tag));
    await system.post('/api/inbox/seed', { workspaceId: ids[0], body: 'Old' });
    await system.put('/api/config/trading', { mode: 'pro' });
    await system.put('/api/config/tools', { disabled: ['news'] });
  }, 2);
  // The system has stopped by now, as use disposes of it before returning, so no file changes
  // while it is copied.
  await cp(home, disk.path('yesterday'), { recursive: true });
  const markers = disk.path('yesterday/workspaces/state/schedule-markers.json');
  // The first day was really only moments ago. Moving the marks back makes the issues look due
  // again when this older file is put in place, and the count of runs then shows whether the
  // system falls for it.
  await writeFile(markers, (await readFile(markers, 'utf8')).replace(/"fired": (\d+)/g, dayBefore));

  // The second day changes many settings and records, so that yesterday's copies differ from
  // today's files and the 'older' damage has something to undo.
  await use(async (system) => {
    // The third workspace with an issue, which brings the total to three runs.
    await system.patch(`/api/issues/${await makeWorkspaceWithIssue(system, 'new')}/daily`, { priority: 'high' });
    const { entry } = (await system.post('/api/inbox/seed', { workspaceId: ids[0], body: 'Read' })).body;
    await system.post('/api/inbox/seed', { workspaceId: ids[0], body: 'Unread' });
    // Marks one of the reports as read, so that the unread count differs from the count of all
    // reports.
    await system.put(`/api/inbox/${entry.id}/read`, {});
    await system.put('/api/config/snapshot', { every: '1h' });
    await system.put('/api/config/marketData', { providerKeys: { fred: 'key-of-fred' } });
    const credential = { vendor: 'custom', apiKey: 'sk-1234567890', wires: { 'openai-chat': 'https://models.example/v1' } };
    await system.post('/api/config/credentials', credential);
    await system.patch('/api/connectors/telegram', { enabled: true, setSecrets: { botToken: '123456789:a-secret-of-the-bot' } });
    await system.put('/api/ui-layout', { version: 1, groups: [{ id: 'primary', items: ['chat'] }], hidden: ['office'] });
    await system.patch('/api/preferences/interface', { theme: 'dark' });
    await system.put('/api/preferences/updates', { autoCheckApp: false, autoUpdateVerdane: true, autoUpdateAutoPrediction: true });
    const harness = { showHeadlessBornSessions: false, showIssueAttachedSessions: false, showUnverifiedHarnessReleases: true };
    await system.put('/api/preferences/harness', harness);
    await system.post('/api/channels', { label: 'Second' });
    await system.put('/api/workspaces/stickers/default', { packId: 'nerith-color' });
    // The request has to carry the key of the current day, so that is asked for first.
    await system.post('/api/office/day/open', { dayKey: (await system.get('/api/office/day')).body.dayKey, slots: ['a'] });
    await createEntityStore({ home, log: recordedLogger().logger }).upsert({ name: 'vst', description: 'Power', type: 'asset' });
    // Yesterday's file says 'pro'. The row of trading.json allows no cost, so the mode must still
    // read 'readonly' when the older file is back.
    await system.put('/api/config/trading', { mode: 'readonly' });
  }, 3);
  {
    await using system = await start(home);
    // ids[1] is 'lab', which from here on belongs among the departed workspaces. The block stops
    // the system before the home is handed over.
    expect((await system.post(`/api/workspaces/${ids[1]}/offboard`)).status).toBe(200);
  }
  // book and runs are functions, so each call reads how things stand at that moment.
  return { home, book: () => venue.book(), runs };
}

/** What sync programs add to the name of the other version, where two computers have changed a file. */
const conflictMarks = [" (Ann's conflicted copy 2026-12-25)", '.sync-conflict-20261225-101112-ABCDEFG', ' 2', ' (1)', '-LAPTOP-ABC1234'];

const isLeftOut = (name: string) =>
  /\/\.git(\/|$)|^(runtime\/.*\/releases|file-venue|bin|logs|agent-runs)|^\.|_backup|\.index|\.lock|headless-logs|\/snapshots\//.test(
    name,
  ) || /^workspaces\/(departed-)?workspaces\/|config\/(auth|news)\.json/.test(name); // the tests write these two at each start

/**
 * Names are relative to the home, in the form that the keys of rows have. Folders do not count.
 */
const filesIn = (home: string): string[] =>
  readdirSync(home, { recursive: true, encoding: 'utf8' }).filter((name) => !isLeftOut(name) && statSync(join(home, name)).isFile());

/**
 * Wider than filesIn: folders, logs and indexes are included, since restore has to bring those
 * back too.
 */
const namesIn = (home: string) =>
  readdirSync(home, { recursive: true, encoding: 'utf8' }).filter((name) => !/\/\.git(\/|$)|^bin/.test(name));

/** Gives a home the content of another one. The files stay the same ones: an index knows its own by its number. */
function restore(from: string, to: string): void {
  const wanted = new Set(namesIn(from));
  // Removes what a start has added. Removing a folder takes its content along, and those names
  // still come up later in the list; force lets them pass.
  for (const name of namesIn(to)) if (!wanted.has(name)) rmSync(join(to, name), { recursive: true, force: true });
  for (const name of wanted) {
    const [source, target] = [join(from, name), join(to, name)];
    // A file with the right content is not touched, and one that differs is written into and not
    // replaced.
    if (statSync(source).isDirectory()) mkdirSync(target, { recursive: true });
    else if (!existsSync(target) || !readFileSync(target).equals(readFileSync(source))) writeFileSync(target, readFileSync(source));
  }
}

// Half an hour, as each case takes at least two full starts of the system.
test('one damaged file costs what it held, and nothing more', { timeout: 1_800_000 }, async () => {
  await using disk = await tempHome();
  const { home, book, runs } = await usedHome(disk);
  // One complete start, a reading of everything the owner sees, and a stop. The files are at rest
  // again when it returns.
  const look = async () => {
    await using system = await start(home);
    await eventually(async () =>
      expect((await system.get('/api/schedule')).body).toMatchObject({ workspaces: expect.arrayContaining([expect.anything()]) }),
    ); // Issues were looked at
    const state = await stateOf(system);
    const { notices } = (await system.get('/api/notices')).body; // some files are read when a page needs them
    return { state, notices: notices.map(({ text }: { text: string }) => text).join('\n') };
  };
  // The state all later ones are measured against. An undamaged home must have no notices at all.
  const { state: whole, notices: before } = await look();
  expect(before).toBe('');
  // Checks the preparation itself. There was one order on each of the two days, and 'desk' and
  // 'new' each have an issue that has already run, hence two trades and two later schedules.
  expect(whole).toMatchObject({ workspaces: ['desk', 'new'], departed: ['lab'], schedules: [true, true], trades: 2, mode: 'readonly' });
  // A file that the system newly keeps fails here until it gets a row, and so does a row whose
  // file is gone.
  expect(filesIn(home).toSorted(), 'a row for each file').toEqual(Object.keys(rows).toSorted());
  await cp(home, disk.path('whole'), { recursive: true });
  // The orders at the venue and the agent runs so far. Neither may grow afterwards: a forgotten
  // mark or record must not buy again.
  const done = JSON.stringify([book(), runs()]);

  const kinds = Object.keys(damages) as Damage[];
  for (const [index, [name, { costs = [], untold = [] }]] of Object.entries(rows).entries()) {
    const [path, yesterday] = [join(home, name), disk.path('yesterday', name)];
    // 'older' is possible only if the file existed yesterday with other content; otherwise it
    // would change nothing or have nothing to copy.
    const hasOlder = existsSync(yesterday) && !readFileSync(yesterday).equals(readFileSync(disk.path('whole', name)));
    const isLog = name.endsWith('.jsonl'); // logs keep their place, whatever lies there
    const possible = kinds.filter((kind) => (kind === 'older' ? hasOlder : kind !== 'directory' || !isLog));
    // Without EVERY_DAMAGE each file gets a single damage, and the row's index spreads the kinds
    // over the files. With five possible kinds, row 7 gets 7 % 5 = 2, which is 'zeros'.
    for (const kind of process.env['EVERY_DAMAGE'] ? possible : [possible[index % possible.length]!]) {
      const what = `${name} ${kind}`;
      restore(disk.path('whole'), home);
      // This start may itself write to the log, so it has to come before the good content is read.
      if (isLog) await (await start(home)).stop(); // its index knows it again
      const good = readFileSync(path);
      damages[kind](path, yesterday);
      const { state, notices } = await look();
      // The costs are overwritten with their whole values, so they may differ but need not. With
      // tools.json damaged, the list of disabled tools is free, while all the rest must be equal.
      const kept = Object.fromEntries(costs.map((cost) => [cost, whole[cost]]));
      // A soft check lets the loop go on, so one run reports every file that fails.
      expect.soft({ ...state, ...kept }, what).toEqual(whole);
      if (!untold.includes(kind)) expect.soft(notices, what).toContain(basename(name));
      // A folder in the file's place would make the write below fail.
      if (existsSync(path) && !statSync(path).isFile()) rmSync(path, { recursive: true });
      writeFileSync(path, good);
      // Nothing is left to be done about the one, and the other tells what the start without the good file had written.
      const mended = expect.stringMatching(/^(The lists of workspaces, .* It was put right\..*|.* the latest changes of its records .*)?$/);
      expect.soft(await look(), `${what}, then put back`).toEqual({ state: whole, notices: mended });
      // Covers both starts, the one with the damaged file and the one with the good file back.
      expect.soft(JSON.stringify([book(), runs()]), `${what}: orders and runs`).toBe(done);
    }
  }

  // Starts the last part from the whole home, without anything the cases above have left.
  restore(disk.path('whole'), home);
  // The list of names is complete before the first copy is written, so copies are not copied
  // again.
  for (const [index, name] of namesIn(home).entries()) {
    const { dir, name: stem, ext } = parse(join(home, name));
    // The mark goes before the extension: with the mark ' 2', tools.json gets a neighbour called
    // "tools 2.json".
    const copy = join(dir, `${stem}${conflictMarks[index % conflictMarks.length]}${ext}`);
    if (statSync(join(home, name)).isFile())
      writeFileSync(copy, readFileSync(disk.path(existsSync(disk.path('yesterday', name)) ? 'yesterday' : 'whole', name)));
  }
  expect(await look(), 'beside the copies that sync programs leave').toEqual({ state: whole, notices: '' });
  expect(JSON.stringify([book(), runs()])).toBe(done);
});

/** What the owner has of all that is locked with the machine's key. */
const lockedThings = async (system: Awaited<ReturnType<typeof startSystem>>) => ({
  accounts: (await system.get('/api/trading/config')).body.utas.length,
  trading: await eventually(async () => {
    // The trading service may not be reached right after a start. The check repeats until it is,
    // and the state from that answer becomes the value.
    const { state, reason } = (await system.get('/api/trading/status')).body;
    expect(reason).not.toBe('unreachable');
    return state;
  }),
  aiKeys: aiKeysIn((await system.get('/api/config/credentials')).body),
  chats: (await system.get('/api/connectors')).body.config.adapters.telegram.configuredSecrets,
});

test('with the key back, one start brings accounts, trading, AI access and chats', async () => {
  // Declared first and so disposed of last, after the systems that use the folder.
  await using disk = await tempHome();
  const [home, key] = [disk.path('home'), disk.path('home/sealing.key')];
  const whole = { accounts: 1, trading: 'available', aiKeys: 1, chats: ['botToken'] };
  {
    await using system = await startSystem(home);
    await system.post('/api/trading/config/uta', { presetId: 'mock-simulator' });
    const credential = { vendor: 'custom', apiKey: 'sk-1234567890', wires: { 'openai-chat': 'https://models.example/v1' } };
    await system.post('/api/config/credentials', credential);
    await system.patch('/api/connectors/telegram', { setSecrets: { botToken: '123456789:a-secret-of-the-bot' } });
    // Everything is in place before the block ends and stops the system.
    await eventually(async () => expect(await lockedThings(system)).toEqual(whole));
  }
  // Moved while nothing runs, and kept under another name so that the same key can return.
  await rename(key, `${key}.away`);
  {
    await using system = await startSystem(home);
    // The trading state is left out of this comparison. Accounts, keys and chat secrets must read
    // as none, without an error.
    expect(await lockedThings(system)).toMatchObject({ accounts: 0, aiKeys: 0, chats: [] });
    await eventually(async () => {
      const { notices } = (await system.get('/api/notices')).body;
      // Exactly one notice is allowed, and it has to name the key file and all the things it
      // locks.
      expect(notices).toEqual([
        expect.objectContaining({ text: expect.stringMatching(/sealing\.key .*trading accounts, chat connections, AI keys/) }),
      ]);
    });
  }
  await rename(`${key}.away`, key);
  // Two other troubles are added at the same stop: a missing settings file, and a folder where
  // another file belongs. The return of the key must work in spite of both.
  await rm(disk.path('home/data/config/tools.json'));
  await rm(disk.path('home/state/start-settings.json'));
  await mkdir(disk.path('home/state/start-settings.json'));
  await using system = await startSystem(home);
  // Compared once and not repeatedly, as this first start with the key must already bring
  // everything; only trading is waited for, inside lockedThings.
  expect(await lockedThings(system)).toEqual(whole);
  const { notices } = (await system.get('/api/notices')).body;
  // The notice about the key must be gone, and the folder in place of start-settings.json is not
  // told here.
  expect(notices).toEqual([expect.objectContaining({ text: expect.stringContaining('tools.json is missing') })]);
});
