import { ForeignWords } from './foreign-words.tsx';

interface NoAnswerProps {
  /** Why, as the agent's program or its vendor has told it. */
  error: string | undefined;
  /** Whoever only reads that there is no answer asks for the same again, and sells twice. */
  mayHaveActed: boolean;
}

/** What became of words that an agent has not answered. */
export const NoAnswer = ({ error = '', mayHaveActed }: NoAnswerProps) => (
  <div role="alert">
    No answer. {mayHaveActed && 'The agent may have done a part of this, such as an order. '}
    <ForeignWords text={error} of="the agent" again="ask again">
      The agent stopped before it had one.
    </ForeignWords>
  </div>
);
