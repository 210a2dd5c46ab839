import { useState } from 'preact/hooks';
import type { GitLogEntry, GitStatus } from '../../../src/workspaces/git-views.ts';
import { Answer } from '../answer.tsx';
import { Button } from '../button.tsx';
import { moment } from '../format.ts';
import { Line, Lines } from '../line.tsx';
import { getPart, useLongQuery } from '../long-list.tsx';
import { useGet } from '../use-get.ts';
import type { Workspace } from './workspace-queries.ts';

/** What was committed in the workspace, and what is not yet. */
export function Changes({ workspace: { id } }: { workspace: Workspace }) {
  const [isWhole, setWhole] = useState(false);
  const status = useGet<GitStatus>(['git', id, 'status'], `/workspaces/${id}/git/status`);
  const { query, items, button } = useLongQuery({
    queryKey: ['git', id, 'log'],
    read: (before = '', limit = 100) => getPart<GitLogEntry>('entries', `/workspaces/${id}/git/log?limit=${limit}&before=${before}`),
    idOf: ({ hash }) => hash,
    more: 'Earlier ones',
  });
  return (
    <Answer of={query}>
      {() => (
        <div class="sides">
          <Lines title="Kept" foot={button}>
            {items.length === 0 && <Line title={<span class="quiet">What agents finish is kept here, step by step.</span>} />}
            {items.map(({ hash, subject, authorTime }) => (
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
              <Lines
                title="Not kept yet"
                note={files.length > 0 && `${files.length} ${files.length === 1 ? 'file' : 'files'}`}
                foot={
                  files.length > FILES_AT_FIRST &&
                  !isWhole && <Button onClick={() => setWhole(true)}>{files.length - FILES_AT_FIRST} more</Button>
                }
              >
                {files.length === 0 && <Line icon="done" title={<span class="quiet">Everything is kept.</span>} />}
                {files.slice(0, isWhole ? files.length : FILES_AT_FIRST).map(({ path }) => (
                  <Line key={path} icon="file" title={path} />
                ))}
              </Lines>
            )}
          </Answer>
        </div>
      )}
    </Answer>
  );
}

const FILES_AT_FIRST = 100;
