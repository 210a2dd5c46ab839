// A question to an agent: its target, the Session that answers and why that one, and the record of the turn.
import * as z from 'zod';
import { provenanceActions, type ArtifactRef, type SessionOrigin } from '../core/provenance.ts';
import type { ConversationSource, InquirySubject } from './dispatch-communication.ts';

const text = z.string().min(1);
const action = z.enum(provenanceActions).optional();

export const conversationTargetSchema = z.discriminatedUnion('kind', [
  /** This Session and no other. */
  z.object({ kind: z.literal('resume'), resumeId: text }),
  /** A fresh worker in that workspace. */
  z.object({ kind: z.literal('workspace'), workspaceId: text }),
  /** A fresh worker in one of the default workspaces. */
  z.object({ kind: z.literal('harness'), harness: z.enum(['chat', 'verdane', 'prediction']) }),
  /** The author of an artifact, as are the targets below. */
  z.object({ kind: z.literal('inbox'), inboxEntryId: text, workspaceId: text.optional() }),
  z.object({ kind: z.literal('issue'), workspaceId: text, issueId: text, action }),
  z.object({ kind: z.literal('report'), workspaceId: text, path: text, revision: text.optional(), action }),
  z.object({ kind: z.literal('trade-decision'), accountId: text, decisionId: text, workspaceId: text.optional() }),
]);
export type ConversationTarget = z.infer<typeof conversationTargetSchema>;

/** Why a new Session answers in place of the one asked for. */
const reconstructedReasons = [
  'explicit-workspace',
  'prior-reconstruction',
  'unavailable-reconstruction',
  'non-session-origin',
  'missing-origin',
  'harness-default',
] as const;

/** Why a question can't be answered. */
export const unavailableReasons = [
  'missing-session',
  'retired-session',
  'deleted-session',
  'missing-native-session',
  'purged-workspace',
  'departed-workspace',
  'deleted-workspace',
  'missing-workspace',
  'chat-workspace-unavailable',
  'verdane-not-initialized',
  'prediction-not-initialized',
] as const;

interface ExactResolution {
  mode: 'exact';
  origin: SessionOrigin;
  artifact?: ArtifactRef | undefined;
}

interface ReconstructedResolution {
  mode: 'reconstructed';
  workspaceId: string;
  reason: (typeof reconstructedReasons)[number];
  /** The Session that is continued, or the new one once it was started. */
  origin?: SessionOrigin | undefined;
  artifact?: ArtifactRef | undefined;
}

interface UnavailableResolution {
  mode: 'unavailable';
  reason: (typeof unavailableReasons)[number];
  /** The Session that was found and cannot be used. */
  attributedOrigin?: SessionOrigin | undefined;
  artifact?: ArtifactRef | undefined;
}

/** The Session or workspace that answers, or why there is none. */
export type ConversationResolution = ExactResolution | ReconstructedResolution | UnavailableResolution;

/** One turn of a conversation, as it is handed to the run that answers it. */
export interface ConversationDispatch {
  source: ConversationSource;
  requestedTarget: ConversationTarget;
  originalPrompt: string;
  deliveredPrompt: string;
  promptMode: 'plain' | 'reconstruction';
  resolution: ExactResolution | ReconstructedResolution;
  subject?: InquirySubject | undefined;
}
