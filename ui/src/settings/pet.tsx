import { Action, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import type { DesktopBridge } from '../desktop-bridge.ts';
import { Check, Field } from '../fields.tsx';
import { useWindowValue } from '../window-value.ts';

type Companion = NonNullable<DesktopBridge['companion']>;

/** The shell's limit and one byte more, so that the shell refuses a larger file itself. */
const READ_BYTES = 2 * 1024 * 1024 + 1;

/** Systems disagree about the types of these files, so their first bytes tell. */
async function soundOf(file: File) {
  const bytes = new Uint8Array(await file.slice(0, READ_BYTES).arrayBuffer());
  const type = { RIFF: 'wav', OggS: 'ogg' }[String.fromCharCode(...bytes.subarray(0, 4))] ?? 'mpeg';
  return { name: file.name.slice(0, 160), dataUrl: `data:audio/${type};base64,${bytes.toBase64()}` };
}

/** The sound that the companion makes when it is clicked. */
export function Pet({ companion }: { companion: Companion }) {
  const sound = useWindowValue(
    ['pet', 'sound'],
    () => companion.getSound(),
    (listener) => companion.onSound(listener),
  );
  const change = useAction((settings: Parameters<Companion['updateSound']>[0]) => companion.updateSound(settings), ['pet']);
  const choose = useAction(async (file: File) => companion.updateSound({ source: await soundOf(file) }), ['pet']);
  if (sound.error) return <p class="quiet">No pet sits beside this window. It is switched off, or can't be on this system.</p>;
  return (
    <section class="card">
      <h3>Sound of a click</h3>
      <Answer of={sound}>
        {({ enabled, volume, source }) => (
          <form>
            <p>{source?.name}</p>
            <Field
              label="Another sound: WAV, MP3 or OGG, up to 2 MB"
              type="file"
              accept=".wav,.mp3,.ogg"
              onChange={({ currentTarget }) => {
                const file = currentTarget.files?.[0];
                if (file) choose.mutate(file);
              }}
            />
            <Field
              label="Volume"
              type="range"
              max={1}
              step={0.05}
              value={volume}
              onChange={({ currentTarget }) => change.mutate({ volume: currentTarget.valueAsNumber })}
            />
            <Check checked={!enabled} turn={(isMuted) => change.mutate({ enabled: !isMuted })} label="Mute" />
            <Problem error={choose.error ?? change.error} />
            <footer>
              <Action run={() => companion.resetSound()} refresh={['pet']}>
                Restore defaults
              </Action>
              <Action run={() => play(source?.dataUrl, volume)} refresh={[]} disabled={source === null}>
                Preview
              </Action>
            </footer>
          </form>
        )}
      </Answer>
    </section>
  );
}

async function play(address: string | undefined, volume: number): Promise<void> {
  await Object.assign(new Audio(address), { volume }).play();
}
