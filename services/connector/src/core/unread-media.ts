/** What people send beside words. */
export type UnreadMedia = 'picture' | 'video' | 'voice message' | 'file';

/** The owner believes that he has said what he has sent, so he is told what nobody has read. */
export const unreadMediaText = (media: UnreadMedia): string => `I can read text only. Your ${media} was not passed on.`;
