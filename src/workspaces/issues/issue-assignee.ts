// The assignee of an Issue: none, the owner, a new Session for each run, the first run's Session for good, or one exact Session.
import * as z from 'zod';
import type { ResumeObstacle } from '../sessions/resume-registry.ts';

export const NEW_EACH_RUN_ASSIGNEE = '@new-each-run';
/** The first run's Session becomes the exact assignee. */
export const NEW_THEN_RESUME_ASSIGNEE = '@new-then-resume';
export const HUMAN_ASSIGNEE = '@human';
export const UNASSIGNED_ASSIGNEE = '@unassigned';

const keywords: readonly string[] = [NEW_EACH_RUN_ASSIGNEE, NEW_THEN_RESUME_ASSIGNEE, HUMAN_ASSIGNEE, UNASSIGNED_ASSIGNEE];
const signature = /^@(resume-\S+)$/;

/** The signature of a Session below its comments, and the name by which an Issue is assigned to it. */
export const sessionSignature = (resumeId: string): string => `@${resumeId}`;

export const resumeIdFromSignature = (value: string): string | undefined => signature.exec(value)?.[1];
export const issueAssigneeResumeId = resumeIdFromSignature;

export const issueAssigneeClaimsFirstSession = (assignee: string): boolean => assignee === NEW_THEN_RESUME_ASSIGNEE;

const isAssignee = (value: string): boolean => keywords.includes(value) || signature.test(value);
const message = 'Session assignee must be @<resumeId>';

/** Why a Session can't be the assignee, as it follows on the Session's name, and what to do instead. */
export const whyNotAssignable: Readonly<Record<Exclude<ResumeObstacle, 'not_found'>, string>> = {
  retired: 'is retired; assign its successor or another active Session',
  deleted: 'is deleted; assign another one',
  not_ready: 'is not resumable yet; complete one agent turn before assigning it',
};

/** The values that can be written. */
export const issueAssigneeSchema = z.string().refine(isAssignee, message);
/** The values that files may have: older ones have "@workspace" and "@new". */
export const issueAssigneeFileSchema = z
  .string()
  .refine((value) => isAssignee(value) || value === '@workspace' || value === '@new', message);

/** What an Issue's file means by its assignee, or by having none. */
export function issueAssigneeFromFile(stored: string | undefined, scheduled: boolean): string {
  if (stored === undefined) return scheduled ? NEW_THEN_RESUME_ASSIGNEE : UNASSIGNED_ASSIGNEE;
  if (stored === '@workspace') return scheduled ? NEW_EACH_RUN_ASSIGNEE : UNASSIGNED_ASSIGNEE;
  return stored === '@new' ? NEW_THEN_RESUME_ASSIGNEE : stored;
}

const nameOf = (value: string): string => value.trim().toLowerCase().replace(/^@/, '');

/** Brings the keywords into their one form, however an agent writes them. */
export function normalizeIssueAssigneeAlias(value: string): string {
  const keyword = `@${nameOf(value)}`;
  return keywords.includes(keyword) ? keyword : value.trim();
}

/** What to write in place of a value that is no longer written. */
export function deprecatedIssueAssigneeReplacement(value: string): string | undefined {
  const name = nameOf(value);
  if (name === 'workspace') return NEW_EACH_RUN_ASSIGNEE;
  return name === 'new' ? NEW_THEN_RESUME_ASSIGNEE : undefined;
}
