// Agents read each other's run and Session ids in the answers of tools. So a caller that names itself as a run or a Session also
// shows what only a launch of that very run or Session was given. It stops mistakes and injected prompts, not an agent that
// reads the environment of another process.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';

export const RUN_HEADER = 'x-brivora-run';
/** Names the record of a terminal's or Web conversation's Session. */
export const SESSION_HEADER = 'x-brivora-session';
export const PROOF_HEADER = 'x-brivora-caller';

type CallerKind = 'run' | 'session';

export type CallerProofs = ReturnType<typeof createCallerProofs>;

/** Proofs hold as long as this process: nothing that it launches outlives it. */
export function createCallerProofs() {
  const key = randomBytes(32);
  const proofOf = (kind: CallerKind, id: string): Buffer => createHmac('sha256', key).update(`${kind} ${id}`).digest();

  return {
    /** What a launch is given besides the other variables. Its programs send the values as the headers above. */
    environment: (kind: CallerKind, id: string): Record<string, string> => ({
      [kind === 'run' ? 'VD_RUN_ID' : 'VD_SESSION_ID']: id,
      BRIVORA_CALLER: proofOf(kind, id).toString('base64url'),
    }),

    verifies(kind: CallerKind, id: string, proof: string): boolean {
      const [shown, expected] = [Buffer.from(proof, 'base64url'), proofOf(kind, id)];
      return shown.length === expected.length && timingSafeEqual(shown, expected);
    },
  };
}
