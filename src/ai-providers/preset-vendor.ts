import type { CredentialVendor } from '#src/core/credential.ts';

/** Of the presets that don't have the name of their vendor. */
const vendors: Readonly<Record<string, CredentialVendor>> = {
  'claude-api': 'anthropic',
  'codex-api': 'openai',
  'xai-api': 'xai',
  gemini: 'google',
  'cursor-dashboard': 'cursor',
};

/** The vendor whose keys a preset is for. */
export const vendorOf = ({ id }: { id: string }): CredentialVendor => vendors[id] ?? (id as CredentialVendor);
