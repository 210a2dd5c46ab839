// The kinds of credentials that the owner can pick from, as the settings interface gets them.
import * as z from 'zod';
import type { CredentialVendor, WireMap } from '#src/core/credential.ts';
import type { DiscoveredModel } from './model-semantics.ts';
import { PRESET_CATALOG } from './preset-catalog.ts';
import { vendorOf } from './preset-vendor.ts';

export interface PresetDefinition {
  id: string;
  label: string;
  description: string;
  category: 'official' | 'third-party' | 'custom';
  /** Proposed as the name of a new credential. */
  defaultName: string;
  hint?: string;
  /** The fields of the form. What is never shown back is marked there as write-only. */
  form: z.ZodObject;
  models?: readonly DiscoveredModel[];
  /** The endpoints that go with one platform of the vendor. */
  regions?: readonly { id: string; label: string; wires: WireMap }[];
  /** The agent that takes the credential as it is, without a wire. */
  directAgentId?: string;
  setup?: { apiKeyLabel: string; apiKeyPlaceholder?: string; apiKeyHelp: string; modelHelp: string; regionHelp?: string };
}

function buildJsonSchema({ form, models = [] }: PresetDefinition): Record<string, unknown> {
  const { properties, ...schema } = z.toJSONSchema(form, { io: 'input' });
  const model = properties?.['model'];
  if (typeof model !== 'object' || models.length === 0) return { ...schema, properties };
  const { enum: _, ...rest } = model;
  return {
    ...schema,
    properties: { ...properties, model: { ...rest, oneOf: models.map(({ id, label }) => ({ const: id, title: label })) } },
  };
}

export type BuiltinPreset = Omit<PresetDefinition, 'form'> & { schema: Record<string, unknown> };

export const BUILTIN_PRESETS: readonly BuiltinPreset[] = PRESET_CATALOG.map((definition) => {
  const { form: _, ...preset } = definition;
  return {
    ...preset,
    // Worked out when it is asked for, not at every start.
    get schema() {
      return buildJsonSchema(definition);
    },
  };
});

export const presetOf = (vendor: CredentialVendor): PresetDefinition | undefined =>
  PRESET_CATALOG.find((preset) => vendorOf(preset) === vendor);

/** The model of a credential that remembers none: the one that the vendor's form proposes. */
export function defaultModelOf(vendor: CredentialVendor): string | undefined {
  const proposed = presetOf(vendor)?.form.pick({ model: true }).safeParse({}).data;
  return proposed?.['model'];
}
