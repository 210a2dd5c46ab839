const shapes = {
  overview: 'M3 3h6v8H3zM11 3h6v4h-6zM3 13h6v4H3zM11 9h6v8h-6z',
  orders: 'M5 3h10v14l-2.5-1.5L10 17l-2.5-1.5L5 17zM7.5 9l1.8 1.8 3.5-3.5',
  chat: 'M4 4h12a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1H9l-4 3v-3H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1z',
  inbox: 'M3 11l2-7h10l2 7v5H3zM3 11h4l1 2h4l1-2h4',
  issues: 'M3 5.5l1.2 1.2 2.3-2.3M3 14.5l1.2 1.2 2.3-2.3M10 5.5h7M10 14.5h7',
  research: 'M8 3h4M9 3v5l-5 8a1 1 0 0 0 1 1.5h10a1 1 0 0 0 1-1.5l-5-8V3M6.5 13h7',
  tracked: 'M2.5 10S5 5 10 5s7.5 5 7.5 5-2.5 5-7.5 5-7.5-5-7.5-5zM12 10a2 2 0 1 1-4 0 2 2 0 0 1 4 0z',
  market: 'M6 3v3M6 13v4M14 3v5M14 14v3M4 6h4v7H4zM12 8h4v6h-4z',
  prediction: 'M3 10h4c3 0 3-5 7-5h3M7 10c3 0 3 5 7 5h3M15 3l2 2-2 2M15 13l2 2-2 2',
  office:
    'M9.5 6.5a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0zM2.5 16c0-3 2-5 4.5-5s4.5 2 4.5 5M13 4.3a2.5 2.5 0 0 1 0 4.4M14 11.3c2 .4 3.5 2.2 3.5 4.7',
  trading: 'M3 3v14h14M6 12l3-4 3 2.5 4.5-6',
  connectors: 'M7 3v4M13 3v4M5 7h10v3a5 5 0 0 1-10 0zM10 15v3',
  file: 'M5 3h6l4 4v10H5zM11 3v4h4',
  workspaces: 'M3 5a1 1 0 0 1 1-1h4l2 2h6a1 1 0 0 1 1 1v8a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1z',
  settings: 'M3 6h8M15 6h2M3 14h2M9 14h8M15 6a2 2 0 1 1-4 0 2 2 0 0 1 4 0zM9 14a2 2 0 1 1-4 0 2 2 0 0 1 4 0z',
  developer: 'M7 5l-5 5 5 5M13 5l5 5-5 5',
  find: 'M13.5 8.5a5 5 0 1 1-10 0 5 5 0 0 1 10 0zM12.2 12.2L17 17',
  more: 'M4 6h12M4 10h12M4 14h12',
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
