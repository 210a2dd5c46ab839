import { useQuery } from '@tanstack/preact-query';
import { useState } from 'preact/hooks';
import type { Page } from '../../../src/core/record-log.ts';
import type { ToolCallRecord } from '../../../src/core/tool-call-log.ts';
import type { ActivityEvent } from '../../../src/workspaces/agent-runtime-log.ts';
import { Answer } from '../answer.tsx';
import { get } from '../api.ts';
import { when } from '../format.ts';

/** What agents called and what the system did, for those who look into it. */
export function Developer() {
  return (
    <>
      <h1>Developer</h1>
      <Log
        title="Tool calls"
        isOptional
        path="/agent-status"
        row={({ name, status, durationMs, timestamp, input, output }: ToolCallRecord) => ({
          title: name,
          about: `${status}, ${durationMs} ms, ${when(timestamp)}`,
          detail: { input, output },
        })}
      />
      <Log
        title="Activity"
        path="/agent-runtime"
        row={({ type, ts, payload }: ActivityEvent) => ({ title: type, about: when(ts), detail: payload })}
      />
    </>
  );
}

interface LogProps<Entry> {
  /** Left out while it is empty. */
  isOptional?: boolean;
  title: string;
  path: string;
  row: (entry: Entry) => { title: string; about: string; detail: unknown };
}

function Log<Entry extends { seq: number }>({ title, path, row, isOptional = false }: LogProps<Entry>) {
  const [page, setPage] = useState(1);
  const log = useQuery({
    queryKey: ['log', path, page],
    queryFn: () => get<Page<Entry>>(`${path}?page=${page}&pageSize=50`),
    placeholderData: (before) => before,
  });
  if (isOptional && log.data?.entries.length === 0) return null;
  return (
    <section>
      <h2>{title}</h2>
      <Answer of={log}>
        {({ entries, totalPages }) => (
          <>
            {entries.length === 0 && <p class="quiet">Nothing yet.</p>}
            <ul class="list">
              {entries.map((entry) => {
                const { title: name, about, detail } = row(entry);
                return (
                  <li key={entry.seq}>
                    <details>
                      <summary>
                        {name} {about}
                      </summary>
                      <pre>{JSON.stringify(detail, null, 2)}</pre>
                    </details>
                  </li>
                );
              })}
            </ul>
            {totalPages > 1 && (
              <footer>
                <button type="button" disabled={page <= 1} onClick={() => setPage(page - 1)}>
                  Newer
                </button>
                <button type="button" disabled={page >= totalPages} onClick={() => setPage(page + 1)}>
                  Older
                </button>
              </footer>
            )}
          </>
        )}
      </Answer>
    </section>
  );
}
