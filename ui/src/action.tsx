// What the owner sets going with a click.
import { useMutation, useQueryClient, type UseMutationResult } from '@tanstack/preact-query';
import type { ComponentChildren, JSX } from 'preact';
import { Problem } from './answer.tsx';
import { Button } from './button.tsx';
import { DecisionButton } from './decision-button.tsx';

/** A silent broker holds up neither a form nor the outcome of an order for longer than this. */
const MAX_REFRESH_MS = 1000;

/**
 * Calls the server, and reads anew what the change concerns: queries whose keys begin with one of `refresh`. The page goes on with
 * `onSuccess` once it has that, so a form that closes leaves no older list behind.
 */
export function useAction<Input = void, Answer = unknown>(
  run: (input: Input) => Promise<Answer>,
  refresh: readonly string[],
  onSuccess?: (answer: Answer) => void,
): UseMutationResult<Answer, Error, Input> {
  const client = useQueryClient();
  const readAnew = () =>
    Promise.race([
      Promise.all(refresh.map((key) => client.invalidateQueries({ queryKey: [key] }))),
      new Promise((resolve) => setTimeout(resolve, MAX_REFRESH_MS)),
    ]);
  return useMutation({
    mutationFn: run,
    async onSuccess(answer) {
      await readAnew();
      onSuccess?.(answer);
    },
    onError: readAnew,
  });
}

interface ActionProps<Answer> {
  run: () => Promise<Answer>;
  refresh: readonly string[];
  /** The one that the owner most likely wants; one a card or view. */
  main?: boolean;
  disabled?: boolean;
  /** For what must not happen by a click that was meant for something else, as `DecisionButton` has it. */
  about?: string;
  onDone?: (answer: Answer) => void;
  children: ComponentChildren;
}

/** A button that is idle until the answer is there, with the refusal beside it. */
export function Action<Answer>({
  run,
  refresh,
  main = false,
  disabled = false,
  about,
  onDone,
  children,
}: ActionProps<Answer>): JSX.Element {
  const action = useAction<void, Answer>(run, refresh, onDone);
  const isIdle = disabled || action.isPending;
  const start = () => action.mutate();
  return (
    <>
      <Problem error={action.error} />
      {about === undefined ? (
        <Button class={main ? 'main' : undefined} disabled={isIdle} onClick={start}>
          {children}
        </Button>
      ) : (
        <DecisionButton about={about} main={main} disabled={isIdle} onClick={start}>
          {children}
        </DecisionButton>
      )}
    </>
  );
}

interface SubmitProps {
  of: Pick<UseMutationResult, 'error' | 'isPending' | 'isSuccess'>;
  cancel?: () => void;
  disabled?: boolean;
  children?: ComponentChildren;
}

/** The end of a form, with the refusal above the button. Where the button has no name of its own, it saves and says so. */
export const Submit = ({ of: { error, isPending, isSuccess }, cancel, disabled = false, children }: SubmitProps): JSX.Element => (
  <>
    <Problem error={error} />
    <footer>
      {children === undefined && isSuccess && <span role="status">Saved.</span>}
      {cancel && <Button onClick={cancel}>Cancel</Button>}
      <button class="main" disabled={disabled || isPending}>
        {children ?? 'Save'}
      </button>
    </footer>
  </>
);
