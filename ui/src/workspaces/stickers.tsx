/*
 * Lets the owner choose a sticker pack for one workspace, see which files that would change, and
 * then apply it. Submitting the form posts the choice for a preview, and the answer is kept
 * together with that choice. The apply button appears only when the preview lists files, and it
 * sends the kept choice with the digest of the preview. Resetting the preview takes the plan off
 * the page.
 */
import type { StickerPack } from '../../../src/workspaces/upgrades/sticker-packs.ts';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { post } from '../api.ts';
import { Button } from '../button.tsx';
import { Select } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import { useGet } from '../use-get.ts';

interface StickerState {
  packs: StickerPack[];
  defaultPackId: string;
  workspaces: { id: string; state: { enabled: boolean; packId: string } | null; changed: string[]; error?: string }[];
}
interface Preview {
  digest: string;
  conflicts: string[];
  files: string[];
}

/** The pictures that agents of this workspace may answer with. */
export function Stickers({ id }: { id: string }) {
  const { data, error } = useGet<StickerState>(['stickers'], '/workspaces/stickers');
  const path = `/workspaces/stickers/workspaces/${id}`;
  const selectionIn = (form: HTMLFormElement) => {
    const packId = enteredText(form, 'pack');
    // Choosing None gives an empty pack, which means disabled. The request then still carries a
    // pack id, the default one, or an empty text while the packs are not loaded.
    return { enabled: packId !== '', packId: packId || (data?.defaultPackId ?? '') };
  };
  const preview = useAction(async (form: HTMLFormElement) => {
    const selection = selectionIn(form);
    // The selection is returned beside its plan because the form may be changed after the preview.
    // Applying then still sends what the plan was made for.
    return { selection, plan: await post<Preview>(`${path}/preview`, selection) };
  }, []);
  const { selection, plan } = preview.data ?? {};
  // With two conflicts in the plan, restore is true, and the page has warned that those files
  // would be replaced. Without conflicts it is false.
  const apply = useAction(
    () => post(`${path}/apply`, { ...selection, digest: plan?.digest, restore: (plan?.conflicts.length ?? 0) > 0 }),
    ['stickers', 'git', 'files'],
    preview.reset,
  );
  const current = data?.workspaces.find((workspace) => workspace.id === id);
  return (
    <section class="card">
      <h2>Stickers</h2>
      <Problem error={error ?? preview.error ?? apply.error} />
      {current?.error !== undefined && <p role="alert">{current.error}</p>}
      <form class="line" onSubmit={formHandler((form) => preview.mutate(form))}>
        <Select
          label="Pack"
          name="pack"
          empty="None"
          of={data?.packs.map((pack) => [pack.id, pack.name])}
          selected={current?.state?.enabled && current.state.packId}
        />
        <button disabled={preview.isPending}>Show what changes</button>
      </form>
      {plan && (
        <>
          <p>{plan.files.length === 0 ? 'Nothing changes.' : `${plan.files.length} files change.`}</p>
          {plan.conflicts.length > 0 && (
            <p role="alert">These were changed in the workspace and would be replaced: {plan.conflicts.join(', ')}</p>
          )}
          {plan.files.length > 0 && (
            <footer>
              <Button class="main" disabled={apply.isPending} onClick={() => apply.mutate()}>
                Apply
              </Button>
            </footer>
          )}
        </>
      )}
    </section>
  );
}
