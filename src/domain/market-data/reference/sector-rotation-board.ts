import type { HubBoard } from '../hub.ts';
import type { ReferenceBoard } from './reference-board.ts';

export interface RotationSources {
  hubBoard: HubBoard;
  /** Computes the rotation here. */
  fetchRotation: () => Promise<{ asOf: string }>;
}

/** The hub's rotation board, else one made here from the bars of `provider`. */
export async function sectorRotationBoard({ hubBoard, fetchRotation }: RotationSources, provider: string): Promise<ReferenceBoard> {
  const finished = await hubBoard('rotation');
  if (finished !== null) return finished;
  const rotation = await fetchRotation();
  return { ...rotation, meta: { provider, asOf: rotation.asOf, origin: 'local' } };
}
