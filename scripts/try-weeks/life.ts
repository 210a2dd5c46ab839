// Weeks of the running system with nobody at home: an Issue each hour, a report each morning, a savings plan on the first of the month, a stop
// that is moved each day, a weekend without a plan for the agents, and a runtime that dies. Each run has to take place once, or to be told.
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { chmod, rm, writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { alpacaExchange, alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import { runningProcesses } from '@corvask/testing/machine-tools.ts';
import { outsideWorld } from '@corvask/testing/outside-world.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { getCurrentVersion } from '#src/core/version.ts';
import { generateToken } from '#src/services/auth/admin-token.ts';
import { packHost } from '#test/pack-host.ts';
import { startSystem } from '#test/servers.ts';
import { forgetfulAgent } from './agent.ts';

const [HOUR, DAY, WEEK] = [3_600_000, 86_400_000, 7 * 86_400_000];
const weeks = Number(process.argv[2]);
const clock = process.env['MOVED_CLOCK'] ?? '';
const owner = '1001';

/**
 * How many milliseconds the moved clock is before the real one. `Date.now()` already contains it,
 * and so `Date.now() - ahead` is real time.
 */
let ahead = 0;
function moveTo(time: number): void {
  const ms = time - Date.now();
  // The clock never goes back: a time that has passed is left alone, which lets callers ask
  // without checking.
  if (ms <= 0) return;
  // Writes the real moment and the new lead. With real time 1000 and a lead of 500 the clock shows
  // 1500; `moveTo(2500)` appends `1000 1500`, and 1000 + 1500 is 2500. The earlier lines stay in
  // the file, each with the moment from which its lead held.
  appendFileSync(clock, `${Date.now() - ahead} ${ahead + ms}\n`);
  ahead += ms;
}

const problems: string[] = [];
const log = (text: string) => console.log(`${new Date().toISOString().slice(0, 16)} ${text}`);
/**
 * Records and goes on, so that one missed run does not end weeks of trial. Whatever is recorded
 * here makes the exit status 1.
 */
const complain = (text: string) => {
  problems.push(`${new Date().toISOString().slice(0, 16)} ${text}`);
  log(`PROBLEM: ${text}`);
};
/** Gives whether it came true within half a minute of real time. */
async function until(what: string, isTrue: () => boolean | Promise<boolean>): Promise<void> {
  for (let look = 0; look < 1500; look += 1) {
    if (await isTrue()) return;
    await delay(20);
  }
  complain(`never: ${what}`);
}

/**
 * The agent writes the first line of its prompt into `runs.jsonl`, and the main loop counts runs
 * by that line. The title, which is also the task unless another is given, therefore has to be the
 * same word as in `due`.
 */
const issue = (title: string, assignee: string, cron: string, task = title) =>
  `---\ntitle: ${title}\nassignee: "${assignee}"\nwhen: { kind: cron, cron: "${cron}", timezone: UTC }\n---\n\n${task}\n`;
const desk = 'workspaces/workspaces/desk';
const chat = () => telegram.chatWith(owner).map(({ text }) => text);

/** A Monday on which the week begins that has the first day of a month of 31 days: agent programs forget what is 30 days old. */
function firstMonday(): number {
  // The epoch began on a Thursday, so whole weeks plus four days are Mondays at midnight UTC. The
  // first one that is not in the past is tried, then each one after it.
  for (let at = Math.ceil((Date.now() - 4 * DAY) / WEEK) * WEEK + 4 * DAY; ; at += WEEK) {
    const sunday = new Date(at + 6 * DAY);
    // Day 0 of the next month is the last day of this one, which gives the month's length. A
    // Sunday with a date up to 7 has the first of the month in its week: if it is the 3rd, Friday
    // was the 1st.
    const days = new Date(Date.UTC(sunday.getUTCFullYear(), sunday.getUTCMonth() + 1, 0)).getUTCDate();
    if (sunday.getUTCDate() <= 7 && days === 31) return at;
  }
}
const monday = firstMonday();
// The system starts a minute before the first hour, so that its Issues are known when they fall
// due.
moveTo(monday - 60_000);
await delay(50);

// What is opened with `await using` is closed in reverse order: the system first, and this server,
// which it talks to, last.
await using telegram = await new Telegram().open();
const alpaca = alpacaExchange();
await using world = await outsideWorld(alpaca.answer, (host) => (telegram.hosts.test(host) ? telegram.server : undefined));
await using host = await packHost({ version: getCurrentVersion() });
await host.publishOwn('alpaca');
// The files that the system finds at its start. The report gets a new conversation each time,
// while the hourly look and the savings plan are to resume theirs. `runs.jsonl` is there from the
// beginning, so that it can be read before the first run.
await using home = await tempHome({
  'data/config/news.json': { enabled: false },
  'data/config/connector-service.json': { enabled: true },
  'data/config/connectors.json': {
    adapters: { telegram: { enabled: true, settings: { botToken: '123456789:AAHnot-a_real/token', ownerUserId: owner, chatId: owner } } },
  },
  [`${desk}/.nerith/issues/morning.md`]: issue('Report', '@new-each-run', '0 7 * * *'),
  [`${desk}/.nerith/issues/hourly.md`]: issue('Look', '@new-then-resume', '0 * * * *'),
  [`${desk}/.nerith/issues/savings.md`]: issue('Savings plan', '@new-then-resume', '0 9 1 * *'),
  'bin/claude': forgetfulAgent,
  'runs.jsonl': '',
});
// The agent is found through `PATH` and started as a program, for which its file has to be
// executable.
await chmod(home.path('bin/claude'), 0o755);
await writeJson(home.path('workspaces/workspaces.json'), {
  version: 1,
  workspaces: [{ id: 'desk', tag: 'desk', dir: home.path(desk), createdAt: new Date(0).toISOString() }],
});
const token = await generateToken(home.root);
const env = {
  ...world.env,
  ...host.env,
  BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '0',
  PATH: `${home.path('bin')}:${process.env['PATH']}`,
  MOVED_CLOCK: clock,
  NODE_OPTIONS: process.env['NODE_OPTIONS'],
  TZ: 'UTC',
} as Record<string, string>;
await using system = await startSystem(home.root, env);
console.log(`The home is ${home.root}`);
await system.post('/api/trading/config/broker-packs/alpaca/install');
const { id } = (await system.post('/api/trading/config/uta', { presetId: 'alpaca', presetConfig: { mode: 'paper', ...alpacaKeys } })).body;
const uta = `/api/trading/uta/${id}`;
await until('the account answers', async () => (await system.get(`${uta}/account`)).status === 200);

/** The browser of his phone, which keeps a cookie for as long as it may. */
const phone = { cookie: '', endsAt: 0, logins: 0 };
/**
 * Sends the cookie until it ends in moved time, so weeks of the trial age it as they would on a
 * phone. After a 401 it logs in, counts that and asks again. Other failures are complained about,
 * and their body is still returned.
 */
async function onPhone(method: string, path: string, body?: object): Promise<Record<string, unknown>> {
  const answer = await fetch(`${system.url}${path}`, {
    method,
    headers: {
      'x-forwarded-for': '203.0.113.7',
      'x-brivora-page': 'phone',
      'content-type': 'application/json',
      ...(Date.now() < phone.endsAt && { cookie: phone.cookie }),
    },
    ...(body && { body: JSON.stringify(body) }),
  });
  // `sid=abc; Path=/; Max-Age=3600` gives `sid=abc` and 3600. Each answer that sets a cookie this
  // way replaces the one before and its end.
  const [, cookie, seconds] = /^(.*?);.*Max-Age=(\d+)/.exec(answer.headers.get('set-cookie') ?? '') ?? [];
  if (cookie !== undefined) Object.assign(phone, { cookie, endsAt: Date.now() + Number(seconds) * 1000 });
  // The login itself is left out, otherwise a refused token would lead to one login after another.
  if (answer.status === 401 && path !== '/api/auth/login') {
    phone.logins += 1;
    await onPhone('POST', '/api/auth/login', { token });
    return onPhone(method, path, body);
  }
  const json = (await answer.json()) as Record<string, unknown>;
  if (!answer.ok) complain(`${method} ${path}: ${answer.status} ${JSON.stringify(json)}`);
  return json;
}

const place = (order: object) =>
  onPhone('POST', `${uta}/wallet/place-order`, { nerithId: `${id}|AAPL`, message: 'From the phone', ...order });
interface Waiting {
  orders: { orderId: string; order: { orderType: string } }[];
}
/**
 * Goes the whole way of a change: stage, commit, read the hash of what is pending, and push with
 * just that hash. The price depends on the day, 51.2 on day 12, so that each push really changes
 * the order.
 */
async function moveStop(day: number): Promise<void> {
  const { orders } = (await onPhone('GET', `${uta}/orders`)) as unknown as Waiting;
  const stop = orders.find(({ order }) => order.orderType === 'STP');
  if (stop === undefined) return complain(`no stop among ${orders.length} orders`);
  await onPhone('POST', `${uta}/wallet/stage-modify-order`, { orderId: stop.orderId, auxPrice: String(50 + day / 10) });
  await onPhone('POST', `${uta}/wallet/commit`, { message: `Stop of day ${day}` });
  const { pendingHash } = await onPhone('GET', `${uta}/wallet/status`);
  await onPhone('POST', `${uta}/wallet/push`, { expectedPendingHash: pendingHash });
  return undefined;
}

interface Run {
  at: number;
  task: string;
  how: string;
}
const runs = () =>
  readFileSync(home.path('runs.jsonl'), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as Run);

/** The system's processes, by what they run. */
function processes(): { pid: number; name: string }[] {
  const all = new Map(runningProcesses().map((found) => [found.pid, found]));
  // Follows the parents upwards until it meets the system's own process; a chain that leaves the
  // list is not ours.
  const isOurs = (pid: number): boolean => pid === system.pid || (all.has(pid) && isOurs(all.get(pid)!.parent));
  return [...all.values()]
    .filter(({ pid }) => isOurs(pid))
    .map(({ pid, command }) => ({ pid, name: /([^/ ]+\.(?:m?js|ts))(?: |$)/.exec(command)?.[1] ?? command.split(' ')[0] ?? '' }));
}
let requestsBefore = 0;
/** Of processor time, by process. */
const secondsBefore = new Map<number, number>();
/** What the last week has taken. */
function measure(): Record<string, unknown> {
  // The exchange keeps all its requests, so the week's share is the difference from the last
  // count.
  const requests = alpaca.requests.length - requestsBefore;
  requestsBefore = alpaca.requests.length;
  const row: Record<string, unknown> = { requests };
  for (const { pid, name } of processes()) {
    const rss = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1];
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The command's name stands in parentheses and may itself contain blanks or a parenthesis, so
    // the fields are counted from behind the last one. From there, 11 and 12 are the user and
    // system time, in ticks that are taken as hundredths of a second.
    const ticks = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const seconds = (Number(ticks[11]) + Number(ticks[12])) / 100;
    // A process that was not there at the last measurement counts from zero.
    const sinceLast = Math.round(seconds - (secondsBefore.get(pid) ?? 0));
    secondsBefore.set(pid, seconds);
    row[name] = `${Math.round(Number(rss) / 1000)} MB, ${readdirSync(`/proc/${pid}/fd`).length} files, ${sinceLast} s`;
  }
  return row;
}

/** At the exchange, without anybody's word. */
function endOrder(type: 'limit' | 'stop', status: 'expired' | 'canceled'): void {
  // The newest order that still waits is changed in the exchange's own records. The system has to
  // notice it by asking.
  const order = alpaca.orders.findLast((one) => one.type === type && one.status === 'new');
  if (order === undefined) complain(`no ${type} order waits`);
  else order.status = status;
}
const ordersTold = () => chat().filter((text) => text.startsWith('Waits for you to decide')).length;
/** An order that he finds in his chat, and decides on there. */
async function decideInChat(): Promise<void> {
  // Staged and committed but not pushed, so that the order waits for a decision in the chat.
  await onPhone('POST', `${uta}/wallet/stage-place-order`, {
    nerithId: `${id}|AAPL`,
    action: 'SELL',
    orderType: 'MKT',
    totalQuantity: '1',
  });
  await onPhone('POST', `${uta}/wallet/commit`, { message: 'By the plan' });
  const toldBefore = ordersTold();
  // Small steps, with a second of real time after each, let regular work take place as it would in
  // a quarter of an hour. He has to be told exactly once in that time, not again at a later step.
  for (let minutes = 0; minutes < 15; minutes += 1) {
    moveTo(Date.now() + 60_000);
    await delay(1000);
  }
  if (ordersTold() !== toldBefore + 1) complain(`He was told ${ordersTold() - toldBefore} times that an order waits`);
  await telegram.say(owner, '/uta');
  await until('/uta shows the order', () => (chat().at(-1) ?? '').startsWith('UTA · 1 waiting'));
  // The first button of the latest message bears the account's name; pressing it opens what is
  // waiting there.
  const [account = ''] =
    telegram
      .chatWith(owner)
      .at(-1)
      ?.buttons.flat()
      .map(({ text }) => text) ?? [];
  for (const label of [account, 'Approve', 'Push']) await telegram.pressLabel(owner, label);
  await until('the order is sent', () => /Last: Pushed/.test(chat().at(-1) ?? ''));
}
const placeStop = () => place({ action: 'SELL', orderType: 'STP', totalQuantity: '10', auxPrice: '50', tif: 'GTC' });

// Enough for all sales of the trial: two shares go each week, 12 in the usual six weeks, and 28
// remain, more than the ten of the stop.
await place({ action: 'BUY', orderType: 'MKT', totalQuantity: '40' });
await placeStop();
const table: Record<string, unknown>[] = [];

// Each round is one hour, counted from Monday at midnight UTC. Days are counted on through the
// weeks, so `day % 7` is 0 on Mondays and 6 on Sundays.
for (let hour = 0; hour < weeks * 168; hour += 1) {
  const [day, hourOfDay] = [Math.floor(hour / 24), hour % 24];
  const at = monday + hour * HOUR;
  // The runs of this hour are those behind this count, so it has to be taken before the clock
  // moves.
  const before = runs().length;
  const isFirst = new Date(at).getUTCDate() === 1;
  const due = ['Look', ...(hourOfDay === 7 ? ['Report'] : []), ...(hourOfDay === 9 && isFirst ? ['Savings plan'] : [])];
  // A weekend without a plan.
  if (hour === 5 * 24 + 12) await writeFile(home.path('used-up'), '');
  // The plan is missing from Saturday noon until Monday at six, so it is back before the report at
  // seven. During that time the runs still have to take place, and he has to have been told why
  // they fail.
  if (hour === 7 * 24 + 6) {
    await rm(home.path('used-up'));
    if (!chat().some((text) => /\bplan\b/.test(text))) complain('He was not told that his plan was used up');
  }
  // On Wednesday of the second week at one o'clock. The file `slow` holds the agent before its
  // end, so that the runtime dies while a run is surely under way.
  const isKilled = hour === 9 * 24 + 13;
  if (isKilled) await writeFile(home.path('slow'), '');
  moveTo(at - 60_000); // after a sleep, his words from the phone come before what is due
  await delay(100);
  moveTo(at + 1000);
  if (isKilled) {
    await until('an agent is at work', async () => (await system.get('/api/headless?limit=1')).body.capacity.running > 0);
    // The lock names the process that holds it. SIGKILL leaves it no chance to tidy up or to
    // record the run.
    const runtime = await lockHolder(home.path('state/runtime.lock'));
    process.kill(runtime!.pid, 'SIGKILL');
    log('The runtime was killed');
    await rm(home.path('slow'));
    await until('the runtime is back', () =>
      system.get('/api/workspaces').then(
        ({ status }) => status === 200,
        () => false,
      ),
    );
    // The checks below are skipped for this hour; the next one shows whether the system works
    // again.
    continue;
  }
  await until(`${due.join(', ')} of ${new Date(at).toISOString()}`, () => runs().length >= before + due.length);
  // A run that is still going would write its line into the next hour's count.
  await until('all agents have ended', async () => (await system.get('/api/headless?brief=1&limit=1')).body.capacity.running === 0);
  await delay(100); // for what follows a run
  const done = runs().slice(before);
  // Once means once: a task that ran twice is listed here like one that did not run.
  const missing = due.filter((task) => done.filter((run) => run.task === task).length !== 1);
  if (missing.length > 0) complain(`${missing.join(', ')}: ${JSON.stringify(done)}`);
  // The savings plan has 31 days between its first two runs, and the agent deletes what is older
  // than 30. Resuming that old conversation would end as `forgotten`.
  for (const { task, how } of done) if (how === 'forgotten') complain(`${task} was forgotten`);
  // On the Sunday without a plan the run ends as `used up`, and no report can be expected.
  if (hourOfDay === 7 && done.some(({ task, how }) => task === 'Report' && how === 'done')) {
    const date = new Date(at).toISOString().slice(0, 10);
    await until(`the report of ${date} is in the chat`, () => chat().some((text) => text.includes(`Report of ${date}`)));
  }
  // Once a day the phone reads the inbox and moves the stop. On Tuesdays it also places a purchase
  // far below the market, which is left to expire, and on Wednesdays it sells one share.
  if (hourOfDay === 10) {
    await onPhone('GET', '/api/inbox/history?brief=1&limit=100');
    await moveStop(day);
    if (day % 7 === 1) await place({ action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '10', tif: 'DAY' });
    if (day % 7 === 2) await place({ action: 'SELL', orderType: 'MKT', totalQuantity: '1' });
  }
  // Tuesday's purchase expires at the exchange, and an hour later `/uta` has to tell of it.
  if (hourOfDay === 19 && day % 7 === 1) endOrder('limit', 'expired');
  if (hourOfDay === 20) {
    await telegram.say(owner, '/uta');
    await until('/uta answers', () => /^UTA .*\n/.test(chat().at(-1) ?? ''));
    if (day % 7 === 1 && !/Ended unfilled/.test(chat().at(-1) ?? '')) complain(`/uta says of an expired order: ${chat().at(-1)}`);
  }
  if (hourOfDay === 11 && day % 7 === 4) await decideInChat();
  // On Thursdays the exchange cancels the stop. He has up to 30 minutes of moved time to hear of
  // it, and must hear it once. Then a new stop is placed, since `moveStop` needs one the next day.
  if (hourOfDay === 12 && day % 7 === 3) {
    const told = () => chat().filter((text) => text.includes('A stop has ended')).length;
    const toldBefore = told();
    endOrder('stop', 'canceled');
    for (let minutes = 0; minutes < 30 && told() === toldBefore; minutes += 1) {
      moveTo(Date.now() + 60_000);
      await delay(1000);
    }
    if (told() !== toldBefore + 1) complain('He was not told once that a stop has ended');
    await placeStop();
  }
  // The last hour of a week: 167 is the first, and gives week 1.
  if (hour % 168 === 167) {
    const row = { week: (hour + 1) / 168, ...measure() };
    table.push(row);
    log(JSON.stringify(row));
  }
}

const reports = chat().flatMap((text) => /Report of (\S+)/.exec(text)?.[1] ?? []);
// A date that occurs twice makes the set smaller than the list.
if (new Set(reports).size < reports.length) complain(`some reports came twice: ${reports.join(' ')}`);
// The first login is needed, as the phone starts without a cookie. A second one means that the
// cookie ran out although he used it daily.
if (phone.logins > 1) complain(`He had to log in ${phone.logins} times`);
const board = (await system.get('/api/issues')).body as {
  workspaces: { issues: { title: string; automationHealth?: { state: string } }[] }[];
};
for (const { title, automationHealth } of board.workspaces.flatMap(({ issues }) => issues)) {
  // An Issue without any state is a problem too, as the empty text is not in the list.
  if (!['healthy', 'not_started'].includes(automationHealth?.state ?? '')) complain(`${title}: ${JSON.stringify(automationHealth)}`);
}
const { notices } = (await system.get('/api/notices')).body as { notices: { text: string }[] };
console.log(
  ['', 'What he was told:', ...notices.map(({ text }) => `- ${text}`), ...chat().map((text) => `> ${text.replaceAll('\n', ' ')}`)].join(
    '\n',
  ),
);
console.table(table);
console.log(problems.length === 0 ? 'Nothing was missed.' : problems.join('\n'));
await system.stop();
process.exitCode = problems.length === 0 ? 0 : 1;
