export interface IssueName {
  workspaceId: string;
  issueId: string;
}

/**
 * The key by which records know an Issue. Its id is the name of its file, and some Macs and copying programs write umlauts in another form: the
 * Issue stays the same, and must not run again.
 */
export const issueKey = ({ workspaceId, issueId }: IssueName): string => `${workspaceId} ${issueId}`.normalize();
