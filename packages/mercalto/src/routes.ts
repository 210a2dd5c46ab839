// Every query there is: for each area, the methods of its client with their routes. A provider may supply any of them.

/** Routes that begin alike. */
const group = <const T extends Readonly<Record<string, string>>>(head: string, routes: T): T =>
  Object.fromEntries(Object.entries(routes).map(([method, route]) => [method, head + route])) as T;

/**
 * Each route is joined to the name of its area to make a path, and the path in turn makes the name
 * of its query, so changing a route renames the query: '/search' under equity is what yields
 * "EquitySearch", the name that sec supplies. The method names on the left play no part in it. The
 * groups are spread into one object per area, and there a method name used twice silently replaces
 * the earlier one. That is why equity can hold `getFilings` and `getDiscoveryFilings` side by
 * side, though both routes end in "filings".
 */
export const routes = {
  equity: {
    ...group('/price/', { getHistorical: 'historical', getQuote: 'quote', getNBBO: 'nbbo', getPricePerformance: 'performance' }),
    search: '/search',
    screener: '/screener',
    getProfile: '/profile',
    getMarketSnapshots: '/market_snapshots',
    getHistoricalMarketCap: '/historical_market_cap',
    ...group('/fundamental/', {
      getBalanceSheet: 'balance',
      getBalanceSheetGrowth: 'balance_growth',
      getIncomeStatement: 'income',
      getIncomeStatementGrowth: 'income_growth',
      getCashFlow: 'cash',
      getCashFlowGrowth: 'cash_growth',
      getReportedFinancials: 'reported_financials',
      getFinancialRatios: 'ratios',
      getKeyMetrics: 'metrics',
      getDividends: 'dividends',
      getEarningsHistory: 'historical_eps',
      getEmployeeCount: 'employee_count',
      getManagement: 'management',
      getManagementCompensation: 'management_compensation',
      getFilings: 'filings',
      getSplits: 'historical_splits',
      getTranscript: 'transcript',
      getTrailingDividendYield: 'trailing_dividend_yield',
      getRevenuePerGeography: 'revenue_per_geography',
      getRevenuePerSegment: 'revenue_per_segment',
      getEsgScore: 'esg_score',
      getSearchAttributes: 'search_attributes',
      getLatestAttributes: 'latest_attributes',
      getHistoricalAttributes: 'historical_attributes',
    }),
    ...group('/calendar/', {
      getCalendarIpo: 'ipo',
      getCalendarDividend: 'dividend',
      getCalendarSplits: 'splits',
      getCalendarEarnings: 'earnings',
      getCalendarEvents: 'events',
    }),
    ...group('/estimates/', {
      getPriceTarget: 'price_target',
      getAnalystEstimates: 'historical',
      getEstimateConsensus: 'consensus',
      getAnalystSearch: 'analyst_search',
      getForwardSales: 'forward_sales',
      getForwardEbitda: 'forward_ebitda',
      getForwardEps: 'forward_eps',
      getForwardPe: 'forward_pe',
    }),
    ...group('/discovery/', {
      getGainers: 'gainers',
      getLosers: 'losers',
      getActive: 'active',
      getUndervaluedLargeCaps: 'undervalued_large_caps',
      getUndervaluedGrowth: 'undervalued_growth',
      getAggressiveSmallCaps: 'aggressive_small_caps',
      getGrowthTech: 'growth_tech',
      getTopRetail: 'top_retail',
      getDiscoveryFilings: 'filings',
      getLatestFinancialReports: 'latest_financial_reports',
    }),
    ...group('/ownership/', {
      getMajorHolders: 'major_holders',
      getInstitutional: 'institutional',
      getInsiderTrading: 'insider_trading',
      getShareStatistics: 'share_statistics',
      getForm13F: 'form_13f',
      getGovernmentTrades: 'government_trades',
    }),
    ...group('/shorts/', { getFailsToDeliver: 'fails_to_deliver', getShortVolume: 'short_volume', getShortInterest: 'short_interest' }),
    ...group('/compare/', { getPeers: 'peers', getCompareGroups: 'groups', getCompareCompanyFacts: 'company_facts' }),
    getOtc: '/darkpool/otc',
  },
  economy: {
    getCalendar: '/calendar',
    getCPI: '/cpi',
    getRiskPremium: '/risk_premium',
    getBalanceOfPayments: '/balance_of_payments',
    getMoneyMeasures: '/money_measures',
    getUnemployment: '/unemployment',
    getCompositeLeadingIndicator: '/composite_leading_indicator',
    getCountryProfile: '/country_profile',
    getAvailableIndicators: '/available_indicators',
    getIndicators: '/indicators',
    getCentralBankHoldings: '/central_bank_holdings',
    getSharePriceIndex: '/share_price_index',
    getHousePriceIndex: '/house_price_index',
    getInterestRates: '/interest_rates',
    getRetailPrices: '/retail_prices',
    getPrimaryDealerPositioning: '/primary_dealer_positioning',
    getPCE: '/pce',
    getExportDestinations: '/export_destinations',
    getPrimaryDealerFails: '/primary_dealer_fails',
    getDirectionOfTrade: '/direction_of_trade',
    getFomcDocuments: '/fomc_documents',
    getTotalFactorProductivity: '/total_factor_productivity',
    fredSearch: '/fred_search',
    fredSeries: '/fred_series',
    fredReleaseTable: '/fred_release_table',
    fredRegional: '/fred_regional',
    ...group('/gdp/', { getGdpForecast: 'forecast', getGdpNominal: 'nominal', getGdpReal: 'real' }),
    ...group('/survey/', {
      getBlsSeries: 'bls_series',
      getBlsSearch: 'bls_search',
      getSloos: 'sloos',
      getUniversityOfMichigan: 'university_of_michigan',
      getEconomicConditionsChicago: 'economic_conditions_chicago',
      getManufacturingOutlookTexas: 'manufacturing_outlook_texas',
      getManufacturingOutlookNY: 'manufacturing_outlook_ny',
      getNonfarmPayrolls: 'nonfarm_payrolls',
      getInflationExpectations: 'inflation_expectations',
    }),
    ...group('/shipping/', {
      getPortInfo: 'port_info',
      getPortVolume: 'port_volume',
      getChokepointInfo: 'chokepoint_info',
      getChokepointVolume: 'chokepoint_volume',
    }),
  },
  crypto: { getHistorical: '/price/historical', search: '/search' },
  currency: {
    getHistorical: '/price/historical',
    search: '/search',
    getReferenceRates: '/reference_rates',
    getSnapshots: '/snapshots',
  },
  commodity: {
    getSpotPrices: '/price/spot',
    getPsdData: '/psd_data',
    getPetroleumStatus: '/petroleum_status_report',
    getEnergyOutlook: '/short_term_energy_outlook',
    getPsdReport: '/psd_report',
    getWeatherBulletins: '/weather_bulletins',
  },
  etf: {
    search: '/search',
    getInfo: '/info',
    getHoldings: '/holdings',
    getSectors: '/sectors',
    getCountries: '/countries',
    getEquityExposure: '/equity_exposure',
    getHistorical: '/historical',
  },
  index: {
    getAvailable: '/available',
    search: '/search',
    getConstituents: '/constituents',
    getHistorical: '/price/historical',
    getSnapshots: '/snapshots',
    getSectors: '/sectors',
    getSP500Multiples: '/sp500_multiples',
    getRiskPremium: '/risk_premium',
  },
  derivatives: {
    ...group('/futures/', {
      getFuturesHistorical: 'historical',
      getFuturesCurve: 'curve',
      getFuturesInfo: 'info',
      getFuturesInstruments: 'instruments',
    }),
    ...group('/options/', { getOptionsChains: 'chains', getOptionsSnapshots: 'snapshots', getOptionsUnusual: 'unusual' }),
  },
} as const;

/**
 * The union of the top-level keys of `routes`, from "equity" to "derivatives". It follows the
 * object, so a new area widens it without a change here. The same keys become the first part of
 * each path in `commandMap`, so renaming an area renames its paths as well.
 */
export type Area = keyof typeof routes;

/** The names of the queries by path: "/equity/price/quote" is "EquityPriceQuote". Economy and commodities need no area before theirs. */
export const commandMap: ReadonlyMap<string, { model: string }> = new Map(
  Object.entries(routes).flatMap(([area, methods]) =>
    Object.values(methods).map((route) => {
      // Nothing is put between the two parts, so a route has to bring its own leading slash:
      // "crypto" and "/price/historical" give "/crypto/price/historical". Two methods of one area
      // with the same route would give one path twice, and the map would keep a single entry for
      // both.
      const path = `/${area}${route}`;
      // `as const` keeps the pair a tuple of path and model, which is the shape of entry that a
      // Map is built from; a plain array type would lose which of the two comes first.
      return [path, { model: modelOf(path) }] as const;
    }),
  ),
);

/**
 * This must stay a function declaration. `commandMap` is filled while the module loads, before
 * this line is reached, and that works because declarations are hoisted; an arrow function in a
 * `const` would throw there. Two paths that differ just in a dropped area would get the same name:
 * "/economy/risk_premium" is "RiskPremium", and the one of the index stays apart as
 * "IndexRiskPremium" because its area is kept.
 */
function modelOf(path: string): string {
  // The pattern is anchored, so it drops an area at the start and leaves the same word alone
  // elsewhere. "/economy/survey/bls_series" loses both leading parts and splits into "bls" and
  // "series", while "/economy/gdp/real" keeps "gdp". A path whose area stays still has its leading
  // slash, so its first word is empty.
  const words = path.replace(/^\/(economy(\/survey)?|commodity)\//, '').split(/[/_]/);
  // An empty word stays empty here, so the leading slash leaves no trace. Beyond the first letter
  // nothing changes: "cpi" becomes "Cpi", not "CPI", and "13f" in "form_13f" stays as it is, which
  // gives "EquityOwnershipForm13f".
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join('');
}
