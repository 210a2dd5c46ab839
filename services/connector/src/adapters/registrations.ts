import type { ConnectorAdapterRegistration } from '../core/connector-adapter.ts';
import type { ConnectorProxyTransport } from '../core/proxy-transport.ts';

/** The chat platforms that there are adapters for, in the order in which the settings page shows them. */
export const adapterRegistrations = (_proxy: ConnectorProxyTransport): ConnectorAdapterRegistration[] => [];
