// What the owner and the agents behind a connector say to each other.
import * as z from 'zod';
import { instant, someText, text } from './record-fields.ts';

export const OWNER_CHAT_TEXT_MAX = 32_768;
/** The longest plain message that Telegram takes. */
export const TELEGRAM_PLAIN_TEXT_MAX = 4096;

export const ownerChatPhaseSchema = z.enum(['accepted', 'progress', 'final', 'failed']);
export type OwnerChatPhase = z.infer<typeof ownerChatPhaseSchema>;

/** One event of an agent's turn, for the chat. */
export const ownerChatMessageSchema = z
  .object({
    /** How long the chat may show "typing". Each event renews it while the agent works; when it runs out, the agent still goes on. */
    activityLeaseMs: z.int().min(1000).max(120_000).optional(),
    id: someText,
    /** The connector. */
    adapterId: someText,
    conversationId: someText,
    phase: ownerChatPhaseSchema,
    /** Where the files that the text refers to lie. */
    workspaceId: text(128).optional(),
    source: z.enum(['conversation', 'automation']).optional(),
    text: text(OWNER_CHAT_TEXT_MAX).optional(),
  })
  .superRefine(({ phase, text: said }, issues) => {
    if (said !== undefined || phase === 'accepted' || phase === 'final') return;
    issues.addIssue({ code: 'custom', path: ['text'], message: `${phase} owner-chat events require text` });
  });
export type OwnerChatMessage = z.infer<typeof ownerChatMessageSchema>;

/** Whether it is the last event of its turn. */
export const endsTurn = ({ phase }: Pick<OwnerChatMessage, 'phase'>): boolean => phase === 'final' || phase === 'failed';

/** What the linked owner typed. */
export const inboundOwnerMessageSchema = z.object({
  connectorId: someText,
  /** The platform's id of the message, by which a second copy is known. */
  eventId: text(128).optional(),
  userId: someText,
  chatId: someText.optional(),
  text: text(OWNER_CHAT_TEXT_MAX),
  /** By the platform's clock. While the system was off, the platform has kept it. */
  writtenAt: instant.optional(),
});
export type InboundOwnerMessage = z.infer<typeof inboundOwnerMessageSchema>;
