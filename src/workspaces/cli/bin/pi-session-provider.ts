// Registers the AI provider of one Session with Pi or Oh My Pi, which load this file by its path (`--extension`). It has no
// imports, since each of them runs it in its own way.

interface Provider {
  models?: { id: string }[];
}
interface AgentProgram {
  registerProvider(id: string, provider: Provider): void;
}

/** Both programs take only complete models; the system tells what it knows of one. */
const unknownModel = {
  reasoning: false,
  input: ['text'],
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  contextWindow: 128_000,
  maxTokens: 16_384,
};

export default function registerSessionProvider(program: AgentProgram): void {
  const serializedProvider = process.env['BRIVORA_PI_SESSION_PROVIDER'];
  if (!serializedProvider)
    throw new Error('BRIVORA_PI_SESSION_PROVIDER is not set: this extension works only in Sessions that the system starts');
  const { providerId, provider } = JSON.parse(serializedProvider) as { providerId: string; provider: Provider };
  const models = provider.models?.map((model) => ({ name: model.id, ...unknownModel, ...model }));
  program.registerProvider(providerId, { ...provider, ...(models && { models }) });
}
