import type { JSX } from 'preact';
import { useState } from 'preact/hooks';
import type { Page } from '../../src/core/record-log.ts';
import { Answer } from './answer.tsx';
import { Button } from './button.tsx';
import { count } from './format.ts';
import { Line, Lines } from './line.tsx';
import { useGet } from './use-get.ts';

interface LogProps<Entry> {
  title: string;
  path: string;
  /** Says what will be here. Without it an empty log is left out. */
  empty?: string;
  pageSize?: number;
  line: (entry: Entry) => JSX.Element;
}

/** What was recorded, the newest first, a page at a time. */
export function Log<Entry>({ title, path, empty, pageSize = 50, line }: LogProps<Entry>) {
  const [page, setPage] = useState(1);
  const log = useGet<Page<Entry>>(['log', path, page], `${path}?page=${page}&pageSize=${pageSize}`, {
    placeholderData: (before) => before,
  });
  if (empty === undefined && log.data?.total === 0) return null;
  return (
    <Answer of={log}>
      {({ entries, total, totalPages }) => (
        <Lines
          title={title}
          note={total > pageSize && `${count((page - 1) * pageSize + 1)} to ${count(Math.min(total, page * pageSize))} of ${count(total)}`}
          foot={
            totalPages > 1 && (
              <>
                <Button disabled={page <= 1} onClick={() => setPage(page - 1)}>
                  Newer
                </Button>
                <Button disabled={page >= totalPages} onClick={() => setPage(page + 1)}>
                  Older
                </Button>
              </>
            )
          }
        >
          {entries.length === 0 && <Line title={<span class="quiet">{empty}</span>} />}
          {entries.map(line)}
        </Lines>
      )}
    </Answer>
  );
}
