// The systems on the owner's computers, and which of them the page shows. The desktop window changes from its own to another by itself;
// any other page that can change is served by a relay, which may lead it to another system from one moment to the next.
import type { RelayStatus } from '@corvask/cli/web-relay.ts';
import { useQuery } from '@tanstack/preact-query';
import { useEffect, useRef } from 'preact/hooks';
import type { RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';
import { ApiError, every, SOON, throwUnanswered } from './api.ts';
import { desktop } from './desktop-bridge.ts';

type Computers = Pick<RendererBridge['desktopConnection'], 'fleet' | 'connect'> &
  RendererBridge['desktopMachine'] & {
    /** Null where the page can show no other system. */
    status(): Promise<RelayStatus | null>;
  };

async function requestRelay<T>(path: string, body?: unknown): Promise<T> {
  const method = body === undefined ? 'GET' : 'POST';
  const fail = () => throwUnanswered(method);
  const response = await fetch(`/relay/v1/${path}`, { method, ...(body !== undefined && { body: JSON.stringify(body) }) }).catch(fail);
  const answer = (await response.json().catch(fail)) as T;
  if (!response.ok) throw new ApiError(response.status, answer as Record<string, unknown>);
  return answer;
}

const relayedComputers: Computers = {
  async status() {
    const response = await fetch('/relay/v1/status').catch(() => throwUnanswered());
    if (!response.headers.get('content-type')?.includes('json')) return null;
    return response.ok ? ((await response.json()) as RelayStatus) : null;
  },
  fleet: () => requestRelay('fleet'),
  connect: (machine, project) => requestRelay('connect', { machine, project }),
  plan: (input) => requestRelay('machines/plan', input),
  apply: (id) => requestRelay('machines/apply', { id }),
  operation: () => requestRelay('machines/operation'),
};

/** Whether the page shows the system that the desktop window itself runs. That system ends when the window changes to another one. */
export const isOwnSystem = (): boolean => desktop().runtime !== undefined;

export function computers(): Computers {
  const { desktopConnection: connection, desktopMachine: machines } = desktop();
  if (!isOwnSystem() || connection === undefined || machines === undefined) return relayedComputers;
  return { ...connection, ...machines };
}

export const useRelayStatus = () =>
  useQuery({
    queryKey: ['relay'],
    queryFn: () => computers().status(),
    refetchInterval: (query) => (query.state.data === null || isOwnSystem() ? false : every(SOON)(query)),
    // A page without a relay never gets one.
    staleTime: ({ state }) => (state.data === null ? Infinity : 0),
  });

/** The computer whose system the page shows, unless it is this one. */
export function useMachineName(): string | undefined {
  const target = useRelayStatus().data?.target;
  return target?.machine === 'local' ? undefined : target?.machineName;
}

/** Reloads the page when the relay has changed to another system. True from the first answer on, also where that was a failure. */
export function useRelay(): boolean {
  const first = useRef<number | null>(null);
  const { data, isFetched } = useRelayStatus();
  useEffect(() => {
    first.current ??= data?.generation ?? null;
    if (data && data.generation !== first.current) location.reload();
  }, [data]);
  return isFetched;
}
