// The commodities that are known by an id of their own, whatever a provider calls them.

export interface Commodity {
  /** Lower case. */
  id: string;
  name: string;
  /**
   * Also types the third column of `rows`, so a misspelt category doesn't compile and a new one
   * has to be added here first.
   */
  category: 'metals' | 'energy' | 'agriculture' | 'softs' | 'livestock';
  /** What else people call it, and the tickers of providers; futures of "yfinance" end in "=F". */
  aliases: readonly string[];
}

/**
 * After the three fixed columns come as many aliases as needed. They leave out the row's own id,
 * so a lookup has to compare the id as well. They are kept as written, in mixed case: 'xau' beside
 * 'GC=F', so a comparison that minds the case would miss "gc=f".
 */
const rows: readonly (readonly [id: string, name: string, category: Commodity['category'], ...aliases: string[]])[] = [
  ['gold', 'Gold', 'metals', '黄金', 'xau', 'GC=F', 'GCUSD'],
  ['silver', 'Silver', 'metals', '白银', 'xag', 'SI=F', 'SIUSD'],
  ['platinum', 'Platinum', 'metals', '铂金', 'xpt', 'PL=F', 'PLUSD'],
  ['palladium', 'Palladium', 'metals', '钯金', 'xpd', 'PA=F', 'PAUSD'],
  ['copper', 'Copper', 'metals', '铜', 'HG=F', 'HGUSD'],
  ['crude_oil', 'Crude Oil (WTI)', 'energy', '原油', 'wti', 'oil', 'crude', 'CL=F', 'CLUSD'],
  ['brent', 'Brent Crude', 'energy', '布伦特原油', 'BZ=F', 'BZUSD'],
  ['natural_gas', 'Natural Gas', 'energy', '天然气', 'natgas', 'NG=F', 'NGUSD'],
  ['heating_oil', 'Heating Oil', 'energy', '取暖油', 'HO=F', 'HOUSD'],
  ['gasoline', 'Gasoline (RBOB)', 'energy', '汽油', 'RB=F', 'RBUSD'],
  ['corn', 'Corn', 'agriculture', '玉米', 'ZC=F', 'ZCUSX'],
  ['wheat', 'Wheat', 'agriculture', '小麦', 'ZW=F', 'KEUSX'],
  ['soybeans', 'Soybeans', 'agriculture', '大豆', 'ZS=F', 'ZSUSX'],
  ['oats', 'Oats', 'agriculture', '燕麦', 'ZO=F'],
  ['rice', 'Rough Rice', 'agriculture', '稻米', 'ZR=F'],
  ['sugar', 'Sugar #11', 'softs', '糖', 'SB=F', 'SBUSX'],
  ['coffee', 'Coffee', 'softs', '咖啡', 'KC=F', 'KCUSX'],
  ['cocoa', 'Cocoa', 'softs', '可可', 'CC=F', 'CCUSX'],
  ['cotton', 'Cotton', 'softs', '棉花', 'CT=F', 'CTUSX'],
  ['lumber', 'Lumber', 'softs', '木材', 'LBR=F', 'LBS=F'],
  ['orange_juice', 'Orange Juice', 'softs', '橙汁', 'OJ=F'],
  ['live_cattle', 'Live Cattle', 'livestock', '活牛', 'LE=F'],
  ['lean_hogs', 'Lean Hogs', 'livestock', '瘦肉猪', 'HE=F'],
  ['feeder_cattle', 'Feeder Cattle', 'livestock', '架子牛', 'GF=F'],
];

/**
 * The rest element gathers whatever follows the category: gold gets '黄金', 'xau', 'GC=F' and
 * 'GCUSD'. A row without aliases would get an empty list, not undefined.
 */
export const commodities: readonly Commodity[] = rows.map(([id, name, category, ...aliases]) => ({ id, name, category, aliases }));
