/*
 * Shows what could change in a workspace's files as plans, and applies a plan once the owner has
 * confirmed it. Each card reads its plan through planQuery, which gives either a plan or the
 * reason for having none, and hands the files and blockers to FileChoices. Applying posts the
 * digest of the plan that was read, with the owner's choices where the card offers them. Updates
 * asks for the main plans ahead of its cards, under the same keys, so the cards find them in the
 * query cache.
 */
import { useQueries, useQuery } from '@tanstack/preact-query';
import { useState } from 'preact/hooks';
import { titleFromId } from '../../../src/workspaces/issues/issue-title.ts';
import type { WorkspaceAbsorbPlan } from '../../../src/workspaces/upgrades/absorb-plan.ts';
import type { HarnessSourceUpgradePlan } from '../../../src/workspaces/upgrades/source-upgrades.ts';
import type { TemplateUpgradePlan } from '../../../src/workspaces/upgrades/upgrade-plan.ts';
import { useAction } from '../action.tsx';
import { LoadingOutline, Problem } from '../answer.tsx';
import { ApiError, get, post } from '../api.ts';
import { Select } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { useLate } from '../late.ts';
import { enteredText } from '../schema-fields.tsx';
import { Warning } from '../warning.tsx';
import { FileChoices, type PlannedFile } from './file-choices.tsx';
import { Stickers } from './stickers.tsx';
import { workspaceName, useWorkspaces, type Workspace } from './workspace-queries.ts';

/** Everything that changes a workspace's own files is a plan first, which the owner reads before it is applied. */
export function Updates({ workspace }: { workspace: Workspace }) {
  const { id, template, harnessSource } = workspace;
  const skills = `/workspaces/${id}/nerith-harness-upgrade`;
  // A workspace with a harness source is updated from that source, others by their template. This
  // path has to be the one given to the card below, since it is part of the query key.
  const own = `/workspaces/${id}/${harnessSource ? 'source' : 'template'}-upgrade`;
  // Plans take a while to make. The page waits for them, so that the cards below don't move.
  const plans = useQueries({ queries: [planQuery(skills), planQuery(own)] });
  // The outline stays while a plan is pending, but only until useLate turns true. After that the
  // cards appear even if a plan is still being made.
  const isLate = useLate();
  if (!isLate && plans.some(({ isPending }) => isPending)) return <LoadingOutline />;
  return (
    <div class="sides">
      {harnessSource ? (
        <SourceUpgrade path={own} installed={harnessSource.version} />
      ) : (
        template !== undefined && <ManagedFiles path={own} title="Instructions of its template" />
      )}
      <ManagedFiles path={skills} title="Skills for Brivora’s tools" />
      {template === 'chat' && <Stickers id={id} />}
      <Absorb workspace={workspace} />
    </div>
  );
}

/** A plan, or the reason why there is none: many workspaces have nothing to update, which is no failure. */
const planQuery = <Plan,>(path: string) => ({
  queryKey: ['plan', path],
  // A reason is returned as data, so the query counts as successful and the cards show it as plain
  // text. A 404 gives { plan: undefined, reason: its message }, while a 503 or an error other than
  // ApiError is thrown on and ends up in the query's error.
  async queryFn(): Promise<PlanOrReason<Plan>> {
    try {
      return { plan: (await get<{ plan: Plan }>(path)).plan, reason: '' };
    } catch (error) {
      if (error instanceof ApiError && error.status < 500) return { plan: undefined, reason: error.message };
      throw error;
    }
  },
  refetchInterval: false as const,
});

interface PlanOrReason<Plan> {
  plan: Plan | undefined;
  reason: string;
}

function ManagedFiles({ title, ...of }: ManagedPlanProps & { title: string }) {
  return (
    <section class="card">
      <h2>{title}</h2>
      <ManagedPlan {...of} />
    </section>
  );
}

interface ManagedPlanProps {
  /** The route that makes the plan (GET) and applies it (POST). */
  path: string;
  /** Limits the plan to one skill. */
  projection?: { skill: string; action: 'install' | 'update' | 'remove' | 'restore' };
  onApplied?: () => void;
}

/** What would change in files that the system has given to a workspace, and the button that does it. */
export function ManagedPlan({ path, projection, onApplied }: ManagedPlanProps) {
  // The projection goes into the address, as in ?skill=name&action=update, so plans for different
  // skills or actions have different query keys. The POST goes to the bare path and carries the
  // projection in its body.
  const planPath = projection ? `${path}?${new URLSearchParams(projection)}` : path;
  const { data, error } = useQuery(planQuery<TemplateUpgradePlan>(planPath));
  const apply = useAction(
    (resolutions: object) => post(path, { planDigest: data?.plan?.planDigest, resolutions, projection }),
    ['plan', 'workspaces', 'git', 'files', 'skills'],
    onApplied,
  );
  const plan = data?.plan;
  // Files with status preserved stay in this list although nothing happens to them. They are shown
  // as the owner's own, either in the sentence for an up-to-date workspace or among the planned
  // files.
  const changed = plan?.files.filter(({ status }) => status !== 'unchanged') ?? [];
  // Only ready and conflicting files count as work to do. A plan with four preserved files and
  // nothing else has a count of 0 and reads as up to date.
  const count = (plan?.summary.ready ?? 0) + (plan?.summary.conflicts ?? 0);
  // This must come before the check of count, which is also 0 when there is no plan. Below this
  // line plan is defined.
  if (plan === undefined) return data?.reason ? <p class="quiet">{data.reason}</p> : <Problem error={error} />;
  if (count === 0) {
    // Names files that were changed here and for which the template has a text too; those without
    // a template preview are left out. Of five such files the sentence names three and adds “and
    // more”.
    const own = changed
      .filter(({ status, templatePreview }) => status === 'preserved' && templatePreview !== null)
      .map((file) => file.path);
    return (
      <p class="quiet">
        Up to date, version {shortVersion(plan.toVersion)}
        {own.length > 0 && `, save for what was changed here: ${own.slice(0, 3).join(', ')}${own.length > 3 ? ' and more' : ''}`}.
      </p>
    );
  }
  // Versions are compared without what follows the plus sign: 1.2.0+a and 1.2.0+b are both 1.2.0,
  // so the text speaks of newer texts and not of a new version. A plan for a single skill has no
  // such sentence. Only conflicts get choices, and where the template's file can't be used,
  // keeping one's own is the only one. The preview shows the merged text if there is one,
  // otherwise that of the template.
  return (
    <>
      {projection === undefined && (
        <p>
          {shortVersion(plan.fromVersion) === shortVersion(plan.toVersion)
            ? 'Newer texts are there.'
            : `From version ${shortVersion(plan.fromVersion)} to ${shortVersion(plan.toVersion)}.`}{' '}
          What only you changed stays as it is.
        </p>
      )}
      <FileChoices
        files={changed.map(
          ({ path: file, status, operation, currentPreview, templatePreview, mergedPreview, canUseTemplate, note }): PlannedFile => ({
            path: file,
            about: status === 'preserved' ? 'yours, stays' : status === 'conflict' && note ? note : (operations[operation] ?? operation),
            before: currentPreview,
            after: mergedPreview ?? templatePreview,
            choices:
              status === 'conflict' ? { workspace: 'Keep mine', ...(canUseTemplate && { template: 'Take the new one' }) } : undefined,
          }),
        )}
        blockers={plan.blockers}
        apply={apply}
      />
    </>
  );
}

const operations: Record<string, string> = { add: 'comes', update: 'changes', remove: 'goes' };

/** Without the fingerprint of the files. */
const shortVersion = (version: string): string => version.split('+', 1)[0] ?? version;

function SourceUpgrade({ path, installed }: { path: string; installed: string }) {
  const { data, error } = useQuery(planQuery<HarnessSourceUpgradePlan>(path));
  const plan = data?.plan;
  // A source upgrade has no choices per file, so what FileChoices passes in is not used. The type
  // parameter is there so that this action accepts the same argument as the others. The target
  // version is sent along with the digest.
  const apply = useAction<object>(
    () => post(path, { planDigest: plan?.planDigest, targetVersion: plan?.toVersion }),
    ['plan', 'workspaces', 'git', 'files'],
  );
  // A path can be both uncommitted and changed by the release, and the Set lists it once. With a
  // uncommitted and a and b changed, the list is a, b. Being uncommitted is checked first, so a
  // says “not kept yet” even if it also conflicts.
  return (
    <section class="card">
      <h2>{plan ? 'New release' : `Release ${installed}`}</h2>
      <Problem error={error} />
      {data?.reason && <p class="quiet">{data.reason}</p>}
      {plan && (
        <>
          <p>
            From {plan.fromVersion} to {plan.toVersion}
            {!plan.verified && ', which nobody has verified'}. {plan.wasTakenBack && 'It was here before and was taken back. '}
            What was changed here stays.
          </p>
          <FileChoices
            files={[...new Set([...plan.uncommittedPaths, ...plan.changedPaths])].map((file) => ({
              path: file,
              about: plan.uncommittedPaths.includes(file)
                ? 'changed here, not kept yet'
                : plan.conflictedPaths.includes(file)
                  ? 'contradicts yours'
                  : 'changes',
            }))}
            blockers={plan.blockers}
            apply={apply}
          />
        </>
      )}
    </section>
  );
}

/** Takes another workspace over into this one. */
function Absorb({ workspace }: { workspace: Workspace }) {
  const { id } = workspace;
  const [source, setSource] = useState('');
  const others = useWorkspaces().data?.filter((other) => other.id !== id) ?? [];
  const path = `/workspaces/${id}/absorb/${source}`;
  // While no source is chosen, path ends in a bare slash, and enabled keeps it from being
  // requested. Choosing a workspace changes the key and starts the query.
  const { data, error } = useQuery({ ...planQuery<WorkspaceAbsorbPlan>(path), enabled: source !== '' });
  const plan = data?.plan;
  // Once the source is set back to empty, the query has another key and no data, so the plan
  // leaves the page. The list of keys has sessions in it, unlike those of the upgrades.
  const apply = useAction(
    (resolutions: object) => post(path, { planDigest: plan?.planDigest, resolutions }),
    ['plan', 'workspaces', 'sessions', 'git', 'files'],
    () => setSource(''),
  );
  // This return stands below all the hooks, which must run in the same order on each render. The
  // list is also empty while the workspaces load, so the card appears only after that.
  if (others.length === 0) return null;
  // Files with status duplicate are left out of the list. The others just come here unless both
  // workspaces have the path: then the owner may keep this one or both, and may take the other
  // only where canUseSource allows it.
  return (
    <section class="card">
      <h2>Take over another workspace</h2>
      <form class="line" onSubmit={formHandler((form) => setSource(enteredText(form, 'source')))}>
        <Select
          label="Its files come here, and it is sent away"
          name="source"
          of={others.map((other) => [other.id, workspaceName(other)])}
        />
        <button>Show the plan</button>
      </form>
      <Problem error={error} />
      {data?.reason && <p role="alert">{data.reason}</p>}
      {plan && plan.sourceInventory.scheduledIssues.length > 0 && (
        <Warning>
          Its schedules stop, since Issues don’t come along: {plan.sourceInventory.scheduledIssues.map(titleFromId).join(', ')}. Ask an
          agent here to plan anew what is to go on.
        </Warning>
      )}
      {plan && (
        <FileChoices
          files={plan.files
            .filter(({ status }) => status !== 'duplicate')
            .map(({ path: file, status, sourcePreview, targetPreview, canUseSource, keepBothPath }): PlannedFile => ({
              path: file,
              about: status === 'conflict' ? 'both have it' : 'comes here',
              before: targetPreview,
              after: sourcePreview,
              choices:
                status === 'conflict'
                  ? {
                      target: `Keep that of ${workspaceName(workspace)}`,
                      ...(canUseSource && { source: `Take that of ${plan.source.tag}` }),
                      both: `Keep both, the other as ${keepBothPath}`,
                    }
                  : undefined,
            }))}
          blockers={plan.blockers}
          apply={apply}
        />
      )}
    </section>
  );
}
