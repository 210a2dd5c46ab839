import { useQuery } from '@tanstack/preact-query';
import type { DiscoveredModel } from '../../../src/ai-providers/model-semantics.ts';
import type { BuiltinPreset } from '../../../src/ai-providers/provider-presets.ts';
import type { RuntimeReadinessSnapshot } from '../../../src/workspaces/headless/runtime-readiness.ts';
import type { publicCredential } from '../../../src/webui/routes/credentials.ts';
import type { OnboardingMock } from '../../../src/webui/onboarding-mock.ts';
import { every, get, SOON } from '../api.ts';
import { useGet } from '../use-get.ts';

export type StoredCredential = ReturnType<typeof publicCredential>;

export const useCredentials = () =>
  useQuery({
    queryKey: ['credentials'],
    queryFn: () => get<{ credentials: StoredCredential[] }>('/config/credentials'),
    select: ({ credentials }) => credentials,
  });

/** The stored keys that an agent can work with. */
export const useAgentCredentials = (agent: string) =>
  useGet<{ credentials: Pick<StoredCredential, 'slug' | 'label'>[] }>(
    ['credentials', agent],
    `/workspaces/credentials?agent=${encodeURIComponent(agent)}`,
  ).data?.credentials;

export type KeyPreset = BuiltinPreset & Required<Pick<BuiltinPreset, 'setup'>>;

interface Presets {
  /** The kinds of access that go by a key. */
  presets: KeyPreset[];
  /** What the form starts with when the first steps are tried without a vendor's account. */
  trial?: OnboardingMock;
}

export const useAiPresets = () =>
  useQuery({
    queryKey: ['ai-presets'],
    queryFn: () => get<{ presets: BuiltinPreset[]; trial?: OnboardingMock }>('/config/presets'),
    select: ({ presets, trial }): Presets => ({
      presets: presets.filter((preset): preset is KeyPreset => preset.setup !== undefined),
      ...(trial && { trial }),
    }),
    staleTime: Infinity,
    refetchInterval: false,
  });

export type ModelList = { models: readonly DiscoveredModel[] };

export const useReadiness = () =>
  useGet<RuntimeReadinessSnapshot>(['readiness'], '/agent-runtimes/readiness', { refetchInterval: every(SOON) });
