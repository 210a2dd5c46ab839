// How a Session came to be. It is stored once, with the Session's identity, and read back part by part: what does not fit is left out.
import * as z from 'zod';
import { inquirySubjectSchema } from '../dispatch-communication.ts';

const text = z.string().min(1);
const optionalText = text.optional().catch(undefined);

const [inboxSubject, issueSubject] = inquirySubjectSchema.options;
const subject = z.discriminatedUnion('kind', [inboxSubject, issueSubject.extend({ runId: optionalText, commentId: optionalText })]);

const sessionCreatedBySchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('interactive'), surface: z.enum(['spawn', 'quick-chat', 'verdane', 'prediction', 'manager']) }),
  z.object({
    kind: z.literal('issue'),
    workspaceId: text,
    issueId: text,
    policy: z.enum(['new-each-run', 'new-then-resume']),
    fire: z.enum(['schedule', 'manual', 'retry', 'comment']),
  }),
  z.object({ kind: z.literal('headless'), surface: z.literal('api') }),
  z.object({
    kind: z.literal('conversation'),
    caller: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('human') }),
      z.object({ kind: z.literal('agent'), resumeId: text, workspaceId: optionalText }),
    ]),
    /** Why no Session that was there already answered. */
    reason: z.enum([
      'explicit-workspace',
      'harness-chat',
      'harness-verdane',
      'harness-prediction',
      'missing-origin',
      'non-session-origin',
      'unavailable-reconstruction',
      'prior-reconstruction',
      'issue-comment',
    ]),
    subject: subject.optional().catch(undefined),
  }),
]);
export type SessionCreatedBy = z.infer<typeof sessionCreatedBySchema>;

export const sessionMetadataSchema = z.object({ createdBy: sessionCreatedBySchema });
export type SessionMetadata = z.infer<typeof sessionMetadataSchema>;
