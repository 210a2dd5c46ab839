import type { UseMutationResult } from '@tanstack/preact-query';
import { Submit } from '../action.tsx';
import { Check } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import { blockerText } from './update-blockers.ts';

export interface PlannedFile {
  path: string;
  about: string;
  before?: string | null;
  after?: string | null;
  /** The choices for a file in conflict: the server's value with its label. */
  choices?: Record<string, string> | undefined;
}

interface FileChoicesProps {
  files: PlannedFile[];
  /** What the owner has to do before the plan can be applied. */
  blockers: readonly string[];
  /** Applies the plan with the owner's choices. */
  apply: UseMutationResult<unknown, Error, object>;
}

/** A plan for files: each with both versions to read, and a choice where they contradict each other. */
export function FileChoices({ files, blockers, apply }: FileChoicesProps) {
  return (
    <form
      class="wide"
      onSubmit={formHandler((form) => {
        const open = files.filter(({ choices }) => choices !== undefined);
        apply.mutate(Object.fromEntries(open.map(({ path }) => [path, enteredText(form, path)])));
      })}
    >
      <ul class="list">
        {files.map(({ path, about, before, after, choices }) => (
          <li key={path}>
            <details>
              <summary>
                {path} <span class="quiet">{about}</span>
              </summary>
              {before != null && (
                <>
                  <h3>Now</h3>
                  <pre>{before}</pre>
                </>
              )}
              {after != null && (
                <>
                  <h3>Then</h3>
                  <pre>{after}</pre>
                </>
              )}
            </details>
            {choices && (
              <fieldset>
                <legend>{path}</legend>
                {Object.entries(choices).map(([value, text]) => (
                  <Check key={value} type="radio" name={path} value={value} required label={text} />
                ))}
              </fieldset>
            )}
          </li>
        ))}
      </ul>
      {blockers.map((blocker) => (
        <p key={blocker}>{blockerText(blocker)}</p>
      ))}
      <Submit of={apply} disabled={blockers.length > 0}>
        Apply
      </Submit>
    </form>
  );
}
