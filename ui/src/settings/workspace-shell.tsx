import { Submit, useAction } from '../action.tsx';
import { put } from '../api.ts';
import { Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import { useGet } from '../use-get.ts';

type ShellStatus =
  | { supported: false }
  | { supported: true; customPath: string | null; resolvedPath: string | null; message: string | null };

/** Supported on Windows alone. */
export const useShellStatus = () => useGet<ShellStatus>(['shell'], '/preferences/workspace-shell', { refetchInterval: false });

/** Workspaces need a bash. Only on Windows may there be several, or none. */
export function WorkspaceShell() {
  const { data } = useShellStatus();
  const save = useAction(
    (path: string) => put('/preferences/workspace-shell', path === '' ? { mode: 'auto' } : { mode: 'custom', customPath: path }),
    ['shell'],
  );
  if (!data?.supported) return null;
  return (
    <section class="card">
      <h3>Bash of the workspaces</h3>
      <form onInput={() => save.reset()} onSubmit={formHandler((form) => save.mutate(enteredText(form, 'path')))}>
        <Field label="Path of bash.exe" name="path" defaultValue={data.customPath ?? ''} placeholder={data.resolvedPath ?? ''}>
          Left empty, Brivora finds one itself.
        </Field>
        {data.message !== null && <p role="alert">{data.message}</p>}
        <Submit of={save} />
      </form>
    </section>
  );
}
