// The files that an Inbox entry refers to, as a chat gets them: as they are in the workspace now, and never from outside of it.
import { realpath } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { CodedError, errorCode, errorMessage } from '@corvask/base/error-code.ts';
import {
  connectorAttachment,
  MAX_CONNECTOR_ATTACHMENT_BYTES,
  MAX_CONNECTOR_ATTACHMENTS,
  type ConnectorAttachment,
} from '@corvask/connector-protocol/attachment.ts';
import { inboxFiles } from '@corvask/connector-protocol/content-references.ts';
import { artifactFailureMessage, type ConnectorArtifactFailureReason } from '@corvask/connector-protocol/inbox-file-request.ts';
import type { InboxEntry } from '../../core/inbox-store.ts';
import { normalizeConnectorTextAttachment } from './report-encoding.ts';

export interface ReportWorkspaces {
  /** The directory of a workspace; undefined when there is no such workspace. */
  directoryOf: (workspaceId: string) => string | undefined;
  /** The content of a file of a workspace, undefined when there is none. Throws for what leads out of there or is too large. */
  readFile: (directory: string, path: string, limits: { maxBytes: number }) => Promise<Buffer | undefined>;
}

type Warn = (text: string) => void;

const reportTypes = new Map([
  ['.md', 'text/markdown'],
  ['.markdown', 'text/markdown'],
  ['.html', 'text/html'],
]);
const textMediaTypeForPath = (path: string): string | undefined => reportTypes.get(extname(path).toLowerCase());
const maxBytes = MAX_CONNECTOR_ATTACHMENT_BYTES;

class ReportFileError extends CodedError {
  override name = 'ReportFileError';
}

/** The reports that go out with a new entry. `warn` is called for each file that is left out. */
export async function projectInboxAttachments(
  entry: InboxEntry,
  { directoryOf, readFile }: ReportWorkspaces,
  warn: Warn,
): Promise<ConnectorAttachment[]> {
  const paths = inboxFiles(entry)
    .map(({ path }) => path)
    .filter((path) => textMediaTypeForPath(path) !== undefined);
  if (paths.length === 0) return [];
  const directory = directoryOf(entry.workspaceId);
  if (directory === undefined) {
    warn(`Workspace unavailable for Inbox attachments: ${entry.workspaceId}`);
    return [];
  }
  const away = await unreachableReason(directory);
  if (away !== undefined) {
    warn(`Workspace path unavailable for Inbox attachments: ${away}`);
    return [];
  }
  const attachments: ConnectorAttachment[] = [];
  for (const path of paths.slice(0, MAX_CONNECTOR_ATTACHMENTS)) {
    const filename = uniqueFilename(path, new Set(attachments.map((attachment) => attachment.filename)));
    try {
      attachments.push(materializeWorkspaceDoc(path, filename, await readFile(directory, path, { maxBytes }), warn));
    } catch (error) {
      warn(`Inbox attachment skipped (${path}): ${errorMessage(error)}`);
    }
  }
  const skipped = paths.length - MAX_CONNECTOR_ATTACHMENTS;
  if (skipped > 0) warn(`Inbox attachment limit reached; skipped ${skipped} file(s)`);
  return attachments;
}

export type RequestedFile =
  | { ok: true; attachment: ConnectorAttachment }
  | { ok: false; reason: ConnectorArtifactFailureReason; message: string };

/** The one file of an entry that the owner asked for, of whatever kind. */
export async function projectInboxDoc(
  entry: InboxEntry,
  docIndex: number,
  { directoryOf, readFile }: ReportWorkspaces,
  warn: Warn,
): Promise<RequestedFile> {
  const path = inboxFiles(entry)[docIndex]?.path;
  if (path === undefined) return refusedFile('doc_not_found');
  const directory = directoryOf(entry.workspaceId);
  if (directory === undefined || (await unreachableReason(directory)) !== undefined) return refusedFile('workspace_unavailable');
  const filename = uniqueFilename(path, new Set());
  try {
    return { ok: true, attachment: materializeWorkspaceDoc(path, filename, await readFile(directory, path, { maxBytes }), warn) };
  } catch (error) {
    return refusedFile(reasons.get(errorCode(error)) ?? 'file_missing', filename);
  }
}

/** Why a workspace's directory can't be reached, such as on a disk that is not mounted: then its files aren't deleted. */
const unreachableReason = (directory: string): Promise<string | undefined> => realpath(directory).then(() => undefined, errorMessage);

const refusedFile = (reason: ConnectorArtifactFailureReason, name?: string): RequestedFile => ({
  ok: false,
  reason,
  message: artifactFailureMessage(reason, name),
});

const reasons = new Map<string | undefined, ConnectorArtifactFailureReason>([
  ['file_too_large', 'file_too_large'],
  ['path_escape', 'path_escape'],
]);

function materializeWorkspaceDoc(path: string, filename: string, bytes: Buffer | undefined, warn: Warn): ConnectorAttachment {
  if (bytes === undefined) throw new ReportFileError('file_missing', 'there is no such file');
  const type = textMediaTypeForPath(path);
  const original = connectorAttachment(filename, type ?? 'application/octet-stream', bytes);
  const source = { sizeBytes: original.sizeBytes, contentSha256: original.contentSha256 };
  const report = type === undefined ? undefined : normalizeConnectorTextAttachment(bytes);
  if (report !== undefined && 'warning' in report) warn(`Inbox attachment encoding unchanged (${path}): ${report.warning}`);
  if (report === undefined || 'warning' in report) return { ...original, source };
  const { content, encoding, confidence } = report;
  if (content.length > maxBytes) throw new ReportFileError('file_too_large', `encoding-normalized file exceeds ${maxBytes} bytes`);
  return {
    ...connectorAttachment(filename, `${type}; charset=utf-8`, content),
    source: { ...source, detectedEncoding: encoding, detectionConfidence: confidence },
  };
}

/** Two files of one name come from two directories; the second "a.md" is sent as "a-2.md". */
function uniqueFilename(path: string, used: ReadonlySet<string>): string {
  const name = basename(path).trim() || 'report.md';
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let free = name;
  for (let number = 2; used.has(free); number += 1) free = `${stem}-${number}${extension}`;
  return free;
}
