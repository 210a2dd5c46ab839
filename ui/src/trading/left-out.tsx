import { plain } from '@corvask/base/plain-words.ts';
import { moment, money } from '../format.ts';
import { useStartFailures } from '../trading-queries.ts';
import type { Worth } from './worth.ts';

interface LeftOutProps {
  of: Worth;
  /** What concerns all money stands below the first sum alone. */
  isFirst: boolean;
}

/** Below a sum: what isn't in it, and what may be in it twice. */
export function LeftOut({ of: { currency, isOld, missing, possibleTwins, rateWarnings }, isFirst }: LeftOutProps) {
  const idle = useStartFailures();
  const notStarted: Worth['missing'] = isFirst ? idle.map(({ id, label }) => ({ id, label, why: 'could not start' })) : [];
  return (
    <>
      {[...(isOld ? [] : missing), ...notStarted].map(({ id, label, why, last, lastAt }) => (
        <p key={id} class="small needs">
          Without {label}, which {why}
          {last !== undefined && lastAt !== undefined && `: ${money(String(last), currency)} (${moment(lastAt)})`}
        </p>
      ))}
      {possibleTwins.map(([one, other]) => (
        <p key={other} class="small quiet">
          {one} and {other} have just as much. If both are one account at the broker, its money counts twice: remove one of them.
        </p>
      ))}
      {rateWarnings.map((warning) => (
        <p key={warning} class="small quiet">
          {plain(warning)}
        </p>
      ))}
    </>
  );
}
