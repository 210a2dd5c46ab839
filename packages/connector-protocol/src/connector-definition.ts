// What one chat connector needs and offers, as the settings page draws it.
import * as z from 'zod';
import { someText } from './record-fields.ts';

export const connectorSettingValueSchema = z.union([z.string(), z.number(), z.boolean()]);
export type ConnectorSettingValue = z.infer<typeof connectorSettingValueSchema>;

/** Values of "secret" fields are stored sealed and never shown again. */
export const connectorFieldKindSchema = z.enum(['text', 'secret', 'number', 'boolean']);

export const connectorFieldOptionSchema = z.object({ value: someText, label: someText, description: z.string().optional() });

export const connectorFieldDefinitionSchema = z.object({
  key: someText,
  label: someText,
  description: z.string().optional(),
  kind: connectorFieldKindSchema,
  required: z.boolean().default(false),
  placeholder: z.string().optional(),
  /** The chat command that fills in this value. */
  learnedBy: someText.optional(),
  group: z.enum(['credentials', 'preferences']).optional(),
  /** What the adapter assumes when the setting is absent. */
  defaultValue: connectorSettingValueSchema.optional(),
  /** The only values to choose from. */
  options: z.array(connectorFieldOptionSchema).min(2).max(6).optional(),
});
export type ConnectorFieldDefinition = z.infer<typeof connectorFieldDefinitionSchema>;

export const connectorCapabilitySchema = z.enum(['inbox', 'settings', 'uta', 'desk']);
export type ConnectorCapability = z.infer<typeof connectorCapabilitySchema>;

/** A page of the chat platform on which the owner gets his credentials. */
export const connectorSetupLinkSchema = z.object({ key: someText, url: z.url() });

export const connectorDefinitionSchema = z.object({
  id: someText,
  label: someText,
  description: someText,
  fields: z.array(connectorFieldDefinitionSchema),
  commands: z.array(z.object({ name: someText, description: someText })).default([]),
  capabilities: z.array(connectorCapabilitySchema).optional(),
  /** What the owner does on that page to get them. */
  setup: z.string().optional(),
  setupLinks: z.array(connectorSetupLinkSchema).max(3).optional(),
});
export type ConnectorDefinition = z.infer<typeof connectorDefinitionSchema>;

export const connectorDefinitionHasCapability = ({ capabilities }: ConnectorDefinition, capability: ConnectorCapability): boolean =>
  capabilities?.includes(capability) ?? false;
