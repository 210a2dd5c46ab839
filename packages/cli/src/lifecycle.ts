import { reconcileActivation, resolveActivationContext } from './activation-runtime.ts';
import type { RuntimeStatus } from './runtime-status.ts';
import { readRuntimeStatus, type StatusContext } from './server-control.ts';

/** How the system of a home is, and whether it waits for a new release. Changes nothing. */
export async function inspectRuntime(
  { homeRoot, waitMs }: { homeRoot?: string; waitMs?: number },
  context: StatusContext,
): Promise<RuntimeStatus> {
  const status = await readRuntimeStatus({ homeRoot, timeoutMs: waitMs }, context);
  return reconcileActivation(status, await resolveActivationContext({ env: context.env }), { confirm: false });
}
