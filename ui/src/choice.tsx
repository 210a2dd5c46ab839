import { Button } from './button.tsx';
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
      <Button key={id} aria-pressed={id === value} onClick={() => choose(id)}>
        {name}
      </Button>
    ))}
  </div>
);
