import { useMutation, useQueryClient } from '@tanstack/preact-query';
import { Problem } from './answer.tsx';
import { post } from './api.ts';
import { Computers } from './computers.tsx';
import { Field } from './fields.tsx';
import { formHandler } from './form-handler.ts';
import { useMachineName } from './relay.ts';
import { enteredText } from './schema-fields.tsx';

export function Login() {
  const machine = useMachineName();
  const client = useQueryClient();
  const login = useMutation({
    mutationFn: (token: string) => post('/auth/login', { token }),
    onSuccess: () => client.invalidateQueries(),
  });
  return (
    <main class="login">
      <form onSubmit={formHandler((form) => login.mutate(enteredText(form, 'token')))}>
        <h1>Brivora{machine !== undefined && ` on ${machine}`}</h1>
        <Field label="Admin token" name="token" type="password" autocomplete="current-password" required />
        <p class="quiet">The long code that the terminal showed when Brivora was started for the very first time.</p>
        <details>
          <summary>I don’t have it any more</summary>
          <p class="quiet">
            Stop Brivora, delete the file <code>data/config/auth.json</code> in its data folder, and start it again, this once without{' '}
            <code>BRIVORA_BIND_HOST</code>. It then shows a new one.
          </p>
        </details>
        <Problem error={login.error} />
        <button class="main" disabled={login.isPending}>
          Log in
        </button>
      </form>
      <Computers />
    </main>
  );
}
