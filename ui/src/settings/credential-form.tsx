import { plain } from '@corvask/base/plain-words.ts';
import { useId, useRef, useState } from 'preact/hooks';
import { vendorOf } from '../../../src/ai-providers/preset-vendor.ts';
import type { CredentialWireShape, WireMap } from '../../../src/core/credential.ts';
import { useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { post, put } from '../api.ts';
import { Button } from '../button.tsx';
import { Dialog } from '../dialog.tsx';
import { Field, Options, SecretField, Select } from '../fields.tsx';
import { ForeignWords } from '../foreign-words.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText, type FormSchema } from '../schema-fields.tsx';
import { useAiPresets, type KeyPreset, type ModelList, type StoredCredential } from './credential-queries.ts';

interface CredentialDialogProps {
  /** The one to change; without it, a new one is added. */
  stored?: StoredCredential;
  onClose: () => void;
  onSaved?: (slug: string) => void;
}

/** A key for the models of a vendor. It is tried before it is kept. */
export function CredentialDialog({ stored, onClose, onSaved }: CredentialDialogProps) {
  const presets = useAiPresets();
  return (
    <Dialog title={stored ? `Change ${stored.label ?? stored.slug}` : 'Add an AI key'} onClose={onClose}>
      <Answer of={presets}>
        {({ presets: list, trial }) => (
          <CredentialForm
            presets={list}
            start={stored ?? (trial && { vendor: 'custom', wires: { [trial.wireShape]: trial.baseUrl }, lastModel: trial.model })}
            trialKey={stored ? undefined : trial?.apiKey}
            onClose={onClose}
            onSaved={onSaved}
          />
        )}
      </Answer>
    </Dialog>
  );
}

interface FormProps {
  presets: KeyPreset[];
  start: (Pick<StoredCredential, 'vendor' | 'wires'> & Partial<StoredCredential>) | undefined;
  trialKey: string | undefined;
  onClose: () => void;
  onSaved: ((slug: string) => void) | undefined;
}

/** As the server takes it. */
type Entry = Pick<StoredCredential, 'vendor' | 'label' | 'wires' | 'lastModel'> & { apiKey: string };

const endpointOf = ({ wires, apiKey }: Entry) => {
  const [wireShape, baseUrl] = Object.entries(wires)[0] ?? [];
  return { wireShape, baseUrl, apiKey };
};

function CredentialForm({ presets, start, trialKey, onClose, onSaved }: FormProps) {
  const [preset, setPreset] = useState(() => presets.find((candidate) => vendorOf(candidate) === start?.vendor) ?? presets[0]);
  const form = useRef<HTMLFormElement>(null);
  const own = preset && vendorOf(preset) === start?.vendor ? start : undefined;
  const list = useId();
  const path = start?.slug === undefined ? '/config/credentials' : `/config/credentials/${encodeURIComponent(start.slug)}`;
  const read = (): Entry => {
    if (!form.current || !preset) throw new Error('The form is gone.');
    return {
      vendor: vendorOf(preset),
      label: enteredText(form.current, 'label'),
      apiKey: enteredText(form.current, 'apiKey') || (start?.apiKey ?? ''),
      wires: enteredWires(form.current, preset, own?.wires),
      lastModel: enteredText(form.current, 'model'),
    };
  };
  const test = useAction(async () => {
    const entry = read();
    const trial = { ...endpointOf(entry), model: entry.lastModel };
    const { ok, error } = await post<{ ok: boolean; error?: string }>('/config/credentials/test', trial);
    if (!ok) throw new Error(plain(error ?? 'The vendor refused.'));
  }, []);
  const models = useAction(() => {
    const entry = read();
    return post<ModelList>('/config/credentials/models', { ...endpointOf(entry), vendor: entry.vendor, wires: entry.wires });
  }, []);
  const save = useAction(
    async () => (start?.slug === undefined ? post<{ slug: string }>(path, read()) : put<{ slug: string }>(path, read())),
    ['credentials', 'config', 'models'],
    ({ slug }) => {
      onClose();
      onSaved?.(slug);
    },
  );
  if (preset === undefined) return null;
  const { setup, hint, directAgentId, models: usualModels = [] } = preset;
  const mayBeTested = directAgentId === undefined; // such a key is of use to one agent alone
  const isTested = test.isSuccess || !mayBeTested;
  const isBusy = test.isPending || save.isPending;
  const defaultModel = (preset.schema as FormSchema).properties?.['model']?.default;
  return (
    <form
      ref={form}
      onInput={({ target }) => (target as HTMLInputElement).name !== 'label' && test.reset()}
      onSubmit={formHandler(() => {
        if (isTested) save.mutate();
        else test.mutate();
      })}
    >
      <Select
        label="Vendor"
        value={preset.id}
        disabled={start?.slug !== undefined}
        choose={(chosen) => setPreset(presets.find(({ id }) => id === chosen))}
        of={presets.map(({ id, label }) => [id, label])}
      >
        {hint}
      </Select>
      <Endpoints key={`at ${preset.id}`} preset={preset} stored={own?.wires} />
      <SecretField
        key={`key ${preset.id}`}
        label={setup.apiKeyLabel}
        name="apiKey"
        required
        stored={own?.apiKey}
        defaultValue={own && trialKey ? trialKey : ''}
        placeholder={setup.apiKeyPlaceholder}
      >
        {setup.apiKeyHelp}
      </SecretField>
      <div key={`model ${preset.id}`}>
        <div class="line">
          <Field
            label="Model"
            name="model"
            list={list}
            required
            defaultValue={own?.lastModel ?? (typeof defaultModel === 'string' ? defaultModel : '')}
          />
          {mayBeTested && (
            <Button disabled={models.isPending} onClick={() => models.mutate()}>
              Load the models
            </Button>
          )}
        </div>
        <span class="quiet">{setup.modelHelp}</span>
        {models.data && <p role="status">Models to choose from: {models.data.models.length}.</p>}
        <Problem error={models.error} />
        <datalist id={list}>
          <Options of={(models.data?.models ?? usualModels).map(({ id, label }) => [id, label])} />
        </datalist>
      </div>
      <Field key={`name ${preset.id}`} label="Name" name="label" defaultValue={own?.label ?? preset.defaultName} maxLength={80} />
      {test.isSuccess && <p role="status">The model answers.</p>}
      {test.error && vendorStatusPrefix.test(test.error.message) ? (
        <div role="alert">
          <ForeignWords text={test.error.message} of="the vendor">
            The vendor answers, but not with this key, address and model together. Look at them again.
          </ForeignWords>
        </div>
      ) : (
        <Problem error={test.error ?? save.error} />
      )}
      <footer>
        <Button onClick={onClose}>Cancel</Button>
        {test.isError && (
          <Button disabled={isBusy} onClick={() => save.mutate()}>
            Save it all the same
          </Button>
        )}
        <button class="main" disabled={isBusy} data-testid="credential-modal-primary">
          {isTested ? 'Save' : 'Test'}
        </button>
      </footer>
    </form>
  );
}

/** A status, and what the vendor says with it. */
const vendorStatusPrefix = /^\D{0,20}\d{3}: /;

const shapes: Record<CredentialWireShape, string> = {
  'openai-chat': 'Address for OpenAI’s chat completions',
  'openai-responses': 'Address for OpenAI’s responses',
  anthropic: 'Address for Anthropic’s messages',
  'google-generative-ai': 'Address for Google’s generative AI',
};
const wireShapes = Object.keys(shapes) as CredentialWireShape[];

/** Where the vendor answers. An endpoint of the owner's own may speak several protocols. */
function Endpoints({ preset: { regions = [], setup, category }, stored }: { preset: KeyPreset; stored: WireMap | undefined }) {
  if (category === 'custom') {
    return (
      <fieldset>
        <legend>What it speaks</legend>
        {wireShapes.map((shape) => (
          <Field key={shape} label={shapes[shape]} type="url" name={shape} defaultValue={stored?.[shape] ?? ''} />
        ))}
      </fieldset>
    );
  }
  if (regions.length < 2) return null;
  const current =
    stored &&
    regions.find(({ wires }) => Object.entries(stored).every(([shape, address]) => wires[shape as CredentialWireShape] === address));
  return (
    <Select
      label="Platform"
      name="region"
      empty={stored && !current ? 'Its own address, as before' : undefined}
      of={regions.map(({ id, label }) => [id, label])}
      selected={current?.id}
    >
      {setup.regionHelp}
    </Select>
  );
}

/** A stored key stays with its own addresses, unless the owner chooses others. */
function enteredWires(form: HTMLFormElement, { regions = [], category }: KeyPreset, stored: WireMap = {}): WireMap {
  if (category !== 'custom') {
    const chosen = regions.find(({ id }) => id === enteredText(form, 'region'))?.wires;
    return chosen ?? (Object.keys(stored).length > 0 ? stored : (regions[0]?.wires ?? {}));
  }
  // An empty address that was stored stands for the official one.
  const wires = wireShapes.flatMap((shape) => {
    const address = enteredText(form, shape);
    return address !== '' || stored[shape] === '' ? [[shape, address]] : [];
  });
  if (wires.length === 0) throw new Error('Enter at least one address.');
  return Object.fromEntries(wires) as WireMap;
}
