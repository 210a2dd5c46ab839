import * as z from 'zod';
import { sessionOriginSchema } from '../core/provenance.ts';

const text = z.string().min(1);

export const inquirySubjectSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('inbox'),
    entryId: text,
    /** Whose run has written the report, where it is of the same workspace. */
    issueId: text.optional(),
  }),
  z.object({
    kind: z.literal('issue'),
    workspaceId: text,
    issueId: text,
    relation: z.enum(['creator', 'owner', 'run']),
    runId: text.optional(),
    commentId: text.optional(),
  }),
]);
export type InquirySubject = z.infer<typeof inquirySubjectSchema>;

const issueRun = z.object({ kind: z.literal('issue-run'), workspaceId: text, issueId: text });

const replySchema = z.discriminatedUnion('kind', [
  /** The caller reads the answer itself. */
  z.object({ kind: z.literal('caller') }),
  z.object({ kind: z.literal('none') }),
  /** A comment that answers that comment. */
  z.object({ kind: z.literal('issue-comment'), workspaceId: text, issueId: text, commentId: text }),
  issueRun,
]);
export type DispatchReply = z.infer<typeof replySchema>;

/** The source of a headless run, its Session, where its answer goes and which chat shows it. Fixed when the run is created. */
export const dispatchCommunicationSchema = z
  .object({
    version: z.literal(1),
    origin: z.discriminatedUnion('kind', [
      sessionOriginSchema,
      z.object({ kind: z.literal('human') }),
      z.object({ kind: z.literal('workspace'), workspaceId: text }),
      issueRun,
      z.object({ kind: z.literal('unknown') }),
    ]),
    target: z.object({ workspaceId: text, resumeId: text, agent: text }),
    subject: inquirySubjectSchema.optional(),
    reply: replySchema,
    /** The chat connector that shows the turn to the owner. */
    delivery: z.object({ connectorId: text, source: z.enum(['conversation', 'automation']), contentWorkspaceId: text }).optional(),
  })
  .refine(
    ({ delivery, reply, target }) =>
      delivery === undefined || (delivery.source === deliverySource(reply) && delivery.contentWorkspaceId === target.workspaceId),
    'Delivery must match explicit reply ownership and execution workspace',
  );
export type DispatchCommunication = z.infer<typeof dispatchCommunicationSchema>;

/** How a chat presents an answer; undefined for answers that no chat carries. */
function deliverySource({ kind }: DispatchReply): 'automation' | 'conversation' | undefined {
  if (kind === 'issue-run') return 'automation';
  return kind === 'issue-comment' ? 'conversation' : undefined;
}

export interface InquiryRecord {
  subject: InquirySubject;
  question: string;
  /** When the owner wrote it, which may be days before its agent reads it. */
  writtenAt?: number | undefined;
  resolution: { mode: 'exact' | 'reconstructed'; reason?: string | undefined };
}

/** Why an Issue run was started; replies to comments have none. */
export interface IssueRunTrigger {
  kind: 'issue';
  workspaceId: string;
  issueId: string;
  /** What has set the run off. One that was first asked for by hand stays so, however often it is tried again. Runs of older releases don't tell. */
  fire?: 'schedule' | 'manual' | 'retry' | undefined;
  retryOfTaskId?: string | undefined;
  /** It was started by hand when it was due, and counts as the run of its schedule. */
  wasDue?: true | undefined;
  /** The Issue had a Session of its own, which keeps to itself what the owner wants of later runs. New agents add that to the task. */
  hasOwnSession?: true | undefined;
  metadata?: { kind: 'connector-cron-issue'; connectorId: string } | undefined;
}

/** The asking party of a conversation. */
export type ConversationSource = Extract<DispatchCommunication['origin'], { kind: 'session' | 'human' | 'workspace' }>;

export interface DispatchRequest {
  inquiry?: Pick<InquiryRecord, 'subject'> | undefined;
  trigger?: IssueRunTrigger | undefined;
  /** Present when the run is a turn of a conversation; `source` is the asking party. */
  conversation?: { source?: ConversationSource | undefined } | undefined;
}

export function dispatchReply({ inquiry, trigger, conversation }: DispatchRequest): DispatchReply {
  const subject = inquiry?.subject;
  if (subject?.kind === 'issue' && subject.commentId) {
    const { workspaceId, issueId, commentId } = subject;
    return { kind: 'issue-comment', workspaceId, issueId, commentId };
  }
  if (trigger !== undefined) return { kind: 'issue-run', workspaceId: trigger.workspaceId, issueId: trigger.issueId };
  return { kind: conversation === undefined && inquiry === undefined ? 'none' : 'caller' };
}

/** Throws a `ZodError` when the request makes no valid record. */
export function buildDispatchCommunication({
  target,
  desk,
  ...request
}: DispatchRequest & {
  target: DispatchCommunication['target'];
  /** The chat connector of the Issue's desk, and the one through which the comment came in. */
  desk?: { connectorId: string; inboundConnectorId?: string | undefined } | undefined;
}): DispatchCommunication {
  const { inquiry, trigger, conversation } = request;
  const reply = dispatchReply(request);
  const source = deliverySource(reply);
  // A comment that came in through another connector than the desk's is not answered there.
  const connectorId = desk?.inboundConnectorId && desk.inboundConnectorId !== desk.connectorId ? undefined : desk?.connectorId;
  return dispatchCommunicationSchema.parse({
    version: 1,
    origin:
      conversation?.source ??
      (trigger ? { kind: 'issue-run', workspaceId: trigger.workspaceId, issueId: trigger.issueId } : { kind: 'unknown' }),
    target,
    ...(inquiry && { subject: inquiry.subject }),
    reply,
    ...(connectorId && source && { delivery: { connectorId, source, contentWorkspaceId: target.workspaceId } }),
  });
}
