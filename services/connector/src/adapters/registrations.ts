import type { InboxReader } from '#src/core/inbox-store.ts';
import type { ConnectorAdapterRegistration } from '../core/connector-adapter.ts';
import type { ConnectorProxyTransport } from '../core/proxy-transport.ts';
import { discordConnectorRegistration } from './discord.ts';
import { feishuConnectorRegistration } from './feishu.ts';
import { slackConnectorRegistration } from './slack.ts';
import { telegramConnectorRegistration } from './telegram.ts';

/** The chat platforms, in the order in which the settings page shows them. */
export const adapterRegistrations = (proxy: ConnectorProxyTransport, inbox: InboxReader): ConnectorAdapterRegistration[] => [
  discordConnectorRegistration({ proxy }),
  telegramConnectorRegistration({ proxy, inbox }),
  slackConnectorRegistration({ proxy }),
  feishuConnectorRegistration({ proxy }),
];
