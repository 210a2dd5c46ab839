import { readdir, readFile, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import { credentialWireShapeEnum } from '#src/core/credential.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { splitFrontmatter } from '../issues/issue-document.ts';

/** What new workspaces are made from: a directory with a bootstrap script, and what that script and the system put into them. */
export interface TemplateMeta extends z.infer<typeof manifestSchema> {
  /** Also the name of its directory. */
  name: string;
  /** Run to make the workspace's directory. */
  bootstrapScript: string;
  /** Holds `instruction.md` when the template gives instructions. */
  filesDir: string;
  templateDir: string;
  readmePath?: string;
  /** From the frontmatter of the README; "0.0.0" without one. */
  version: string;
  /** What of `template.json` can't be used, for its author. */
  problem?: string;
}

const optionalText = z.string().optional().catch(undefined);
const trimmed = z.string().trim().min(1);
const exactlyTrue = z.literal(true).optional().catch(undefined);
const flag = z.boolean().catch(false);

/** A list that leaves out what does not fit. */
const listOf = <S extends z.ZodType>(entry: S) =>
  z.array(z.unknown()).transform((values) =>
    values.flatMap((value) => {
      const { data, success } = entry.safeParse(value);
      return success ? [data] : [];
    }),
  );

/** The releases of the repository that a template's workspaces are built from; a workspace can be made at any of them. */
const sourceSchema = z
  .object({
    repository: trimmed,
    /** One of the versions. */
    defaultVersion: trimmed,
    versions: listOf(
      z.object({
        version: trimmed,
        commit: z
          .string()
          .trim()
          .toLowerCase()
          .regex(/^[0-9a-f]{40}$/),
      }),
    ).transform((all) => all.filter(({ version }, index) => all.findIndex((other) => other.version === version) === index)),
  })
  .refine(({ defaultVersion, versions }) => versions.some(({ version }) => version === defaultVersion));

/** An AI access that new workspaces start with. */
const agentCredentialSchema = z.object({
  credentialSlug: z.string().min(1),
  model: optionalText,
  wireShape: credentialWireShapeEnum.optional().catch(undefined),
  contextWindow: z.number().positive().optional().catch(undefined),
  reasoning: z.boolean().optional().catch(undefined),
  reasoningModel: z.string().min(1).optional().catch(undefined),
  authMode: z.enum(['x-api-key', 'bearer']).optional().catch(undefined),
  wireApi: z.enum(['chat', 'responses']).optional().catch(undefined),
});
export type AgentCredentialDeclaration = z.infer<typeof agentCredentialSchema>;

/** `template.json`. Each member counts by itself: one that does not fit is as good as absent. */
const manifestSchema = z.object({
  description: optionalText,
  displayName: optionalText,
  /** A hint for the interface. */
  groupOrder: z.number().optional().catch(undefined),
  community: exactlyTrue,
  /** Prepared first, and the first choice for the workspace's default agent; never empty. */
  defaultAgents: listOf(z.string())
    .transform((agents) => (agents.length > 0 ? agents : ['claude']))
    .catch(['claude']),
  /** Give all harness skills, not just the one that needs no tools. */
  injectTools: flag,
  /** Make `instruction.md` the workspace's CLAUDE.md and AGENTS.md. */
  injectInstructions: flag,
  /** More skills to copy from those that ship with the system. */
  bundledSkills: listOf(z.string().refine((name) => !name.includes('/') && !name.includes('..'))).catch([]),
  source: sourceSchema.optional().catch(undefined),
  /** Newer versions of the template can be carried into the workspace. */
  upgradeStrategy: z.literal('managed-context').optional().catch(undefined),
  agentCredentials: z
    .record(z.string(), agentCredentialSchema.optional().catch(undefined))
    .transform((agents) => {
      const usable = Object.entries(agents).filter((entry): entry is [string, AgentCredentialDeclaration] => entry[1] !== undefined);
      return usable.length > 0 ? Object.fromEntries(usable) : undefined;
    })
    .optional()
    .catch(undefined),
});

/** The templates as they were at the start. */
export class TemplateRegistry {
  readonly #templates = new Map<string, TemplateMeta>();

  /** A template that cannot be used is left out or read as far as it goes; only a directory that cannot be listed throws. */
  static async load({ directory, log }: { directory: string; log: StructuredLogger }): Promise<TemplateRegistry> {
    const registry = new TemplateRegistry();
    const dir = resolve(directory);
    if ((await fileKind(dir)) === undefined) {
      log.warn('templates.dir_missing', { dir });
      return registry;
    }
    for (const entry of await readdir(dir, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue;
      const template = await readTemplate(join(dir, entry.name), entry.name);
      if (template === undefined) log.warn('templates.no_bootstrap', { name: entry.name, templateDir: join(dir, entry.name) });
      else registry.register(template);
      if (template?.problem !== undefined) log.warn('templates.unusable', { name: template.name, problem: template.problem });
    }
    log.info('templates.loaded', { dir, names: registry.list().map(({ name }) => name) });
    return registry;
  }

  /** Takes the place of a template of the same name. */
  register(template: TemplateMeta): void {
    this.#templates.set(template.name, template);
  }

  /** By name. */
  list(): TemplateMeta[] {
    const { compare } = new Intl.Collator();
    return [...this.#templates.values()].toSorted((a, b) => compare(a.name, b.name));
  }

  get(name: string): TemplateMeta | undefined {
    return this.#templates.get(name);
  }

  /** The template of a request that names none. */
  defaultName(): string | undefined {
    return this.#templates.has('chat') ? 'chat' : this.list()[0]?.name;
  }
}

/** The template of an installation that still names just a script. */
export const legacyTemplate = (bootstrapScript: string): TemplateMeta => ({
  ...manifestSchema.parse({}),
  name: 'legacy',
  description: 'legacy VD_BOOTSTRAP_SCRIPT entry — migrate to a real template',
  bootstrapScript,
  filesDir: '',
  templateDir: '',
  version: '0.0.0',
});

const fileKind = async (path: string): Promise<'file' | 'other' | undefined> =>
  stat(path).then(
    (found) => (found.isFile() ? 'file' : 'other'),
    () => undefined,
  );

async function readTemplate(templateDir: string, name: string): Promise<TemplateMeta | undefined> {
  const readme = join(templateDir, 'README.md');
  for (const script of ['bootstrap.mjs', 'bootstrap.sh']) {
    if ((await fileKind(join(templateDir, script))) !== 'file') continue;
    return {
      ...(await readManifest(join(templateDir, 'template.json'))),
      name,
      bootstrapScript: join(templateDir, script),
      filesDir: join(templateDir, 'files'),
      templateDir,
      ...((await fileKind(readme)) === 'file' ? { readmePath: readme, version: await readVersion(readme) } : { version: '0.0.0' }),
    };
  }
  return undefined;
}

async function readManifest(path: string): Promise<z.infer<typeof manifestSchema> & Pick<TemplateMeta, 'problem'>> {
  const nothing = manifestSchema.parse({});
  let content: unknown;
  try {
    if ((await fileKind(path)) !== 'file') return nothing;
    content = JSON.parse(await readFile(path, 'utf8'));
  } catch (error) {
    return { ...nothing, problem: `Its template.json cannot be read: ${errorMessage(error)}` };
  }
  if (!isRecord(content)) return { ...nothing, problem: 'Its template.json is no JSON object.' };
  const manifest = manifestSchema.parse({
    ...content,
    injectInstructions: content['injectInstructions'] === true || content['injectPersona'] === true,
  });
  const given = Object.entries(content).filter(([, value]) => value !== null && value !== false);
  const unusable = given.flatMap(([name]) =>
    name in manifestSchema.shape && manifest[name as keyof typeof manifest] === undefined ? name : [],
  );
  const releases = membersOf(content['source'])['versions'];
  if (Array.isArray(releases) && manifest.source && manifest.source.versions.length < releases.length) unusable.push('source.versions');
  return { ...manifest, ...(unusable.length > 0 && { problem: `Not all of its template.json can be used: ${unusable.join(', ')}.` }) };
}

async function readVersion(readme: string): Promise<string> {
  const { frontmatter = '' } = splitFrontmatter(await readFile(readme, 'utf8').catch(() => '')) ?? {};
  const [, version = '0.0.0'] = /^[^\S\n]*version[^\S\n]*:(.*\S)/m.exec(frontmatter) ?? [];
  return version.trim().replace(/^(["'])(.*)\1$/, '$2');
}
