// An Issue is a Markdown file: its settings as YAML between two lines "---", and below them the What, which people read as
// the task and a scheduled run gets as its prompt.
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { Lexer, parse as parseYaml } from 'yaml';
import type * as z from 'zod';
import { issueFrontmatterSchema, type IssueStatus, type IssueTimeout } from './issue-frontmatter.ts';

export interface IssueRecord extends Omit<z.output<typeof issueFrontmatterSchema>, 'what' | 'execution'> {
  /** The name of the file without its ending. */
  id: string;
  what: string;
}

/** The agent of a run, its AI access and its time limit. */
export type IssueRunSettings = Pick<IssueRecord, 'agent' | 'credential' | 'credentialSource' | 'model' | 'effort' | 'timeout'>;

export type ParsedIssue = { ok: true; issue: IssueRecord } | { ok: false; error: string };

/** The most words, marks and lines. The library compares each key with all others, which takes seconds even for a small file. */
const MAX_PIECES = 2000;

export function parseIssueContent(id: string, text: string): ParsedIssue {
  const parts = splitFrontmatter(text);
  if (parts === undefined) return { ok: false, error: 'missing YAML frontmatter (expected a leading `---` block)' };
  if (!new Lexer().lex(parts.frontmatter).drop(MAX_PIECES).next().done) return { ok: false, error: 'frontmatter has too many settings' };
  let settings: unknown;
  try {
    settings = parseYaml(parts.frontmatter, { logLevel: 'error' });
  } catch (error) {
    return { ok: false, error: `invalid YAML frontmatter: ${errorMessage(error)}` };
  }
  if (!isRecord(settings)) return { ok: false, error: 'frontmatter is not a mapping' };
  const parsed = issueFrontmatterSchema.safeParse(settings);
  if (!parsed.success) return { ok: false, error: errorMessage(parsed.error) };
  const { what, ...rest } = parsed.data;
  return { ok: true, issue: { id, ...rest, what: mergeLegacyWhat(what, splitLegacyIssueDocument(parts.body).what, rest.title) } };
}

const isFence = (line: string | undefined): boolean => line?.trim() === '---';

/** Undefined for a text that does not begin with settings. */
export function splitFrontmatter(text: string): { frontmatter: string; body: string } | undefined {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  const end = lines.findIndex((line, index) => index > 0 && isFence(line));
  if (!isFence(lines[0]) || end === -1) return undefined;
  return {
    frontmatter: lines.slice(1, end).join('\n'),
    body: lines
      .slice(end + 1)
      .join('\n')
      .trim(),
  };
}

/** Older documents have their comments below a line "## Comments". They are no longer read, and never deleted. */
export function splitLegacyIssueDocument(body: string): { what: string; legacyComments: string } {
  const lines = body.split('\n');
  const heading = lines.findIndex((line) => /^##\s+Comments$/.test(line.trim()));
  if (heading === -1) return { what: body.trim(), legacyComments: '' };
  return {
    what: lines.slice(0, heading).join('\n').trim(),
    legacyComments: lines
      .slice(heading + 1)
      .join('\n')
      .trim(),
  };
}

/** Older files have the task among the settings and only what else is to be known below them. */
export function mergeLegacyWhat(legacyWhat: string | undefined, bodyWhat: string, title: string): string {
  const task = legacyWhat?.trim() ?? '';
  const body = bodyWhat.trim();
  if (task !== '' && body !== '' && task !== body) return `${task}\n\n## Context\n\n${body}`;
  return task || body || title.trim();
}

export function runSettingsOf({ agent, credential, credentialSource, model, effort, timeout }: IssueRecord): IssueRunSettings {
  return { agent, credential, credentialSource, model, effort, timeout };
}

export const isTerminalStatus = (status: IssueStatus): boolean => status === 'done' || status === 'canceled';

/** Whether the Issue's schedule starts runs. */
export const isFireable = ({ when, status }: Pick<IssueRecord, 'when' | 'status'>): boolean =>
  when !== undefined && !isTerminalStatus(status);

export const issueFirePrompt = ({ what }: Pick<IssueRecord, 'what'>): string => what;

/** At a desk the owner waits for an answer: one that hangs would hold up all that he writes after it. */
const deskTimeout: IssueTimeout = '60m';

/** For how long a run may last; undefined for as long as it likes. */
export const issueTimeoutMs = (issue: Pick<IssueRecord, 'timeout' | 'connectorDesk'>): number | undefined => {
  const timeout = issue.timeout ?? (isConnectorDeskIssue(issue) ? deskTimeout : undefined);
  return timeout === undefined ? undefined : Number.parseInt(timeout, 10) * 60_000;
};

export const isConnectorDeskIssue = ({ connectorDesk }: Pick<IssueRecord, 'connectorDesk'>): boolean => Boolean(connectorDesk);

/** The desk that the owner makes for a connector's chat. */
export const connectorDeskIssueId = (connectorId: string): string => `${connectorId}-phone-desk`;

/** The connector in whose chat the agent of the Issue answers. */
export const chatOf = ({ connectorDesk, status }: Pick<IssueRecord, 'connectorDesk' | 'status'>): string | undefined =>
  status === 'canceled' ? undefined : connectorDesk || undefined;
