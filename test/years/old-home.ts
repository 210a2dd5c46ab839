// For the bench of long use: a home as so many years of busy work have left it, in the form that releases up to December 2026 wrote.
import { execFileSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { writeJson } from '@corvask/base/json-file.ts';
import { accountDir } from '#src/core/account-dir.ts';
import { utaConfigSchema, writeUTAsConfig } from '#src/core/accounts.ts';
import { REGISTRY } from '#src/migrations/registry.ts';
import { MockBroker } from '#uta/domain/trading/brokers/mock/mock-broker.ts';
import { placeOperation, pushAll, simulatedLedger } from '#uta/domain/trading/git/simulated-ledger-fixture.ts';

/** What one busy year brings. */
const YEAR = { runs: 40_000, issues: 300, reports: 4900, commits: 4000, news: 60_000 };
const YEAR_MS = 365 * 86_400_000;
/**
 * Issues and reports are dealt out over these in turn. The reports count with a fixed 5, so the
 * length of this list must not change on its own.
 */
const WORKSPACES = ['desk', 'lab', 'macro', 'crypto', 'notes'];
/** The Issue that has half of all runs, every quarter of an hour. */
export const BUSY = { wsId: 'desk', id: 'issue-0' };

/**
 * The sentence has 74 characters with its space, so dividing by 70 and adding one gives enough of
 * them, and the slice cuts to the exact length. For 190, that is 3 sentences or 222 characters,
 * cut to 190.
 */
const prose = (length: number) =>
  'The desk looks at rates, spreads and the calendar, and says what changed. '.repeat(length / 70 + 1).slice(0, length);

/**
 * Fills an empty home with stores that agree with each other: one pass over the runs writes the
 * tasks, Sessions, events and tool calls, so the ids in one file are found in the others. `years`
 * may be a fraction, and all times are spread evenly between `began` and `now`. Apart from those
 * times the records depend on `years` alone, which is why tests can expect exact counts.
 */
export function writeYears(home: string, years: number, now = Date.now()): void {
  const state = (name: string) => join(home, 'workspaces/state', name);
  const began = now - years * YEAR_MS;
  const directory = (wsId: string) => join(home, 'workspaces/workspaces', wsId);
  // Lists the migrations of the registry as applied on the first day, as in a home that has
  // already been through them.
  writeFile(
    join(home, 'data/config/_meta.json'),
    JSON.stringify({ appliedMigrations: REGISTRY.map(({ id }) => ({ id, appliedAt: new Date(began).toISOString() })) }),
  );
  writeFile(
    join(home, 'workspaces/workspaces.json'),
    JSON.stringify({
      version: 1,
      workspaces: WORKSPACES.map((id) => ({ id, tag: id, dir: directory(id), createdAt: new Date(began).toISOString() })),
    }),
  );
  // At least five, so that even a tiny home has an Issue in each workspace. A home of 0.005 years
  // would otherwise get one, and a full year gets 300.
  const issues = Array.from({ length: Math.max(5, years * YEAR.issues) }, (_, index) => ({
    wsId: WORKSPACES[index % WORKSPACES.length]!,
    id: `issue-${index}`,
  }));
  for (const wsId of WORKSPACES) {
    mkdirSync(join(directory(wsId), '.nerith/sessions'), { recursive: true });
    mkdirSync(join(directory(wsId), '.nerith/issues'), { recursive: true });
    execFileSync('git', ['init', '-q'], { cwd: directory(wsId) });
  }
  for (const [index, { wsId, id }] of issues.entries()) {
    // The first ten Issues are open and due every quarter of an hour, and the rest are done. In a
    // home with just five, all of them are open.
    const settings = index < 10 ? 'status: todo\nassignee: "@new-each-run"\nwhen:\n  kind: every\n  every: 15m' : 'status: done';
    writeFileSync(join(directory(wsId), '.nerith/issues', `${id}.md`), `---\ntitle: ${id}\n${settings}\n---\n\n${prose(300)}\n`);
  }
  // Marks the scheduled Issues as fired just now, so that a start right after this finds none of
  // them due. Runs that the system began by itself would upset the counts that tests rely on.
  writeFile(
    state('schedule-markers.json'),
    JSON.stringify({
      version: 2,
      markers: Object.fromEntries(issues.slice(0, 10).map(({ wsId, id }) => [`${wsId} ${id}`, { fired: now }])),
    }),
  );

  // These stay open through the whole loop and are closed together at the end. Until then the
  // lists lack their closing brackets, and the last records of all these files are still in
  // memory.
  const tasks = jsonList(state('headless-tasks.json'), 3, 'tasks');
  const identities = jsonList(state('resume-identities.json'), 1, 'records');
  const rosters = new Map(WORKSPACES.map((wsId) => [wsId, jsonList(state(`sessions/${wsId}.json`), 4, 'records')]));
  const provenance = jsonList(state('artifact-provenance.json'), 1, 'records');
  const activity = lines(state('agent-runtime.jsonl'));
  const conversations = lines(state('agent-conversations.jsonl'));
  const executions = lines(state('session-executions.json.history.jsonl'));
  const toolCalls = lines(join(home, 'data/tool-calls/tool-calls.jsonl'));
  const runs = years * YEAR.runs;
  const failures: Record<string, number> = {};
  let seq = 0;
  for (let run = 0; run < runs; run += 1) {
    // Even runs go to the busy Issue, and odd ones are scattered by a prime factor. With five
    // Issues, run 1 gives 7919 % 5 = 4 and run 3 gives 23757 % 5 = 2. An odd run can land on the
    // busy Issue too, as run 5 does.
    const issue = run % 2 === 0 ? BUSY : issues[(run * 7919) % issues.length]!;
    const { wsId } = issue;
    // Half a step is added so that the last run lies before `now`. At 40,000 runs a year a step is
    // about 13 minutes, so that run starts some six and a half minutes before the end, and its one
    // minute is over by then.
    const startedAt = Math.round(began + ((run + 0.5) / runs) * YEAR_MS * years);
    const finishedAt = startedAt + 60_000;
    // Padded to a fixed width, so that the ids sort as text in the order of the runs. Run 3999
    // becomes `run-00000333`.
    const taskId = `run-${run.toString(36).padStart(8, '0')}`;
    // Nine of ten runs have a Session of their own.
    const isNew = run % 13 !== 12;
    // Runs 12, 25, 38 and so on continue the Session of the run before them: run 12 has owner 11
    // and therefore the same `resumeId`, `recordId` and `agentSessionId`. Of 200 runs, 185 start a
    // Session.
    const owner = isNew ? run : run - 1;
    const resumeId = `amber-otter-${owner.toString(36).padStart(6, '0')}`;
    const recordId = `claude-${owner.toString(36).padStart(6, '0')}`;
    const agentSessionId = `00000000-0000-4000-8000-${String(owner).padStart(12, '0')}`;
    const target = { workspaceId: wsId, resumeId, agent: 'claude' };
    const about = { ...target, taskId, surface: 'headless' };
    tasks.add({
      taskId,
      communication: {
        version: 1,
        origin: { kind: 'issue-run', workspaceId: wsId, issueId: issue.id },
        target,
        reply: { kind: 'issue-run', workspaceId: wsId, issueId: issue.id },
      },
      resumeId,
      wsId,
      agent: 'claude',
      prompt: prose(1000),
      status: 'done',
      startedAt,
      trigger: { kind: 'issue', workspaceId: wsId, issueId: issue.id },
      timeoutMs: null,
      agentSessionId,
      finishedAt,
      durationMs: 60_000,
      exitCode: 0,
      output: { hasAssistantReply: true, assistantPreview: prose(900), blockCount: 9, toolCalls: 8, toolFailures: 0 },
    });
    // Identity, roster entry and dossier are written once per Session. A run that continues one
    // adds none of them, since a second record would carry the same ids.
    if (isNew) {
      const [createdAt, lastActiveAt] = [startedAt, finishedAt].map((at) => new Date(at).toISOString());
      const createdBy = { kind: 'issue', workspaceId: wsId, issueId: issue.id, policy: 'new-each-run', fire: 'schedule' };
      identities.add({
        resumeId,
        wsId,
        agent: 'claude',
        createdAt: startedAt,
        updatedAt: finishedAt,
        lifecycle: 'active',
        agentSessionId,
        latestTaskId: taskId,
        metadata: { createdBy },
      });
      rosters.get(wsId)!.add({
        id: recordId,
        resumeId,
        wsId,
        agent: 'claude',
        name: `c${owner + 1}`,
        createdAt,
        lastActiveAt,
        state: 'paused',
        surface: 'headless',
        fallbackTitle: prose(190),
        sourceRunId: taskId,
        resumeHint: { kind: 'agent-session-id', value: agentSessionId },
      });
      const dossier = { version: 1, resumeId, agent: 'claude', ai: { version: 1, credential: { source: 'native' } } };
      writeFileSync(join(directory(wsId), '.nerith/sessions', `${resumeId}.json`), JSON.stringify(dossier, null, 2));
      failures[resumeId] = 0;
    }
    // Twelve events for each run, eight of them tool turns, which agrees with the `toolCalls: 8`
    // of its task.
    for (const type of [
      'session.born',
      'runtime.started',
      ...Array<string>(8).fill('runtime.turn.tool'),
      'runtime.turn.text',
      'runtime.stopped',
    ]) {
      // Counts on across all runs and does not begin anew for each, so the numbers are unique and
      // rising in the whole file.
      seq += 1;
      activity.add({ seq, ts: startedAt + seq, type, payload: { ...about, ...(type === 'runtime.turn.text' && { text: prose(900) }) } });
    }
    for (let call = 0; call < 3; call += 1) {
      const name = ['getQuote', 'grepRss', 'issueShow'][call]!;
      toolCalls.add({
        seq: run * 3 + call + 1,
        id: `${taskId}-${call}`,
        sessionId: resumeId,
        name,
        input: {},
        output: prose(200),
        status: 'ok',
        durationMs: 9,
        timestamp: startedAt,
      });
    }
    executions.add({
      workspaceId: wsId,
      resumeId,
      recordId,
      agent: 'claude',
      taskId,
      surface: 'headless',
      intent: 'fresh',
      origin: { kind: 'schedule', entry: 'issue-run', workspaceId: wsId, issueId: issue.id },
      configuration: { credentialSource: 'native' },
      executionId: `execution-${run}`,
      phase: 'ended',
      requestedAt: startedAt,
      startedAt,
      finishedAt,
      events: [
        { phase: 'starting', at: startedAt },
        { phase: 'running', at: startedAt },
        { phase: 'ended', at: finishedAt, reason: 'done' },
      ],
    });
    const origin = { kind: 'session', ...target, execution: { kind: 'headless', taskId } };
    if (run % 5 === 0)
      provenance.add({
        id: `act-${run}`,
        artifact: { kind: 'issue', workspaceId: wsId, issueId: issue.id },
        action: 'updated',
        origin,
        at: finishedAt,
      });
    // Every fourth run was also asked for in a conversation. The question and the answer are
    // separate records, tied together by the `taskId` in `event`.
    if (run % 4 === 0) {
      const event = { schemaVersion: 1, taskId };
      conversations.add({
        ...event,
        eventId: `asked-${run}`,
        type: 'conversation.dispatched',
        at: startedAt,
        source: { kind: 'human' },
        target,
        requestedTarget: { kind: 'workspace', workspaceId: wsId },
        resolution: { mode: 'reconstructed', reason: 'explicit-workspace' },
        prompt: { original: prose(300), delivered: prose(300), mode: 'plain' },
      });
      conversations.add({
        ...event,
        eventId: `answered-${run}`,
        type: 'conversation.completed',
        at: finishedAt,
        status: 'done',
        assistantText: prose(900),
        durationMs: 60_000,
      });
    }
  }
  // Can be written only after the loop, which has entered each Session in `failures` with a count
  // of zero.
  writeFile(state('session-executions.json.admission.json'), JSON.stringify({ version: 1, cooldownSeconds: 600, blocks: [], failures }));

  const inbox = lines(join(home, 'data/inbox/entries.jsonl'));
  const reports = years * YEAR.reports;
  const read: Record<string, number> = {};
  for (let report = 0; report < reports; report += 1) {
    const ts = Math.round(began + (report / reports) * YEAR_MS * years);
    inbox.add({
      workspaceId: WORKSPACES[report % 5],
      workspaceLabel: WORKSPACES[report % 5],
      body: `# Report ${report}\n\n${prose(3000)}`,
      id: `report-${report}`,
      ts,
    });
    // Leaves the last thirty reports unread. At 0.1 years, 460 of 490 are read, while a home with
    // fewer than thirty reports has none that are.
    if (report < reports - 30) read[`report-${report}`] = ts;
  }
  writeFile(join(home, 'data/inbox/read-state.json'), JSON.stringify({ version: 1, read }, null, 2));
  const news = lines(join(home, 'data/news-collector/news.jsonl'));
  for (let item = 0; item < years * YEAR.news; item += 1) {
    const ts = Math.round(began + (item / (years * YEAR.news)) * YEAR_MS * years);
    news.add({
      seq: item + 1,
      ts,
      pubTs: ts,
      dedupKey: `https://news.example/${item}`,
      title: `Item ${item}`,
      content: prose(700),
      metadata: { source: 'ecb' },
    });
  }
  // Needed for whole files: closing writes the records still held back and, for the lists, the
  // brackets at the end.
  for (const file of [tasks, identities, ...rosters.values(), provenance, activity, conversations, executions, toolCalls, inbox, news])
    file.close();
}

/** The paper account of such a home, with the orders of those years in its ledger. */
export async function writePaperAccount(home: string, years: number): Promise<string> {
  const id = 'paper';
  await writeUTAsConfig(() => [utaConfigSchema.parse({ id, presetId: 'mock-simulator' })], home);
  const past = simulatedLedger(new MockBroker());
  // Real pushes against a mock broker, so the ledger is built by the code that keeps it rather
  // than imitated. The count is checked after each push until it reaches 4000 for a year.
  while (past.commitCount < years * YEAR.commits) await pushAll(past, placeOperation('BUY', 1));
  // With no years there is no ledger to write, and the account is left without a commit file.
  if (past.commitCount > 0) await writeJson(join(accountDir(id, home), 'commit.json'), past.exportState());
  return id;
}

function writeFile(path: string, content: string): void {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, content);
}

/** A file that is written in few large pieces. */
class Writer {
  readonly #file: number;
  /**
   * Pieces not yet on disk. They are lost if `close` is not called.
   */
  #pending: string[] = [];

  constructor(path: string) {
    mkdirSync(join(path, '..'), { recursive: true });
    this.#file = openSync(path, 'w');
  }

  write(text: string): void {
    this.#pending.push(text);
    // Counts pieces, not bytes. With hundreds of thousands of records, one system call for each
    // would dominate the time.
    if (this.#pending.length >= 500) this.#flush();
  }

  close(): void {
    // Before the file is closed, because the last batch is rarely a full 500.
    this.#flush();
    closeSync(this.#file);
  }

  #flush(): void {
    writeSync(this.#file, this.#pending.join(''));
    this.#pending = [];
  }
}

function lines(path: string) {
  const file = new Writer(path);
  // `JSON.stringify` escapes line breaks inside strings, so each record takes exactly one line.
  return { add: (record: object) => file.write(`${JSON.stringify(record)}\n`), close: () => file.close() };
}

/** A file that older releases wrote whole. */
function jsonList(path: string, version: number, key: string) {
  const file = new Writer(path);
  let isFirst = true;
  // The head is written at once and the records follow as they come, so a list of many thousands
  // never has to be held in memory as a whole.
  file.write(`{\n  "version": ${version},\n  "${key}": [`);
  return {
    add(record: object) {
      // The comma goes before each record except the first, so none trails at the end. Indenting
      // by four more gives the layout of a file printed whole, and it cannot alter a string, since
      // JSON holds no raw line breaks in them.
      file.write(`${isFirst ? '' : ','}\n    ${JSON.stringify(record, null, 2).replaceAll('\n', '\n    ')}`);
      isFirst = false;
    },
    close() {
      // Also right for a list without records, which becomes an empty array.
      file.write('\n  ]\n}');
      file.close();
    },
  };
}
