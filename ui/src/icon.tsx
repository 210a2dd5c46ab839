const shapes = {
  done: 'M17 10a7 7 0 1 1-14 0 7 7 0 0 1 14 0zM7 10l2 2 4-4',
  waits: 'M17 10a7 7 0 1 1-14 0 7 7 0 0 1 14 0zM10 6v4l2.5 2',
  refused: 'M5 5l10 10M15 5L5 15',
  unknown: 'M17 10a7 7 0 1 1-14 0 7 7 0 0 1 14 0zM8 8a2 2 0 1 1 2.5 2c-.4.2-.5.5-.5 1M10 13.8v.1',
  warning: 'M10 3.5l7.5 13h-15zM10 8v4M10 14.2v.1',
};
export type IconName = keyof typeof shapes;

/** Always beside a word that says the same. */
export const Icon = ({ name }: { name: IconName }) => (
  <svg class="icon" viewBox="0 0 20 20" aria-hidden="true">
    <path d={shapes[name]} />
  </svg>
);
