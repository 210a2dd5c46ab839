import { money } from '../format.ts';
import type { Worth } from './worth.ts';

/** The largest number of a page. What was never known is no zero. */
export function Total({ of: { total, isOld, missing } }: { of: Worth }) {
  const isUnknown = isOld && missing.every(({ last }) => last === undefined);
  return (
    <>
      <p class="figure">
        {isUnknown ? 'Not known yet' : money(String(total))} {!isUnknown && <small>USD</small>}
      </p>
      {isOld && <p class="small needs">{isUnknown ? 'Nobody has answered so far.' : 'This is what was known last: nobody answers.'}</p>}
    </>
  );
}
