// Draws the sticker pack that ships with the system: an owl at its desk job. `node scripts/draw-stickers.ts`
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { drawnImages } from './drawn-images.ts';

/**
 * Found from the script's own place, so the working directory doesn't matter. The directory has to
 * exist already: writeFileSync makes files, not directories.
 */
const pack = join(import.meta.dirname, '../default/stickers/nerith-color');
/**
 * Pixels of the finished image, not units of the drawing. The viewBox in `sticker` runs from -28
 * to 540, so 568 units shrink to 512 pixels, about 0.9 pixels a unit, and the margin of 28 units
 * leaves room for the white edge.
 */
const size = 512;

const ink = '#23313f';
const body = '#2b8a8a';
const wing = '#1c6a6c';
const cream = '#fdf0d8';
const amber = '#f7a928';
const coral = '#f0625d';
const green = '#33a869';
const sky = '#7cc4ee';

/**
 * Round caps reach half the width past both ends of a path: a stroke of 13 is 6.5 units longer
 * there than its coordinates say.
 */
const line = (d: string, color = ink, width = 10) =>
  `<path d="${d}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
const shape = (d: string, color: string) => `<path d="${d}" fill="${color}"/>`;
const disc = (x: number, y: number, r: number, color: string) => `<circle cx="${x}" cy="${y}" r="${r}" fill="${color}"/>`;
/**
 * The angle is in degrees, about the point x, y. Since y grows downwards in SVG, a positive angle
 * turns clockwise.
 */
const turned = (angle: number, x: number, y: number, drawing: string) => `<g transform="rotate(${angle} ${x} ${y})">${drawing}</g>`;
/**
 * Scaling comes first and is about the drawing's own origin, so what is drawn around 0, 0 lands on
 * x, y at any scale. The heart in `thanks` has its tip at y 34; 34 * 1.7 = 57.8, so the tip ends
 * at 376 + 57.8 = 433.8. Stroke widths grow with the scale too.
 */
const moved = (x: number, y: number, drawing: string, scale = 1) => `<g transform="translate(${x} ${y}) scale(${scale})">${drawing}</g>`;

/**
 * The eye centres lie 60 units to either side of x = 256, the owl's middle line. Mirrored shapes
 * that are written out by hand keep to it as well: the x values of a matching pair add up to 512.
 */
const left = 196;
const right = 316;
const eyeLine = 226;
/**
 * `side` is -1 for the eye on the left of the picture and 1 for the other. Offsets multiplied by
 * it come out mirrored, as in `brows`; offsets without it, as in `open`, shift both pupils the
 * same way, so that the eyes look in one direction.
 */
const bothEyes = (one: (x: number, side: -1 | 1) => string) => one(left, -1) + one(right, 1);

/** Eyes that look a little to the side: dx and dy move the pupils. */
const open = (dx = 0, dy = 0, pupil = 25) =>
  bothEyes(
    (x) =>
      disc(x, eyeLine, 46, '#fff') +
      disc(x + dx, eyeLine + dy, pupil, ink) +
      disc(x + dx + pupil * 0.36, eyeLine + dy - pupil * 0.4, pupil * 0.32, '#fff'),
  );
/**
 * A quadratic curve goes only half the way to its control point: with the ends at y 236 and the
 * control point at 196, the arch peaks at 216.
 */
const happy = bothEyes((x) => line(`M${x - 28} ${eyeLine + 10} Q${x} ${eyeLine - 30} ${x + 28} ${eyeLine + 10}`, ink, 13));
/**
 * Here the control point lies below the ends, so the lid sags to y 239 instead of arching.
 */
const closed = bothEyes((x) => line(`M${x - 28} ${eyeLine} Q${x} ${eyeLine + 26} ${x + 28} ${eyeLine}`, ink, 13));
/**
 * Both numbers are offsets from y 164, and positive ones go down. The inner end is the one near
 * the beak: x 226 for the left eye, with the outer at 170. `brows(14, -6)` gives 178 inside and
 * 158 outside, a stern slope; `brows(-12, 8)` gives 152 and 172, a worried one.
 */
const brows = (inner: number, outer: number) =>
  bothEyes((x, side) => line(`M${x - side * 30} ${eyeLine - 62 + inner} L${x + side * 26} ${eyeLine - 62 + outer}`, ink, 11));

const beak = shape('M234 252 Q256 240 278 252 Q272 288 256 294 Q240 288 234 252Z', amber);
const openBeak = shape('M232 250 Q256 238 280 250 L256 276Z', amber) + shape('M240 268 L272 268 Q268 304 256 306 Q244 304 240 268Z', coral);

/** A wing from the shoulder, at rest or raised by an angle. */
const wingAt = (side: -1 | 1, angle: number) => {
  // The shoulder, at x 128 or 384, is both the point that the outline is measured from and the
  // pivot below. Moving one without the other would pull the wing off the body.
  const x = 256 + side * 128;
  // The sign mirrors the turn, so a positive angle swings either wing outwards and up, 90 is about
  // level, and a negative one folds it over the belly. With 138 the right wing's tip goes from
  // 380, 414 to about 463, 218, well above the shoulder at y 300.
  return turned(
    side * -angle,
    x,
    300,
    shape(
      `M${x - side * 22} 282 C${x + side * 34} 284 ${x + side * 40} 372 ${x - side * 4} 414 C${x - side * 36} 392 ${x - side * 44} 318 ${x - side * 22} 282Z`,
      wing,
    ),
  );
};

interface Pose {
  /**
   * SVG text, painted over the pale discs of the face at the fixed eye positions.
   */
  eyes?: string;
  mouth?: string;
  leftWing?: number;
  rightWing?: number;
  /**
   * Degrees; a negative tilt leans the owl to the left of the picture.
   */
  tilt?: number;
  /**
   * Neither this nor `front` turns with `tilt`: both are placed in the coordinates of the whole
   * sticker.
   */
  behind?: string;
  /**
   * Covers the owl, so it can also replace parts of it: `looking` paints a lens with a larger eye
   * over the right one, and `sorry` larger cheeks over the usual ones.
   */
  front?: string;
}

/** The owl in one pose. Everything else of a sticker stands behind or before it. */
function owl({ eyes = open(), mouth = beak, leftWing = 0, rightWing = 0, tilt = 0, behind = '', front = '' }: Pose): string {
  // The toes start at y 456, just inside the torso, which reaches 460 and is painted later, so no
  // gap shows between them.
  const feet = [220, 292].map((x) => line(`M${x - 16} 456 v12 M${x} 456 v16 M${x + 16} 456 v12`, amber, 13)).join('');
  const ears =
    shape('M134 196 C112 130 108 84 118 62 C150 74 190 100 214 130Z', wing) +
    shape('M378 196 C400 130 404 84 394 62 C362 74 322 100 298 130Z', wing);
  const torso = shape('M256 96 C352 96 398 176 398 286 C398 400 340 460 256 460 C172 460 114 400 114 286 C114 176 160 96 256 96Z', body);
  const belly = shape(
    'M256 300 C318 300 346 340 338 384 C328 432 294 448 256 448 C218 448 184 432 174 384 C166 340 194 300 256 300Z',
    cream,
  );
  // With a radius of 68 and centres 120 apart the discs overlap by 16 units and read as one mask.
  // The white of an open eye has a radius of 46, which leaves a rim of 22.
  const face = disc(left, eyeLine, 68, cream) + disc(right, eyeLine, 68, cream);
  const cheeks = disc(152, 274, 17, '#f6a39a') + disc(360, 274, 17, '#f6a39a');
  const tie = shape('M238 318 L274 318 L266 340 L246 340Z', coral) + shape('M247 342 L265 342 L278 396 L256 420 L234 396Z', coral);
  // The order is the paint order, as SVG has no other depth here: the torso hides the roots of
  // ears and feet, and the wings come last so that they can fold over belly and tie.
  const whole = feet + ears + torso + belly + face + cheeks + eyes + mouth + tie + wingAt(-1, leftWing) + wingAt(1, rightWing);
  // The pivot lies close to the feet, so they hardly move while the head swings. A tilt of -9
  // carries the eyes, 214 units above it, about 33 units to the left.
  return behind + turned(tilt, 256, 440, whole) + front;
}

const heart = (color: string) => shape('M0 34 C-62 -8 -40 -58 0 -26 C40 -58 62 -8 0 34Z', color);
const spark = (color: string) => shape('M0 -26 L7 -7 L26 0 L7 7 L0 26 L-7 7 L-26 0 L-7 -7Z', color);
/**
 * `top` has to be the smaller number, since y grows downwards. `candle(454, 286, 430, green)` has
 * a body 144 high and a wick from 264 to 452, 22 past either end.
 */
const candle = (x: number, top: number, bottom: number, color: string) =>
  line(`M${x} ${top - 22} V${bottom + 22}`, color, 9) +
  `<rect x="${x - 19}" y="${top}" width="38" height="${bottom - top}" rx="7" fill="${color}"/>`;
const cup =
  shape('M-46 -30 H46 L38 40 Q36 52 24 52 H-24 Q-36 52 -38 40Z', sky) +
  line('M44 -14 q34 -2 28 24 q-6 20 -34 18', sky, 12) +
  shape('M-43 -8 H43 L41 12 H-41Z', '#fff');
/**
 * Drawn around the same origin as `cup`, whose rim is at y -30, so the two are joined first and
 * then moved as one.
 */
const steam = line('M-18 -48 q-12 -16 0 -30 q12 -14 0 -30 M18 -48 q-12 -16 0 -30 q12 -14 0 -30', '#b7c3cf', 9);
/**
 * `y` is the baseline, not the top, and `x` the middle of the text. The text goes into the markup
 * as it is, so `&` or `<` would have to be escaped by the caller.
 */
const letters = (text: string, x: number, y: number, height: number, color: string) =>
  `<text x="${x}" y="${y}" font-family="DejaVu Sans" font-weight="bold" font-size="${height}" fill="${color}" text-anchor="middle">${text}</text>`;

/**
 * The key becomes the file name, and the order here is the order in the manifest. The drawings are
 * made while this table is evaluated, so the constants they use must stand above it.
 */
const stickers: Record<string, { description: string; drawing: string }> = {
  hello: {
    description: 'Waves hello: a greeting, good morning, nice to see you',
    drawing: owl({
      eyes: happy,
      mouth: openBeak,
      rightWing: 138,
      tilt: -3,
      front: line('M470 128 q20 22 18 52 M446 86 q44 10 62 44', amber, 10),
    }),
  },
  done: {
    description: 'Holds up a green tick: done, agreed, all in order',
    drawing: owl({ eyes: happy, rightWing: 124, front: disc(456, 158, 60, green) + line('M429 160 l19 21 l35 -43', '#fff', 17) }),
  },
  thanks: {
    description: 'Hugs a heart: thank you, that was kind',
    drawing: owl({
      eyes: happy,
      leftWing: -38,
      rightWing: -38,
      front: moved(256, 376, heart(coral), 1.7) + moved(426, 110, heart('#f6a39a'), 0.8),
    }),
  },
  looking: {
    description: 'Looks through a magnifying glass: I am looking into it',
    drawing: owl({
      eyes: open(6, 2),
      rightWing: 40,
      front:
        line('M356 268 L420 346', amber, 24) +
        disc(right, eyeLine, 74, sky) +
        disc(right, eyeLine, 58, '#fff') +
        disc(right + 4, eyeLine + 2, 38, ink) +
        disc(right + 20, eyeLine - 14, 12, '#fff'),
    }),
  },
  thinking: {
    description: 'Thinks with a wing at its beak: let me think, not sure yet',
    drawing: owl({
      eyes: open(10, -16),
      leftWing: -74,
      tilt: 4,
      front: brows(4, -8) + disc(404, 120, 13, ink) + disc(438, 82, 18, ink) + disc(482, 34, 24, ink),
    }),
  },
  idea: {
    description: 'A light goes on: I have an idea, now I understand',
    drawing: owl({
      eyes: open(0, -12, 27),
      mouth: openBeak,
      leftWing: 118,
      front:
        moved(256, 54, disc(0, 0, 44, '#ffd24a') + `<rect x="-20" y="38" width="40" height="24" rx="7" fill="${ink}"/>`) +
        line('M182 40 l-26 -12 M330 40 l26 -12 M190 84 l-22 12 M322 84 l22 12', amber, 10),
    }),
  },
  up: {
    description: 'Cheers at rising green candles: a good day, a gain',
    drawing: owl({
      eyes: happy,
      mouth: openBeak,
      leftWing: 132,
      rightWing: 132,
      front: candle(58, 330, 430, green) + candle(454, 286, 430, green) + moved(66, 76, spark(amber)) + moved(450, 66, spark(amber), 1.2),
    }),
  },
  down: {
    description: 'Under an umbrella while red candles fall: a bad day, a loss, we get through it',
    drawing: owl({
      eyes: open(0, 10, 23),
      leftWing: -30,
      rightWing: -30,
      behind: candle(52, 236, 318, coral) + candle(464, 216, 296, coral),
      front:
        brows(-10, 8) +
        line('M256 6 V-12', ink, 13) +
        shape(
          'M70 138 C84 34 182 6 256 6 C330 6 428 34 442 138 Q411 112 380 138 Q349 112 318 138 Q287 112 256 138 Q225 112 194 138 Q163 112 132 138 Q101 112 70 138Z',
          amber,
        ),
    }),
  },
  patience: {
    description: 'Drinks tea and waits: patience, no trade is also a decision',
    drawing: owl({ eyes: closed, leftWing: -46, rightWing: -46, front: moved(256, 372, steam + cup, 1.15) }),
  },
  stop: {
    description: 'Holds up a stop sign: stop, the risk is too high',
    drawing: owl({
      eyes: open(0, 0, 23),
      rightWing: 120,
      front:
        brows(14, -6) +
        line('M426 330 V170', '#8b98a5', 13) +
        shape('M396 20 H456 L498 62 V122 L456 164 H396 L354 122 V62Z', coral) +
        `<rect x="378" y="80" width="96" height="24" rx="6" fill="#fff"/>`,
    }),
  },
  question: {
    description: 'Tilts its head at a question mark: what do you mean, tell me more',
    drawing: owl({ eyes: open(6, -8), tilt: -9, front: letters('?', 452, 176, 220, amber) }),
  },
  surprised: {
    description: 'Stares with wide eyes: what news, I did not expect that',
    drawing: owl({
      eyes: open(0, 0, 15),
      mouth: openBeak,
      leftWing: 58,
      rightWing: 58,
      front: brows(-22, -14) + letters('!', 462, 176, 210, coral),
    }),
  },
  sorry: {
    description: 'Blushes with a drop of sweat: sorry, my mistake',
    drawing: owl({
      eyes: open(-12, 12, 23),
      rightWing: -60,
      tilt: 3,
      front:
        brows(-12, 8) +
        shape('M412 96 C440 138 442 172 412 174 C382 172 384 138 412 96Z', sky) +
        disc(152, 276, 24, '#f2776f') +
        disc(360, 276, 24, '#f2776f'),
    }),
  },
  party: {
    description: 'Party hat and confetti: congratulations, we made it',
    drawing: owl({
      eyes: happy,
      mouth: openBeak,
      leftWing: 124,
      rightWing: 124,
      front:
        shape('M206 118 L262 2 L312 114 Q258 136 206 118Z', coral) +
        line('M226 82 L296 78', '#ffd24a', 13) +
        disc(262, 10, 17, '#ffd24a') +
        [
          [52, 60, green],
          [112, 28, amber],
          [400, 30, sky],
          [462, 74, coral],
          [30, 250, sky],
          [486, 262, green],
        ]
          .map(([x, y, color], index) =>
            turned(
              index * 40,
              Number(x),
              Number(y),
              `<rect x="${Number(x) - 9}" y="${Number(y) - 16}" width="18" height="32" rx="5" fill="${color}"/>`,
            ),
          )
          .join(''),
    }),
  },
  coffee: {
    description: 'Raises a cup of coffee: good morning, a break, ready to start',
    drawing: owl({ eyes: open(10, -4), rightWing: 112, front: moved(448, 200, steam + cup, 1.1) }),
  },
  night: {
    description: 'Sleeps under the moon: good night, the market is closed',
    drawing: owl({
      eyes: closed,
      tilt: -5,
      front:
        moved(46, -8, shape('M404 22 C368 40 358 92 392 122 C418 144 458 138 474 112 C430 116 398 72 404 22Z', '#ffd24a')) +
        letters('z', 268, 72, 78, ink) +
        letters('z', 222, 28, 54, ink),
    }),
  },
};

/** With the white edge that keeps a sticker readable on any background. */
const sticker = (drawing: string) => `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="-28 -28 568 568">
<filter id="edge" x="-10%" y="-10%" width="120%" height="120%"><feMorphology in="SourceAlpha" operator="dilate" radius="11" result="wide"/>
<feGaussianBlur in="wide" stdDeviation="3" result="soft"/><feComponentTransfer in="soft" result="round"><feFuncA type="linear" slope="6" intercept="-2.5"/></feComponentTransfer>
<feFlood flood-color="#fff"/><feComposite in2="round" operator="in" result="white"/><feMerge><feMergeNode in="white"/><feMergeNode in="SourceGraphic"/></feMerge></filter>
<g filter="url(#edge)">${drawing}</g></svg>`;

const drawings = Object.fromEntries(Object.entries(stickers).map(([name, { drawing }]) => [name, sticker(drawing)]));
// The images are complete before the first is written: if drawing throws, the pack on disk stays
// as it was. Files of stickers that were taken out of the table are not removed.
for (const [name, image] of drawnImages(drawings, size, 'image/webp')) writeFileSync(join(pack, `${name}.webp`), image);
const manifest = {
  schemaVersion: 1,
  id: 'nerith-color',
  name: 'Nerith the owl',
  version: '1.0.0',
  stickers: Object.entries(stickers).map(([name, { description }]) => ({ file: `${name}.webp`, description })),
};
// Written after the images, so a new manifest doesn't name files that are still to come.
writeFileSync(join(pack, 'pack.json'), `${JSON.stringify(manifest, null, 2)}\n`);
