import { asRecord } from '@corvask/base/is-record.ts';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { canonicalPath } from '@corvask/base/canonical-path.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { parseToml, tomlString } from './toml.ts';

/**
 * Marks a workspace as trusted in the user's own Codex configuration, unless that has a decision for it. The rest of the file
 * stays as it is, byte for byte; a file that Codex could not read afterwards is left alone.
 */
export function ensureTrustedProject(codexHome: string, cwd: string): Promise<void> {
  const config = join(codexHome, 'config.toml');
  const project = canonicalPath(cwd);
  return inFileQueue(config, async () => {
    const before = await readFile(config).catch(ifMissing(Buffer.alloc(0)));
    const text = before.toString('utf8');
    if (Object.hasOwn(readProjects(config, text, project), project)) return;
    const separator = text === '' || text.endsWith('\n') ? '' : '\n';
    const added = `${separator}\n[projects.${tomlString(project)}]\ntrust_level = "trusted"\n`;
    readProjects(config, text + added, project); // refuses what Codex would refuse
    await writeFileAtomic(config, Buffer.concat([before, Buffer.from(added)]));
  });
}

function readProjects(config: string, text: string, project: string): Record<string, unknown> {
  try {
    return asRecord(parseToml(text)['projects']) ?? {};
  } catch {
    throw new Error(
      `Codex needs ${project} as a trusted project, but ${config} cannot be added to. Correct the file, or set trust_level = "trusted" for the project there, and start again.`,
    );
  }
}
