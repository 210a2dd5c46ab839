/** Whose money it is: solid is real, dashed is not. */
export const MoneyTag = ({ of: { isReal } }: { of: { isReal: boolean } }) => (
  <span class={`money ${isReal ? 'real' : 'practice'}`}>{isReal ? 'Real money' : 'Paper money'}</span>
);
