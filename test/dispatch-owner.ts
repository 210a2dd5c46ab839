// Runs as a process of its own: a runtime with one agent that answers a comment, which is killed right after a certain step.
// node dispatch-owner.ts <root> <step, such as "headlessTasks.create">
import { writeFile } from 'node:fs/promises';
import { updateIssueCommentDelivery } from '#src/workspaces/issues/issue-comments.ts';
import { asked, headlessService } from './headless-service.ts';

const [root = '', step = ''] = process.argv.slice(2);
const service = await headlessService(root);

const [store = '', method = ''] = step.split('.');
const part = (service as unknown as Record<string, Record<string, (...given: unknown[]) => unknown>>)[store]!;
const original = part[method]!.bind(part);
part[method] = async (...given) => {
  await original(...given);
  process.kill(process.pid, 'SIGKILL');
};

const subject = { kind: 'issue', workspaceId: 'desk', issueId: 'a', relation: 'owner', commentId: 'asked' } as const;
const prompt = 'echo $$ >> ../agents; until [ -e ../go ]; do sleep 0.05; done; echo session: n-1; echo Yes';
const { taskId, resumeId: targetResumeId } = await service.dispatch(prompt, asked(prompt, { subject }));
await updateIssueCommentDelivery(`${root}/desk`, 'a', 'asked', { state: 'pending', targetResumeId, taskId });
await writeFile(`${root}/go`, '');
await service.dispatches.waitUntilSettled();
