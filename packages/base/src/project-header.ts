// An address says nothing about who answers there: another home's system may have taken the port. So the processes of a home
// name it in each call to one another, by its project id, and each refuses what was meant for another home.

export const PROJECT_HEADER = 'x-brivora-project';

export const projectHeaders = (project: string): Record<string, string> => ({ [PROJECT_HEADER]: project });

/** Whether a call was meant for another home. A call that names no home is meant for any. */
export const isForOtherProject = (header: string | string[] | undefined, own: string): boolean => header !== undefined && header !== own;

export const otherProjectMessage = 'Project identity mismatch; reconnect to the selected Project';
