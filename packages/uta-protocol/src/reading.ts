/**
 * What a broker or another service was asked for. Not knowing it is an answer of its own, and each caller says what it does then: an empty list
 * means "none" only where it is there, and no limit lets pass what it can't measure.
 */
export type Reading<T> = { state: 'there'; value: T } | { state: 'coming' } | { state: 'failed' };

export const readingWith = <T>(value: T): Reading<T> => ({ state: 'there', value });
export const failedReading = { state: 'failed' } as const;

export const valueOf = <T>(reading: Reading<T> | undefined): T | undefined => (reading?.state === 'there' ? reading.value : undefined);

/** Never rejects. What answers with nothing doesn't know it either. */
export const readingOf = <T>(answer: Promise<T | undefined>): Promise<Reading<T>> =>
  answer.then(
    (value) => (value === undefined ? failedReading : readingWith(value)),
    () => failedReading,
  );
