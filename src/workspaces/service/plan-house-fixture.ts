// A plan that buys, its owner, who speaks through every door, and agents that end as a test says. All else is as in the running system.
import { writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect } from 'vitest';
import { headlessService, scriptedAdapter } from '#test/headless-service.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { createWorkspaceConversationControl, type ConversationAskInput } from '../conversation-control.ts';
import { RUNTIME_STOP } from '../headless/run-failure.ts';
import { dispatchIssueCommentReply } from '../issues/comment-reply.ts';
import { issueAssigneeResumeId } from '../issues/issue-assignee.ts';
import { updateIssueFields } from '../issues/issue-changes.ts';
import { appendIssueComment, updateIssueCommentDelivery } from '../issues/issue-comments.ts';
import { createIssueDiscussion } from '../issues/issue-discussion.ts';
import { readIssue } from '../issues/workspace-issues.ts';
import { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import { ScheduleScanner } from '../schedule/schedule-scanner.ts';
import { createIssueHooks, createIssueRuns } from './issue-hooks.ts';
import { askAgain, reportUnbegunRuns, settleOpenQuestions, tellIfUnread } from './open-questions.ts';

const MINUTE = 60_000;
const PERIOD_MS = 240 * MINUTE;

let ahead = 0;
const RealDate = Date;
/** Time goes on by itself, and by as much more as the house lets pass. To be put in the place of `Date`. */
export class MovedDate extends RealDate {
  constructor(...given: []) {
    super(...(given.length === 0 ? ([MovedDate.now()] as unknown as []) : given));
  }
  static override now = () => RealDate.now() + ahead;
}

const ends = { well: 'echo Done', fails: 'exit 1', empty: 'exit 0' };
export type End = keyof typeof ends;

/** What an agent was given, and how it ended. */
export interface Turn {
  taskId: string;
  resumeId: string;
  at: number;
  /** Infinite while it goes on. */
  endedAt: number;
  end: End;
  prompt: string;
  /** Of the plan. */
  isRun: boolean;
  /** By one of the agents that the plan gets anew for each run. */
  isOfMany: boolean;
  /** What the plan said then. */
  task: string;
}

export const doors = ['comment', 'page', 'report', 'phone'] as const;
type Door = (typeof doors)[number];
export interface Word {
  text: string;
  door: Door;
  at: number;
}

export const planActs = [
  ...doors.map((door) => `say it: ${door}` as const),
  'the plan is due',
  'run now',
  'write the task anew',
  'assign @new-each-run',
  'assign @new-then-resume',
  'assign the last agent',
  'switch it off and on',
  'open the chat',
  'close the chat',
  'the next turn takes long',
  'the long turn ends',
  'restart',
] as const;
export type PlanAct = (typeof planActs)[number];
type SilentAct = Exclude<PlanAct, `say it: ${Door}`>;

type Runtime = Awaited<ReturnType<typeof openRuntime>>;

/** Keeps the promise in the set until it settles. */
const within = <T>(set: Set<unknown>, promise: Promise<T>): Promise<T> => {
  set.add(promise);
  const isOver = () => void set.delete(promise);
  promise.then(isOver, isOver);
  return promise;
};

interface Holds {
  /** A turn goes on until the test ends it. */
  isLong: () => boolean;
  /** The owner has a Session open. */
  isOpen: () => boolean;
}

/** The runtime in this home, after what follows its start. */
async function openRuntime(root: string, trader: CliAdapter, { isLong, isOpen }: Holds, note: (line: string) => void) {
  const service = await headlessService(root);
  service.adapters.register(trader);
  const { headlessTasks, registry, log, executions, tellOwner } = service;
  /** What was asked and hasn't begun, and of that, what has got as far as its agent's queue. */
  const [unbegun, queued, claims] = [new Set<unknown>(), new Set<unknown>(), new Set<unknown>()];
  const follow = (promise: Promise<unknown>): void =>
    void within(unbegun, promise).catch((error: Error) => note(`  refused: ${error.message}`));
  const dispatches: typeof service.dispatches = {
    ...service.dispatches,
    dispatch: (request) => within(queued, service.dispatches.dispatch(request)),
  };
  const stores = { ...service, dispatches, headlessLogsDir: `${root}/state/headless-logs` };
  await settleOpenQuestions(stores);
  const hooks = createIssueHooks(stores);
  const latestRun = (workspaceId: string, issueId: string) => headlessTasks.latestScheduled({ workspaceId, issueId }, Date.now());
  const scanner = new ScheduleScanner({
    registry,
    log,
    tellOwner,
    ...hooks,
    markers: await ScheduleMarkerStore.load({ path: `${root}/state/markers.json`, latestRun, log }),
    claimFreshSession: (claim) => within(claims, hooks.claimFreshSession(claim)),
  });
  const clock = { ...systemClock, after: (ms: number, task: () => void) => systemClock.after(ms / 100, task) }; // pages wait for 3 seconds
  const conversation = createWorkspaceConversationControl({
    service: {
      ...stores,
      resolveHeadlessDefaultAgentId: async () => trader.id,
      resolveOrCreateChatWorkspace: async () => ({ ok: true, workspace: registry.get('lab')! }),
      replyToIssue: (request) => scanner.runIssueComment(request),
    },
    home: root,
    log,
    clock,
  });
  const connector = { sendOwnerMessage: async () => undefined };
  const issueDiscussion = createIssueDiscussion({ ...stores, conversation, connector, clock });

  let endedCount = headlessTasks.count();
  /** Settles when all that can go on has done so. */
  const quiet = async () => {
    await delay(1);
    await eventually(() => {
      endedCount += service.logged().filter(({ msg }) => msg === 'dispatch.completed').length;
      const waiting = executions.takeovers.list().filter(({ state }) => state === 'pending' || state === 'waiting-idle');
      const isHeld = waiting.every(({ blocker }) => blocker !== undefined); // what nothing holds is just about to begin
      const isWaiting =
        queued.size === waiting.length && unbegun.size <= queued.size && isHeld && (queued.size === 0 || isLong() || isOpen());
      expect([isWaiting, claims.size, headlessTasks.count() - endedCount]).toEqual([true, 0, Number(isLong())]);
    });
    await delay(1);
  };
  const cutOff = { ...stores, issueDiscussion, conversation };
  for (const words of service.ownerWords.takeUnasked()) follow(askAgain(words, cutOff));
  follow(reportUnbegunRuns(executions.takeovers.cutOff, cutOff));
  await quiet();
  return { ...stores, scanner, conversation, issueDiscussion, issueRuns: createIssueRuns({ ...stores, scanner }), follow, quiet };
}

const issueFile = (settings: string, what: string) => `---\ntitle: T\n${settings}\n---\n\n${what}\n`;
const byOwner = { kind: 'human' } as const;

export class PlanHouse {
  readonly turns: Turn[] = [];
  readonly words: Word[] = [];
  /** When the owner has written the task anew. */
  readonly changes: { at: number }[] = [];
  /** All that has happened, for whoever reads of a fault. */
  readonly history: string[] = [];
  readonly #home: Awaited<ReturnType<typeof tempHome>>;
  readonly #mishap: { turn: number; end: End };
  #runtime!: Runtime;
  /** What the owner has read where he wrote. */
  readonly #told: string[] = [];
  /** Of the runtimes before a restart. */
  #earlierNews: string[] = [];
  #task = 'Buy for 0.';
  #dueAt = 0;
  /** The schedule has begun a run, which may wait for its agent. */
  #isFiring = false;
  #isNextLong = false;
  /** Of the turns, those that the history has. */
  #notedCount = 0;
  /** The turn that goes on until `finish`. */
  #long: Turn | undefined;
  /** Closes the Session that the owner has open. */
  #close: (() => Promise<void>) | undefined;

  private constructor(home: Awaited<ReturnType<typeof tempHome>>, mishap: { turn: number; end: End }) {
    this.#home = home;
    this.#mishap = mishap;
  }

  /** The turn of that number ends so, all others well. */
  static async open(mishap: { turn: number; end: End }): Promise<PlanHouse> {
    const home = await tempHome({
      'lab/.nerith/issues/chat.md': issueFile('connectorDesk: telegram', 'Answer.'),
      'desk/.nerith/issues/plan.md': issueFile('when: { kind: every, every: 4h }\nagent: trader\nassignee: "@new-each-run"', 'Buy for 0.'),
    });
    const house = new PlanHouse(home, mishap);
    await house.#start();
    const { adapters, registry, scanner } = house.#runtime;
    const phoneAgent = await house.#runtime.dispatch('Hello', { adapter: adapters.resolve('trader'), workspace: registry.get('lab')! });
    await house.#runtime.quiet();
    await updateIssueFields(home.path('lab'), 'chat', { assignee: `@${phoneAgent.resumeId}` });
    await scanner.scan();
    await house.#runtime.quiet();
    return house;
  }

  async #start(): Promise<void> {
    const trader: CliAdapter = {
      ...scriptedAdapter('trader'),
      composeHeadlessCommand: (_, { env }, prompt) => this.#begin(env['VD_RUN_ID']!, env['BRIVORA_RESUME_ID']!, prompt),
    };
    const holds = { isLong: () => this.#long !== undefined, isOpen: () => this.#close !== undefined };
    this.#runtime = await openRuntime(this.#home.root, trader, holds, (line) => this.history.push(line));
  }

  #begin(taskId: string, resumeId: string, prompt: string): string[] {
    const trigger = this.#runtime.headlessTasks.get(taskId)?.trigger;
    const isRun = trigger !== undefined;
    const at = Date.now();
    const end = this.turns.length === this.#mishap.turn ? this.#mishap.end : 'well';
    const isLong = this.#isNextLong;
    const turn = { taskId, resumeId, at, endedAt: isLong ? Infinity : at, end, prompt, isRun, isOfMany: isRun && !trigger.hasOwnSession };
    this.turns.push({ ...turn, task: this.#task });
    if (isRun && at >= this.#dueAt) this.#dueAt = at + PERIOD_MS;
    if (isLong) this.#long = this.turns.at(-1);
    this.#isNextLong = false;
    const wait = isLong ? `until [ -e ${this.#home.path(taskId)} ]; do sleep 0.01; done;` : '';
    return ['sh', '-c', `echo session: n-${resumeId}; ${wait} ${ends[end]}`];
  }

  #lastRun(): Turn | undefined {
    return this.turns.findLast(({ isRun, end, endedAt }) => isRun && end === 'well' && endedAt < Infinity);
  }

  async #assignee(): Promise<string | undefined> {
    return issueAssigneeResumeId((await readIssue(this.#home.path('desk'), 'plan'))!.assignee);
  }

  #change(fields: object) {
    return this.#runtime.tracker.change({ workspaceId: 'desk', origin: byOwner }, () =>
      updateIssueFields(this.#home.path('desk'), 'plan', fields),
    );
  }

  #ask(prompt: string, question: Pick<ConversationAskInput, 'target' | 'subject'>): void {
    const { conversation, follow } = this.#runtime;
    follow(tellIfUnread(conversation.askOnce({ prompt, ...question }), (text) => this.#told.push(text), prompt));
  }

  readonly #saying: Record<Door, (text: string) => Promise<void>> = {
    comment: async (text) => {
      const workspace = this.#runtime.registry.get('desk')!;
      const post = { workspace, issueId: 'plan', author: 'human', text, origin: byOwner, source: byOwner };
      const posted = await this.#runtime.issueDiscussion.post(post);
      if (!posted.ok || posted.delivery.status === 'failed') this.#told.push(text);
    },
    page: async (text) => {
      const owner = await this.#assignee();
      const subject = { kind: 'issue', workspaceId: 'desk', issueId: 'plan' } as const;
      if (owner === undefined) this.#ask(text, { target: { ...subject, action: 'created' }, subject: { ...subject, relation: 'creator' } });
      else this.#ask(text, { target: { kind: 'resume', resumeId: owner }, subject: { ...subject, relation: 'owner' } });
    },
    report: async (text) => {
      const { resumeId, taskId } = this.#lastRun()!;
      this.#ask(text, { target: { kind: 'resume', resumeId }, subject: { kind: 'inbox', entryId: taskId, issueId: 'plan' } });
    },
    phone: async (text) => {
      const { registry, conversation, follow } = this.#runtime;
      const workspace = registry.get('lab')!;
      const saved = await appendIssueComment(workspace.dir, 'chat', 'human', text, { via: 'telegram' });
      if (!saved.ok) throw new Error('The message was not saved.');
      const answer = async () => {
        const reply = await dispatchIssueCommentReply({ conversation, workspace, ...saved, source: byOwner });
        if (reply.status === 'failed') this.#told.push(text);
        if (reply.status !== 'not_requested') await updateIssueCommentDelivery(workspace.dir, 'chat', saved.comment.id, reply.delivery);
      };
      follow(answer());
    },
  };

  readonly #acts: Record<SilentAct, () => unknown> = {
    'the plan is due': async () => {
      ahead += Math.max(0, this.#dueAt - Date.now());
      const { scanner, follow } = this.#runtime;
      await scanner.scan({ waitForDispatch: false });
      if (this.#isFiring) return;
      this.#isFiring = true;
      follow(scanner.waitForDispatches().finally(() => (this.#isFiring = false)));
    },
    'run now': () => this.#runtime.follow(this.#runtime.issueRuns.runNow('desk', 'plan')),
    'write the task anew': async () => {
      this.#task = `Buy for ${this.changes.length + 1}.`;
      await this.#change({ what: this.#task });
      this.changes.push({ at: Date.now() });
    },
    'assign @new-each-run': () => this.#change({ assignee: '@new-each-run', agent: 'trader' }),
    'assign @new-then-resume': () => this.#change({ assignee: '@new-then-resume', agent: 'trader' }),
    'assign the last agent': () => this.#lastRun() && this.#change({ assignee: `@${this.#lastRun()!.resumeId}`, agent: null }),
    'switch it off and on': async () => {
      for (const status of ['canceled', 'todo']) {
        await this.#change({ status });
        await this.#runtime.scanner.scan({ waitForDispatch: false });
      }
      this.#dueAt = Date.now() + PERIOD_MS;
    },
    'open the chat': async () => {
      const resumeId = (await this.#assignee()) ?? this.#lastRun()?.resumeId;
      if (this.#close !== undefined || this.#long !== undefined || resumeId === undefined) return;
      const { sessionRegistry, executions } = this.#runtime;
      const session = { workspaceId: 'desk', recordId: sessionRegistry.findByResumeId('desk', resumeId)!.id, resumeId };
      this.#close = await executions.takeovers.acquire(session, { kind: 'user', entry: 'session-resume' }, 60);
    },
    'close the chat': async () => {
      const close = this.#close;
      this.#close = undefined;
      await close?.();
    },
    'the next turn takes long': () => void (this.#isNextLong = this.#long === undefined && this.#close === undefined),
    'the long turn ends': async () => {
      if (this.#long === undefined) return;
      await writeFile(this.#home.path(this.#long.taskId), '');
      this.#long.endedAt = Date.now();
      this.#long = undefined;
    },
    restart: async () => {
      const { scanner, executions, dispatches } = this.#runtime;
      await Promise.all([scanner.stop(), executions.stopAll(RUNTIME_STOP)]);
      await Promise.all([scanner.waitForDispatches(), dispatches.waitUntilSettled()]);
      await executions.close();
      this.#earlierNews = this.news;
      if (this.#long !== undefined) Object.assign(this.#long, { end: 'fails', endedAt: Date.now() });
      [this.#long, this.#close] = [undefined, undefined];
      await this.#start();
    },
  };

  /** Lets some minutes pass, has this happen, and waits for all that follows at once. */
  async act(minutes: number, act: PlanAct): Promise<void> {
    ahead += minutes * MINUTE;
    const door = doors.find((one) => act === `say it: ${one}`);
    if (door === undefined) {
      this.history.push(act);
      await this.#acts[act as SilentAct]();
    } else if (door !== 'report' || this.#lastRun() !== undefined) {
      const text = `Word ${this.words.length}.`;
      this.history.push(`${text} (${door})`);
      this.words.push({ text, door, at: Date.now() });
      await this.#saying[door](text);
    }
    await this.#runtime.quiet();
    for (const { isRun, resumeId, end, prompt } of this.turns.slice(this.#notedCount))
      this.history.push(`  ${isRun ? 'run' : 'turn'} of ${resumeId}, ends ${end}:\n${prompt.replace(/^/gm, '      | ')}`);
    this.#notedCount = this.turns.length;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#runtime.executions.stopAll('test-over');
    await this.#runtime.dispatches.waitUntilSettled();
    await this.#home[Symbol.asyncDispose]();
  }

  /** What the owner was told: where he wrote, in his Inbox, and of what he wrote in his chat there. */
  get news(): string[] {
    const { reports, sent } = this.#runtime;
    const failed = sent.filter(({ phase, text = '' }) => phase === 'failed' || text.includes('gave no answer'));
    const ofChat = failed.flatMap(({ conversationId }) => this.turns.find(({ taskId }) => taskId === conversationId)?.prompt ?? []);
    return [...this.#earlierNews, ...this.#told, ...reports, ...ofChat];
  }
}
