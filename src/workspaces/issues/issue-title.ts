/** For an Issue whose own title isn't known: "q3-ETF_scan" reads "Q3 ETF Scan". */
export function titleFromId(id: string): string {
  const words = id.trim().split(/[-_]+/).filter(Boolean);
  return words.map((word) => (/[a-z]/i.test(word) ? word.slice(0, 1).toUpperCase() + word.slice(1) : word)).join(' ') || id.trim();
}
