import { expect, test } from 'vitest';
import { parseRemoteArgs } from './remote-options.ts';

test('what is left out has its usual value', () => {
  expect(parseRemoteArgs(['far', '--no-open', '--', '--wait', '1.5', '--local-port', 'auto', '-y'])).toMatchObject({
    destination: 'far',
    mode: 'connect',
    appDir: '',
    remoteHome: '',
    localPort: 0,
    remotePort: 47_331,
    remotePortExplicit: false,
    waitMs: 1500,
    assumeYes: true,
    takeover: false,
  });
  expect(parseRemoteArgs(['--remote-port', '47331', '--status', 'far', '--status'])).toMatchObject({
    remotePortExplicit: true,
    mode: 'status',
  });
});

test.for([
  ['', 'Remote SSH destination is required'],
  ['far near', 'Unexpected argument: near'],
  ['far -x', 'Unknown option: -x'],
  ['-oProxyCommand=x', 'Unknown option: -oProxyCommand=x'],
  ['far --identity', '--identity requires a value'],
  ['far --home ~/x', '--home must be an absolute path on the remote Linux or macOS host'],
  ['far --wait 0.5', '--wait must be a number of seconds between 1 and 600'],
  ['far --wait 601', '--wait must be a number of seconds between 1 and 600'],
  ['far --wait', '--wait must be a number of seconds between 1 and 600'],
  ['far --status --stop', '--status and --stop cannot be used together'],
  ['far --plan --stop', '--stop cannot be combined with --plan or --takeover'],
] as const)('%j is refused: %s', ([line, message]) => {
  expect(() => parseRemoteArgs(line.split(' ').filter(Boolean))).toThrow(message);
});
