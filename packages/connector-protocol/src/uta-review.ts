// Trades that wait for the owner's approval, reduced to what a chat can show, and what he decides there.
import * as z from 'zod';
import { MAX_CONNECTOR_ACTION_REQUESTS, requestIds } from './chat-request.ts';
import { instant, text } from './record-fields.ts';

export const MAX_CONNECTOR_UTA_ACCOUNTS = 8;
const MAX_CONNECTOR_UTA_OPERATIONS = 8;
const MAX_CONNECTOR_UTA_EXITS = 100;
/**
 * So many operations of a commit can be approved in a chat, if he can read them all in one message. Whoever wants to get out of all that he
 * holds may have a stop to cancel for each position.
 */
export const maxUtaOperationsInChat = (operations: readonly { action: string }[]): number =>
  operations.every(({ action }) => action === 'cancelOrder' || action === 'closePosition')
    ? MAX_CONNECTOR_UTA_EXITS
    : MAX_CONNECTOR_UTA_OPERATIONS;
const MAX_CONNECTOR_UTA_REMARKS = 100; // their length is limited as a whole

const remarks = z.array(text(400)).max(MAX_CONNECTOR_UTA_REMARKS);

export const connectorUtaActionSchema = z.enum(['review', 'push', 'reject']);

/** A decision names the account and the very commit that the owner saw. */
export const connectorUtaRequestSchema = z
  .object({
    ...requestIds,
    createdAt: instant,
    action: connectorUtaActionSchema,
    utaId: text(64).optional(),
    pendingHash: text(16).optional(),
    /** For a push, as the review has told them. */
    endedPositionsText: z.string().optional(),
    remarks: remarks.optional(),
  })
  .superRefine((request, issues) => {
    if (request.action === 'review') return;
    for (const name of ['utaId', 'pendingHash'] as const) {
      if (request[name] === undefined) issues.addIssue({ code: 'custom', path: [name], message: `${name} is required` });
    }
  });
export type ConnectorUtaRequest = z.infer<typeof connectorUtaRequestSchema>;
/** What the owner asks for, without what the chat service adds. */
export type UtaRequestFields = Omit<ConnectorUtaRequest, keyof typeof requestIds | 'createdAt'>;

export const connectorUtaRequestListSchema = z.object({
  requests: z.array(connectorUtaRequestSchema).max(MAX_CONNECTOR_ACTION_REQUESTS),
});

export const connectorUtaOperationSchema = z.object({
  action: text(40),
  /** What it does, whole, unless the review says that it is cut. */
  summary: text(400),
});
export type ConnectorUtaOperation = z.infer<typeof connectorUtaOperationSchema>;

const count = z.int().min(0).max(100);

export const connectorUtaAccountReviewSchema = z.object({
  id: text(64),
  label: text(80),
  /** Both are null when nothing waits. */
  pendingMessage: z.string().max(200).nullable(),
  pendingHash: z.string().max(16).nullable(),
  /** Which positions the commit ends, and what it writes without cover. It comes back with a push, which is refused when that has changed for the worse. */
  endedPositionsText: z.string().optional(),
  stagedCount: count,
  /** Those that are not among `operations`. */
  hiddenOperationCount: count.default(0),
  /** A line of what he has to read before he approves is too long, or left out. */
  isCut: z.boolean().optional(),
  /** The account doesn't tell now what all of them would do. */
  isIncomplete: z.boolean().optional(),
  /** Nothing of it goes out any more, whatever is decided: the remarks say why. */
  isTooLate: z.boolean().optional(),
  operations: z.array(connectorUtaOperationSchema).max(MAX_CONNECTOR_UTA_EXITS),
  /** Orders here move real money; missing where that isn't known. */
  isReal: z.boolean().optional(),
  /** What the commit comes to, and what to mind before it is approved: a line each. */
  remarks: remarks.optional(),
  /** What has become of orders within a day, and which wait at the broker: a line each, what matters most first. */
  note: text(2800).optional(),
});
export type ConnectorUtaAccountReview = z.infer<typeof connectorUtaAccountReviewSchema>;

/** Whether the owner can read in a chat all that he would approve. Else he does that on the page. */
export const isReadWhole = ({
  hiddenOperationCount,
  isCut,
  isIncomplete,
}: Pick<ConnectorUtaAccountReview, 'hiddenOperationCount' | 'isCut' | 'isIncomplete'>): boolean =>
  hiddenOperationCount === 0 && !isCut && !isIncomplete;

export const connectorUtaReviewSchema = z.object({
  generatedAt: instant,
  /** Why there is nothing to show. */
  unavailable: z.string().max(240).optional(),
  /** The trading mode allows no pushes. */
  readonly: z.boolean().optional(),
  accounts: z.array(connectorUtaAccountReviewSchema).max(MAX_CONNECTOR_UTA_ACCOUNTS),
  hiddenAccountCount: count.optional(),
  /** The accounts in which a commit waits, also those that are not shown. */
  waitingCount: count.optional(),
});
export type ConnectorUtaReview = z.infer<typeof connectorUtaReviewSchema>;

/** In how many accounts a commit waits. */
export const waitingCountOf = ({ waitingCount, accounts }: ConnectorUtaReview): number =>
  waitingCount ?? accounts.filter(({ pendingMessage }) => pendingMessage).length;

export const connectorUtaResultSchema = z.object({
  kind: z.enum(['pushed', 'rejected', 'error']),
  /** Of a push: the broker's answer to a part of it was lost. The same request is answered once more when what came of it is known. */
  isUnknown: z.boolean().optional(),
  utaId: text(64).optional(),
  /** Of a push with a line for each operation. */
  message: text(2000),
});
export type ConnectorUtaResult = z.infer<typeof connectorUtaResultSchema>;

export const connectorUtaPresentationSchema = z.object({
  ...requestIds,
  review: connectorUtaReviewSchema,
  result: connectorUtaResultSchema.optional(),
});
export type ConnectorUtaPresentation = z.infer<typeof connectorUtaPresentationSchema>;

export const connectorUtaFailureReasonSchema = z.enum(['expired', 'unavailable', 'not_found', 'conflict', 'readonly', 'delivery_failed']);
export type ConnectorUtaFailureReason = z.infer<typeof connectorUtaFailureReasonSchema>;

export const connectorUtaFailureSchema = z.object({
  ...requestIds,
  reason: connectorUtaFailureReasonSchema,
  message: text(500),
});
export type ConnectorUtaFailure = z.infer<typeof connectorUtaFailureSchema>;

const sentences: Record<ConnectorUtaFailureReason, string> = {
  expired: 'The request came too late, and nothing was done. Open /uta again.',
  unavailable: 'The trading service is not available.',
  not_found: 'That trading account no longer exists.',
  conflict: 'What waits for approval has changed since you saw it, and nothing was done. Open /uta again.',
  readonly: 'Brivora is in readonly mode: no orders are sent.',
  delivery_failed: 'Brivora could not answer in this chat. Look at the account in Brivora before you try again.',
};

export const utaFailureMessage = (reason: ConnectorUtaFailureReason): string => sentences[reason];
