// The owner's settings for his connectors: as they are stored, as they are shown, and as they are changed.
import * as z from 'zod';
import { connectorSettingValueSchema, type ConnectorSettingValue } from './connector-definition.ts';
import { someText } from './record-fields.ts';

const settings = z.record(z.string(), connectorSettingValueSchema);

/** Secrets lie among the settings, in the clear: the whole file is sealed. */
export const connectorAdapterConfigSchema = z.object({ enabled: z.boolean().default(false), settings: settings.default({}) });
export type ConnectorAdapterConfig = z.infer<typeof connectorAdapterConfigSchema>;

export const connectorConfigSchema = z.object({
  version: z.literal(1).default(1),
  adapters: z.record(z.string(), connectorAdapterConfigSchema).default({}),
});
export type ConnectorConfig = z.infer<typeof connectorConfigSchema>;

/** What may leave the machine's files: of secrets only that they are there. */
export const publicConnectorAdapterConfigSchema = z.object({
  enabled: z.boolean(),
  settings,
  configuredSecrets: z.array(z.string()),
});
export type PublicConnectorAdapterConfig = z.infer<typeof publicConnectorAdapterConfigSchema>;

export const publicConnectorConfigSchema = z.object({
  serviceEnabled: z.boolean(),
  adapters: z.record(z.string(), publicConnectorAdapterConfigSchema),
});
export type PublicConnectorConfig = z.infer<typeof publicConnectorConfigSchema>;

/** One change to one adapter. Secrets have operations of their own, so that no form can blank one by accident. */
export const connectorAdapterMutationSchema = z
  .object({
    enabled: z.boolean().optional(),
    set: settings.default({}),
    unset: z.array(someText).max(32).default([]),
    setSecrets: z.record(z.string(), z.string()).default({}),
    removeSecrets: z.array(someText).max(16).default([]),
  })
  .refine(
    ({ enabled, ...changes }) => enabled !== undefined || Object.values(changes).some((change) => Object.keys(change).length > 0),
    'Connector adapter mutation is empty.',
  );
export type ConnectorAdapterMutation = z.input<typeof connectorAdapterMutationSchema>;

export const connectorServiceMutationSchema = z.object({ enabled: z.boolean() });

export const publicConnectorAdapterMutationResultSchema = z.object({
  serviceEnabled: z.boolean(),
  serviceChanged: z.boolean(),
  adapterChanged: z.boolean(),
  adapter: publicConnectorAdapterConfigSchema,
});
export type PublicConnectorAdapterMutationResult = z.infer<typeof publicConnectorAdapterMutationResultSchema>;

/** Whether new Inbox entries go to the chat without being asked for. */
export const isInboxPushEnabled = (stored: Record<string, ConnectorSettingValue>): boolean => stored['inboxPush'] !== false;
