import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { fetchAndParseFeed, parseRSSXml, safeHttpImageUrl } from './feed.ts';

const item = (inner: string) => parseRSSXml(`<rss><channel><title>Feed</title><item>${inner}</item></channel></rss>`)[0];

test('RSS and Atom items are read with what they have', () => {
  const rss = `<title>A &amp;lt; B</title><link>https://x/1</link><guid isPermaLink="false">g-1</guid>
    <pubDate>Fri, 25 Dec 2026 06:00:00 +0100</pubDate><description>short</description>
    <content:encoded><![CDATA[<p>Long <b>text</b></p><img src="https://x/i.png">]]></content:encoded>`;
  expect(item(rss)).toEqual({
    title: 'A < B',
    content: 'Long text',
    link: 'https://x/1',
    guid: 'g-1',
    pubDate: new Date('2026-12-25T05:00:00Z'),
    image: 'https://x/i.png',
  });
  const atom = `<feed><ENTRY x="1"><title type="html">T</title><link href='https://x/2'/><id>i</id><updated>2026-12-25T06:00Z</updated>
    <summary>&lt;i&gt;s&lt;/i&gt;</summary></ENTRY></feed>`;
  expect(parseRSSXml(atom)).toEqual([
    { title: 'T', content: '<i>s</i>', link: 'https://x/2', guid: 'i', pubDate: new Date('2026-12-25T06:00:00Z') },
  ]);
  expect(item('<guid></guid><pubDate>after lunch 9</pubDate>')).toEqual({ title: '', content: '', link: null, guid: '', pubDate: null });
  const replies =
    '<link rel="replies" href="https://x/3/comments"/><link rel="self" href="https://x/3.xml"/><link href="https://x/3?a=1&amp;b"/>';
  expect(item(`${replies}<dc:date>2026-12-25T06:00+09:00</dc:date><summary><![CDATA[EPS < 1.00 and > 0.50<br>]]></summary>`)).toMatchObject(
    {
      content: 'EPS < 1.00 and > 0.50',
      link: 'https://x/3?a=1&b',
      pubDate: new Date('2026-12-24T21:00Z'),
    },
  );
  expect(item('<title>&#8364;&#x20AC;&#99999999; <![CDATA[not alone]]> x</title>')?.title).toBe('€€&#99999999;  x');
});

test.for([
  ['<media:thumbnail url="https://x/a"/>', 'https://x/a'],
  ['<enclosure url="https://x/a.mp3" type="audio/mpeg"/><enclosure url="https://x/B.JPG?w=1"/>', 'https://x/B.JPG?w=1'],
  ['<media:content url="https://x/a" medium="video"/><media:content url="https://x/b" medium="image"/>', 'https://x/b'],
  ['<image><url>https://x/c?a=1&amp;b=2</url></image>', 'https://x/c?a=1&b=2'],
  ['<enclosure url="ftp://x/a.png"/><enclosure url="https://me:pw@x/a.png"/>', undefined],
] as const)('the image of %s is %s', ([markup, image]) => expect(item(markup)?.image).toBe(image));

test('only plain web addresses count as images', () => {
  expect([safeHttpImageUrl('javascript:alert(1)'), safeHttpImageUrl(' http://x/a '), safeHttpImageUrl(undefined)]).toEqual([
    undefined,
    'http://x/a',
    undefined,
  ]);
});

test('a hostile feed takes no longer than a long one', () => {
  const pieces = [
    '<item>',
    '<item><title>',
    '<title>',
    '<title><![CDATA[',
    '<',
    '<link href="',
    '</item>',
    ' url="',
    '<img ',
    '&#',
    '<item><title><![CDATA[]]>',
    '<title><![CDATA[</title>',
  ];
  for (const piece of pieces) {
    const began = process.cpuUsage();
    parseRSSXml(piece.repeat(100_000));
    parseRSSXml(`<item>${piece.repeat(100_000)}</item>`);
    parseRSSXml(`<item><description>${piece.repeat(100_000)}</description></item>`);
    expect(process.cpuUsage(began).user / 1000, JSON.stringify(piece)).toBeLessThan(3000);
  }
  expect(item(`<title>Endless</title><description>${'&#65;'.repeat(1_000_000)}</description>`)).toMatchObject({
    title: 'Endless',
    content: '',
  });
});

test('others get their turn while a feed of very many items is read', async () => {
  const { fetch } = peerFetch(() => new Response('<item><title>a</title></item>'.repeat(20_000)));
  let turns = 0;
  const timer = setInterval(() => (turns += 1), 1);
  expect((await fetchAndParseFeed('https://x/feed', { fetch })).items).toHaveLength(20_000);
  clearInterval(timer);
  expect(turns).toBeGreaterThan(5);
});

test('a feed is read in its own charset, asked for twice, and refused when it never ends', async () => {
  const clock = { now: Date.now, elapsed: () => 0, after: (_ms: number, task: () => void) => (task(), () => undefined) };
  const document = Buffer.from('<?xml version="1.0" encoding="ISO-8859-1"?><item><title>Zürich</title></item>', 'latin1');
  const answers = [new Response('', { status: 503, statusText: 'Busy' }), new Response(document)];
  const { fetch, requests } = peerFetch(() => answers.shift());
  expect(await fetchAndParseFeed('https://x/feed', { fetch, clock })).toMatchObject({ items: [{ title: 'Zürich' }] });
  expect(requests).toHaveLength(2);

  const moved = peerFetch(() => new Response('<!doctype html><html><title>We have moved</title></html>'));
  await expect(fetchAndParseFeed('https://x/feed', { fetch: moved.fetch, clock })).rejects.toThrow('The answer is no feed');
  const endless = peerFetch(() => new Response(new ReadableStream({ pull: (out) => out.enqueue(new Uint8Array(1 << 20)) })));
  await expect(fetchAndParseFeed('https://x/feed', { fetch: endless.fetch, clock })).rejects.toThrow('larger than 10 MB');
});
