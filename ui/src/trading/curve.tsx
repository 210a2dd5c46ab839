import { useId } from 'preact/hooks';
import type { PastWorth } from './worth.ts';

const MAX_POINTS = 240;

/** What the height of a curve stands for. It is one percent at least: less is no mountain. */
const minShare = 0.01;

/** The lowest and the highest value that a curve has room for, and where others stand between them, in percent from above. */
export function scaleOf(points: readonly PastWorth[]) {
  const values = points.map(({ value }) => value);
  const [lowest, highest] = [Math.min(...values), Math.max(...values)];
  const missing = Math.max(0, Math.abs(highest) * minShare - (highest - lowest));
  const [low, high] = [lowest - missing / 2, highest + missing / 2];
  return { low, high, placeOf: (value: number) => (high === low ? 50 : ((high - value) / (high - low)) * 100) };
}

/** Worth over time, as large as its place; dashed below `.practice`. The figure beside it says the same in words. */
export function Curve({ points }: { points: readonly PastWorth[] }) {
  const id = useId();
  const [first, last] = [points[0], points.at(-1)];
  if (first === undefined || last === undefined || first === last) return null;
  const { placeOf } = scaleOf(points);
  const step = Math.ceil(points.length / MAX_POINTS);
  const thinnedPoints = points.filter((point, index) => index % step === 0 || point === last);
  const places = thinnedPoints.map(({ at, value }) => {
    const x = ((at - first.at) / (last.at - first.at || 1)) * 1000;
    return `${x.toFixed(1)} ${placeOf(value).toFixed(2)}`;
  });
  const line = `M${places.join('L')}`;
  return (
    <svg class="curve" viewBox="0 0 1000 100" preserveAspectRatio="none" aria-hidden="true">
      <linearGradient id={id} x2="0" y2="1">
        <stop stop-color="var(--data)" stop-opacity="0.22" />
        <stop offset="1" stop-color="var(--data)" stop-opacity="0" />
      </linearGradient>
      <path d={`${line}V100H0Z`} fill={`url(#${id})`} />
      <path class="stroke" d={line} />
    </svg>
  );
}
