import type { ToolCallRecord } from '../../../src/core/tool-call-log.ts';
import type { ActivityEvent } from '../../../src/workspaces/activity-journal.ts';
import { moment } from '../format.ts';
import { ExpandableLine } from '../line.tsx';
import { Log } from '../log.tsx';

/** What agents called and what the system did, for those who look into it. */
export const Developer = () => (
  <>
    <header class="title">
      <h1>Developer</h1>
    </header>
    <div class="sides">
      <Log title="What happened" path="/agent-runtime" empty="Each start, step and end of an agent appears here." line={activityLine} />
      <Log title="Tool calls" path="/agent-status" line={toolCallLine} />
    </div>
  </>
);

const toolCallLine = ({ seq, name, status, durationMs, timestamp, input, output }: ToolCallRecord) => (
  <ExpandableLine
    key={seq}
    icon={status === 'ok' ? 'done' : 'refused'}
    isTrouble={status !== 'ok'}
    title={<span class="clipped">{name}</span>}
    about={`${status === 'ok' ? 'Answered' : 'Failed'} after ${(durationMs / 1000).toFixed(1)} s · ${moment(timestamp)}`}
  >
    <Recorded value={{ input, output }} />
  </ExpandableLine>
);

const events: Record<string, string> = {
  'session.born': 'A conversation began',
  'runtime.started': 'An agent started',
  'runtime.spawn_failed': 'An agent could not start',
  'runtime.stopped': 'An agent ended',
  'runtime.rejected': 'Nobody could be asked',
  'runtime.turn.text': 'An agent wrote',
  'runtime.turn.waiting': 'An agent waits',
  'runtime.turn.tool': 'An agent used a tool',
  'runtime.turn.error': 'An agent failed',
  'inbox.received': 'A report came',
  'news.ingested': 'News came',
};

const activityLine = ({ seq, type, ts, payload }: ActivityEvent) => (
  <ExpandableLine
    key={seq}
    title={events[type] ?? type}
    about={
      <>
        {moment(ts)} · <code>{type}</code>
        {typeof payload['toolName'] === 'string' && ` · ${payload['toolName']}`}
      </>
    }
  >
    <Recorded value={payload} />
  </ExpandableLine>
);

const Recorded = ({ value }: { value: unknown }) => <pre>{JSON.stringify(value, null, 2)}</pre>;
