export const commaList = (text = ''): string[] =>
  text
    .split(',')
    .map((item) => item.trim())
    .filter((item) => item !== '');

/** The origins that a variable lists. "null" is none: any site can put a page of that name into a sandboxed frame. */
export function originsIn(env: NodeJS.ProcessEnv, variable: string): string[] {
  const origins = commaList(env[variable]);
  if (origins.includes('null')) console.warn(`${variable} lists "null", which every site can call itself. It was left out.`);
  return origins.filter((origin) => origin !== 'null');
}
