import { useQuery } from '@tanstack/preact-query';
import type { OfficeBubble } from '../../../src/workspaces/office/floor.ts';
import type { projectOffice } from '../../../src/workspaces/office/rooms.ts';
import { every, get, SOON } from '../api.ts';

type Floor = NonNullable<Awaited<ReturnType<typeof projectOffice>>>;
export type Office = Floor['offices'][number];
export type Worker = Office['employees'][number];

export const useFloor = () => useQuery({ queryKey: ['floor'], queryFn: () => get<Floor>('/office/floor'), refetchInterval: every(SOON) });

export const moods: Record<Worker['mood'], string> = {
  idle: 'at rest',
  working: 'at work',
  talking: 'writing',
  failed: 'has failed',
  waiting: 'waits',
  review: 'is done',
};

export function bubbleWords(bubble: OfficeBubble | null): string | undefined {
  if (bubble === null) return undefined;
  return bubble.kind === 'tool' ? `uses ${bubble.name}` : bubble.kind === 'rejected' ? 'was refused' : bubble.text;
}
