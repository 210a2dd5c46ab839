import { registerHooks, type ResolveFnOutput } from 'node:module';

/** What the names of packages and of the project's rooms lead to; it is the same for all source files. */
const named = new Map<string, ResolveFnOutput>();
let hooks: ReturnType<typeof registerHooks> | undefined;

/** Keeps Vitest from telling its main process of each import, and Node from looking for the file and its package each time. */
export function importSourcesDirectly(): void {
  hooks ??= registerHooks({
    resolve(specifier, context, next) {
      const { parentURL } = context;
      if (parentURL === undefined || parentURL.includes('/node_modules/') || specifier.includes('?')) return next(specifier, context);
      if (/^\.{1,2}\/.*\.ts$/.test(specifier)) {
        return { url: new URL(specifier, parentURL).href, format: 'module-typescript', shortCircuit: true };
      }
      const known = named.get(specifier);
      if (known !== undefined) return known;
      const found = next(specifier, context);
      if (/^[#@\w]/.test(specifier) && !specifier.startsWith('file:')) named.set(specifier, { ...found, shortCircuit: true });
      return found;
    },
  });
}
