import type { Tool } from '../core/tool-center.ts';

/** By tool, the providers whose data needs a key of the owner's, and which part of the answer that is. */
const keyedAnswers: Readonly<Record<string, readonly [provider: string, what: string][]>> = {
  marketGetBoard: [
    ['fmp', 'The calendar board'],
    ['federal_reserve', 'The macro board, and the balance sheet on the fed board,'],
  ],
  equityGetEarningsCalendar: [['fmp', 'This tool']],
  economyFredSearch: [['federal_reserve', 'This tool']],
  economyFredSeries: [['federal_reserve', 'This tool']],
  economyFredRegional: [['federal_reserve', 'This tool']],
  economyFedBalanceSheet: [['federal_reserve', 'This tool']],
  economyEnergyOutlook: [['eia', 'This tool']],
  economyPetroleumStatus: [['eia', 'This tool']],
};

type ToolGroups = Record<string, Record<string, Tool>>;

/** The same tools. The descriptions of those that lack a key say what the owner has to do. */
export function withMissingKeysDescribed(groups: ToolGroups, missingKey: (provider: string) => string | undefined): ToolGroups {
  const withNotesInDescription = (name: string, tool: Tool): Tool => {
    const notes = (keyedAnswers[name] ?? []).flatMap(([provider, what]) => {
      const missing = missingKey(provider);
      return missing === undefined ? [] : [`${what} has no data yet: ${missing}.`];
    });
    return notes.length === 0 ? tool : { ...tool, description: [tool.description, ...notes].join('\n\n') };
  };
  return Object.fromEntries(
    Object.entries(groups).map(([group, tools]) => [
      group,
      Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, withNotesInDescription(name, tool)])),
    ]),
  );
}
