/** Whose money it is: solid is real, dashed is not. */
export const MoneyTag = ({ of: { isReal, money } }: { of: { isReal: boolean; money?: string } }) => (
  <span class={`money ${isReal ? 'real' : 'practice'}`}>{money ?? (isReal ? 'Real money' : 'Paper money')}</span>
);
