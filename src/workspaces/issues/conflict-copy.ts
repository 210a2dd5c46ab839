import type { IssueRecord } from './issue-document.ts';

/** The names that sync programs give, in several languages, to the other version of a file that two computers have changed. */
const CONFLICT_COPY = /[([][^()[\]]*(?:conflict|konflikt|conflit)[^()[\]]*[)\]]$|\.sync-conflict-[\w-]+$|[._]conflict[\d-]*$/i;
/** Where the name of a copy goes on after that of its original: "every - Copy", "every 2", "every-JANES-PC". People also give such names themselves. */
const POSSIBLE_ORIGINAL_END = / |-(?=[A-Z][A-Z\d-]*$)/g;

/** Whether a file is a copy of another Issue, whose work must not be done twice. */
export const isConflictCopy = ({ id, title }: IssueRecord, titles: ReadonlyMap<string, string>): boolean =>
  CONFLICT_COPY.test(id) || [...id.matchAll(POSSIBLE_ORIGINAL_END)].some(({ index }) => titles.get(id.slice(0, index)) === title);
