import type { IssueRecord } from './issue-document.ts';

/** What sync programs call the other version of a file that two computers have changed, in whichever language they speak. */
const CONFLICT_COPY = /[([][^()[\]]*(?:conflict|konflikt|conflit)[^()[\]]*[)\]]$|\.sync-conflict-[\w-]+$|[._]conflict[\d-]*$/i;
/** People give such names as well. */
const PERHAPS_A_COPY = /^(.+?)(?: \(\d+\)| \d+|-(?:DESKTOP|LAPTOP)-[A-Z\d]{7,8})$/;

/** Whether a sync program has left this beside the Issue proper: its work must not be done twice. */
export function isConflictCopy({ id, title }: IssueRecord, titles: ReadonlyMap<string, string>): boolean {
  if (CONFLICT_COPY.test(id)) return true;
  const original = PERHAPS_A_COPY.exec(id)?.[1];
  return original !== undefined && titles.get(original) === title;
}
