// Each workspace as a room, with its Sessions at their desks. The activity journal tells what each of them is doing.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { ActivityEvent } from '../activity-journal.ts';

/** How long a finished run is shown for review, and how long a conversation seems to go on after its last event. */
const HOLD_MS = 30_000;

/** For the interface, which gets it with every floor. */
export const OFFICE_CONFIG = {
  workspaceSleepAfterMs: 3 * 86_400_000,
  harnessMinimumVisibleGroups: { chat: 1, verdane: 1, prediction: 1, other: 0 },
};

export type OfficeMood = 'idle' | 'working' | 'talking' | 'failed' | 'waiting' | 'review';

export type OfficeBubble =
  | { kind: 'tool'; name: string }
  | { kind: 'text'; text: string }
  | { kind: 'error'; text: string }
  /** A question to this Session was refused. */
  | { kind: 'rejected' };

export interface OfficeRosterEntry {
  resumeId: string;
  agent: string;
  name: string;
  title?: string | undefined;
  displayName?: string | undefined;
  sessionRecordId?: string | undefined;
  presence?: 'archived' | 'deleted' | undefined;
  lifecycle: 'active' | 'retired';
  /** Whether a process of the Session runs now. */
  active: boolean;
  /** Whether a turn is under way; unknown for the past. */
  atWork?: boolean | undefined;
  lastInteractionAt: number;
}

interface OfficeEmployeeState {
  mood: OfficeMood;
  bubble: OfficeBubble | null;
  surface?: string | undefined;
  lastSeq: number;
  lastTs: number;
}

const NO_ACTIVITY: OfficeEmployeeState = { mood: 'idle', bubble: null, lastSeq: 0, lastTs: 0 };

/** The floor of one workspace at `now`. The events come in the order in which they happened. */
export function projectOfficeFloor(
  workspaceId: string,
  roster: readonly OfficeRosterEntry[],
  events: readonly ActivityEvent[],
  now: number,
) {
  const activities = new Map<string, OfficeEmployeeState>();
  for (const event of events) {
    const resumeId = text(event.payload['resumeId']);
    if (event.payload['workspaceId'] !== workspaceId || resumeId === undefined) continue;
    activities.set(resumeId, applyEvent(activities.get(resumeId) ?? NO_ACTIVITY, event, now));
  }
  const employees = roster.filter(isOnOfficeFloor).map((entry) => {
    const { resumeId, agent, name, title, displayName, sessionRecordId, active, atWork } = entry;
    const { mood, bubble, surface, lastSeq, lastTs } = settleInteractiveActivity(activities.get(resumeId) ?? NO_ACTIVITY, now, atWork);
    return {
      resumeId,
      agent,
      name,
      ...filledMembers({ title, displayName, sessionRecordId, surface }),
      mood,
      awake: active,
      bubble,
      lastSeq,
      lastInteractionAt: Math.max(entry.lastInteractionAt, lastTs),
    };
  });
  const lastInteractionAt = Math.max(0, ...employees.map((employee) => employee.lastInteractionAt));
  const isOfficeWorkspaceSleeping = lastInteractionAt === 0 || now - lastInteractionAt >= OFFICE_CONFIG.workspaceSleepAfterMs;
  return { workspaceId, lastInteractionAt, sleeping: isOfficeWorkspaceSleeping, employees };
}

const isOnOfficeFloor = ({ lifecycle, presence }: OfficeRosterEntry): boolean => lifecycle !== 'retired' && presence === undefined;

const applyEvent = (before: OfficeEmployeeState, event: ActivityEvent, now: number): OfficeEmployeeState => ({
  ...before,
  surface: text(event.payload['surface']) ?? before.surface,
  ...moodAndBubble(event, now),
  lastSeq: event.seq,
  lastTs: event.ts,
});

/** Undefined for events that say nothing of what the Session does. */
function moodAndBubble({ type, ts, payload }: ActivityEvent, now: number): Pick<OfficeEmployeeState, 'mood' | 'bubble'> | undefined {
  switch (type) {
    case 'runtime.started':
      return { mood: payload['surface'] === 'headless' ? 'working' : 'idle', bubble: null };
    case 'runtime.turn.tool': {
      const name = text(payload['toolName']);
      return { mood: payload['toolStatus'] === 'failed' ? 'failed' : 'working', bubble: name ? { kind: 'tool', name } : null };
    }
    case 'runtime.turn.waiting':
      return { mood: 'working', bubble: speechBubble('text', payload['text']) };
    case 'runtime.turn.text':
      return { mood: 'talking', bubble: speechBubble('text', payload['text']) };
    case 'runtime.turn.error':
    case 'runtime.spawn_failed':
      return { mood: 'failed', bubble: speechBubble('error', payload['message']) ?? speechBubble('error', payload['error']) };
    case 'runtime.rejected':
      return { mood: 'waiting', bubble: { kind: 'rejected' } };
    case 'runtime.stopped': {
      const { status, error, assistantText } = payload;
      if (status === 'failed') return { mood: 'failed', bubble: speechBubble('error', error) };
      if (status === 'done' && now - ts < HOLD_MS) return { mood: 'review', bubble: speechBubble('text', assistantText) };
      return { mood: 'idle', bubble: null };
    }
    default:
      return undefined;
  }
}

/** Corrects the mood where events are missing: for turns in a chat, and for the end of turns in a terminal or with the runtime. */
function settleInteractiveActivity(activity: OfficeEmployeeState, now: number, atWork: boolean | undefined): OfficeEmployeeState {
  const { surface, mood, lastTs } = activity;
  const isBusy = mood === 'working' || mood === 'talking';
  if (atWork && !isBusy) return { ...activity, mood: 'working', bubble: null };
  const isOver = isBusy && !atWork && (surface === 'headless' ? atWork === false : now - lastTs >= HOLD_MS);
  return isOver ? { ...activity, mood: 'idle', bubble: null } : activity;
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined);

function speechBubble(kind: 'text' | 'error', value: unknown): OfficeBubble | null {
  const words = text(value);
  return words === undefined ? null : { kind, text: words };
}
