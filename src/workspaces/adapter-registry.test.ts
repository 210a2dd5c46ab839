/*
 * Checks which adapter the registry hands out and which it refuses, with small made-up agents
 * beside the real shell adapter.
 */
import { expect, test } from 'vitest';
import { AdapterRegistry, isAgentRuntime } from './adapter-registry.ts';
import { shellAdapter } from './adapters/shell.ts';
import type { CliAdapter } from './cli-adapter.ts';

/**
 * Has a `sessionRuntime`, without which the registry refuses an agent.
 */
const agent = (id: string): CliAdapter => ({
  id,
  displayName: id,
  capabilities: shellAdapter.capabilities,
  composeCommand: () => [id],
  sessionRuntime: { project: () => ({ env: {}, interactiveArgs: [], headlessArgs: [], webArgs: [] }) },
});

test('the first adapter is the default until one is registered as such', () => {
  const registry = new AdapterRegistry();
  expect(() => registry.resolve()).toThrow('AdapterRegistry has no adapters registered');
  const [first, second, third] = [agent('a'), agent('b'), agent('c')];
  registry.register(first);
  registry.register(second);
  // `resolve` falls back to the default for an unknown id, while `get` further down tells that
  // there is none.
  expect(registry.resolve('gone')).toBe(first);
  registry.register(third, { default: true });
  expect([registry.resolve(), registry.resolve(''), registry.resolve(null), registry.resolve('b')]).toEqual([third, third, third, second]);
  expect(registry.get('gone')).toBeUndefined();
  expect(registry.list()).toEqual([first, second, third]);
});

test('a taken id and an agent that takes no AI choice are refused', () => {
  const registry = new AdapterRegistry();
  registry.register(shellAdapter);
  expect(() => registry.register(agent('shell'))).toThrow('adapter already registered: shell');
  // Takes the projection away, which is what the registry asks of an agent.
  const { sessionRuntime: _, ...incomplete } = agent('a');
  expect(() => registry.register(incomplete)).toThrow('agent adapter must implement Session runtime projection: a');
  // Both refusals come before anything is stored, so the list is unchanged.
  expect(registry.list()).toEqual([shellAdapter]);
  // The id alone makes it no agent, although it has all that one needs.
  expect(isAgentRuntime(agent('shell'))).toBe(false);
});
