import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { writeJson } from '@corvask/base/json-file.ts';

/** A home as the release before the oldest migration left it, with something to do for each of them. */
export async function writeOlderHome(home: string): Promise<void> {
  const root = join(home, 'workspaces');
  const workspace = join(root, 'workspaces', 'w1');
  const named = { id: 'w1', tag: 'desk', createdAt: '2026-01-01T00:00:00Z' };
  const identity = { resumeId: 'r1', wsId: 'w1', agent: 'claude', createdAt: 1, updatedAt: 2 };
  const runtimeBinding = { version: 1, credential: { source: 'native' } };
  const files: Record<string, unknown> = {
    [join(root, 'workspaces.json')]: { version: 1, workspaces: [{ ...named, dir: workspace }] },
    [join(root, 'state/workspace-catalog.json')]: {
      version: 1,
      workspaces: [{ ...named, activeDir: workspace, lifecycle: 'active', updatedAt: named.createdAt }],
    },
    [join(root, 'state/resume-identities.json')]: { version: 2, records: [{ ...identity, runtimeBinding }] },
    [join(root, 'state/headless-tasks.json')]: {
      version: 2,
      tasks: [{ taskId: 'run-1', resumeId: 'r1', wsId: 'w1', agent: 'claude', prompt: 'go', status: 'done', startedAt: 1 }],
    },
    [join(workspace, '.nerith/workspace.json')]: { defaultAgent: 'codex' },
    [join(home, 'data/config/trading.json')]: { mode: 'lite' },
  };
  for (const [path, content] of Object.entries(files)) await writeJson(path, content, { sync: false });
  await writeFileAtomic(join(workspace, '.nerith/issues/a.md'), '---\ntelegramConnector: true\n---\nGo\n');
  await writeFileAtomic(join(home, 'data/inbox/entries.jsonl'), '{"comments":"hello"}\n{"comm');
}
