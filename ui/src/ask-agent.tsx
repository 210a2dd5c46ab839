import { ButtonLink } from './button.tsx';
import { keepDraft } from './conversation/quick-start-draft.ts';

/** Leads to Chat, where the words stand ready to be sent. */
export const AskAgent = ({ wish }: { wish: string }) => (
  <ButtonLink href="/chat" onClick={() => keepDraft(wish)}>
    Ask an agent
  </ButtonLink>
);
