import { plain } from '@corvask/base/plain-words.ts';
import { withNumbersOfReader } from '@corvask/uta-protocol/order-steps.ts';
import { wordFormats } from '../format.ts';

/** Why an order was refused, in the owner's words and numbers. */
export const refusalReason = (reason: string): string => withNumbersOfReader(plain(reason), wordFormats());
