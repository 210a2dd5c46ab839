import { Answer } from '../answer.tsx';
import { StudioFrame } from '../conversation/studio.tsx';
import { useGet } from '../use-get.ts';
import type { Workspace } from './workspace-queries.ts';

/** The names of what a workspace brings along to be opened in a frame. */
export const useSurfaces = (id: string) =>
  useGet<{ capabilities: string[] }>(['surfaces', id], `/harness-surfaces/${id}`, { refetchInterval: false });

export const Surfaces = ({ workspace: { id } }: { workspace: Workspace }) => (
  <Answer of={useSurfaces(id)}>
    {({ capabilities }) => capabilities.map((capability) => <StudioFrame key={capability} workspaceId={id} capability={capability} />)}
  </Answer>
);
