/** Tells real money (solid) from paper money (dashed). */
export const MoneyTag = ({ of: { isReal } }: { of: { isReal: boolean } }) => (
  <span class={`money ${isReal ? 'real' : 'practice'}`}>{isReal ? 'Real money' : 'Paper money'}</span>
);
