import { wasNeverSent } from '@corvask/base/never-sent.ts';

/** Whether a request that got no answer may have been carried out. Only a connection that was not made proves that it was not. */
export const mayHaveArrived = (error: unknown): boolean => !wasNeverSent(error);
