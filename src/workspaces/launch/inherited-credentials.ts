/** Variables that together say with which key an agent talks to which address. */
const CREDENTIAL_FAMILIES = [
  ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_BASE_URL'],
  ['GEMINI_API_KEY', 'GOOGLE_GEMINI_BASE_URL'],
  ['XAI_API_KEY', 'GROK_MODELS_BASE_URL', 'GROK_MODELS_LIST_URL', 'GROK_XAI_API_BASE_URL'],
  ['CURSOR_API_KEY', 'CURSOR_API_ENDPOINT'],
];

/**
 * The inherited environment for a launch with a credential of the vault, whose variables are `projected`: without the other
 * members of their family, so that the key never goes to an address that was meant for another one. A launch with the
 * agent's own login keeps what it inherits, since such logins rely on it.
 */
export function withoutInheritedCredentials(
  inherited: Readonly<Record<string, string>>,
  projected: Readonly<Record<string, string>>,
): Record<string, string> {
  const replaced = CREDENTIAL_FAMILIES.filter((family) => family.some((name) => Object.hasOwn(projected, name))).flat();
  return Object.fromEntries(Object.entries(inherited).filter(([name]) => !replaced.includes(name)));
}
