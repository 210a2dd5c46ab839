import type { IssueRecord } from './issue-document.ts';

/** The names that sync programs give, in several languages, to the other version of a file that two computers have changed. */
const CONFLICT_COPY = /[([][^()[\]]*(?:conflict|konflikt|conflit)[^()[\]]*[)\]]$|\.sync-conflict-[\w-]+$|[._]conflict[\d-]*$/i;
/** Names that people also give themselves. */
const POSSIBLE_COPY_NAME = /^(.+?)(?: \(\d+\)| \d+|-(?:DESKTOP|LAPTOP)-[A-Z\d]{7,8})$/;

/** Whether a file is a sync program's copy of another Issue, whose work must not be done twice. */
export function isConflictCopy({ id, title }: IssueRecord, titles: ReadonlyMap<string, string>): boolean {
  if (CONFLICT_COPY.test(id)) return true;
  const original = POSSIBLE_COPY_NAME.exec(id)?.[1];
  return original !== undefined && titles.get(original) === title;
}
