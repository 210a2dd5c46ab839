import { inOneLine } from '@corvask/uta-protocol/one-line.ts';

const kindOfShare = /,? (class \w )?(common stock|common shares|ordinary shares|capital stock|american depositary shares)\b.*/i;
const legalForm = /,? (inc|incorporated|corp|corporation|ltd|limited|plc|n\.v|s\.a|ag|se)\.?$/i;

/** As people call it: "Constellation Energy Corporation Common Stock" is Constellation Energy, and "Bitcoin / US Dollar" is Bitcoin. */
export const shortName = (name: string): string =>
  inOneLine(name)
    .replace(/ \/ .*/, '')
    .replace(kindOfShare, '')
    .replace(legalForm, '')
    .trim();
