// Writes the text of an Issue's file. What people put among the settings keeps its place, value and comments.
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isNode, parse as parseYaml, parseDocument, visit, type Document } from 'yaml';
import { parseIssueContent, splitFrontmatter, splitLegacyIssueDocument } from './issue-document.ts';
import { invalidIssue, type IssueRewrite } from './issue-file.ts';
import { MAX_ISSUE_BYTES } from './workspace-issues.ts';

/** The settings of a file, to be changed and written again. Numbers stay as they were typed: 007 is no 7. */
export const parseSettings = (yaml: string): Document =>
  parseDocument(yaml, {
    logLevel: 'error',
    customTags: (tags) =>
      tags.map((tag) => {
        if (typeof tag === 'string' || !tag.stringify || !/:(int|float)$/.test(tag.tag)) return tag;
        const { stringify } = tag;
        return { ...tag, stringify: (item, ...rest) => item.source ?? stringify(item, ...rest) };
      }),
  });

/** Sets one of an Issue's settings, or takes it out when the value is undefined. */
export function setSetting(settings: Document, key: string, value: unknown): void {
  if (value === undefined) {
    settings.delete(key);
    return;
  }
  const node = settings.createNode(value);
  visit(node, {
    Scalar: (_, scalar) => {
      if (typeof scalar.value === 'string' && yamlSyntax.test(scalar.value)) scalar.type = styleOf(scalar.value);
    },
  });
  const currentNode = settings.get(key, true);
  if (isNode(currentNode) && currentNode.comment) node.comment = currentNode.comment;
  settings.set(key, node);
}

/** What YAML may take for a part of its own layout. */
const yamlSyntax = /[^\S ]|\p{Cc}/u;

/** Several lines are easiest to read as they are, unless one of them would end the settings. */
function styleOf(text: string): 'BLOCK_LITERAL' | 'QUOTE_DOUBLE' {
  const lines = text.split('\n');
  const plain = text.trim() === text && lines.every((line) => line.trim() !== '---' && !yamlSyntax.test(line));
  return plain ? 'BLOCK_LITERAL' : 'QUOTE_DOUBLE';
}

/** The form in which a What is stored. Each run of carriage returns is looked at once: there may be thousands without a line's end. */
export const cleanWhat = (text: string): string =>
  text
    .replaceAll(/(?<!\r)\r+\n/g, '\n')
    .toWellFormed()
    .trim();

/** What cannot be stored is refused before anything else is done with it. */
export const issueSizeProblem = (input: object): string | undefined =>
  Object.values(input).some((value) => typeof value === 'string' && value.length > MAX_ISSUE_BYTES)
    ? `the Issue would have more than the ${MAX_ISSUE_BYTES} bytes that are read`
    : undefined;

export interface IssueParts {
  settings: Document;
  what: string;
  legacyComments?: string;
}

/** The text of a file that says exactly what the parts say. When there is none, the reason is for the agent or person who wrote them. */
export function serializeIssue(id: string, { settings, what, legacyComments = '' }: IssueParts): IssueRewrite {
  const body = legacyComments === '' ? what : `${what}\n\n## Comments\n\n${legacyComments}`;
  let text: string;
  try {
    const yaml = settings.toString({ lineWidth: 0, doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER });
    const lines = yaml.endsWith('\n\n') ? yaml : yaml.trimEnd(); // blank lines at the end belong to a value
    text = `---\n${lines}\n---\n${body === '' ? '' : `\n${body}\n`}`.toWellFormed();
  } catch (error) {
    return invalidIssue(errorMessage(error));
  }
  const parsed = parseIssueContent(id, text);
  if (!parsed.ok) return invalidIssue(parsed.error);
  const bytes = Buffer.byteLength(text);
  if (bytes > MAX_ISSUE_BYTES) return invalidIssue(`the Issue would have ${bytes} bytes, and at most ${MAX_ISSUE_BYTES} are read`);
  if (splitLegacyIssueDocument(what).what !== what) {
    return invalidIssue('what cannot have a line "## Comments": whatever stands below it would not be read');
  }
  const stored = splitFrontmatter(text);
  const same =
    stored !== undefined &&
    parsed.issue.what === what &&
    splitLegacyIssueDocument(stored.body).legacyComments === legacyComments &&
    isDeepStrictEqual(parseYaml(stored.frontmatter, { logLevel: 'error' }), settings.toJS());
  return same ? { ok: true, issue: parsed.issue, text } : invalidIssue('the Issue would not read back as it was written');
}
