import { z } from 'zod';

export const credentialVendorEnum = z.enum([
  'anthropic',
  'openai',
  'google',
  'xai',
  'minimax',
  'glm',
  'kimi',
  'deepseek',
  'longcat',
  'openrouter',
  'cursor',
  'custom',
]);
export type CredentialVendor = z.infer<typeof credentialVendorEnum>;

export const credentialAuthTypeEnum = z.enum(['api-key', 'subscription']);

/** The API forms that an endpoint can speak. */
export const credentialWireShapeEnum = z.enum(['anthropic', 'google-generative-ai', 'openai-chat', 'openai-responses']);
export type CredentialWireShape = z.infer<typeof credentialWireShapeEnum>;

/** Each shape that a key speaks with its endpoint; an empty text stands for the official one. */
export type CredentialWires = Partial<Record<CredentialWireShape, string>>;

const filledText = z
  .string()
  .trim()
  .transform((text) => text || undefined);

/** One AI credential of the owner. */
export const credentialSchema = z.object({
  vendor: credentialVendorEnum,
  label: z
    .string()
    .trim()
    .max(80)
    .transform((text) => text || undefined)
    .optional(),
  authType: credentialAuthTypeEnum,
  apiKey: z.string().optional(),
  wires: z.partialRecord(credentialWireShapeEnum, z.string()).optional(),
  /** The endpoint of a credential that its vendor's own agent uses directly, or the one that goes with `wireShape`. */
  baseUrl: filledText.optional(),
  /** The one shape of an older credential; `wires` has taken its place. */
  wireShape: credentialWireShapeEnum.optional(),
  lastModel: z.string().optional(),
});
export type Credential = z.infer<typeof credentialSchema>;

/** The shapes that a credential speaks, in whichever form it was stored. */
export function credentialWires(credential: Credential): CredentialWires {
  if (credential.wires !== undefined && Object.keys(credential.wires).length > 0) return credential.wires;
  return credential.wireShape === undefined ? {} : { [credential.wireShape]: credential.baseUrl ?? '' };
}
