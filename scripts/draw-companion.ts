// Draws the companion of the desktop window: the owl of the stickers, at its best. `node scripts/draw-companion.ts`
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { drawnImages } from './drawn-images.ts';

const size = 1254;
const home = join(import.meta.dirname, '../ui/public/companion');
const eyes = /<svg id="eyes"[^>]*>([^]*?)<\/svg>/.exec(readFileSync(join(home, 'index.html'), 'utf8'))?.[1] ?? '';

const ink = '#1d2a36';
const amber = '#f7a928';

const shape = (d: string, fill: string, more = '') => `<path d="${d}" fill="${fill}" ${more}/>`;
const line = (d: string, color: string, width: number, more = '') =>
  `<path d="${d}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" ${more}/>`;
const glow = (id: string, x: number, y: number, r: number, ...colors: string[]) =>
  `<radialGradient id="${id}" gradientUnits="userSpaceOnUse" cx="${x}" cy="${y}" r="${r}">${colors
    .map((color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`)
    .join('')}</radialGradient>`;

const body = 'M627 206 C884 206 1004 408 1010 690 C1016 976 872 1152 627 1152 C382 1152 238 976 244 690 C250 408 370 206 627 206Z';
const belly = 'M627 690 C800 676 872 800 850 926 C826 1056 746 1112 627 1112 C508 1112 428 1056 404 926 C382 800 454 676 627 690Z';
const ears = [
  'M306 430 C236 330 196 200 214 92 C228 78 244 82 256 94 C330 150 440 196 560 226 C470 270 372 330 306 430Z',
  'M948 430 C1018 330 1058 200 1040 92 C1026 78 1010 82 998 94 C924 150 814 196 694 226 C784 270 882 330 948 430Z',
];
const earLights = [
  'M302 352 C262 280 244 210 250 148 C310 192 390 224 458 246 C396 268 342 302 302 352Z',
  'M952 352 C992 280 1010 210 1004 148 C944 192 864 224 796 246 C858 268 912 302 952 352Z',
];

/** Rows of feathers, each a small bow. */
const feathers = (rows: [y: number, from: number, to: number][], color: string) =>
  rows
    .map(([y, from, to]) => {
      const count = Math.round((to - from) / 62);
      const width = (to - from) / count;
      return line(`M${from} ${y} ${Array.from({ length: count }, () => `q${width / 2} 34 ${width} 0`).join(' ')}`, color, 9);
    })
    .join('');

const wingLeft =
  'M284 628 C206 676 168 790 184 896 C190 930 214 940 232 924 C232 958 262 972 284 950 C292 982 326 984 342 954 C378 884 380 770 352 676 C340 636 312 612 284 628Z';
const wingRight =
  'M970 628 C1052 672 1104 776 1100 884 C1098 918 1074 930 1054 914 C1056 950 1026 964 1004 942 C996 974 960 976 942 944 C894 872 874 770 902 676 C914 636 942 612 970 628Z';

const ledger = `<g transform="rotate(-14 360 900)">
  <rect x="238" y="790" width="266" height="300" rx="18" fill="#fff6e4"/><path d="M500 800 V1080 M492 800 V1080" stroke="#e4cfa6" stroke-width="3"/>
  <rect x="226" y="780" width="266" height="300" rx="22" fill="url(#cover)"/>
  <rect x="226" y="780" width="36" height="300" rx="18" fill="#000" opacity=".16"/>
  ${line('M308 1010 L362 950 L398 980 L452 896', '#fff6e4', 19)}
  ${line('M412 892 L454 893 L450 936', '#fff6e4', 19)}
</g>`;

const pencil = `<g transform="rotate(-58 900 330)">
  <rect x="812" y="312" width="236" height="40" rx="4" fill="${amber}"/>
  <rect x="812" y="312" width="236" height="14" fill="#ffc65c"/>
  <path d="M812 312 L752 332 L812 352Z" fill="#fbe3bd"/><path d="M772 325 L752 332 L772 339Z" fill="${ink}"/>
  <rect x="1030" y="312" width="16" height="40" fill="#b9c4cd"/><rect x="1044" y="312" width="32" height="40" rx="10" fill="#f0625d"/>
</g>`;

const feet = [520, 734]
  .map(
    (x) =>
      line(`M${x - 44} 1140 v42 M${x} 1140 v54 M${x + 44} 1140 v42`, '#e88f12', 42) +
      line(`M${x - 44} 1136 v42 M${x} 1136 v52 M${x + 44} 1136 v42`, amber, 34),
  )
  .join('');

const owl = `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}"><defs>
  ${glow('teal', 500, 420, 860, '#45b3ad', '#2b8a8a', '#1a6264')}
  ${glow('dark', 500, 300, 900, '#2a8384', '#1c6a6c', '#114a4e')}
  ${glow('cream', 560, 760, 460, '#fffaf0', '#fdf0d8', '#f3d9b0')}
  ${glow('cover', 260, 780, 400, '#f47f6f', '#d9534b', '#a93838')}
  ${glow('tie', 600, 740, 240, '#ff8078', '#f0625d', '#cf4341')}
  ${glow('beak', 610, 560, 130, '#ffd06a', '#f7a928', '#e88f12')}
  <clipPath id="inside"><path d="${body}"/></clipPath><clipPath id="chest"><path d="${belly}"/></clipPath>
  <filter id="soft" x="-30%" y="-30%" width="160%" height="160%"><feGaussianBlur stdDeviation="16"/></filter>
</defs>
  ${feet}
  ${ears.map((ear) => shape(ear, 'url(#dark)')).join('')}
  ${earLights.map((light) => shape(light, '#43aaa5', 'opacity=".5"')).join('')}
  ${pencil}
  ${shape(body, 'url(#teal)')}
  <g clip-path="url(#inside)">
    ${line('M300 1010 C420 1190 834 1190 954 1010', '#0d3f44', 60, 'opacity=".35" filter="url(#soft)"')}
    ${feathers(
      [
        [286, 503, 751],
        [334, 565, 689],
      ],
      '#1c6a6c',
    )}
  </g>
  ${shape(belly, 'url(#cream)')}
  <g clip-path="url(#chest)" opacity=".8">${feathers(
    [
      [880, 410, 844],
      [944, 379, 875],
      [1008, 410, 844],
      [1068, 441, 813],
    ],
    '#ecc995',
  )}</g>
  <circle cx="465" cy="524" r="190" fill="url(#face)"/><circle cx="789" cy="524" r="190" fill="url(#face)"/>
  <ellipse cx="352" cy="664" rx="50" ry="36" fill="#f6a39a" opacity=".85"/><ellipse cx="902" cy="664" rx="50" ry="36" fill="#f6a39a" opacity=".85"/>
  ${eyes}
  ${line('M372 372 Q416 346 466 350', '#1a6264', 20)}${line('M882 360 Q838 334 788 342', '#1a6264', 20)}
  ${shape('M560 592 Q627 548 694 592 Q682 690 627 718 Q572 690 560 592Z', 'url(#beak)')}
  ${line('M578 610 Q627 584 676 610', '#fff', 10, 'opacity=".45"')}
  ${shape('M582 738 L672 738 L652 796 L602 796Z', 'url(#tie)')}
  ${shape('M604 802 L650 802 L690 966 L627 1030 L564 966Z', 'url(#tie)')}
  ${line('M592 866 L646 822 M578 934 L666 862', '#fff', 14, 'opacity=".5"')}
  ${ledger}
  ${shape(wingLeft, 'url(#dark)')}
  ${line('M232 924 Q226 880 236 840 M284 950 Q274 900 282 850', '#0f474b', 10, 'opacity=".7"')}
  ${shape(wingRight, 'url(#dark)')}
  ${line('M1054 914 Q1052 870 1038 830 M1004 942 Q1004 892 990 842', '#0f474b', 10, 'opacity=".7"')}
</svg>`;

for (const drawn of drawnImages({ owl }, size, 'image/png').values()) {
  // Chromium packs its images in a hurry: this one becomes half as large.
  const canvas = createCanvas(size, size);
  canvas.getContext('2d').drawImage(await loadImage(drawn), 0, 0);
  writeFileSync(join(home, 'nerith.png'), await canvas.encode('png'));
}
