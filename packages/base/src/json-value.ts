import { ifPossible } from './error-code.ts';

/** What a text in JSON stands for; undefined for any other text. */
export const jsonValue = (text: string): unknown => ifPossible((): unknown => JSON.parse(text));
