// Makes the companion's own sound, "Soft double": two taps on wood, the second a little higher and softer.
//   node scripts/make-click.ts
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

const rate = 44_100;
const taps = [
  { at: 0, pitch: 640, loudness: 0.5 },
  { at: 0.09, pitch: 810, loudness: 0.36 },
];

/** Of a tap, `time` seconds after it: a body that fades slowly, and the higher sound of the touch itself. */
function tap(time: number, pitch: number): number {
  if (time < 0) return 0;
  const tone = (factor: number, fading: number) => Math.sin(2 * Math.PI * pitch * factor * time) * Math.exp(-time / fading);
  const touch = 1 - Math.exp(-time / 0.0015); // without it the loudspeaker cracks
  return touch * (tone(1, 0.03) + 0.3 * tone(2.76, 0.01));
}

const samples = new Int16Array(rate * 0.3);
for (let index = 0; index < samples.length; index += 1) {
  const level = taps.reduce((sum, { at, pitch, loudness }) => sum + loudness * tap(index / rate - at, pitch), 0);
  samples[index] = Math.round(level * 0x7fff);
}

const header = Buffer.alloc(44);
header.write('RIFF', 0);
header.writeUInt32LE(36 + samples.byteLength, 4);
header.write('WAVEfmt ', 8);
header.writeUInt32LE(16, 16);
header.writeUInt16LE(1, 20); // plain samples
header.writeUInt16LE(1, 22); // one channel
header.writeUInt32LE(rate, 24);
header.writeUInt32LE(rate * 2, 28);
header.writeUInt16LE(2, 32);
header.writeUInt16LE(16, 34);
header.write('data', 36);
header.writeUInt32LE(samples.byteLength, 40);
writeFileSync(join(import.meta.dirname, '../ui/public/companion/click.wav'), Buffer.concat([header, Buffer.from(samples.buffer)]));
