// Where the companion may stand, and how it gets there. Its figure stands at the bottom, in the middle of a wide window that
// leaves room for the speech bubble on either side.
import type { Rectangle } from 'electron';

/** Of the figure; the window follows from it. */
export const COMPANION_SIZES = [170, 220, 280] as const;
export type CompanionSize = (typeof COMPANION_SIZES)[number];
export type Extent = Pick<Rectangle, 'width' | 'height'>;

// In hundredths, since 1.65 times 170 is to be 280.5.
export const companionExtent = (size: CompanionSize): Extent => ({
  width: wholePixels((size * 270) / 100),
  height: wholePixels((size * 165) / 100),
});

/** Halves go up. The toolkit refuses -0. */
export const wholePixels = (value: number): number => Math.round(value) + 0;

const clamp = (value: number, from: number, to: number) => Math.max(from, Math.min(value, to));

/** Puts the companion inside a work area and, when it snaps, at an edge that its figure has come near. Nothing draws it to the top. */
export function settleCompanion(bounds: Rectangle, area: Rectangle, snap = true): { bounds: Rectangle; flipped: boolean } {
  const farthestX = Math.max(area.x, area.x + area.width - bounds.width);
  const farthestY = Math.max(area.y, area.y + area.height - bounds.height);
  let x = clamp(bounds.x, area.x, farthestX);
  let y = clamp(bounds.y, area.y, farthestY);
  if (snap) {
    const centreX = x + bounds.width / 2;
    const centreY = y + bounds.height - 0.45 * (bounds.height / 1.65);
    if (centreX < area.x + area.width * 0.1) x = area.x;
    else if (centreX > area.x + area.width * 0.9) x = farthestX;
    if (centreY > area.y + area.height * 0.85) y = farthestY;
  }
  const flipped = x + bounds.width / 2 < area.x + area.width / 2;
  return { bounds: { ...bounds, x: wholePixels(x), y: wholePixels(y) }, flipped };
}

/** One coordinate of a cubic curve from 0 to 1 with these two control values. */
const curve = (t: number, first: number, second: number) => 3 * (1 - t) ** 2 * t * first + 3 * (1 - t) * t ** 2 * second + t ** 3;

/** The "ease" of style sheets. */
export function snapEase(progress: number): number {
  const wanted = clamp(progress, 0, 1);
  let from = 0;
  let to = 1;
  for (let halving = 0; halving < 18; halving += 1) {
    const middle = (from + to) / 2;
    if (curve(middle, 0.25, 0.25) < wanted) from = middle;
    else to = middle;
  }
  return curve((from + to) / 2, 0.1, 1);
}
