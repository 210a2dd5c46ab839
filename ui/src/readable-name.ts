/** "apiKey" or "api_key" as a reader would write it. */
export const readableName = (name: string): string => {
  const words = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .toLowerCase();
  return `${words.charAt(0).toUpperCase()}${words.slice(1)}`.replace(/^(Api|Ipo)(?=s?\b)/, (word) => word.toUpperCase());
};
