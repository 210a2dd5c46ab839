// Which of its tools a workspace leaves its agents, whichever way they call them.
import { errorMessage } from '@corvask/base/error-code.ts';
import { HttpError } from '../core/http-error.ts';
import { cliGroupEnabled, readNerithHarnessConfig } from '../workspaces/harness/harness-policy.ts';
import { CLI_EXPORTS, policyCommands, type CliExport } from './cli-commands.ts';

export interface ToolPolicy {
  allowsGroup: (cliExport: CliExport, group: string) => boolean;
  /** A tool is switched off with all groups of commands that have it. One without a command never is. */
  allowsTool: (name: string) => boolean;
}

/** Throws an `HttpError` while the policy can't be read, since it may forbid something. */
export async function readToolPolicy(directory: string): Promise<ToolPolicy> {
  const policy = await readNerithHarnessConfig(directory, policyCommands).catch((error: unknown) => {
    throw new HttpError(503, errorMessage(error));
  });
  const allowsGroup: ToolPolicy['allowsGroup'] = ({ binary }, group) =>
    cliGroupEnabled(policy, binary === CLI_EXPORTS.workspace.binary ? CLI_EXPORTS.data.binary : binary, group);
  return {
    allowsGroup,
    allowsTool(name) {
      const answers = Object.values<CliExport>(CLI_EXPORTS).flatMap((cliExport) =>
        Object.entries(cliExport.groups).flatMap(([group, { commands }]) =>
          Object.values(commands).includes(name) ? [allowsGroup(cliExport, group)] : [],
        ),
      );
      return answers.length === 0 || answers.includes(true);
    },
  };
}
