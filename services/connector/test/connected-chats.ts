// The platforms whose bots are connected adapters, each as its bot meets it in a test.
import { Discord } from '@corvask/testing/discord.ts';
import { Feishu } from '@corvask/testing/feishu.ts';
import { Slack } from '@corvask/testing/slack.ts';
import type { ConnectedAdapterOptions } from '../src/adapters/connected-adapter.ts';
import { discordConnectorRegistration } from '../src/adapters/discord.ts';
import { feishuConnectorRegistration } from '../src/adapters/feishu.ts';
import { slackConnectorRegistration } from '../src/adapters/slack.ts';
import type { AdapterUnderTest } from './adapter-suite.ts';

interface ConnectedPlatform<Platform> {
  open: () => Promise<Platform>;
  registration: (platform: Platform, options: ConnectedAdapterOptions) => AdapterUnderTest['registration'];
  settings: AdapterUnderTest['settings'];
}

const people = { owner: 'U1001', stranger: 'U1002' };

const chat =
  <Platform extends Discord | Slack | Feishu>({ open, registration, settings }: ConnectedPlatform<Platform>) =>
  async (options: ConnectedAdapterOptions = {}) => {
    const platform = await open();
    return {
      platform,
      registration: registration(platform, { retryDelayMs: 20, ...options }),
      settings,
      people,
      say: (userId: string, text: string) => platform.say(userId, text),
      received: () => platform.chatWith(people.owner),
      refuse: (reason: string) => {
        platform.refusal = reason;
      },
      fallSilent: () => platform.fallSilent(),
      [Symbol.asyncDispose]: () => platform[Symbol.asyncDispose](),
    } satisfies AdapterUnderTest & { platform: Platform };
  };

export const openDiscord = chat({
  open: () => new Discord().open(),
  registration: ({ url }, options) => discordConnectorRegistration({ url: `${url}/api/v10`, ...options }),
  settings: { applicationId: '100', botToken: 'MTIz.not/a.real-token' },
});

export const openSlack = chat({
  open: () => new Slack().open(),
  registration: ({ url }, options) => slackConnectorRegistration({ url: `${url}/api/`, ...options }),
  settings: { botToken: 'xoxb-not/a-real.token', appToken: 'xapp-not/a-real.token' },
});

export const openFeishu = chat({
  open: () => new Feishu().open(),
  registration: ({ url }, options) => feishuConnectorRegistration({ url, ...options }),
  settings: { appId: 'cli_0123456789abcdef', appSecret: 'not/a real.secret' },
});
