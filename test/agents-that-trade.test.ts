// What agents may send, with all real processes: they run the real commands.
import { readFile, writeFile } from 'node:fs/promises';
import { lockHolder } from '@corvask/base/directory-lock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { tradingDesk } from './trading-desk.ts';

test('what the owner forbids in a settings file counts at once, for agents and on every page', async () => {
  await using desk = await tradingDesk();
  const { system } = desk;
  await desk.allow(true);
  await desk.start();
  const agent = await desk.nextAgent();
  // Changes the file directly, without asking the running system, and gives the way to put the
  // former text back exactly.
  const edit = async (name: string, change: object) => {
    const file = desk.home.path('data/config', name);
    const before = await readFile(file, 'utf8');
    await writeFile(file, JSON.stringify({ ...JSON.parse(before), ...change }));
    return () => writeFile(file, before);
  };
  // Reads the same state from two places, the configuration and the trading status, which must
  // agree. A configuration that names no mode counts as 'pro'.
  const shown = async () => {
    const { agent: settings, trading } = (await system.get('/api/config')).body;
    return [settings.allowAiTrading, trading.mode ?? 'pro', (await system.get('/api/trading/status')).body.mode];
  };
  await agent.sh(`${desk.buy(1, 'AAPL')} --commit-message "Buy 1 AAPL"`);

  const takeBack = await edit('agent.json', { allowAiTrading: false });
  expect((await agent.sh('nerith-uta git push')).text).toContain('Push requires manual approval');
  expect(await shown()).toEqual([false, 'pro', 'pro']);
  await takeBack(); // as an agent can
  // The file allows trading again, yet the push still needs approval: what a file takes away
  // counts at once, but writing it back gives no permission. That takes `desk.allow(true)`.
  expect((await agent.sh('nerith-uta git push')).text).toContain('Push requires manual approval');

  await desk.allow(true);
  // The mode behaves differently from the permission: once the file has its old text again, the
  // push goes through.
  const allowOrders = await edit('trading.json', { mode: 'readonly' });
  expect((await agent.sh('nerith-uta git push')).text).toContain('Trading mode is readonly');
  expect(await shown()).toEqual([true, 'readonly', 'readonly']);
  expect(desk.bought()).toEqual({});
  await allowOrders();
  expect((await agent.sh('nerith-uta git push')).text).toContain('pushed committed operations');
  expect(desk.bought()).toEqual({ AAPL: '1' });

  // Two orders in one commit, so that one can be under way while the other still waits.
  for (const symbol of ['MSFT', 'F']) await agent.sh(desk.buy(1, symbol));
  await agent.sh('nerith-uta git commit --message "Entry"');
  desk.venue.fail({ method: 'placeOrder', when: 'before', act: 'hang' });
  const push = agent.sh('nerith-uta git push');
  // The push is not awaited yet. The change of mode must fall after the first order has set out
  // and before the second is looked at.
  await eventually(() => expect(desk.venue.hasHung('placeOrder')).toBe(true));
  await edit('trading.json', { mode: 'readonly' });
  desk.venue.heal();
  expect((await push).text).toContain('Not sent: the trading mode forbids all orders by now.');
  // MSFT was already at the venue's door and is carried out once the venue answers again. F is
  // checked against the new mode and stays out.
  expect(desk.bought()).toEqual({ AAPL: '1', MSFT: '1' });
});

test('“off” ends a push that is under way, and what went out while the runtime died is reported when it is back', async () => {
  await using desk = await tradingDesk();
  const { system, venue, home } = desk;
  const reports = async () => (await system.get('/api/inbox/history')).body.entries.map(({ body }: { body: string }) => body);
  await desk.allow(true);
  await desk.start();
  const agent = await desk.nextAgent();
  // Puts the orders into one commit and pushes it against a venue that hangs. The promise settles
  // only with the push, so a caller has to heal the venue, or end the runtime, before awaiting it.
  const hangingPush = async (when: 'before' | 'after', ...symbols: string[]) => {
    for (const symbol of symbols) await agent.sh(desk.buy(1, symbol));
    await agent.sh('nerith-uta git commit --message "Entry"');
    venue.fail({ method: 'placeOrder', when, act: 'hang' });
    const push = agent.sh('nerith-uta git push');
    return push;
  };
  const push = hangingPush('before', 'AAPL', 'MSFT', 'F');
  await eventually(() => expect(venue.hasHung('placeOrder')).toBe(true));
  await desk.allow(false);
  venue.heal();
  await push;
  // AAPL was under way when the permission went and is still filled; MSFT and F had not been sent
  // and never are.
  expect(desk.bought()).toEqual({ AAPL: '1' });
  const unsent = { change: expect.stringContaining('not sent: agents may send no more orders without asking') };
  const { commits } = (await system.get('/api/trading/uta/paper/wallet/log')).body;
  expect(commits).toMatchObject([{ message: 'Entry', unasked: true, operations: [{ status: 'filled' }, unsent, unsent] }]);
  const first = expect.stringMatching(/^Sent without asking you: Buy 1 AAPL.*filled: 1/s);
  // Exactly one report, about the order that went out. The two unsent ones bring none of their
  // own.
  expect(await reports()).toEqual([first]);

  await desk.allow(true);
  // With 'after' the broker has the order and only its answer hangs.
  const cutOff = hangingPush('after', 'CEG');
  // The kill has to wait until the broker holds the order, or there would be no purchase to
  // report.
  await eventually(() => expect(desk.bought()).toHaveProperty('CEG'));
  // The lock tells which process is the runtime. SIGKILL leaves it no chance to write down or
  // report anything on its way out.
  process.kill((await lockHolder(home.path('state/runtime.lock')))!.pid, 'SIGKILL');
  await cutOff;
  venue.heal();
  // The report on CEG can only come from what was recorded before the kill and what the broker
  // says. It stands first as the newest, and the one on AAPL is not repeated.
  await eventually(async () => expect(await reports()).toEqual([expect.stringMatching(/^Sent without asking you: Buy 1 CEG/), first]));
});

type Desk = Awaited<ReturnType<typeof tradingDesk>>;
type Agent = Awaited<ReturnType<Desk['nextAgent']>>;
/**
 * The same five steps for both ways, each giving its answer as text, so that `buy` and the moments
 * need not know which way is in use. With `giveUpMs` the caller stops waiting early.
 */
interface Tools {
  look: () => Promise<string>;
  place: (more?: { giveUpMs: number }) => Promise<string>;
  commit: () => Promise<string>;
  push: (more?: { giveUpMs: number }) => Promise<string>;
  reject: () => Promise<string>;
}

/** How an agent buys one of a symbol, by commands or as a program that speaks MCP. */
function toolsOf(desk: Desk, agent: Agent | undefined, symbol: string, withMessage: boolean): Tools {
  const message = `Buy ${symbol}`;
  if (agent === undefined) {
    const source = 'paper';
    const order = {
      nerithId: `paper|${symbol}`,
      action: 'BUY',
      orderType: 'MKT',
      totalQuantity: '1',
      ...(withMessage && { commitMessage: message }),
    };
    return {
      look: () => desk.mcp('tradingLog', { source, symbol }),
      place: ({ giveUpMs } = { giveUpMs: 0 }) => desk.mcp('placeOrder', order, giveUpMs),
      commit: () => desk.mcp('tradingCommit', { source, message }),
      push: ({ giveUpMs } = { giveUpMs: 0 }) => desk.mcp('tradingPush', { source }, giveUpMs),
      reject: () => desk.mcp('tradingReject', { source }),
    };
  }
  const run = async (line: string, more?: { giveUpMs: number }) => (await agent.sh(line, more)).text;
  return {
    look: () => run(`nerith-uta git log --symbol ${symbol}`),
    // An order placed with a message is committed along with it, which is why `buy` commits
    // separately only when there is none.
    place: (more) => run(`${desk.buy(1, symbol)}${withMessage ? ` --commit-message '${message}'` : ''}`, more),
    commit: () => run(`nerith-uta git commit --message '${message}'`),
    push: (more) => run('nerith-uta git push', more),
    reject: () => run('nerith-uta git reject --source paper'),
  };
}

/** An order whose answer was lost is found at the broker first, and its fill a moment later. */
const isDecided = (answer: string): boolean => /→ filled|"status":"filled"|outcome unknown|waits at the broker/.test(answer);

/** Goes by the answers alone until one says that the order was carried out, or that nobody knows; gives that answer. */
async function buy({ look, place, commit, push, reject }: Tools, withMessage: boolean): Promise<string> {
  // Looks before it places anything, because an agent before it may have bought already.
  let answer = await look();
  // After 30 rounds it gives back the last answer, decided or not; the test then goes by what the
  // broker holds.
  for (let step = 0; !isDecided(answer) && step < 30; step += 1) {
    const placed = await place();
    // What it does not know was left by a run before it.
    if (/your commit would also hold|no longer at work/.test(placed)) await reject();
    else {
      if (!withMessage) await commit();
      // If this answer decides nothing, the next round places the order again, so it is up to the
      // system that a repeated order does not buy twice.
      answer = await push();
    }
  }
  return answer;
}

/**
 * Goes up to the point where the order is committed but nothing has been sent.
 */
async function prepare({ place, commit }: Tools): Promise<void> {
  await place();
  await commit();
}

async function prepareAndPush(tools: Tools): Promise<void> {
  await prepare(tools);
  await tools.push();
}

/**
 * Trading dies within placeOrder, with the order not yet at the broker or already there. Waits
 * until the desk is ready again, so that the next agent meets a running system.
 */
async function loseAnswer(tools: Tools, desk: Desk, when: 'before' | 'after'): Promise<void> {
  await prepare(tools);
  desk.venue.fail({ method: 'placeOrder', when, act: 'die' });
  await tools.push();
  await desk.isReady();
}

/** What befalls the first agent. All that it knew is lost with it. */
const moments: Record<string, (tools: Tools, desk: Desk) => Promise<unknown>> = {
  'gives up its order and repeats it at once': ({ place }) => Promise.all([place({ giveUpMs: 300 }), place(), place()]),
  'dies before it commits or sends': ({ place }) => place(),
  'dies before it sends': prepare,
  'gives up the push': (tools) => prepare(tools).then(() => Promise.all([tools.push({ giveUpMs: 300 }), tools.push()])),
  'dies after the push': prepareAndPush,
  'runs all of it again as it stands': (tools) => prepareAndPush(tools).then(() => prepareAndPush(tools)),
  'loses the answer, since trading dies with the order at the broker': (tools, desk) => loseAnswer(tools, desk, 'after'),
  'loses the answer, since trading dies before the order is at the broker': (tools, desk) => loseAnswer(tools, desk, 'before'),
};

/**
 * One way is picked for each purchase by (index + way) % 4. With the eight moments in a single
 * day, each way comes up twice; with a moment to itself, the index is 0 and the four ways follow
 * one another.
 */
const ways = [
  { byCommands: true, withMessage: true },
  { byCommands: false, withMessage: false },
  { byCommands: true, withMessage: false },
  { byCommands: false, withMessage: true },
];
// Each moment in each way takes some minutes: EVERY_MOMENT=1 npx vitest run test/agents-that-trade.test.ts
const [days, waysADay] = process.env['EVERY_MOMENT'] ? [Object.keys(moments).map((moment) => [moment]), 4] : [[Object.keys(moments)], 1];

// A day is one test on one desk. By default there is a single day with all moments; with
// EVERY_MOMENT each moment has its own day.
test.for(days)(
  'whatever befalls an agent at a purchase, the next one buys once or reads why not: %s',
  { timeout: 300_000 },
  async (day) => {
    await using desk = await tradingDesk();
    await desk.allow(true);
    const nextAgent = async () => {
      await desk.start();
      return desk.nextAgent();
    };
    const purchases = day.flatMap((moment, index) =>
      Array.from({ length: waysADay }, (_, way) => ({ moment, ...ways[(index + way) % 4]! })),
    );
    for (const [index, { moment, byCommands, withMessage }] of purchases.entries()) {
      // A symbol of its own for each purchase keeps the counts apart, since the purchases of a day
      // share one desk and one broker.
      const symbol = `S${index}`;
      // Without an agent, `toolsOf` goes by MCP, and there is no process to start or to end.
      const first = byCommands ? await nextAgent() : undefined;
      await moments[moment]!(toolsOf(desk, first, symbol, withMessage), desk);
      first?.end('killed');
      const second = byCommands ? await nextAgent() : undefined;
      // The second buyer is handed nothing of what befell the first. It has the same tools and the
      // answers they give.
      const answer = await buy(toolsOf(desk, second, symbol, withMessage), withMessage);
      second?.end('done');
      const bought = desk.bought()[symbol];
      const context = `${moment}, ${JSON.stringify({ byCommands, withMessage })}: ${answer}`;
      // If the answer admits that the outcome is unknown, no purchase and one purchase are both
      // right, but two are not. Any other answer must go with exactly one.
      if (answer.includes('outcome unknown')) expect([undefined, '1'], context).toContain(bought);
      else expect(bought, context).toBe('1');
    }
  },
);

test('who runs work once more that has failed is told what the failed run has bought, and so is the next agent', async () => {
  await using desk = await tradingDesk();
  const { system } = desk;
  await desk.allow(true);
  // The date lies so far ahead that the schedule does not start the Issue during the test; the
  // runs come from the two requests below.
  const issue = '---\ntitle: Savings plan\nassignee: "@new-each-run"\nwhen: { kind: at, at: 2100-01-01T09:00:00Z }\n---\n\nBuy 2 AAPL.\n';
  await desk.write('.nerith/issues/savings.md', issue);
  expect(await system.post('/api/issues/desk/savings/run')).toMatchObject({ status: 202 });
  const first = await desk.nextAgent();
  expect(first.prompt).toBe('Buy 2 AAPL.');
  // `&&` sends the push only if the order was placed and committed.
  await first.sh(`${desk.buy(2, 'AAPL')} --commit-message 'Savings plan' && nerith-uta git push`);
  const health = async () => (await system.get('/api/issues/desk/savings')).body.issue.automationHealth;
  first.end('failed');
  // The run ended as failed although its order was filled, so the Issue's health has to name the
  // decision that it left behind.
  await eventually(async () => expect(await health()).toMatchObject({ state: 'failed', decisions: [{ accountId: 'paper' }] }));
  const [{ decisionId }] = (await health()).decisions;
  // The id of a decision serves as the hash of its commit, which leads from the failed run to what
  // it bought.
  const log = (await system.get(`/api/trading/uta/paper/wallet/log?hash=${decisionId}`)).body;
  expect(log.commits).toMatchObject([{ operations: [{ change: expect.stringMatching(/^Buy 2 AAPL.*filled/) }] }]);
  expect(await system.post('/api/issues/desk/savings/retry')).toMatchObject({ status: 202 });
  const second = await desk.nextAgent();
  // The task comes again with a paragraph that sends the agent to the order history first. Without
  // it, the second run would buy another 2 AAPL.
  expect(second.prompt).toMatch(
    /^Buy 2 AAPL\.\n\nThe run of this that .* may have done a part of it\. Look first at .*`nerith-uta order history`/,
  );
  second.end('done');
  // Once a later run has succeeded, the failed run's decisions no longer belong to the Issue's
  // health.
  await eventually(async () => expect((await health()).decisions).toBeUndefined());
});
