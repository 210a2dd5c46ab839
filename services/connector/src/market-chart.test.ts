/*
 * Renders market charts to PNG, decodes them again and checks single pixels, the file name and the
 * size, so the drawing is tested by its visible result. Bars are built with `series`; `picture`
 * renders them and returns a `colour` function for reading points. The last cases expect an error
 * instead of a picture.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { renderMarketChart } from './market-chart.ts';
import type { MarketSeries } from './runtime-client.ts';

const now = new Date('2026-12-25T10:00:00Z');
/**
 * Must name the same source and symbol as `barId` in `series`, or rendering fails with `Market
 * source mismatch`.
 */
const reference = 'market/yfinance|AAPL/1d';
const series = (bars: [open: number, high: number, low: number, close: number, volume?: number][], meta = {}): MarketSeries => ({
  bars: bars.map(([open, high, low, close, volume = null as never], index) => ({
    date: `2026-01-${index + 1}`,
    open,
    high,
    low,
    close,
    volume,
  })),
  meta: { barId: 'yfinance|AAPL', sourceId: 'yfinance', ...meta },
});

/** A row of pixels at the drawing's own scale, as colour names. */
async function picture(name: string, given: MarketSeries) {
  const { contentBase64, ...about } = await renderMarketChart(reference, given, now);
  const bytes = Buffer.from(contentBase64, 'base64');
  const directory = process.env['SCREENSHOTS'];
  // Pictures are written to disk when `SCREENSHOTS` names a directory, for looking at them by eye.
  if (directory) {
    await mkdir(directory, { recursive: true });
    await writeFile(`${directory}/chart-${name}.png`, bytes);
  }
  const image = await loadImage(bytes);
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  // The drawing is 1200 by 800 and the image twice that, so point (295, 300) is read at pixel
  // (590, 600). The alpha byte is left off to compare plain RGB.
  const colour = (x: number, y: number) => Buffer.from(context.getImageData(x * 2, y * 2, 1, 1).data.subarray(0, 3)).toString('hex');
  return { about, width: image.width, height: image.height, colour };
}

const [paper, rise, fall] = ['10151f', '50c9a6', 'ed7691'];

test('a rising and a falling bar stand beside each other, with their volumes below', async () => {
  const { about, width, height, colour } = await picture(
    'two',
    series([
      [10, 20, 10, 20, 50],
      [20, 20, 10, 10, 100],
    ]),
  );
  expect(about).toMatchObject({ filename: 'market-yfinance_AAPL-1d.png', mediaType: 'image/png' });
  expect([width, height]).toEqual([2400, 1600]);
  // The middle of both bodies, the paper between them, and the tops of the volumes.
  expect([295, 550, 805].map((x) => colour(x, 300))).toEqual([rise, paper, fall]);
  // The volume of 50 stays lower than that of 100: at 620 the first bar's column is still paper,
  // while the second is coloured at 600 already.
  expect([colour(295, 620), colour(295, 640), colour(805, 600)]).toEqual([paper, rise, fall]);
});

test.for<[string, MarketSeries]>([
  [
    'one price',
    series([
      [5, 5, 5, 5],
      [5, 5, 5, 5],
    ]),
  ],
  ['nothing', series([[0, 0, 0, 0]])],
  ['many', series(Array.from({ length: 300 }, (_, at) => [100 + at, 110 + at, 90 + at, 101 + Math.sin(at) * 5 + at, at]))],
  ['strange words', series([[1, 2, 1, 2, 1]], { barCapability: 'Übersicht '.repeat(100_000) })],
])('a chart of %s fits an attachment', async ([name, given]) => {
  const { about, colour } = await picture(name.replace(' ', '-'), given);
  expect(about.sizeBytes).toBeLessThan(1_048_576);
  expect(colour(1190, 400)).toBe(paper); // nothing runs over the edge
});

// The third series has a low of 1.5 above its open of 1, which no valid bar can have.
test.for<[string, string, MarketSeries]>([
  ['Invalid market reference', 'market/AAPL/1d', series([[1, 2, 1, 2]])],
  ['Market source mismatch', 'market/yfinance|MSFT/1d', series([[1, 2, 1, 2]])],
  ['Invalid OHLC data', reference, series([[1, 2, 1.5, 2]])],
])('%s: no chart of %s', async ([message, asked, given]) => {
  await expect(renderMarketChart(asked, given, now)).rejects.toThrow(message);
});
