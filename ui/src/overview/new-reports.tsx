import type { InboxEntry } from '../../../src/core/inbox-store.ts';
import { count, factLine, moment } from '../format.ts';
import { Line, ExpandableLine } from '../line.tsx';
import { titleOf } from '../report-title.ts';
import { reportLine } from '../waiting-lines.ts';

interface NewReportsProps {
  /** The newest first. */
  reports: readonly InboxEntry[];
  /** Of all that are new. */
  total: number;
}

/** All that is unread, in one line that opens. Those of one conversation stand together, however many it has written. */
export function NewReports({ reports, total }: NewReportsProps) {
  const [newest] = reports;
  if (newest === undefined) return null;
  if (total === 1) return <Line {...reportLine(newest)} />;
  const conversations = Map.groupBy(reports, ({ id, workspaceId, origin }) =>
    origin?.resumeId === undefined ? id : `${workspaceId} ${origin.resumeId}`,
  );
  return (
    <ExpandableLine
      icon="inbox"
      title={`${count(total)} new reports`}
      about={factLine(`The newest: ${titleOf(newest.body)}`, moment(newest.ts))}
    >
      <ul class="lines">
        {Array.from(conversations, ([conversation, written]) => (
          <ConversationReports key={conversation} reports={written} />
        ))}
        {total > reports.length && <Line title={`${count(total - reports.length)} more`} href="/inbox" />}
      </ul>
    </ExpandableLine>
  );
}

function ConversationReports({ reports }: { reports: readonly InboxEntry[] }) {
  const [newest] = reports;
  if (newest === undefined) return null;
  const { icon: _, ...line } = reportLine(newest);
  if (reports.length === 1) return <Line {...line} />;
  return (
    <ExpandableLine
      title={line.title}
      about={factLine(`and ${count(reports.length - 1)} more of one conversation`, newest.workspaceLabel, moment(newest.ts))}
    >
      <ul class="lines">
        {reports.map((report) => (
          <Line key={report.id} title={titleOf(report.body)} href={reportLine(report).href} about={moment(report.ts)} />
        ))}
      </ul>
    </ExpandableLine>
  );
}
