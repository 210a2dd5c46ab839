// Turns drawings into images. Needs Chromium; its name may stand in CHROMIUM if it is another one.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Takes SVG texts of this many pixels on each side, by name. */
export function drawnImages(drawings: Record<string, string>, size: number, type: 'image/webp' | 'image/png'): Map<string, Buffer> {
  // The SVG is drawn without scaling, so its own width and height must equal `size`. `btoa` takes
  // only characters up to U+00FF. The result replaces the body's text once the last image is done.
  const page = `<!doctype html><meta charset="utf-8"><body><script type="module">
const images = {};
for (const [name, svg] of ${JSON.stringify(Object.entries(drawings))}) {
  const image = new Image();
  image.src = 'data:image/svg+xml;base64,' + btoa(svg);
  await image.decode();
  const canvas = Object.assign(document.createElement('canvas'), { width: ${size}, height: ${size} });
  canvas.getContext('2d').drawImage(image, 0, 0);
  images[name] = canvas.toDataURL('${type}', 0.92);
}
document.body.textContent = 'images:' + JSON.stringify(images) + ':end';
</script>`;
  const work = mkdtempSync(join(tmpdir(), 'drawings-'));
  try {
    writeFileSync(join(work, 'page.html'), page);
    // The dump waits for up to 20 seconds of virtual time, which gives the images time to decode.
    // A profile of its own keeps this run apart from a browser that is already open.
    const options = ['--headless', '--no-sandbox', `--user-data-dir=${join(work, 'profile')}`, '--virtual-time-budget=20000', '--dump-dom'];
    // The images come back as text on stdout, hence room for 128 MiB.
    const { stdout, stderr, error } = spawnSync(
      process.env['CHROMIUM'] ?? 'chromium',
      [...options, pathToFileURL(join(work, 'page.html')).href],
      { encoding: 'utf8', maxBuffer: 2 ** 27 },
    );
    const images = /images:(.*):end/.exec(stdout ?? '')?.[1];
    // `spawnSync` doesn't throw if the program can't be started: it reports that in `error`.
    if (images === undefined) throw new Error(`Chromium drew nothing.\n${error?.message ?? stderr}`);
    const urls = Object.entries(JSON.parse(images) as Record<string, string>);
    // What follows the comma of a data URL is the base64 content.
    return new Map(urls.map(([name, url]) => [name, Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')]));
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}
