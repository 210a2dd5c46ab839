import { useQuery } from '@tanstack/preact-query';
import type { GitLogEntry, GitStatus } from '../../../src/workspaces/git-views.ts';
import { Answer } from '../answer.tsx';
import { get } from '../api.ts';
import { when } from '../format.ts';
import type { Workspace } from './workspace-queries.ts';

/** What was committed in the workspace, and what is not yet. */
export function Changes({ workspace: { id } }: { workspace: Workspace }) {
  const status = useQuery({ queryKey: ['git', id, 'status'], queryFn: () => get<GitStatus>(`/workspaces/${id}/git/status`) });
  const log = useQuery({
    queryKey: ['git', id, 'log'],
    queryFn: () => get<{ entries: GitLogEntry[] }>(`/workspaces/${id}/git/log?limit=100`),
  });
  return (
    <>
      <Answer of={status}>
        {({ clean, files }) =>
          clean ? (
            <p class="quiet">Everything is committed.</p>
          ) : (
            <details>
              <summary>{files.length === 1 ? '1 file is' : `${files.length} files are`} not committed</summary>
              <ul>
                {files.map(({ path }) => (
                  <li key={path}>{path}</li>
                ))}
              </ul>
            </details>
          )
        }
      </Answer>
      <Answer of={log}>
        {({ entries }) => (
          <ul class="list">
            {entries.map(({ hash, subject, authorTime }) => (
              <li key={hash}>
                <span>{subject}</span>
                <span class="quiet">
                  <code>{hash}</code> · {when(authorTime)}
                </span>
              </li>
            ))}
          </ul>
        )}
      </Answer>
    </>
  );
}
