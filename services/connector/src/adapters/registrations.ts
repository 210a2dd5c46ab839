import type { InboxReader } from '#src/core/inbox-store.ts';
import type { ConnectorAdapterRegistration } from '../core/connector-adapter.ts';
import type { ConnectorProxyTransport } from '../core/proxy-transport.ts';
import { telegramConnectorRegistration } from './telegram.ts';

/** The chat platforms that there are adapters for, in the order in which the settings page shows them. */
export const adapterRegistrations = (proxy: ConnectorProxyTransport, inbox: InboxReader): ConnectorAdapterRegistration[] => [
  telegramConnectorRegistration({ proxy, inbox }),
];
