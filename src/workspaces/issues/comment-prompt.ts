// The template of the prompt that hands a new comment to the agent of an Issue.

export const ISSUE_COMMENT_PROMPT_TOKENS = ['comment', 'title', 'id', 'workspaceId', 'author', 'what'] as const;
export type IssueCommentPromptVariables = Record<(typeof ISSUE_COMMENT_PROMPT_TOKENS)[number], string>;
export const ISSUE_COMMENT_PROMPT_MAX = 8000;

export const DEFAULT_ISSUE_COMMENT_PROMPT = `A new comment was left on Issue {workspaceId}/{id} ({title}) by {author}.

{comment}

Reply directly to this comment. Your final assistant response will be recorded automatically in the Issue Activity timeline.
Do not call \`nerith issue comment\` for this reply; that would create a second notification loop.`;

const token = /\{([A-Za-z][A-Za-z0-9]*)\}/g;
const isKnown = (name: string): name is keyof IssueCommentPromptVariables =>
  (ISSUE_COMMENT_PROMPT_TOKENS as readonly string[]).includes(name);

export function parseIssueCommentPrompt(text: string): { ok: true; template: string } | { ok: false; error: string } {
  const template = text.trim();
  if (template === '') return { ok: false, error: 'commentPrompt must be a non-empty template or omitted' };
  if (template.length > ISSUE_COMMENT_PROMPT_MAX) {
    return { ok: false, error: `commentPrompt must be at most ${ISSUE_COMMENT_PROMPT_MAX} characters` };
  }
  const names = new Set([...template.matchAll(token)].map(([, name = '']) => name));
  const unknown = [...names].filter((name) => !isKnown(name)).toSorted();
  if (unknown.length > 0) {
    return { ok: false, error: `commentPrompt has unknown tokens: ${unknown.map((name) => `{${name}}`).join(', ')}` };
  }
  return names.has('comment') ? { ok: true, template } : { ok: false, error: 'commentPrompt must include {comment}' };
}

/** Puts the values in; tokens inside a value stay as they are. */
export const renderIssueCommentPrompt = (template: string | undefined, variables: Partial<IssueCommentPromptVariables>): string =>
  (template ?? DEFAULT_ISSUE_COMMENT_PROMPT).replaceAll(
    token,
    (whole, name: string) => (isKnown(name) ? variables[name] : undefined) ?? whole,
  );
