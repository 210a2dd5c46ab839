import { errorMessage } from '@corvask/base/error-code.ts';
import type { ConnectorIORecorder } from './io-journal.ts';

/** What one piece of work says of itself in the journal. */
export interface JournaledWork {
  correlationId: string;
  connectorId: string;
  /** The first word of its stages: "delivery.attempted". */
  stage: 'delivery' | 'artifact';
  /** Written before it begins. */
  attempt: Record<string, unknown>;
  /** Written when it has ended, with the error if there was one. */
  outcome: Record<string, unknown>;
}

/** Records that something is tried and how it went, and hands its failure on. */
export async function runRecorded(recorder: ConnectorIORecorder, work: JournaledWork, operation: () => Promise<void>): Promise<void> {
  const { correlationId, connectorId, stage, attempt, outcome } = work;
  const step = (how: string, payload: Record<string, unknown>) =>
    recorder.record({ correlationId, connectorId, direction: 'outbound', stage: `${stage}.${how}`, payload });
  await step('attempted', attempt);
  try {
    await operation();
  } catch (error) {
    await step('failed', { ...outcome, error: errorMessage(error) });
    throw error;
  }
  await step('succeeded', outcome);
}
