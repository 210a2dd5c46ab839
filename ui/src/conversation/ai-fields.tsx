import { useId, useState } from 'preact/hooks';
import type { ModelCatalogView } from '../../../src/ai-providers/model-catalog.ts';
import type { ModelReasoningEffort } from '../../../src/ai-providers/model-semantics.ts';
import { Field, Options, Select } from '../fields.tsx';
import { enteredText } from '../schema-fields.tsx';
import { AddAccess } from '../settings/add-access.tsx';
import { useAgentCredentials } from '../settings/credential-queries.ts';
import { useGet } from '../use-get.ts';

/** As the server takes it. What is left out is chosen by the server. */
export interface AiChoice {
  credentialSource?: 'native' | 'vault' | undefined;
  credentialSlug?: string | null | undefined;
  model?: string | null | undefined;
  reasoningEffort?: ModelReasoningEffort | null | undefined;
}

const efforts: Record<ModelReasoningEffort, string> = {
  none: 'None',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Very high',
  max: 'Maximal',
  ultra: 'Ultra',
};

const accessValue = ({ credentialSource, credentialSlug }: AiChoice): string =>
  credentialSlug ? `vault:${credentialSlug}` : (credentialSource ?? '');

interface AiFieldsProps {
  agent: string;
  value: AiChoice;
  /** The workspace may choose the access. */
  mayLeaveOpen?: boolean;
}

/** Fields of a form: with which AI access, model and effort an agent works. */
export function AiFields({ agent, value, mayLeaveOpen = false }: AiFieldsProps) {
  const list = useId();
  const [access, setAccess] = useState(accessValue(value));
  const [model, setModel] = useState(value.model ?? '');
  const credentials = useAgentCredentials(agent) ?? [];
  const source = access.startsWith('vault:')
    ? `/config/credentials/${encodeURIComponent(access.slice(6))}/models?agent=${encodeURIComponent(agent)}`
    : `/workspaces/agents/${encodeURIComponent(agent)}/models`;
  const models = useGet<ModelCatalogView>(['models', source], source).data?.models ?? [];
  const modelEfforts = models.find(({ id }) => id === model)?.semantics?.reasoning?.efforts;
  return (
    <>
      <div class="line">
        <Select
          label="AI key"
          name="access"
          value={access}
          choose={setAccess}
          empty={mayLeaveOpen ? 'As the workspace has it' : undefined}
          of={[['native', 'The agent’s own login'], ...credentials.map(({ slug, label }) => [`vault:${slug}`, label ?? slug] as const)]}
        />
        <AddAccess onAdded={(slug) => setAccess(`vault:${slug}`)} />
      </div>
      <Field
        label="Model"
        name="model"
        list={list}
        maxLength={256}
        placeholder="As the key has it"
        value={model}
        onInput={(event) => setModel(event.currentTarget.value)}
      />
      <datalist id={list}>
        <Options of={models.map(({ id, label }) => [id, label])} />
      </datalist>
      <Select
        label="Effort"
        name="effort"
        empty="As the model has it"
        of={(modelEfforts ?? (Object.keys(efforts) as ModelReasoningEffort[])).map((effort) => [effort, efforts[effort]])}
        selected={value.reasoningEffort}
      />
    </>
  );
}

export function enteredAi(form: HTMLFormElement): AiChoice {
  const access = enteredText(form, 'access');
  const model = enteredText(form, 'model');
  const effort = enteredText(form, 'effort');
  return {
    ...(access === 'native' && { credentialSource: 'native' }),
    ...(access.startsWith('vault:') && { credentialSource: 'vault', credentialSlug: access.slice(6) }),
    ...(model !== '' && { model }),
    ...(effort !== '' && { reasoningEffort: effort as ModelReasoningEffort }),
  };
}

export const aiInWords = ({ model, reasoningEffort }: AiChoice): string =>
  [model ?? 'Default model', reasoningEffort && `${efforts[reasoningEffort].toLowerCase()} effort`].filter(Boolean).join(', ');
