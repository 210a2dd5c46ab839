interface ChoiceProps<Value extends string> {
  label: string;
  names: { [Name in Value]?: string };
  value: string;
  choose: (value: NoInfer<Value>) => void;
}

/** A few things to choose from, all in sight. */
export const Choice = <Value extends string>({ label, names, value, choose }: ChoiceProps<Value>) => (
  <div class="choice" role="group" aria-label={label}>
    {(Object.entries(names) as [Value, string][]).map(([id, name]) => (
      <button key={id} type="button" aria-pressed={id === value} onClick={() => choose(id)}>
        {name}
      </button>
    ))}
  </div>
);
