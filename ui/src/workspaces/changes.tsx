import { useQuery } from '@tanstack/preact-query';
import type { GitLogEntry, GitStatus } from '../../../src/workspaces/git-views.ts';
import { Answer } from '../answer.tsx';
import { get } from '../api.ts';
import { moment } from '../format.ts';
import { Line, Lines } from '../line.tsx';
import type { Workspace } from './workspace-queries.ts';

/** What was committed in the workspace, and what is not yet. */
export function Changes({ workspace: { id } }: { workspace: Workspace }) {
  const status = useQuery({ queryKey: ['git', id, 'status'], queryFn: () => get<GitStatus>(`/workspaces/${id}/git/status`) });
  const log = useQuery({
    queryKey: ['git', id, 'log'],
    queryFn: () => get<{ entries: GitLogEntry[] }>(`/workspaces/${id}/git/log?limit=100`),
  });
  return (
    <Answer of={log}>
      {({ entries }) => (
        <div class="sides">
          <Lines title="Kept">
            {entries.length === 0 && <Line title={<span class="quiet">What agents finish is kept here, step by step.</span>} />}
            {entries.map(({ hash, subject, authorTime }) => (
              <Line
                key={hash}
                title={<span class="clipped">{subject}</span>}
                about={
                  <>
                    {moment(Date.parse(authorTime))} · <code>{hash}</code>
                  </>
                }
              />
            ))}
          </Lines>
          <Answer of={status}>
            {({ files }) => (
              <Lines title="Not kept yet" note={files.length > 0 && `${files.length} ${files.length === 1 ? 'file' : 'files'}`}>
                {files.length === 0 && <Line icon="done" title={<span class="quiet">Everything is kept.</span>} />}
                {files.slice(0, MOST_FILES).map(({ path }) => (
                  <Line key={path} icon="file" title={path} />
                ))}
                {files.length > MOST_FILES && <Line title={<span class="quiet">and {files.length - MOST_FILES} more</span>} />}
              </Lines>
            )}
          </Answer>
        </div>
      )}
    </Answer>
  );
}

const MOST_FILES = 100;
