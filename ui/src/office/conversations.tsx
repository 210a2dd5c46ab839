import { quoted } from '@corvask/uta-protocol/one-line.ts';
import type { ConversationEntry } from '../../../src/workspaces/sessions/conversation-log.ts';
import { ForeignWords } from '../foreign-words.tsx';
import { moment } from '../format.ts';
import type { IconName } from '../icon.tsx';
import { ExpandableLine } from '../line.tsx';
import { Log } from '../log.tsx';
import { plainExcerpt } from '../report-title.ts';
import { OpenConversation } from '../sessions/open-conversation.tsx';
import { useAgentNames, useResumability } from '../sessions/session-queries.ts';
import { Text } from '../text.tsx';
import { useWorkspaceNames } from '../workspaces/workspace-queries.ts';

const statusWords: Record<ConversationEntry['status'], [icon: IconName, word: string]> = {
  running: ['waits', 'no answer yet'],
  done: ['chat', 'answered'],
  failed: ['refused', 'failed'],
  interrupted: ['refused', 'was cut off'],
};

/** An agent that is asked about a comment reads the whole Issue before it. */
function questionWords(prompt: string, isOwn: boolean): string {
  const [, issue] =
    /^Issue \S+: (.+)\n[^]*\nHistory: /.exec(prompt) ?? /^A new comment was left on Issue \S+ \((.+)\) by /.exec(prompt) ?? [];
  return issue === undefined ? plainExcerpt(prompt) : `${isOwn ? 'Your' : 'A'} comment on ${quoted(issue)}`;
}

/** Leads to the conversation that was asked, unless that is gone. */
function Target({ workspaceId, resumeId }: ConversationEntry['target']) {
  const signature = useResumability(resumeId);
  if (signature?.lifecycle === 'retired' || signature?.presence === 'deleted') return <p class="quiet">It is no longer there.</p>;
  return (
    <OpenConversation wsId={workspaceId} resumeId={resumeId}>
      Open the conversation
    </OpenConversation>
  );
}

/** What agents have asked one another, and what the owner has asked them about their work. */
export function AgentConversations() {
  const agentOf = useAgentNames();
  const placeOf = useWorkspaceNames();
  const whoIs = (one: ConversationEntry['source'] | ConversationEntry['target']): string => {
    if ('kind' in one && one.kind === 'human') return 'You';
    return 'agent' in one ? `${agentOf(one.agent)} in ${placeOf(one.workspaceId)}` : placeOf(one.workspaceId);
  };
  return (
    <Log
      title="Asked and answered"
      path="/agent-conversations"
      pageSize={10}
      empty="What your agents ask one another appears here, with the answers."
      line={({ taskId, source, target, prompt, status, assistantText, error, dispatchedAt }: ConversationEntry) => {
        const [icon, word] = statusWords[status];
        const isTrouble = icon === 'refused';
        return (
          <ExpandableLine
            key={taskId}
            icon={icon}
            isTrouble={isTrouble}
            title={<span class="clipped">{questionWords(prompt.original, 'kind' in source && source.kind === 'human')}</span>}
            about={
              <>
                {whoIs(source)} asked {whoIs(target)} · {moment(dispatchedAt)}
                {status !== 'done' && <span class={isTrouble ? 'needs' : undefined}> · {word}</span>}
              </>
            }
          >
            {prompt.original.length > 100 && <Text body={prompt.original} workspace={target.workspaceId} belowHeading={2} />}
            {assistantText !== null && (
              <blockquote>
                <Text body={assistantText} workspace={target.workspaceId} belowHeading={2} />
              </blockquote>
            )}
            {error !== undefined && (
              <div role="alert">
                <ForeignWords text={error} of="the agent">
                  The agent stopped before it had an answer.
                </ForeignWords>
              </div>
            )}
            <Target {...target} />
          </ExpandableLine>
        );
      }}
    />
  );
}
