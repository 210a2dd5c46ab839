import { Action, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { patch, post } from '../api.ts';
import { Computers } from '../computers.tsx';
import { useInterfacePreferences } from '../appearance.ts';
import { Check } from '../fields.tsx';
import { OutsideLink } from '../outside-link.tsx';
import { useGet } from '../use-get.ts';
import { DataHome } from './data-home.tsx';
import { LocaleChoice } from './locale-choice.tsx';

const themes = { system: 'As this device has it', light: 'Light', dark: 'Dark' };

export function General() {
  return (
    <>
      <Appearance />
      <DataHome />
      <Computers />
      <Login />
      <section class="card">
        <h3>Thanks</h3>
        <p>
          Charts are drawn with TradingView Lightweight Charts™, Copyright © 2026{' '}
          <OutsideLink href="https://www.tradingview.com/">TradingView, Inc.</OutsideLink>
        </p>
      </section>
    </>
  );
}

function Appearance() {
  const look = useInterfacePreferences();
  const choose = useAction((theme: string) => patch('/preferences/interface', { theme }), ['look']);
  return (
    <section class="card">
      <h3>Appearance</h3>
      <Answer of={look}>
        {({ theme }) => (
          <form>
            <fieldset>
              <legend>Colours</legend>
              {Object.entries(themes).map(([id, name]) => (
                <Check key={id} type="radio" name="theme" checked={theme === id} turn={() => choose.mutate(id)} label={name} />
              ))}
            </fieldset>
            <LocaleChoice />
            <Problem error={choose.error} />
          </form>
        )}
      </Answer>
    </section>
  );
}

/** Only an owner who has logged in with the admin token can log out. */
function Login() {
  const login = useGet<{ authed: boolean; passthrough?: string }>(['login'], '/auth/status', { refetchInterval: false });
  if (login.data === undefined || login.data.passthrough !== undefined) return null;
  return (
    <section class="card">
      <h3>This device</h3>
      <p>It is logged in with the admin token.</p>
      <footer>
        <Action run={() => post('/auth/logout')} refresh={['login']}>
          Log out
        </Action>
      </footer>
    </section>
  );
}
