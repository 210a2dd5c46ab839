import { isFileReference } from '@corvask/connector-protocol/content-references.ts';
import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { followInside } from '@corvask/base/inside-directory.ts';

/** The path of a file that an Inbox entry refers to; undefined when it isn't readable or leads out of the workspace. */
export async function resolveInboxFile(workspace: string | undefined, reference: string): Promise<string | undefined> {
  if (workspace === undefined || !isFileReference(reference)) return undefined;
  try {
    const file = await followInside(workspace, reference);
    await access(file, constants.R_OK);
    return (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}
