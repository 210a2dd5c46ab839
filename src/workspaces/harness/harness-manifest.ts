/*
 * Reads harness.json from the top of a workspace and hands it on once its size, JSON and shape
 * have passed. Text given straight to the parser meets the same checks as text from the file. A
 * refusal is a HarnessManifestError whose code tells the kind, while other errors of the file read
 * pass through unchanged.
 */
import { CodedError, errorCode } from '@corvask/base/error-code.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { readWorkspaceFile } from '../workspace-files.ts';

const MAX_BYTES = 65_536;
const MAX_ISSUES = 8;

const identifier = z.string().regex(/^[A-Za-z][\w-]*$/, 'must begin with a letter and hold only letters, digits, "_" and "-"');

const capabilitySchema = z
  .strictObject({
    /** The program and its arguments. */
    command: z.array(z.string().min(1)).min(1),
    /** Names; each gets a free port of this machine. */
    ports: z.array(identifier).min(1),
    /** The one that serves the pages. */
    entryPort: identifier,
    /** Answers with success once the pages can be used. */
    readinessPath: z.string().startsWith('/'),
  })
  .check(({ value: { ports, entryPort }, issues }) => {
    // The path is relative to the capability. Zod puts the outer keys before it, so a message
    // reads capabilities.a.ports.
    const refuse = (path: string, message: string) => issues.push({ code: 'custom', input: ports, path: [path], message });
    // Names later become the keys of the port numbers, where a second p would replace the first.
    if (new Set(ports).size < ports.length) refuse('ports', 'port names must be unique');
    if (!ports.includes(entryPort)) refuse('entryPort', 'entryPort must name a declared port');
  });

const manifestSchema = z.strictObject({
  manifestVersion: z.literal(1),
  version: z.string().min(1).max(128),
  capabilities: z.record(identifier, capabilitySchema),
});

/** The web applications that a workspace's template has brought along. */
export type HarnessManifest = z.infer<typeof manifestSchema>;
export type HarnessCapability = HarnessManifest['capabilities'][string];

export class HarnessManifestError extends CodedError<'missing' | 'too_large' | 'invalid_json' | 'invalid_manifest'> {
  override name = 'HarnessManifestError';
}

export async function readHarnessManifest(workspaceDir: string): Promise<HarnessManifest> {
  const text = await readWorkspaceFile(workspaceDir, 'harness.json', { maxBytes: MAX_BYTES }).catch((error: unknown) => {
    // Gives a file over the limit the same code as text over the limit.
    throw errorCode(error) === 'file_too_large' ? tooLarge() : error;
  });
  if (text === undefined) throw new HarnessManifestError('missing', 'This Workspace has no harness.json');
  return parseHarnessManifest(text);
}

const tooLarge = () => new HarnessManifestError('too_large', 'harness.json exceeds 64 KiB');

export function parseHarnessManifest(text: string): HarnessManifest {
  // Counts bytes, not characters: 65,536 pass and 65,537 do not.
  if (Buffer.byteLength(text) > MAX_BYTES) throw tooLarge();
  const content = jsonValue(text);
  if (content === undefined) throw new HarnessManifestError('invalid_json', 'harness.json is not valid JSON');
  const { data, error } = manifestSchema.safeParse(content);
  if (error !== undefined) {
    // An issue of the whole document has an empty path and is listed under manifest.
    const issues = error.issues.slice(0, MAX_ISSUES).map(({ path, message }) => `${path.join('.') || 'manifest'}: ${message}`);
    throw new HarnessManifestError('invalid_manifest', issues.join('; '));
  }
  // The record schema accepts an object without entries, so this needs a check of its own.
  if (Object.keys(data.capabilities).length === 0) throw new HarnessManifestError('invalid_manifest', 'capabilities must not be empty');
  return data;
}
