/*
 * Shows one card of skills and one of command groups for a workspace. The harness status is read
 * first, because its skillDefaults name the skills, and only then is each skill fetched by a query
 * of its own. A skill's line works out its state and the actions that fit it, and the chosen
 * action opens a ManagedPlan below, where the change is read and applied. The command card takes
 * its groups and the present config from the same status and writes the config back with one PUT.
 */
import { useQueries } from '@tanstack/preact-query';
import { useState } from 'preact/hooks';
import type { HarnessSkillProjection, HarnessStatus } from '../../../src/workspaces/upgrades/harness-views.ts';
import { Submit, useAction } from '../action.tsx';
import { Answer, LoadingOutline } from '../answer.tsx';
import { get, put } from '../api.ts';
import { Button } from '../button.tsx';
import { Check } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { Line, Lines } from '../line.tsx';
import { useGet } from '../use-get.ts';
import { ManagedPlan } from './updates.tsx';
import type { Workspace } from './workspace-queries.ts';

/** What the system teaches the agents of a workspace, and which of its commands they may use. */
export function Skills({ workspace: { id } }: { workspace: Workspace }) {
  const status = useGet<HarnessStatus>(['skills', id], `/workspaces/${id}/nerith-harness`);
  const names = Object.keys(status.data?.skillDefaults ?? {});
  // The number of skills is known only from the status, and hooks can't run in a loop of changing
  // length, so one hook takes the whole list. Results keep the order of names, which is why
  // names[index] below belongs to the right result.
  const skills = useQueries({
    queries: names.map((name) => ({
      queryKey: ['skills', id, name],
      queryFn: () => get<HarnessSkillProjection>(`/workspaces/${id}/nerith-harness/skills/${name}`),
      refetchInterval: false as const, // each reads all the files of the skill
    })),
  });
  // A skill that failed is no longer pending, so it gets a line with its error and doesn't hold
  // back the others. While the status itself loads, names is empty, nothing is pending here, and
  // Answer deals with the status.
  if (skills.some(({ isPending }) => isPending)) return <LoadingOutline />;
  return (
    <Answer of={status}>
      {(harness) => (
        <div class="sides">
          <Lines title="Skills">
            {skills.map(({ data, error }, index) =>
              data ? (
                <Skill key={names[index]} id={id} skill={data} />
              ) : (
                <Line key={names[index]} title={names[index]} about={error?.message} />
              ),
            )}
          </Lines>
          <Commands id={id} status={harness} />
        </div>
      )}
    </Answer>
  );
}

const actions = { install: 'Give it back', remove: 'Take it away', update: 'Take the newer one', restore: 'As it was given' } as const;
type SkillAction = keyof typeof actions;

function Skill({ id, skill }: { id: string; skill: HarnessSkillProjection }) {
  const { name, enabled, installed, customized, sourceChanged, mirrorDiverged, files } = skill;
  // One action at most is open per skill, and pressing its button again closes it. The plan is
  // keyed by the action, so switching mounts a new ManagedPlan without the state of the last one.
  const [action, setAction] = useState<SkillAction>();
  const isThere = enabled && installed;
  const states = isThere
    ? [customized && 'changed here', sourceChanged && 'a newer one is there', mirrorDiverged && 'not all agents read the same']
    : ['the agents do not have it'];
  // A skill that is there, customized and with a changed source offers update, restore and remove,
  // in this order. One that is disabled or not installed offers install alone, whatever its other
  // flags say.
  const possible: SkillAction[] = isThere
    ? [...(sourceChanged ? (['update'] as const) : []), ...(customized || mirrorDiverged ? (['restore'] as const) : []), 'remove']
    : ['install'];
  const text = files.find(({ path }) => path.endsWith('/SKILL.md'))?.sourcePreview ?? '';
  return (
    <Line
      icon={isThere ? 'done' : 'refused'}
      title={/^# (.+)$/m.exec(text)?.[1] ?? name}
      about={
        <>
          <code>{name}</code>
          {states.filter(Boolean).map((state) => ` · ${state}`)}
        </>
      }
    >
      <span class="actions">
        {possible.map((one) => (
          <Button key={one} aria-expanded={one === action} onClick={() => setAction(one === action ? undefined : one)}>
            {actions[one]}
          </Button>
        ))}
      </span>
      {action && (
        <div class="below">
          <ManagedPlan
            key={action}
            path={`/workspaces/${id}/nerith-harness-upgrade`}
            projection={{ skill: name, action }}
            onApplied={() => setAction(undefined)}
          />
        </div>
      )}
    </Line>
  );
}

/** An agent may be kept from whole groups of commands. */
function Commands({ id, status: { commands, config } }: { id: string; status: HarnessStatus }) {
  const save = useAction(
    (form: HTMLFormElement) => {
      // FormData leaves out unticked boxes, so a missing name means that the group is withheld.
      // The names asked for here must be built just as those of the boxes below.
      const checked = new FormData(form);
      // Only what is withheld: a release may drop a group, and a name that it does not know makes the whole file unusable.
      const cli = Object.entries(commands).flatMap(([program, groups]) => {
        const withheld = groups.filter((group) => !checked.has(`${program} ${group}`));
        // With groups x, y and z and only y unticked, the program yields { groups: { y: false } }.
        // With all ticked it yields an empty list, which flatMap drops, so the program gets no
        // entry.
        return withheld.length === 0 ? [] : [[program, { groups: Object.fromEntries(withheld.map((group) => [group, false])) }]];
      });
      // Other settings of config are carried over, while cli is replaced whole. A program that had
      // enabled: false shows its boxes unticked, and saving them so writes each of its groups as
      // false instead.
      return put(`/workspaces/${id}/nerith-harness/config`, { ...config, cli: Object.fromEntries(cli) });
    },
    ['skills', 'git', 'plan'],
  );
  return (
    <section class="card" aria-labelledby="commands">
      <h2 id="commands">Commands</h2>
      <p class="quiet">What the agents of this workspace may ask Brivora for. It is a wish, not a lock: an agent can change the file.</p>
      <form class="wide" onInput={() => save.reset()} onSubmit={formHandler((form) => save.mutate(form))}>
        {Object.entries(commands).map(([program, groups]) => (
          <fieldset key={program} class="checks">
            <legend>{program}</legend>
            {groups.map((group) => (
              <Check
                key={group}
                name={`${program} ${group}`}
                defaultChecked={config.cli[program]?.enabled !== false && config.cli[program]?.groups?.[group] !== false}
                label={group}
              />
            ))}
          </fieldset>
        ))}
        <Submit of={save} />
      </form>
    </section>
  );
}
