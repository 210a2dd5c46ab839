// A picture of prices for a chat, drawn here: no chart service gets to know what the owner looks at.
import { connectorAttachment, connectorAttachmentSchema, type ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { parseMarketReference } from '@corvask/connector-protocol/content-references.ts';
import type { SKRSContext2D } from '@napi-rs/canvas';
import type { MarketSeries } from './runtime-client.ts';

/** Drawn at twice the size, for the screens of phones. */
const [WIDTH, HEIGHT, SCALE] = [1200, 800, 2];
const colours = { paper: '#10151f', ink: '#f2f5fa', quiet: '#9caabd', line: '#263142', rise: '#50c9a6', fall: '#ed7691' };
const leftMargin = 40;
const rightEdge = 1060;
/** The prices, and the band of volumes below them. */
const priceArea = { top: 155, bottom: 570 };
const volumeBand = { height: 75, bottom: 670 };

interface LabelStyle {
  size?: number;
  colour?: string;
  width?: number;
}

/** The library is large: it is loaded with the first chart, and the font with it. */
const openCanvas = async () => {
  const [{ createCanvas, GlobalFonts }, { default: font }] = await Promise.all([
    import('@napi-rs/canvas'),
    import('./chart-font.json', { with: { type: 'json' } }),
  ]);
  GlobalFonts.register(Buffer.from(font.woff2, 'base64'), 'Chart');
  return createCanvas;
};
let sharedCanvas: ReturnType<typeof openCanvas> | undefined;

export async function renderMarketChart(reference: string, { bars, meta }: MarketSeries, now = new Date()): Promise<ConnectorAttachment> {
  const market = parseMarketReference(reference);
  if (market === undefined) throw new Error('Invalid market reference');
  if (meta.barId !== market.barId) throw new Error('Market source mismatch');
  if (bars.some(({ open, high, low, close }) => low > Math.min(open, close) || high < Math.max(open, close))) {
    throw new Error('Invalid OHLC data');
  }
  sharedCanvas ??= openCanvas();
  const canvas = (await sharedCanvas)(WIDTH * SCALE, HEIGHT * SCALE);
  const context = canvas.getContext('2d');
  context.scale(SCALE, SCALE);
  context.fillStyle = colours.paper;
  context.fillRect(0, 0, WIDTH, HEIGHT);
  drawWords(context, market.interval, { bars, meta }, now);
  drawPrices(context, bars);
  const image = await canvas.encode('png');
  const name = `market-${market.barId.replaceAll(/[^A-Za-z0-9.-]/g, '_').slice(0, 80)}-${market.interval}.png`;
  return connectorAttachmentSchema.parse(connectorAttachment(name, 'image/png', image));
}

const figureFormat = (digits: number) => new Intl.NumberFormat('en-US', { maximumSignificantDigits: digits });
const [exact, rounded] = [figureFormat(8), figureFormat(6)];

/** More than fit into a picture. Each look at how wide a text is takes as long as the text, and texts come from outside. */
const maxLetters = 500;

/** Shortens a text that is too wide, and marks that with dots. The font has Latin letters only. */
function drawLabel(
  context: SKRSContext2D,
  text: string,
  x: number,
  y: number,
  { size = 18, colour = colours.quiet, width = 1100 }: LabelStyle = {},
) {
  context.font = `${size}px Chart`;
  context.fillStyle = colour;
  let shown = text.slice(0, maxLetters).replaceAll(/[^ -~]/gu, '?');
  while (shown.length > 3 && context.measureText(shown).width > width) shown = `${shown.slice(0, -4)}...`;
  context.fillText(shown, x, y);
}

function drawWords(context: SKRSContext2D, interval: string, { bars, meta }: MarketSeries, now: Date): void {
  const { barId, barCapability = 'unspecified capability', freshness } = meta;
  const [first, last] = [bars[0], bars.at(-1)];
  drawLabel(context, barId, leftMargin, 48, { size: 26, colour: colours.ink });
  drawLabel(context, `${interval}  /  ${bars.length} bars  /  ${barCapability}`, leftMargin, 83);
  drawLabel(context, `Last ${exact.format(last?.close ?? 0)}`, leftMargin, 121, { size: 24, colour: colours.ink });
  drawLabel(context, first?.date ?? '', leftMargin, 696, { size: 16, width: 470 });
  drawLabel(context, last?.date ?? '', 640, 696, { size: 16, width: 470 });
  drawLabel(context, `Last bar: ${freshness?.latestRecordAt ?? last?.date}`, leftMargin, 731, { size: 17 });
  drawLabel(context, `Snapshot: ${freshness?.fetchedAt ?? now.toISOString()}`, 630, 731, { size: 17, width: 530 });
  const delay = freshness?.delay.status === 'possible' ? 'Possible delay' : 'Delay unknown';
  drawLabel(context, `${delay}. Bar age is not feed latency.`, leftMargin, 768, { size: 17 });
}

function drawPrices(context: SKRSContext2D, bars: MarketSeries['bars']): void {
  const lowest = Math.min(...bars.map(({ low }) => low));
  const highest = Math.max(...bars.map(({ high }) => high));
  const margin = Math.max(0.07 * (highest - lowest), 0.001 * Math.abs(highest), 0.000001); // also for prices that never change
  const [from, to] = [lowest - margin, highest + margin];
  const yOf = (price: number) => priceArea.bottom - ((price - from) / (to - from)) * (priceArea.bottom - priceArea.top);
  for (const part of [0, 0.25, 0.5, 0.75, 1]) {
    const price = from + (to - from) * part;
    context.fillStyle = colours.line;
    context.fillRect(leftMargin, yOf(price), rightEdge - leftMargin, 1);
    drawLabel(context, rounded.format(price), 1072, yOf(price) + 6, { size: 16, width: 115 });
  }
  const slot = (rightEdge - leftMargin) / bars.length;
  const body = Math.max(0.64 * slot, 1);
  const most = Math.max(1, ...bars.map(({ volume }) => volume ?? 0));
  for (const [index, { open, high, low, close, volume }] of bars.entries()) {
    const x = leftMargin + (index + 0.5) * slot;
    const top = yOf(Math.max(open, close));
    context.fillStyle = close >= open ? colours.rise : colours.fall;
    context.fillRect(x - 0.6, yOf(high), 1.2, Math.max(yOf(low) - yOf(high), 1));
    context.fillRect(x - body / 2, top, body, Math.max(yOf(Math.min(open, close)) - top, 1));
    const height = ((volume ?? 0) / most) * volumeBand.height;
    if (height > 0) context.fillRect(x - body / 2, volumeBand.bottom - height, body, height);
  }
}
