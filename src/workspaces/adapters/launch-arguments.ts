// What the command lines of the agents have in common.
import type { AdapterLaunchContext, SessionRuntimeProjection } from '../cli-adapter.ts';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';

/** The variable that holds the key of a Session's own credential, for programs that can be told where to look for it. */
export const SESSION_KEY_VARIABLE = 'BRIVORA_SESSION_KEY';

/** Goes on with the last session of the directory, or with the one whose id is the value of `option`. */
export function resumeArgs({ resume }: AdapterLaunchContext, option: string): string[] {
  if (resume === undefined) return [];
  return resume === 'last' ? ['--continue'] : [option, resume.agentSessionId];
}

export const modelArgs = ({ model, reasoningEffort }: SessionRuntimeBinding): string[] => [
  ...(model ? ['--model', model] : []),
  ...(reasoningEffort ? ['--effort', reasoningEffort] : []),
];

/** Throws when the program does not know the Session's effort. */
export function assertEffort(program: string, { reasoningEffort: effort }: SessionRuntimeBinding, knownEfforts: readonly string[]): void {
  if (effort && !knownEfforts.includes(effort)) throw new Error(`${program} cannot use Session effort ${effort}`);
}

export const onEverySurface = (env: Record<string, string>, args: string[]): SessionRuntimeProjection => ({
  env,
  interactiveArgs: args,
  headlessArgs: args,
  webArgs: args,
});
