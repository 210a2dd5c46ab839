import type { WorkspaceRuntimeMode, WorkspaceRuntimePreference } from '../../../src/workspaces/sessions/runtime-settings.ts';
import { Select } from '../fields.tsx';
import { enteredText } from '../schema-fields.tsx';
import { useAgentCredentials } from '../settings/credential-queries.ts';
import type { Workspace } from './workspace-queries.ts';

type Accesses = Record<string, WorkspaceRuntimePreference>;

/** The stored keys that the agents of a workspace start with: those chosen in its settings, else those used last. */
export function credentialsInUse({
  runtimeSettings,
}: Pick<Workspace, 'runtimeSettings'>): { mode: WorkspaceRuntimeMode; agent: string; slug: string }[] {
  return (['interactive', 'headless'] as const).flatMap((mode) => {
    const { agents = {}, recent } = runtimeSettings?.runtime[mode] ?? {};
    return Object.entries<Accesses[string]>({ ...recent?.agents, ...agents }).flatMap(([agent, access]) =>
      access.accessMode === 'vault' ? [{ mode, agent, slug: access.credentialSlug }] : [],
    );
  });
}

const fieldName = (agent: string): string => `access ${agent}`;

/** Asks what an agent is to work with whose key was deleted. Until then it refuses to start and takes no other account. */
export function MissingAccess({ agent, name, slug }: { agent: string; name: string; slug: string }) {
  const usableCredentials = useAgentCredentials(agent) ?? [];
  return (
    <Select
      label={`${name} cannot start here: its key “${slug}” was deleted. It is to work with`}
      name={fieldName(agent)}
      required
      empty="Choose…"
      of={[['native', 'its own login'], ...usableCredentials.map(({ slug: other, label = other }) => [`vault:${other}`, label] as const)]}
    />
  );
}

/** The accesses that were chosen in place of missing ones. */
export function enteredAccesses(form: HTMLFormElement, agents: readonly string[]): Accesses {
  return Object.fromEntries(
    agents.map((agent) => {
      const chosen = enteredText(form, fieldName(agent));
      return [
        agent,
        chosen === 'native' ? { accessMode: 'native' } : { accessMode: 'vault', credentialSlug: chosen.slice('vault:'.length) },
      ];
    }),
  );
}
