/*
 * Checks the geometry of placement with plain numbers, so no window or screen is needed. Extents
 * from companionExtent are settled in a made-up work area and compared with fixed positions; the
 * easing is checked at separate points.
 */
import { expect, test } from 'vitest';
import { companionExtent, settleCompanion, snapEase } from './placement.ts';

/**
 * Its origin isn't 0,0, so a formula that forgets the area's own x or y fails. For size 220 the
 * farthest corner is 100 + 4000 - 594 = 3506 and 50 + 2000 - 363 = 1687.
 */
const area = { x: 100, y: 50, width: 4000, height: 2000 };
const { width, height } = companionExtent(220);

// The figure's centre is at x + 297 and y + 264. For x, 200 gives 497, left of 500, and snaps; 204
// gives 501 and stays. For y, 1487 gives 1751, past 1750, and 1485 gives 1749.
test.for([
  ['free', [2500, 700], [2500, 700], false],
  ['over the upper left corner', [-900, -900], [100, 50], true],
  ['over the lower right corner', [9000, 9000], [3506, 1687], false],
  // The figure stands in the middle of the window, 0.45 sizes above its foot.
  ['in the left tenth', [200, 700], [100, 700], true],
  ['just right of it', [204, 700], [204, 700], true],
  ['in the right tenth', [3404, 700], [3506, 700], false],
  ['near the foot', [2500, 1487], [2500, 1687], false],
  ['just above that', [2500, 1485], [2500, 1485], false],
  ['near the top', [2500, 60], [2500, 60], false],
] as const)('the companion settles: %s', ([, [x, y], [settledX, settledY], flipped]) => {
  expect(settleCompanion({ x, y, width, height }, area)).toEqual({ bounds: { x: settledX, y: settledY, width, height }, flipped });
});

test('it snaps only when asked, stays at the left of a screen that is too small, and never stands at -0', () => {
  expect(settleCompanion({ x: 200, y: 1600, width, height }, area, false).bounds).toMatchObject({ x: 200, y: 1600 });
  expect(settleCompanion({ x: 50, y: 0, width, height }, { x: 0, y: 0, width: 400, height: 300 }).bounds).toMatchObject({ x: 0, y: 0 });
  // Rounding -0.2 gives -0, which Object.is tells from 0.
  const { bounds } = settleCompanion({ x: -0.2, y: 0, width, height }, { x: -600, y: 0, width: 4000, height: 2000 }, false);
  expect(Object.is(bounds.x, 0)).toBe(true);
});

test('its windows have the sizes for which the page is made', () => {
  expect([170, 220, 280].map((size) => Object.values(companionExtent(size as 170)))).toEqual([
    [459, 281],
    [594, 363],
    [756, 462],
  ]);
});

test('it eases like a style sheet', () => {
  const eased = [-1, 0, 0.25, 0.5, 0.75, 1, 2].map(snapEase);
  for (const [index, expected] of [0, 0, 0.4085, 0.8024, 0.9605, 1, 1].entries()) expect(eased[index]).toBeCloseTo(expected, 3);
});
