// What a Session starts with travels with its workspace: each has a small file there with its AI access and its name. Agents may
// read and change it, so anything may stand in it.
import { join } from 'node:path';
import { CodedError, errorCode } from '@corvask/base/error-code.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { sessionRuntimeBindingSchema, type SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import type { WorkspaceCatalogRecord } from '../lifecycle/workspace-catalog.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { excludeFromGit } from '../git-exclude.ts';
import { readWorkspaceBytesNow, writeWorkspaceFile } from '../workspace-files.ts';
import { MANAGER_WORKSPACE_ID } from '../workspace-manager.ts';

export const MAX_SESSION_DISPLAY_NAME = 120;
const MAX_BYTES = 65_536;

export interface SessionDossier {
  version: 1;
  resumeId: string;
  agent: string;
  /** Absent while no AI access was chosen for the Session. */
  ai?: SessionRuntimeBinding | undefined;
  displayName?: string | undefined;
}

export type SessionDossierErrorCode = 'invalid_id' | 'unusable' | 'binding_conflict' | 'workspace_unavailable' | 'too_long';

class SessionDossierError extends CodedError<SessionDossierErrorCode> {
  override name = 'SessionDossierError';
}

/** The Session that a dossier belongs to. */
export interface DossierOwner {
  wsId: string;
  resumeId: string;
  agent: string;
}

/** A directory of dossiers: one inside a workspace, or inside the system's own files. */
export interface DossierPlace {
  root: string;
  directory: string;
}

/** Where the dossiers of a workspace may lie, active or not; new ones go to the first place. */
export const dossierPlaces =
  (where: {
    launcherRoot: string;
    registry: { get: (id: string) => Pick<WorkspaceMeta, 'dir'> | undefined };
    catalog: { get: (id: string) => Pick<WorkspaceCatalogRecord, 'activeDir' | 'departedDir'> | null };
  }) =>
  (wsId: string): DossierPlace[] => {
    if (wsId === MANAGER_WORKSPACE_ID) return [{ root: where.launcherRoot, directory: 'state/workspace-manager-sessions' }];
    const { activeDir, departedDir } = where.catalog.get(wsId) ?? {};
    const roots = new Set([where.registry.get(wsId)?.dir, departedDir, activeDir]);
    return [...roots].flatMap((root) => (root === undefined ? [] : { root, directory: '.nerith/sessions' }));
  };

export const sameBinding = (a: SessionRuntimeBinding | undefined, b: SessionRuntimeBinding | undefined): boolean =>
  JSON.stringify(a) === JSON.stringify(b);

export class WorkspaceSessionRuntimeStore {
  readonly #placesOf: (wsId: string) => readonly DossierPlace[];
  readonly #writes = new WriteQueue();
  /** The directories whose git ignores dossiers. */
  readonly #gitExcludedRoots = new Set<string>();

  constructor(placesOf: (wsId: string) => readonly DossierPlace[]) {
    this.#placesOf = placesOf;
  }

  /** Undefined when there is none. A damaged dossier throws and is left as it is, for the owner to repair. */
  readDossier(owner: DossierOwner): SessionDossier | undefined {
    const name = fileName(owner.resumeId);
    for (const { root, directory } of this.#placesOf(owner.wsId)) {
      const text = readWorkspaceBytesNow(root, join(directory, name), { maxBytes: MAX_BYTES });
      if (text !== undefined) return parseDossier(text.toString(), owner);
    }
    return undefined;
  }

  /** To be called at every launch. A Session that already has an AI access keeps it, whatever the launch asks for. */
  ensure(owner: DossierOwner, ai: SessionRuntimeBinding): Promise<void> {
    return this.#writes.run(async () => {
      const dossier = this.readDossier(owner);
      if (dossier?.ai === undefined) await this.#write(owner, { ...dossier, ai });
      else if (!sameBinding(dossier.ai, ai)) {
        throw new SessionDossierError('binding_conflict', `Session ${owner.resumeId} already owns a different runtime binding`);
      }
    });
  }

  /** For a Session that does not run. The owner has chosen its access anew, so a damaged dossier is replaced as well. */
  replace(owner: DossierOwner, ai: SessionRuntimeBinding): Promise<void> {
    return this.#writes.run(async () => this.#write(owner, { ...this.#readUsable(owner), ai }));
  }

  #readUsable(owner: DossierOwner): SessionDossier | undefined {
    try {
      return this.readDossier(owner);
    } catch (error) {
      if (errorCode(error) === 'unusable') return undefined;
      throw error;
    }
  }

  /** Gives the name as it is stored; no name or a blank one takes it away. */
  async setDisplayName(owner: DossierOwner, name: string | undefined): Promise<string | undefined> {
    const displayName = name?.trim() || undefined;
    if (displayName !== undefined && displayName.length > MAX_SESSION_DISPLAY_NAME) {
      throw new SessionDossierError('too_long', `displayName must be at most ${MAX_SESSION_DISPLAY_NAME} characters`);
    }
    return this.#writes.run(async () => {
      const dossier = this.readDossier(owner);
      if (dossier !== undefined || displayName !== undefined) await this.#write(owner, { ...dossier, displayName });
      return displayName;
    });
  }

  async #write({ wsId, resumeId, agent }: DossierOwner, { ai, displayName }: Partial<SessionDossier>): Promise<void> {
    const [place] = this.#placesOf(wsId);
    if (place === undefined) {
      throw new SessionDossierError('workspace_unavailable', `Workspace ${wsId} is unavailable for Session dossier storage`);
    }
    if (!this.#gitExcludedRoots.has(place.root)) {
      // There are thousands after a year. They travel with the workspace, and are no part of its history.
      await excludeFromGit(place.root, [`/${place.directory}/`]).catch(() => undefined);
      this.#gitExcludedRoots.add(place.root);
    }
    const dossier: SessionDossier = { version: 1, resumeId, agent, ai, displayName };
    await writeWorkspaceFile(place.root, join(place.directory, fileName(resumeId)), jsonText(dossier), { mode: 0o600 });
  }
}

function fileName(resumeId: string): string {
  if (resumeId === '' || resumeId === '.' || resumeId === '..' || /[/\\\0]/.test(resumeId)) {
    throw new SessionDossierError('invalid_id', `invalid Session resumeId for Workspace storage: ${resumeId}`);
  }
  return `${resumeId}.json`;
}

const dossierSchema = z.object({
  version: z.literal(1),
  resumeId: z.string(),
  agent: z.string(),
  ai: sessionRuntimeBindingSchema.optional(),
  displayName: z
    .string()
    .transform((name) => name.trim().slice(0, MAX_SESSION_DISPLAY_NAME) || undefined)
    .optional()
    .catch(undefined),
});

function parseDossier(text: string, { resumeId, agent }: DossierOwner): SessionDossier {
  const { data, error } = dossierSchema.safeParse(jsonValue(text));
  if (data?.resumeId === resumeId && data.agent === agent) return data;
  const part = error?.issues.every(({ path }) => path[0] === 'ai') ? 'AI config' : 'dossier';
  throw new SessionDossierError(
    'unusable',
    `Session ${part} ${resumeId} has an unsupported shape; choose its AI access anew, or repair its file in the workspace`,
  );
}
