import { expect, test } from 'vitest';
import { resolveWebLaunchResume } from './launch-resume.ts';

const launch = (assignsSessionId: boolean, recorded?: string) => resolveWebLaunchResume({ capabilities: { assignsSessionId } }, recorded);

test('a Web launch goes on with the recorded conversation, or begins one under an id of its own where the agent takes one', () => {
  expect(launch(true, 'n1')).toEqual({ resume: { agentSessionId: 'n1' }, agentSessionId: 'n1', assigned: false });
  expect(launch(false, 'n1')).toEqual(launch(true, 'n1'));
  expect(launch(false)).toEqual({ resume: undefined, agentSessionId: undefined, assigned: false });
  const { agentSessionId, ...made } = launch(true);
  expect(made).toEqual({ resume: { agentSessionId }, assigned: true });
  expect(agentSessionId).not.toBe(launch(true).agentSessionId);
});
