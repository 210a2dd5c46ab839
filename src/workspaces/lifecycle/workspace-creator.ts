/*
 * Makes a workspace in a fixed order: checks, a mark on disk, the template's bootstrap script,
 * context and settings, the first commit, the agents, the template state and, last of all, the
 * record in the catalogue. Expected failures travel as a `CreationError` from `buildWorkspace` up
 * to `create`, which clears the directory away and returns the refusal inside; other errors are
 * thrown on after the same clearing, unless they tell of a full disk. The marks outlive the
 * process, so that `removeUnfinished` can do at the next start what `create` could not.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, stat, statfs, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { movePath } from '@corvask/base/move-path.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { workspacesRoot } from '#src/core/workspace-places.ts';
import { prepareAgentRuntimeWorkspace, type AdapterRegistry } from '../adapter-registry.ts';
import { commitAll } from '../git-commit.ts';
import { gitEnvironment, type Git } from '../git.ts';
import { generatePetnameId } from '../sessions/petname.ts';
import { initializeWorkspaceTemplateState } from '../upgrades/initial-state.ts';
import { runBootstrapScript, type ScriptRunResult } from './bootstrap-script.ts';
import { injectWorkspaceContext } from './context-injection.ts';
import { seedRuntimeSettings } from './runtime-settings-seed.ts';
import type { TemplateMeta, TemplateRegistry } from './template-registry.ts';
import type { WorkspaceCatalog } from './workspace-catalog.ts';
import { removeDirectory } from './workspace-directories.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from './workspace-registry.ts';

export interface WorkspaceRequest {
  /**
   * Becomes the first argument of the script and part of the first commit's message, so it has to
   * pass `TAG_RE` before anything else happens.
   */
  tag: string;
  template: string;
  /** A release of the template's source; its default one when absent. */
  sourceVersion?: string | undefined;
}

/**
 * The first four are given before anything is written. `insufficient_storage` may come from the
 * check in advance or from any later step that ran out of room. `injection_failed` covers the
 * steps after the script, including a catalogue that refuses.
 */
export type WorkspaceCreateFailure =
  | 'invalid_tag'
  | 'tag_in_use'
  | 'unknown_template'
  | 'unknown_source_version'
  | 'insufficient_storage'
  | 'bootstrap_failed'
  | 'injection_failed';

/**
 * `stderr` and `exitCode` come only with `bootstrap_failed`, and `exitCode` is absent when the
 * script ended without one.
 */
export type WorkspaceCreateResult =
  | { ok: true; workspace: WorkspaceMeta }
  | { ok: false; code: WorkspaceCreateFailure; message: string; stderr?: string; exitCode?: number };
type Refusal = Extract<WorkspaceCreateResult, { ok: false }>;

export interface WorkspaceCreatorOptions {
  launcherRoot: string;
  home: string;
  appHome: string;
  env: NodeJS.ProcessEnv;
  /** Of the workspace service's configuration. */
  bootstrapEnv: { templateDir: string; launcherRepoRoot: string; bootstrapTimeoutMs: number };
  templateRegistry: Pick<TemplateRegistry, 'get'>;
  adapters: Pick<AdapterRegistry, 'get' | 'list'>;
  /**
   * Asked only for a quick refusal; it reserves nothing.
   */
  registry: Pick<WorkspaceRegistry, 'hasTag'>;
  /**
   * Has the last word on id and tag, as `recordCreated` checks both again in its write queue.
   */
  catalog: Pick<WorkspaceCatalog, 'hasId' | 'recordCreated'>;
  git: Git;
  initializeStickers: (workspace: string) => Promise<void>;
  log: StructuredLogger;
}

/**
 * One to 33 characters. The first is a letter or digit, so a tag cannot look like an option when
 * it is passed to a script.
 */
const TAG_RE = /^[a-z0-9][a-z0-9_-]{0,32}$/;
/**
 * 64 MiB, that is 67,108,864 bytes.
 */
const MIN_WORKSPACE_FREE_BYTES = 64 * 1024 * 1024;

export type WorkspaceCreator = ReturnType<typeof createWorkspaceCreator>;

/** Makes workspaces. One that cannot be finished leaves nothing behind but what the log says. */
export function createWorkspaceCreator(options: WorkspaceCreatorOptions) {
  const { templateRegistry, adapters, registry, catalog } = options;
  const root = workspacesRoot(options.launcherRoot);
  /** Includes the ids of workspaces that could not be finished: an agent may have noted their directory. */
  const usedIds = new Set<string>();
  /** One empty file for each workspace that is being made, in case this process is killed meanwhile. */
  const marks = join(options.launcherRoot, 'state', 'unfinished-workspaces');

  async function create({ tag, template: name, sourceVersion }: WorkspaceRequest): Promise<WorkspaceCreateResult> {
    if (!TAG_RE.test(tag)) return refusal('invalid_tag', `tag must match ${TAG_RE.source}`);
    // Two requests for the same tag can both pass here, because a tag is taken only when the
    // finished workspace is recorded. The later one then fails in `recordCreated` and is cleared
    // away.
    if (registry.hasTag(tag)) return refusal('tag_in_use', `tag in use: ${tag}`);
    const template = templateRegistry.get(name);
    if (template === undefined) return refusal('unknown_template', `unknown template: ${name}`);
    const { source } = template;
    // Without a source and without a requested version both `version` and `release` stay
    // undefined, and the request goes on. With `1` for a template that has no source, `version` is
    // set but no release is found, and it is refused. A default version missing from the list is
    // refused too.
    const version = sourceVersion ?? source?.defaultVersion;
    const release = source?.versions.find((entry) => entry.version === version);
    if (version !== undefined && release === undefined) {
      const message = source ? `unsupported ${name} source version: ${version}` : `template ${name} does not accept a source version`;
      return refusal('unknown_source_version', message);
    }
    const { ok, availableBytes } = await inspectWorkspaceStorage(root);
    if (!ok) return insufficientStorageResult(availableBytes);

    // The three sources complement each other: ids handed out by this process, ids ever recorded,
    // and directories that nobody recorded.
    const isTaken = (id: string) => usedIds.has(id) || catalog.hasId(id) || existsSync(join(root, id));
    const id = generatePetnameId(name, { isTaken, fallbackPrefix: 'workspace' });
    // Must follow the choice of the id without an `await` between, or two parallel requests could
    // choose the same one.
    usedIds.add(id);
    const dir = join(root, id);
    const installed = adapters.list().map((adapter) => adapter.id);
    const agents = orderCreateAdapters(template.defaultAgents, installed);
    const log = options.log.child({ tag, id, dir, template: name, adapters: agents, ...(release && { sourceVersion: release.version }) });
    try {
      await mkdir(marks, { recursive: true });
      // Written before the script can make the directory. The other way round, a process killed in
      // between would leave a directory that the next start does not know to be unfinished.
      await writeFile(join(marks, id), '');
      const sourceEnv = {
        BRIVORA_TEMPLATE_SOURCE_REPOSITORY: source?.repository,
        BRIVORA_TEMPLATE_SOURCE_VERSION: release?.version,
        BRIVORA_TEMPLATE_SOURCE_COMMIT: release?.commit,
      };
      // `log` comes after the spread so that the steps write to the child logger, with id and tag,
      // and not to the one in `options`.
      return { ok: true, workspace: await buildWorkspace({ ...options, id, tag, dir, template, agents, sourceEnv, log }) };
    } catch (error) {
      // Comes before the error is sorted, so that each way out of this block leaves the same state
      // behind.
      await cleanupIncompleteWorkspace(dir, log);
      if (error instanceof CreationError) return error.refusal;
      // For errors that did not pass through a step of `buildWorkspace`, such as a full disk when
      // the mark is written.
      if (lacksSpace(errorCode(error), errorMessage(error))) return insufficientStorageResult();
      throw error;
    } finally {
      // Runs after success and failure alike. `force` matters when the mark itself could not be
      // written.
      await rm(join(marks, id), { force: true });
    }
  }

  /** Clears away what a killed process had not finished; for the start. */
  async function removeUnfinished(): Promise<void> {
    // No directory of marks means that there is nothing to do. This must not run beside `create`:
    // a workspace in the making has a mark but no record yet, and would be removed.
    for (const id of await readdir(marks).catch(() => [])) {
      const dir = join(root, id);
      // A process can be killed after the record is written and before the mark is removed. Such a
      // workspace is complete: it stays, and only its mark goes.
      const isWhole = catalog.hasId(id);
      if (!isWhole) await cleanupIncompleteWorkspace(dir, options.log.child({ id, dir }));
      // Its script may have outlived the process and write on: then the next start clears that away.
      const { mtimeMs } = await stat(join(marks, id));
      // With a limit of 60,000 ms, a mark made 10 seconds ago stays although its directory has
      // been removed, and one made 61 seconds ago goes.
      if (isWhole || Date.now() - mtimeMs > options.bootstrapEnv.bootstrapTimeoutMs) await rm(join(marks, id));
    }
  }

  return { create, removeUnfinished };
}

interface BuildOptions extends WorkspaceCreatorOptions {
  id: string;
  tag: string;
  dir: string;
  template: TemplateMeta;
  agents: readonly string[];
  sourceEnv: NodeJS.ProcessEnv;
}

/** Makes the files of a workspace, and registers it once they are complete. */
async function buildWorkspace({ id, tag, dir, template, agents, sourceEnv, log, ...options }: BuildOptions): Promise<WorkspaceMeta> {
  const { catalog, git, home, appHome, adapters, initializeStickers } = options;
  const { templateDir, launcherRepoRoot, bootstrapTimeoutMs } = options.bootstrapEnv;
  // `work` is already running when it gets here; a step only waits for it and turns its failure
  // into a refusal. Start each piece of work directly before its step, or it will overlap with the
  // one before.
  const step = async (level: 'warn' | 'error', event: string, failure: string, work: Promise<unknown>) => {
    try {
      await work;
    } catch (err) {
      log[level](event, { err });
      throw new CreationError(
        lacksSpace(errorCode(err), errorMessage(err))
          ? insufficientStorageResult()
          : refusal('injection_failed', `${failure}: ${errorMessage(err)}`),
      );
    }
  };

  log.info('bootstrap.start', { script: template.bootstrapScript });
  // Later entries of `env` replace earlier ones, so the template's variables win over those of the
  // same name that the owner has set.
  const run = await runBootstrapScript({
    script: template.bootstrapScript,
    args: [tag, dir],
    env: {
      ...gitEnvironment(options.env, dir),
      VD_TEMPLATE_DIR: templateDir,
      VD_TEMPLATE_FILES_DIR: template.filesDir,
      VD_TEMPLATE_ROOT: template.templateDir,
      VD_LAUNCHER_REPO_ROOT: launcherRepoRoot,
      ...sourceEnv,
    },
    timeoutMs: bootstrapTimeoutMs,
  });
  if (!run.ok) {
    // The log keeps the first 4000 characters of the output, while the refusal shows the last 500.
    log.warn('bootstrap.failed', { exitCode: run.exitCode, stderr: run.stderr.slice(0, 4000) });
    throw new CreationError(lacksSpace(run.errorCode, run.stderr) ? insufficientStorageResult() : bootstrapFailure(run));
  }

  // Has to be finished before the commit, so that the files it adds belong to the first one.
  const context = injectWorkspaceContext({ template, workspace: dir, appHome, initializeStickers });
  await step('warn', 'inject.failed', 'context injection failed', context);
  // A failure is only logged and does not cost the owner the workspace.
  await seedRuntimeSettings({ workspace: dir, template, adapters, home, log }).catch((err: unknown) =>
    log.warn('workspace.runtime_settings_seed_failed', { err }),
  );
  const commit = commitAll(git, dir, { message: `${template.name}: ${tag}`, name: 'launcher' });
  await step('warn', 'initial_commit.failed', 'initial commit failed', commit);
  // One after the other, in the given order. An agent that cannot be prepared is logged and passed
  // over.
  for (const agent of agents) {
    const adapter = adapters.get(agent);
    if (adapter === undefined) continue;
    await prepareAgentRuntimeWorkspace(adapter, { wsId: id, cwd: dir, launcherRepoRoot }).catch((err: unknown) =>
      log.warn('adapter.prepare_workspace_failed', { agent, err }),
    );
  }

  // The time is that of completion, not of the request.
  const workspace: WorkspaceMeta = {
    id,
    tag,
    dir,
    createdAt: new Date().toISOString(),
    template: template.name,
    spawnedFromVersion: template.version,
    chats: [],
  };
  const state = initializeWorkspaceTemplateState(workspace, template, appHome);
  await step('warn', 'template_state.initialize_failed', 'template baseline initialization failed', state);
  // Stays the last step that can fail. From here on the workspace counts as active, and an error
  // thrown later would make `create` delete the directory of a recorded workspace.
  await step('error', 'registry.register_failed', 'workspace registry update failed', catalog.recordCreated(workspace));
  log.info('bootstrap.ok', { stdout: run.stdout.slice(-400) });
  return workspace;
}

/** The agents in the order in which they are prepared: the template's own first, the plain shell last. */
export function orderCreateAdapters(defaultAgents: readonly string[], installed: readonly string[]): string[] {
  // With codex and pi as defaults and claude, shell and pi installed, this leaves pi. The set then
  // gives pi, claude, shell, since it keeps the first place of a duplicate.
  const preferred = defaultAgents.filter((agent) => installed.includes(agent));
  const agents = [...new Set([...preferred, ...installed])];
  // Puts the shell last even where the template names it first.
  return [...agents.filter((agent) => agent !== 'shell'), ...agents.filter((agent) => agent === 'shell')];
}

/** Whether there is room for one more workspace. True when the file system gives no numbers. */
export async function inspectWorkspaceStorage(
  root: string,
  minimum = MIN_WORKSPACE_FREE_BYTES,
): Promise<{ ok: boolean; availableBytes: number | null }> {
  try {
    // `statfs` needs a path that exists, so the check makes the directory as a side effect.
    await mkdir(root, { recursive: true });
    // `bavail` counts the blocks open to ordinary users, without those reserved for root.
    const { bavail, bsize } = await statfs(root);
    const availableBytes = bavail * bsize;
    return Number.isFinite(availableBytes) ? { ok: availableBytes >= minimum, availableBytes } : { ok: true, availableBytes: null };
  } catch (error) {
    // A disk too full for the directory itself is a clear no. Other errors say nothing about room,
    // so creation goes on and a later step may still report the lack.
    return errorCode(error) === 'ENOSPC' ? { ok: false, availableBytes: 0 } : { ok: true, availableBytes: null };
  }
}

/** Removes what there is of a workspace, or at least puts it out of the way. Never throws. */
async function cleanupIncompleteWorkspace(dir: string, log: StructuredLogger): Promise<void> {
  try {
    await removeDirectory(dir);
  } catch (cleanupError) {
    // The new name lies beside the old one and has the time in it, so that leftovers of several
    // attempts do not collide.
    const quarantine = `${dir}.bootstrap-failed-${Date.now()}`;
    // Both outcomes are handled in one `then`, so a move that fails ends in the log and `create`
    // can still return its own refusal.
    await movePath(dir, quarantine).then(
      () => log.warn('bootstrap.quarantined', { dir, quarantine, cleanupError }),
      (quarantineError: unknown) => log.error('bootstrap.cleanup_failed', { dir, cleanupError, quarantineError }),
    );
  }
}

/**
 * Carries a ready refusal through the `throw`, so that `create` can return it as it is.
 */
class CreationError extends Error {
  readonly refusal: Refusal;
  constructor(refusal: Refusal) {
    super(refusal.message);
    this.refusal = refusal;
  }
}

const refusal = (code: WorkspaceCreateFailure, message: string): Refusal => ({ ok: false, code, message });

function insufficientStorageResult(availableBytes: number | null = null): Refusal {
  // Rounded down, so that too little never looks like enough: 67,000,000 bytes are shown as 63
  // MiB, not 64.
  const room = availableBytes === null ? '' : ` (${Math.floor(availableBytes / 1024 / 1024)} MiB available)`;
  const message = `Not enough free space to create this Workspace${room}. Free disk space or choose another Brivora data location, then retry.`;
  return refusal('insufficient_storage', message);
}

/**
 * The message has only the end of the trimmed output, while `stderr` keeps all of it as it came,
 * with its line breaks.
 */
function bootstrapFailure({ exitCode, stderr }: ScriptRunResult): Refusal {
  const headline = exitCode === null ? 'bootstrap could not start' : `bootstrap script exited with code ${exitCode}`;
  const output = stderr.trim();
  const message = output === '' ? headline : `${headline}:\n${output.slice(-500)}`;
  return { ...refusal('bootstrap_failed', message), stderr, ...(exitCode !== null && { exitCode }) };
}

/** Git and scripts report a full disk only in their messages. */
const lacksSpace = (code: string | undefined, text: string): boolean =>
  code === 'ENOSPC' || /\bENOSPC\b|no space left on device/i.test(text);
