// What the demonstration's research workspace holds, by path.
export const REPORT = 'reports/ai-power.md';
/**
 * Relative to the workspace's directory. The report, the conversation and the inbox build their
 * links from this constant, so a new path needs a change only here.
 */
export const CHECKLIST = 'reports/ai-power-checklist.md';

/**
 * Its figures come back in the conversation and the inbox entry of work.ts: 30 months for
 * transformers, sold out until 2028, a third of the queue, the limit of 1.2. Change them together.
 * The four years for a grid connection are the 48 months in the table.
 */
const report = `# From AI demand to power delivery

*An example: companies and figures in it are made up.*

Everybody counts chips. The scarcer good is a **powered place to put them**: a data centre can be built in 18 months, its connection to the grid takes four years.

## Where the money has to pass

| Step | Who earns there | How long until it delivers | Seen in the figures |
| --- | --- | --- | --- |
| Turbines and generators | Northwind Turbines | 36 months | Orders up 41 %, price per unit up 12 % |
| Transformers | Amberfield Electric | 30 months | Book-to-bill of 1.6 for five quarters |
| Lines and substations | Highmoor Grid | 48 months | Allowed returns fixed until 2029 |
| Cooling | Coldwater Systems | 9 months | Growing fast, and so are its rivals |

The further up the table, the longer the wait and the stronger the seller. Cooling grows most and keeps least: three new plants open next year.

## What speaks against it

1. **Demand can be double.** Developers ask for the same connection at several places. We count a third of the queue as real.
2. **Chips get thriftier.** Work per watt doubles every two years or so. Our case holds if use grows faster, as it has in each of the last six years.
3. **The regulator.** One changed rule on who pays for new lines moves Highmoor more than all the rest.

## What follows

Amberfield is the cleanest way in: sold out until 2028, no debt to speak of, and priced like any other maker of metal boxes. A first third now, the rest after its figures.

> We are wrong if its book-to-bill falls below 1.2 in two quarters running.

What to look at, and when, stands in the [[${CHECKLIST}]].
`;

/**
 * The open items on Amberfield's figures and on the second third are also issues in work.ts, so
 * the two lists should tell the same state.
 */
const checklist = `# Checklist: power for AI

- [x] Read the last four quarterly reports of all four companies
- [x] Compare the connection queue with what was really built
- [x] Ask what would prove us wrong, and write it down
- [ ] Amberfield: book-to-bill, on the day of its figures
- [ ] Highmoor: the regulator's draft on who pays for new lines
- [ ] Northwind: does it still ask for deposits?
- [ ] Decide on the second third of the position
`;

/**
 * No other text links here; it is found through the list of files.
 */
const notes = `# Notes

- Transformers: the bottleneck is the winding, not the steel. Training a winder takes two years.
- Ask about the second factory: is it financed by deposits?
`;

/**
 * The backend writes each entry to disk when it starts, so a file added here needs no other step
 * to appear in the workspace.
 */
export const REPORT_FILES: Readonly<Record<string, string>> = { [REPORT]: report, [CHECKLIST]: checklist, 'notes.md': notes };
