// Another machine, for tests: a real SSH server behind a network of its own, reached without a port.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync } from 'node:fs';
import { chmod, mkdir, readlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { linuxPids } from '@corvask/base/process-identity.ts';
import { runningProcesses } from './machine-tools.ts';

const server = '/usr/sbin/sshd';
/** Making such a network takes the rights of root, and the server has to be installed. */
export const hasSshServer = process.platform === 'linux' && process.getuid?.() === 0 && existsSync(server);

/** Besides the one of every system, the kinds of login shell that read commands in their own way. */
const otherShells = ['/usr/bin/fish', '/usr/bin/tcsh'];
export const loginShells: readonly string[] = ['/bin/bash', ...otherShells].filter((shell) => existsSync(shell));
export const hasOtherShells = otherShells.every((shell) => loginShells.includes(shell));

interface SshHost extends AsyncDisposable {
  name: string;
  /** The home directory of the account there. */
  home: string;
  /** Runs something on that machine without SSH. */
  run: (command: string) => string;
}

/** `directory` takes the keys and the machines' homes. Give `path` to whatever runs `ssh`: it then knows these machines. */
export async function sshNetwork(directory: string, configuration = '') {
  mkdirSync('/run/sshd', { recursive: true });
  const key = (name: string) => {
    const path = join(directory, name);
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', path]);
    return path;
  };
  const [hostKey, ownKey] = [key('host'), key('own')];
  const bin = join(directory, 'bin');
  const clientConfig = join(directory, 'ssh_config');
  await mkdir(bin);
  await writeFile(join(bin, 'ssh'), `#!/bin/sh\nexec /usr/bin/ssh -F '${clientConfig}' "$@"\n`);
  await chmod(join(bin, 'ssh'), 0o755);
  const hosts: string[] = [];
  return {
    path: `${bin}:${process.env['PATH']}`,
    /** Each `ssh` that still runs with these machines in its list. */
    connections: async (): Promise<number[]> =>
      runningProcesses().flatMap(({ pid, command }) => (command.startsWith(`/usr/bin/ssh -F ${clientConfig} `) ? [pid] : [])),
    async open(name: string, searchPath = '/usr/bin:/bin', loginShell?: string): Promise<SshHost> {
      const home = join(directory, name);
      await mkdir(home, { recursive: true });
      const isolated = ['-n'];
      let [prepare, enterMounts] = ['', ''];
      if (loginShell !== undefined) {
        // A list of users of its own, which nobody else sees.
        const users = join(directory, `${name}.passwd`);
        await writeFile(users, `root:x:0:0::${home}:${loginShell}\nsshd:x:100:65534::/run/sshd:/bin/false\n`);
        isolated.push('-m');
        [prepare, enterMounts] = [`mount --bind '${users}' /etc/passwd && `, ' --mount'];
      }
      const network = spawn('unshare', [...isolated, '--', 'sh', '-c', `${prepare}ip link set lo up; echo up; exec sleep 3600`], {
        stdio: ['ignore', 'pipe', 'ignore'],
      });
      await once(network.stdout, 'data');
      const enter = `nsenter --target=${network.pid} --net${enterMounts}`;
      const serverConfig = join(directory, `${name}.sshd`);
      const lines = [
        `HostKey ${hostKey}`,
        `AuthorizedKeysFile ${ownKey}.pub`,
        'StrictModes no',
        'UsePAM no',
        'PidFile none',
        `SetEnv "HOME=${home}" "PATH=${searchPath}"`,
      ];
      await writeFile(serverConfig, `${lines.join('\n')}\n`);
      hosts.push(`Host ${name}\n  User root\n  IdentityFile ${ownKey}\n  ProxyCommand ${enter} ${server} -i -f ${serverConfig}\n`);
      const known = 'Host *\n  StrictHostKeyChecking no\n  UserKnownHostsFile /dev/null\n  LogLevel ERROR\n';
      await writeFile(clientConfig, [...hosts, configuration, known].join('\n'));
      return {
        name,
        home,
        run: (command) =>
          execFileSync('sh', ['-c', `${enter} sh -c "$0"`, command], { encoding: 'utf8', env: { HOME: home, PATH: searchPath } }),
        [Symbol.asyncDispose]: async () => {
          for (const pid of await processesIn(network.pid)) {
            try {
              process.kill(pid, 'SIGKILL');
            } catch {
              // It has ended meanwhile.
            }
          }
          if (network.exitCode === null && network.signalCode === null) await once(network, 'exit');
        },
      };
    },
  };
}

const networkOf = (pid: number | 'self') => readlink(`/proc/${pid}/ns/net`).catch(() => undefined);

/** All that runs on the machine of a process: a process that was started there outlives the connection. */
async function processesIn(member: number | undefined): Promise<number[]> {
  const [wanted, own] = [member && (await networkOf(member)), await networkOf('self')];
  if (wanted === undefined || wanted === own) return [];
  const pids = linuxPids();
  const networks = await Promise.all(pids.map(networkOf));
  return pids.filter((_, index) => networks[index] === wanted);
}
