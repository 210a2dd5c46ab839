import { useMutation, useQueryClient } from '@tanstack/preact-query';
import { post } from './api.ts';
import { Computers } from './computers.tsx';

export function Login() {
  const client = useQueryClient();
  const login = useMutation({
    mutationFn: (token: string) => post('/auth/login', { token }),
    onSuccess: () => client.invalidateQueries(),
  });
  return (
    <main class="login">
      <form
        onSubmit={(event) => {
          event.preventDefault();
          const token = new FormData(event.currentTarget).get('token');
          if (typeof token === 'string') login.mutate(token.trim());
        }}
      >
        <h1>Brivora</h1>
        <label>
          Admin token
          <input name="token" type="password" autocomplete="current-password" required />
        </label>
        <p class="quiet">
          It was shown when the system started for the first time. For a new one, delete <code>data/config/auth.json</code> in its data home
          and start it again.
        </p>
        {login.error && <p role="alert">{login.error.message}</p>}
        <button class="main" disabled={login.isPending}>
          Log in
        </button>
      </form>
      <Computers />
    </main>
  );
}
