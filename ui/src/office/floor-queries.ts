import type { OfficeBubble } from '../../../src/workspaces/office/floor.ts';
import type { projectOffice } from '../../../src/workspaces/office/rooms.ts';
import { every, SOON } from '../api.ts';
import { useGet } from '../use-get.ts';
import { plain } from '@corvask/base/plain-words.ts';

type Floor = NonNullable<Awaited<ReturnType<typeof projectOffice>>>;
export type Office = Floor['offices'][number];
export type Worker = Office['employees'][number];

export const floorKey = ['floor'];

const IDLE_REFRESH_MS = 30_000;

/** Read seldom while all agents rest. A part of the page that learns of news or of an agent at work has `floorKey` read anew. */
export const useOfficeFloor = () =>
  useGet<Floor>(floorKey, '/office/floor?brief=1', {
    refetchInterval: (query) => every(query.state.data?.offices.some(isBusy) ? SOON : IDLE_REFRESH_MS)(query),
  });

const isBusy = ({ employees }: Office): boolean =>
  employees.some(({ mood }) => mood === 'working' || mood === 'talking' || mood === 'review');

export const moodWords: Record<Worker['mood'], string> = {
  idle: 'at rest',
  working: 'at work',
  talking: 'writing',
  failed: 'has failed',
  waiting: 'waits',
  review: 'is done',
};

/** What agents at work wait for, such as an AI provider. Only those say something while they work. */
export const agentWaits = (floor: Floor | undefined): string[] => [
  ...new Set(
    (floor?.offices ?? []).flatMap(({ employees }) =>
      employees.flatMap(({ mood, bubble }) => (mood === 'working' && bubble?.kind === 'text' ? bubble.text : [])),
    ),
  ),
];

export function bubbleWords(bubble: OfficeBubble | null): string | undefined {
  if (bubble === null) return undefined;
  if (bubble.kind === 'tool') return `uses ${bubble.name}`;
  if (bubble.kind === 'rejected') return 'was refused';
  return bubble.kind === 'error' ? plain(bubble.text) : bubble.text;
}
