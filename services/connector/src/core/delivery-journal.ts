import { errorMessage } from '@corvask/base/error-code.ts';
import type { ConnectorIOInput, ConnectorIORecorder } from './io-journal.ts';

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

export type DeliveryJournal = ReturnType<typeof createDeliveryJournal>;

/** The journal as deliveries use it: a record that can't be written never keeps a delivery from the owner. */
export function createDeliveryJournal(recorder: ConnectorIORecorder) {
  const record = async (event: ConnectorIOInput): Promise<void> => {
    try {
      await recorder.record(event);
    } catch (error) {
      console.warn('[connector] I/O delivery event could not be recorded:', errorMessage(error));
    }
  };
  return {
    record,
    /** Records that something is tried and how it went, and hands its failure on. */
    async runRecorded(work: JournaledWork, operation: () => Promise<void>): Promise<void> {
      const { correlationId, connectorId, stage, attempt, outcome } = work;
      const step = (how: string, payload: Record<string, unknown>) =>
        record({ correlationId, connectorId, direction: 'outbound', stage: `${stage}.${how}`, payload });
      await step('attempted', attempt);
      try {
        await operation();
      } catch (error) {
        await step('failed', { ...outcome, error: errorMessage(error) });
        throw error;
      }
      await step('succeeded', outcome);
    },
  };
}
