import * as z from 'zod';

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
export const credentialAuthTypeEnum = z.enum(['api-key', 'subscription']);
/** The API shapes that a key can speak. */
export const credentialWireShapeEnum = z.enum(['anthropic', 'google-generative-ai', 'openai-chat', 'openai-responses']);

export type CredentialVendor = z.infer<typeof credentialVendorEnum>;
export type CredentialWireShape = z.infer<typeof credentialWireShapeEnum>;
/** The endpoint for each shape; an empty text stands for the official one. */
export type WireMap = Partial<Record<CredentialWireShape, string>>;

const undefinedIfEmpty = (text: string): string | undefined => (text === '' ? undefined : text);

export const credentialSchema = z.object({
  vendor: credentialVendorEnum,
  label: z.string().trim().max(80).transform(undefinedIfEmpty).optional(),
  authType: credentialAuthTypeEnum,
  apiKey: z.string().optional(),
  wires: z.partialRecord(credentialWireShapeEnum, z.string()).optional(),
  /** The endpoint for the vendor's own agent; in older records, together with `wireShape`, that of the only shape. */
  baseUrl: z.string().trim().transform(undefinedIfEmpty).optional(),
  wireShape: credentialWireShapeEnum.optional(),
  lastModel: z.string().optional(),
});
export type Credential = z.infer<typeof credentialSchema>;

/** What a new workspace gives an agent to start with. */
export const workspaceCredentialDefaultSchema = z.object({
  credentialSlug: z.string(),
  model: z.string().optional(),
  wireShape: credentialWireShapeEnum.optional(),
  contextWindow: z.number().positive().optional(),
  reasoning: z.boolean().optional(),
  /** The model for which `reasoning` was decided. */
  reasoningModel: z.string().optional(),
});
export type WorkspaceCredentialDefault = z.infer<typeof workspaceCredentialDefaultSchema>;

/** Keys of an older release, kept in the file. */
export const apiKeysSchema = z.object({
  anthropic: z.string().optional(),
  openai: z.string().optional(),
  google: z.string().optional(),
});

export const aiProviderSchema = z.object({
  apiKeys: apiKeysSchema.prefault({}),
  credentials: z.record(z.string(), credentialSchema).prefault({}),
  workspaceCredentialDefaults: z.record(z.string(), workspaceCredentialDefaultSchema).prefault({}),
  workspaceDefaultAgent: z.string().nullable().default(null),
  issueDefaultAgent: z.string().nullable().default(null),
  /** Sessions and Issues may still name them, and must not go on with another key. */
  deletedSlugs: z.array(z.string()).optional(),
});
export type AIProviderConfig = z.infer<typeof aiProviderSchema>;

/** The shapes that a credential speaks, also for a record of the older form with a single one. */
export function credentialWires({ wires, wireShape, baseUrl }: Credential): WireMap {
  if (wires !== undefined && Object.keys(wires).length > 0) return { ...wires };
  return wireShape === undefined ? {} : { [wireShape]: baseUrl ?? '' };
}
