// The owner's chat on Telegram with all real processes: from the code on the settings page to a filled order, and from his
// question to an agent's answer.
import { chmod, mkdir, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { writeJson } from '@corvask/base/json-file.ts';
import { chatWorld } from '@corvask/testing/chat-platform.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { nodeScript } from '@corvask/testing/node-script.ts';
import { expect, test } from 'vitest';
import { startSystem } from './servers.ts';

const botToken = '123456789:AAHnot-a_real/token';
const owner = '1001';
/**
 * Stops at the first closing brace, so the healthy status of another connector can't be taken for
 * that of Telegram.
 */
const healthy = /"id":"telegram"[^}]*"status":"healthy"/;

/**
 * The settings decide where a test begins: with none added, the chat still has to be linked; with
 * an owner and a chat ID, it already is.
 */
const connectors = (settings: object) => ({
  'data/config/connector-service.json': { enabled: true },
  'data/config/connectors.json': { adapters: { telegram: { enabled: true, settings: { botToken, ...settings } } } },
  'data/config/news.json': { enabled: false },
});

test('the owner links his chat, approves an order there, and reads that it was sent', async () => {
  // These four are disposed of in reverse order, so the system ends before its home and the chat
  // platform go away.
  await using telegram = await new Telegram().open();
  await using world = await chatWorld(telegram);
  await using home = await tempHome(connectors({}));
  await using system = await startSystem(home.root, world.env);
  const shown = () => telegram.chatWith(owner).at(-1)?.text ?? '';

  // The health as one text, so that it can be searched for a state, for the link code and for the
  // token alike.
  const settingsPage = async () => JSON.stringify((await system.get('/api/connectors')).body.health);
  await expect.poll(settingsPage).toContain('awaiting_link');
  // The code can be read only now: the poll above has waited until the page says that a link is
  // awaited.
  const [, code] = /\/link (\w+)/.exec(await settingsPage()) ?? [];
  expect(await telegram.say(owner, `/link ${code}`)).toEqual(['Telegram is linked to this Brivora installation.']);

  const { body: account } = await system.post('/api/trading/config/uta', { presetId: 'mock-simulator', label: 'Paper' });
  const uta = `/api/trading/uta/${account.id}`;
  // The new account doesn't answer at once, and the order below needs it.
  await expect.poll(async () => (await system.get(`${uta}/account`)).status).toBe(200);
  const order = { nerithId: `${account.id}|AAPL`, action: 'BUY', orderType: 'LMT', totalQuantity: '2', lmtPrice: '95' };
  // Staging and committing send nothing yet; they leave one commit that waits for the owner's
  // approval.
  await system.post(`${uta}/wallet/stage-place-order`, order);
  await system.post(`${uta}/wallet/commit`, { message: 'Buy the dip' });

  await telegram.say(owner, '/uta');
  await expect.poll(shown).toMatch(/^UTA · 1 waiting/);
  // Opens the account and asks to approve, which only shows the question. The order goes out with
  // the press on Push after it.
  for (const label of ['1 · Paper', 'Approve']) await telegram.pressLabel(owner, label);
  // Two shares at a limit of 95 make the 190.00 on the page. `[^]*` matches across line breaks, as
  // the page has several.
  expect(shown()).toMatch(/^Push to Paper with paper money\?[^]*Buy the dip[^]*AAPL[^]*\nUp to 190.00 USD\n/);
  await telegram.pressLabel(owner, 'Push');
  await expect.poll(shown).toMatch(/Last: Pushed Paper · \w+ · 1 submitted/);
  // The simulated price reaches the limit of 95, so the order can fill, and the sync brings the
  // fill into the trade history.
  await system.post(`/api/simulator/uta/${account.id}/mark-price`, { nativeKey: 'AAPL', price: '95' });
  await system.post(`${uta}/sync`);
  expect((await system.get(`${uta}/trade-history`)).body.trades).toMatchObject([{ quantity: '2', price: '95' }]);

  // A page that the bot no longer knows, since it was started anew, decides about nothing.
  await system.post(`${uta}/wallet/stage-place-order`, order);
  await system.post(`${uta}/wallet/commit`, { message: 'Buy more' });
  await telegram.pressLabel(owner, 'Refresh');
  await expect.poll(shown).toMatch(/^UTA · 1 waiting/);
  for (const label of ['1 · Paper', 'Approve']) await telegram.pressLabel(owner, label);
  // Restarts the bot while the question is still open in the chat, so its buttons outlive the bot
  // that made them.
  expect((await system.post('/api/connectors/telegram/reconnect')).status).toBe(200);
  // Wait for the new bot before pressing, so that it is the one that answers.
  await expect.poll(settingsPage).toMatch(healthy);
  await telegram.pressLabel(owner, 'Push');
  await expect.poll(shown).toBe('This UTA page expired. Send /uta again.');
  // The commit still waits, so the press on the expired page has sent nothing.
  expect((await system.get(`${uta}/wallet/status`)).body).toMatchObject({ pendingMessage: 'Buy more' });

  // What he approves is not what waits any more: nothing is sent.
  const approve = async () => {
    // Begins with a new page each time, because the earlier ones may have expired.
    await telegram.say(owner, '/uta');
    await expect.poll(shown).toMatch(/^UTA · 1 waiting/);
    for (const label of ['1 · Paper', 'Approve']) await telegram.pressLabel(owner, label);
  };
  // Counts the commits in the log whose message is one of this test's. One that still waits isn't
  // among them, as the counts of 1 and 2 below show.
  const pushed = async () =>
    (await system.get(`${uta}/wallet/log`)).body.commits.filter(({ message }: { message: string }) => message.startsWith('Buy')).length;
  await approve();
  // Commits under a new message after the question was shown, so the page and the waiting commit
  // no longer agree.
  await system.post(`${uta}/wallet/commit`, { message: 'Buy the rest' });
  await telegram.pressLabel(owner, 'Push');
  await expect.poll(shown).toBe('What waits for approval has changed since you saw it, and nothing was done. Open /uta again.');
  expect((await system.get(`${uta}/wallet/status`)).body).toMatchObject({ pendingMessage: 'Buy the rest' });
  // Still only "Buy the dip".
  expect(await pushed()).toBe(1);

  // The bot is started anew while his order is on its way: it goes out once, and he reads so.
  await approve();
  await telegram.pressLabel(owner, 'Push');
  // Deliberately without waiting for the result of the press, so the restart comes while the push
  // may still be under way.
  expect((await system.post('/api/connectors/telegram/reconnect')).status).toBe(200);
  await expect.poll(shown).toMatch(/Last: Pushed Paper · \w+ · 1 submitted/);
  // One more than before: the order was neither lost nor sent twice.
  expect(await pushed()).toBe(2);

  // Returns the function that brings the network back, which is called only after the outputs have
  // been searched.
  const back = telegram.loseNetwork();
  await expect.poll(settingsPage).toContain('degraded');
  const journal = await readFile(home.path('data/logs/connector-io.jsonl'), 'utf8');
  // Telegram's Bot API has the token in the address of each request, so a failed request could
  // easily carry it into an error text. The first ten characters, the bot's ID and the colon, are
  // cut off, and the search is for the rest.
  for (const text of [system.output(), journal, await settingsPage()]) expect(text).not.toContain(botToken.slice(10));
  back();
  await expect.poll(settingsPage).toMatch(healthy);
});

/** An agent program that says something, looks at a file, and answers once there is a file `go` in its workspace. */
const agent = nodeScript(`
const tell = (event) => console.log(JSON.stringify({ session_id: '11111111-2222-4333-8444-555555555555', ...event }));
const say = (...content) => tell({ type: 'assistant', message: { role: 'assistant', content } });
tell({ type: 'system', subtype: 'init' });
say({ type: 'text', text: 'Reading the report' }, { type: 'tool_use', id: 't', name: 'Read', input: {} });
const waiting = setInterval(() => {
  if (!require('node:fs').existsSync('go')) return;
  clearInterval(waiting);
  say({ type: 'text', text: 'All is well: [[out/weekly.md]]' });
  tell({ type: 'result', subtype: 'success', is_error: false, result: 'All is well: [[out/weekly.md]]' });
}, 50);
`);

test('the owner asks the agent of his desk, sees it at work, and gets its answer with the file', async () => {
  await using telegram = await new Telegram().open();
  await using world = await chatWorld(telegram);
  const desk = 'workspaces/workspaces/desk';
  // The chat is linked from the start here, and the report that the agent's answer points to is
  // already in the workspace.
  await using home = await tempHome({
    ...connectors({ ownerUserId: owner, chatId: owner }),
    [`${desk}/out/weekly.md`]: 'Up 2 %',
    'bin/claude': agent,
  });
  // The system has to run this file as a program, which needs the executable bit.
  await chmod(home.path('bin/claude'), 0o755);
  const workspace = { id: 'desk', tag: 'desk', dir: home.path(desk), createdAt: new Date(0).toISOString() };
  // Written before the system starts, so that it finds the desk among its workspaces.
  await writeJson(home.path('workspaces/workspaces.json'), { version: 1, workspaces: [workspace] });
  await mkdir(home.path('tmp'));
  // The directory with the script comes first in the path, so `claude` leads to it even on a
  // machine that has the real program.
  const env = { ...world.env, PATH: `${home.path('bin')}:${process.env['PATH']}`, TMPDIR: home.path('tmp') };
  await using system = await startSystem(home.root, env);
  expect((await system.post('/api/connectors/telegram/desk', { wsId: 'desk' })).status).toBe(201);

  // A Mac clears its temporary directory of what has not been used for three days.
  for (const name of await readdir(home.path('tmp'))) await rm(home.path('tmp', name), { recursive: true });
  // No reply yet: the agent holds its answer back until the file `go` is there.
  expect(await telegram.say(owner, 'How was the week?')).toEqual([]);
  // What the agent says while at work shows up as a draft, apart from the messages of the chat.
  await expect.poll(() => [...telegram.drafts.values()]).toEqual(['Reading the report']);
  // Only after the draft was seen; otherwise the answer could overtake it. The script looks for
  // the file every 50 ms in its working directory.
  await writeFile(home.path(desk, 'go'), '');
  // The link in double brackets is gone from the text, and the file it names follows as a document
  // of its own.
  const answer = ['All is well:', 'document weekly.md Current file: weekly.md'];
  await expect.poll(() => telegram.chatWith(owner).map(({ text }) => text)).toEqual(answer);
});
