// How the owner sees and changes, from the chat, the AI model of the Session that he talks to.
import * as z from 'zod';
import { text } from './record-fields.ts';

export const connectorModelSelectionSchema = z.strictObject({
  /** "native" for the agent's own login, "vault:" and a slug for a credential of the vault. */
  credential: text(200),
  /** Null for the credential's default. */
  model: z.string().trim().min(1).max(200).nullable(),
  /** Null for the agent's default. */
  effort: text(30).nullable(),
});
export type ConnectorModelSelection = z.infer<typeof connectorModelSelectionSchema>;

/** Without a selection it asks for the settings as they are; with one for how they would be, and with `apply` it saves them. */
export const connectorModelRequestSchema = z.strictObject({
  resumeId: z.string().max(200).optional(),
  revision: z.string().max(100).optional(),
  selection: connectorModelSelectionSchema.optional(),
  apply: z.boolean().optional(),
});
export type ConnectorModelRequest = z.infer<typeof connectorModelRequestSchema>;

interface Choice {
  id: string;
  label: string;
}

export interface ConnectorModelPanel {
  resumeId: string;
  /** Names the settings that the panel shows; a save must name it too. */
  revision: string;
  /** The agent's id, which the chat cannot change. */
  runtime: string;
  selection: ConnectorModelSelection;
  credentials: Choice[];
  models: Choice[];
  efforts: string[];
  /** The Session is at work now. */
  running: boolean;
  saved: boolean;
}
