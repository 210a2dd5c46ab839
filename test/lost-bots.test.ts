// The service with the bots of all platforms, each of which loses its platform in its turn.
import { readFile } from 'node:fs/promises';
import { chatWorld } from '@corvask/testing/chat-platform.ts';
import { Discord } from '@corvask/testing/discord.ts';
import { Feishu } from '@corvask/testing/feishu.ts';
import { Slack } from '@corvask/testing/slack.ts';
import { Telegram } from '@corvask/testing/telegram.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { startConnector } from './servers.ts';

const secrets = ['MTIz.of-discord', 'AAH-of_telegram', 'xoxb-of-slack', 'xapp-of-slack', 'app-secret-of-feishu'];
const [discordToken, telegramToken, botToken, appToken, appSecret] = secrets;
const owner = '1001';
const bots = {
  discord: { applicationId: '100', botToken: discordToken },
  telegram: { botToken: `123456789:${telegramToken}`, chatId: owner },
  slack: { botToken, appToken },
  feishu: { appId: 'cli_0123456789abcdef', appSecret },
};

/** The service with all bots up and linked, and what the owner and his chats see of it. */
async function openChats() {
  await using opening = new AsyncDisposableStack();
  const platforms = {
    discord: opening.use(await new Discord().open()),
    telegram: opening.use(await new Telegram().open()),
    slack: opening.use(await new Slack().open()),
    feishu: opening.use(await new Feishu().open()),
  };
  const names = Object.keys(platforms) as (keyof typeof platforms)[];
  const adapters = Object.fromEntries(
    Object.entries(bots).map(([id, settings]) => [id, { enabled: true, settings: { ownerUserId: owner, ...settings } }]),
  );
  const world = opening.use(await chatWorld(...Object.values(platforms)));
  const home = opening.use(await tempHome({ 'data/config/connectors.json': { adapters } }));
  const service = opening.use(await startConnector(home.root, world.env));

  const answers: string[] = [];
  const health = async (member: 'status' | 'lastError') => {
    const { body } = await service.get('/__connector/health');
    answers.push(JSON.stringify(body));
    return Object.fromEntries(body.adapters.map((adapter: Record<string, string>) => [adapter['id'], adapter[member]]));
  };
  const expected = Object.fromEntries(names.map((name): [string, string[]] => [name, []]));
  const received = () =>
    Object.fromEntries(
      names.map((name) => {
        const chat = platforms[name].chatWith(owner).map((message) => (typeof message === 'string' ? message : message.text));
        return [name, chat.flatMap((text) => /Report \w+/.exec(text)?.[0] ?? [])];
      }),
    );
  const opened = opening.move();
  return {
    platforms,
    names,
    /** Waits until all bots are well, but the one that is lost. */
    areWell: (lost?: string) =>
      expect.poll(() => health('status')).toEqual(Object.fromEntries(names.map((name) => [name, name === lost ? 'degraded' : 'healthy']))),
    lastErrors: () => health('lastError'),
    /** Sends a report, which has to arrive in all chats, once: in one that is lost as soon as it is back. */
    report: async (title: string, lost?: string) => {
      const notification = { id: title, createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: `Report ${title}` };
      expect((await service.post('/v1/notifications/inbox', notification)).status).toBe(202);
      for (const name of names) if (name !== lost) expected[name]?.push(`Report ${title}`);
      await expect.poll(received).toEqual(expected);
      if (lost !== undefined) expected[lost]?.push(`Report ${title}`);
    },
    /** Presses a button on the settings page, for all bots. */
    press: (button: 'test' | 'reconnect') =>
      Promise.all(names.map(async (name) => (await service.post(`/v1/connectors/${name}/${button}`)).status)),
    arrived: () => expect.poll(received).toEqual(expected),
    /** All that the service has written and answered. */
    told: async () => [service.output(), ...answers, await readFile(home.path('data/logs/connector-io.jsonl'), 'utf8')].join('\n'),
    [Symbol.asyncDispose]: () => opened.disposeAsync(),
  };
}

test('a bot that loses its platform leaves the others alone, says so, and comes back with what it owes', async () => {
  await using chats = await openChats();
  const { platforms, names, areWell, report } = chats;
  await areWell();
  for (const name of names) {
    const back = platforms[name].loseNetwork();
    await areWell(name);
    await report(`without${name}`, name);
    back();
    await areWell();
    await chats.arrived();
  }

  for (const platform of Object.values(platforms)) {
    platform.loginRefused = true;
    platform.breakConnections();
  }
  await expect.poll(chats.lastErrors).toEqual({
    discord: expect.stringContaining('Unauthorized'),
    telegram: expect.stringContaining('Unauthorized'),
    slack: expect.stringContaining('invalid_auth'),
    feishu: expect.stringContaining('secret is wrong'),
  });
  for (const platform of Object.values(platforms)) platform.loginRefused = false;
  expect(await chats.press('reconnect')).toEqual([200, 200, 200, 200]);
  await areWell();

  for (const platform of Object.values(platforms)) platform.lostAnswers = 1;
  expect(await chats.press('test')).toEqual([400, 400, 400, 400]);
  await areWell();
  await report('last');
  const told = await chats.told();
  expect(told).toContain('delivery.failed');
  for (const secret of secrets) expect(told).not.toContain(secret);
});
