/*
 * Runs the sound store against real files in a temporary home for each test. Changes go in through
 * update or reset and are checked through get, a second store on the same file, or the file's own
 * text.
 */
import { readFile, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createCompanionSoundStore, DEFAULT_SOUND, MAX_SOUND_BYTES } from './sound.ts';

/**
 * In latin1 each character becomes one byte, so '\xff' stays 0xff; UTF-8 would make two bytes of
 * it and spoil the MP3 marks.
 */
const sound = (type: string, bytes: Uint8Array | string) => ({
  name: 'mine',
  dataUrl: `data:audio/${type};base64,${Buffer.from(bytes as string, 'latin1').toString('base64')}`,
});
const wav = sound('wav', 'RIFF....WAVEfmt ');
const shipped = { ...DEFAULT_SOUND, source: { ...wav, name: 'shipped' } };
/**
 * Exactly the largest size. One byte more gives a base64 text of the same length, 4 * 699051
 * characters, so it is the count of decoded bytes that refuses it.
 */
const large = Buffer.alloc(MAX_SOUND_BYTES);
large.write('OggS');

// In the last case 13 bytes leave one over, written 'Lg=='. 'Lh==' decodes to the same byte but
// differs in bits that are dropped, so encoding it again doesn't give the same text.
test.for([
  ['WAV', wav, true],
  ['OGG of the largest size', sound('ogg', large), true],
  ['OGG that is too large', sound('ogg', Buffer.concat([large, Buffer.alloc(1)])), false],
  ['MP3 with a title', sound('mpeg', 'ID3.........'), true],
  ['MP3 without one', sound('mpeg', '\xff\xfb..........'), true],
  ['half a frame sync', sound('mpeg', '\xff\x1f..........'), false],
  ['11 bytes', sound('ogg', 'OggS.......'), false],
  ['WAV that says it is OGG', sound('ogg', 'RIFF....WAVE'), false],
  ['a page', { name: 'mine', dataUrl: wav.dataUrl.replace('audio/wav', 'text/html') }, false],
  ['an address', { name: 'mine', dataUrl: 'file:///etc/passwd' }, false],
  ['bits that nothing reads', { name: 'mine', dataUrl: sound('ogg', 'OggS.........').dataUrl.replace('Lg==', 'Lh==') }, false],
] as const)('a sound of the owner: %s', async ([, source, isTaken]) => {
  await using home = await tempHome();
  const store = createCompanionSoundStore(home.path('sound.json'), shipped);
  const update = store.update({ source });
  if (isTaken) expect(await update).toEqual({ ...shipped, source });
  else await expect(update).rejects.toThrow(/^Choose a valid WAV, MP3 or OGG audio file \(up to 2 MB\)\.$/);
  expect(store.get().source).toEqual(isTaken ? source : shipped.source);
});

test('changes are kept, one after another, for the owner alone; what does not fit changes nothing', async () => {
  await using home = await tempHome();
  const file = home.path('sound.json');
  const store = createCompanionSoundStore(file, shipped);
  // Started without waiting for each other. The last one must build on the volume of the first, so
  // a change has to be merged when its turn comes, not when it is asked for.
  const changes = [
    store.update({ volume: 0.2 }),
    store.update({ volume: 1.5 }),
    store.update({ pitch: 1 }),
    store.update({ enabled: false }),
  ];
  expect((await Promise.allSettled(changes)).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected', 'fulfilled']);
  expect(store.get()).toEqual({ ...shipped, volume: 0.2, enabled: false });
  expect(createCompanionSoundStore(file, DEFAULT_SOUND).get()).toEqual(store.get());
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  expect(await store.reset()).toEqual(shipped);
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual(shipped);
});

// The last text is valid JSON padded with spaces beyond 3 MB, so its size alone makes the store
// fall back to the defaults.
test.for([
  ['muted, without a sound', '{"enabled":false,"volume":0.1,"source":null}', { enabled: false, volume: 0.1, source: shipped.source }],
  ['damaged', '{"enabled":', shipped],
  ['with more than is known', '{"enabled":false,"volume":0.1,"source":null,"pitch":1}', shipped],
  ['too large', `{"enabled":false,"volume":0.1,"source":null${' '.repeat(3 * 1024 * 1024)}}`, shipped],
] as const)('a stored file, %s', async ([, text, settings]) => {
  await using home = await tempHome({ 'sound.json': text });
  expect(createCompanionSoundStore(home.path('sound.json'), shipped).get()).toEqual(settings);
});
