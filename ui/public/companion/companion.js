// The companion's page. The shell hears what the owner does to the figure, and moves the window. A script of the old kind, since
// browsers load no modules from files; what stands at its top is known to the whole page.
const shell = window.companion;
/**
 * Names and ids are paired by position, so both lists must keep the same order.
 */
const [mirror, pet, portrait, pupils, bubble, message] = ['mirror', 'pet', 'portrait', 'pupils', 'bubble', 'message'].map((id) =>
  document.getElementById(id),
);

const lines = [
  'Good to see you. I kept the books warm.',
  'No trade is also a trade. A cheap one.',
  'You decide. I just hold the pencil.',
  'I watched the chart. It watched back.',
  'Tea first, positions second.',
  'Red days end too. Usually at the close.',
  'Sleep on it. I work nights anyway.',
  'Stretch your wings. I mind the candles.',
];
const READING_MS = 8000;
let spoken = 0;
let silence;

/**
 * Goes through the lines in turn and begins again after the last. The old timer is cleared first,
 * or it would close the bubble early on a line that has just appeared.
 */
function speak() {
  message.textContent = lines[spoken % lines.length];
  spoken += 1;
  bubble.classList.add('open');
  clearTimeout(silence);
  silence = setTimeout(() => bubble.classList.remove('open'), READING_MS);
  click();
}

let sound;
let clickAudio;

/**
 * The audio is built anew only when its data changes, so a new volume or switch keeps the loaded
 * sound. Without a source there is none, and `click` stays silent.
 */
function hear(settings) {
  if (settings.source?.dataUrl !== sound?.source?.dataUrl) clickAudio = settings.source && new Audio(settings.source.dataUrl);
  sound = settings;
}

function click() {
  if (!sound?.enabled || !clickAudio) return;
  clickAudio.volume = sound.volume;
  // Rewinds, so that a quick second click is heard from its beginning.
  clickAudio.currentTime = 0;
  clickAudio.play().catch(() => {}); // a sound that this machine can't play
}

/** How opaque the picture is, at each of its points. */
let alpha;

function readAlpha() {
  const canvas = new OffscreenCanvas(portrait.naturalWidth, portrait.naturalHeight).getContext('2d');
  canvas.drawImage(portrait, 0, 0);
  return canvas.getImageData(0, 0, portrait.naturalWidth, portrait.naturalHeight);
}

/**
 * Turns a point of the window into a pixel of the picture. With a picture 400 pixels wide shown at
 * 200, a point 50 from the left reads column 100, or 300 when flipped. Each pixel has four bytes,
 * the fourth its opacity, and only above 40 of 255 does it count as the figure.
 */
function isOnFigure(x, y) {
  const { left, top, width, height } = portrait.getBoundingClientRect();
  const across = mirror.classList.contains('flipped') ? left + width - x : x - left;
  const column = Math.floor((across / width) * alpha.width);
  const row = Math.floor(((y - top) / height) * alpha.height);
  if (column < 0 || row < 0 || column >= alpha.width || row >= alpha.height) return false;
  return alpha.data[(row * alpha.width + column) * 4 + 3] > 40;
}

const stillness = matchMedia('(prefers-reduced-motion: reduce)');

function look(x, y) {
  const { left, top, width, height } = pet.getBoundingClientRect();
  const right = (x - left - width / 2) * (mirror.classList.contains('flipped') ? -1 : 1);
  const down = y - top - height * 0.41;
  // Keeps the pupils within 30 units of their middle. For a figure 200 wide, a pointer 50 to the
  // right shifts them by 15; from 100 on, the shift stays at 30.
  const reach = 30 / Math.max(width / 2, Math.hypot(right, down));
  pupils.setAttribute(
    'transform',
    stillness.matches ? 'translate(-14 8)' : `translate(${Math.round(right * reach)} ${Math.round(down * reach)})`,
  );
}

/**
 * Sets its own next turn, 2.5 to 7.5 s later. It goes on under reduced motion without blinking, so
 * a changed preference takes effect at the next turn.
 */
function blinkSometimes() {
  setTimeout(
    () => {
      if (!stillness.matches) document.body.classList.add('blinking');
      setTimeout(() => document.body.classList.remove('blinking'), 130);
      blinkSometimes();
    },
    2500 + Math.random() * 5000,
  );
}

let isTouched = false;

/** The pointer is there, perhaps outside the window. */
function follow(x, y) {
  look(x, y);
  // The left side is read before the assignment, so this compares old with new and tells the shell
  // only of changes.
  if (isTouched !== (isTouched = isOnFigure(x, y))) shell.interactive(isTouched);
}

/** The pointer that presses the figure. */
let held = null;

function press(event) {
  // Brings `isTouched` up to date for this very point before it is tested below.
  follow(event.clientX, event.clientY);
  if (event.button !== 0 || !isTouched || held !== null) return;
  held = event.pointerId;
  // With the capture, moves and the release still arrive when the pointer leaves the figure.
  pet.setPointerCapture(held);
  document.body.classList.add('pressed');
  shell.beginDrag();
}

async function release(cancelled) {
  if (held === null) return;
  // Cleared before the wait: `lostpointercapture` follows `pointerup` and calls this again, which
  // must then do nothing.
  held = null;
  document.body.classList.remove('pressed');
  const moved = await shell.endDrag(cancelled);
  // A press that did not move the window was a click, and gets a line.
  if (!moved && !cancelled) speak();
}

addEventListener('pointermove', ({ clientX, clientY }) => {
  follow(clientX, clientY);
  if (held !== null) shell.moveDrag();
});
pet.addEventListener('pointerdown', press);
pet.addEventListener('pointerup', () => void release(false));
pet.addEventListener('pointercancel', () => void release(true));
pet.addEventListener('lostpointercapture', () => void release(true));
pet.addEventListener('dblclick', () => shell.open());
pet.addEventListener('keydown', ({ key, repeat }) => {
  if (key === 'Enter' && !repeat) speak();
});
addEventListener('contextmenu', (event) => {
  event.preventDefault();
  shell.menu();
});
stillness.addEventListener('change', () => shell.reducedMotion(stillness.matches));

async function start() {
  // The pixels can be read only once the picture is decoded, and `follow` needs them, so both
  // steps come before the cursor is listened to.
  await Promise.all([...document.images].map((image) => image.decode()));
  alpha = readAlpha();
  shell.onFlip((flipped) => mirror.classList.toggle('flipped', flipped));
  shell.onCursor(({ x, y }) => follow(x, y));
  shell.onSound(hear);
  // The `change` event tells only of later changes, so the present state is sent here.
  shell.reducedMotion(stillness.matches);
  hear(await shell.getSound());
  blinkSometimes();
  shell.ready();
}
void start();
