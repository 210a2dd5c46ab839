import { wasNeverSent } from '@corvask/base/never-sent.ts';

/** For agents whose orders got no answer: without it they would place them again. */
export const outcomeUnknownText = 'outcome unknown: check open orders before placing this again';

/** Whether a request that got no answer may have been carried out. Only a connection that was not made proves that it was not. */
export const mayHaveArrived = (error: unknown): boolean => !wasNeverSent(error);
