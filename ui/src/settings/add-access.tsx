import { useState } from 'preact/hooks';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { putToUse } from '../first-run/first-access.ts';
import { CredentialForm } from './credential-form.tsx';

/** Takes a key from the owner, and gives it to the agents that have no login. */
export function AddAccess({ onAdded }: { onAdded?: (slug: string) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const use = useAction(putToUse, ['readiness', 'config', 'workspaces']);
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        Add AI access
      </button>
      {use.isPending && <span role="status">Agents without a login are given the key, and tried.</span>}
      <Problem error={use.error} />
      {isOpen && (
        <CredentialForm
          onClose={() => setIsOpen(false)}
          onSaved={(slug) => {
            onAdded?.(slug);
            use.mutate(slug);
          }}
        />
      )}
    </>
  );
}
