// A small shell, to try the stand-in itself with.
import { join } from 'node:path';
import { app, BrowserWindow, dialog, ipcMain, protocol } from 'electron';

protocol.registerSchemesAsPrivileged([{ scheme: 'app', privileges: { standard: true, secure: true, supportFetchAPI: true } }]);

/**
 * The tests rely on these measures: the button covers x 0 to 100 and y 200 to 250, and the rest
 * stays transparent. The title records whether the bridge was there when the first inline script
 * ran, and the iframe leaves its own finding in `parent.inFrame`.
 */
const page = `<!doctype html><title>start</title>
  <style>html { background: transparent } button { position: absolute; left: 0; top: 200px; width: 100px; height: 50px; border: 0; background: #f00 }</style>
  <script>document.title = typeof bridge.ask</script>
  <button onclick="bridge.tell(['pressed', event.isTrusted])"></button>
  <a id="out" href="https://elsewhere.example/">out</a><a id="turn" href="/turn">turn</a><a id="window" target="_blank" href="https://elsewhere.example/new">window</a>
  <iframe srcdoc="<script>parent.inFrame = typeof bridge + typeof __shell</script>"></iframe>`;

/**
 * `/turn` redirects out of the application, and any other GET gives the page whatever its path.
 * Other methods get back what arrived of them: address, origin, content type and length of the
 * body.
 */
async function answer(request: Request): Promise<Response> {
  const { pathname } = new URL(request.url);
  if (pathname === '/turn') return new Response(null, { status: 302, headers: { location: 'https://elsewhere.example/turned' } });
  if (request.method === 'GET') return new Response(page, { headers: { 'content-type': 'text/html' } });
  const { byteLength } = await request.arrayBuffer();
  return Response.json([request.url, request.headers.get('origin'), request.headers.get('content-type'), byteLength]);
}

/**
 * Serves both events. A link straight to another site is stopped as it navigates; `/turn` still
 * begins with `app:` and passes, so only its redirect can be stopped.
 */
function keepInApp({ url, preventDefault }: { url: string; preventDefault: () => void }): void {
  if (url.startsWith('app:')) return;
  console.log('kept from', url);
  preventDefault();
}

async function start(): Promise<void> {
  const { response } = await dialog.showMessageBox({ title: 'Home', message: 'Which one?', buttons: ['This', 'Another', 'Quit'] });
  // `response` is the index of the button: 0 for 'This', 1 for 'Another', 2 for 'Quit'.
  if (response === 2) {
    app.exit(3);
    return;
  }
  if (response === 1) {
    // Set before the end, because the host writes the environment down as it is then, and the next
    // shell starts with it.
    process.env['CHOSEN'] = 'another';
    app.relaunch();
    app.quit();
    return;
  }
  protocol.handle('app', answer);
  ipcMain.handle('ask', (_event, given: unknown) => {
    if (given === 'fail') throw new RangeError('too far');
    return given;
  });
  ipcMain.on('tell', (_event, told: unknown) => console.log('told', JSON.stringify(told)));
  const preload = join(import.meta.dirname, 'bridge.fixture.ts');
  const window = new BrowserWindow({ width: 400, height: 300, transparent: true, webPreferences: { preload } });
  const { webContents } = window;
  webContents.on('will-navigate', keepInApp);
  webContents.on('will-redirect', keepInApp);
  webContents.on('console-message', ({ level, message }) => console.log(level, message));
  webContents.setWindowOpenHandler(({ url }) => {
    console.log('no window for', url);
    return { action: 'deny' };
  });
  // 'shown' is printed only after the load, so a test that has read it can count on a page.
  await window.loadURL('app://brivora/start');
  console.log('shown', process.env['CHOSEN']);
}
// Not awaited: the host waits for this module to load before it makes the application ready, so an
// await at the top level would block both.
void app.whenReady().then(start);
