import { gainOrLoss } from '../format.ts';

/** A gain or a loss. */
export function Change({ amount, currency = '' }: { amount: string; currency?: string }) {
  const { text, tone } = gainOrLoss(amount, currency);
  return <span class={tone}>{text}</span>;
}
