// For tests: the answers of exchanges, in the forms that they document. SOL costs 100, the account has 2 SOL and is short of 3
// perpetual ones, and every order is the same waiting one.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';

type Fields = Record<string, unknown>;

const time = '1893456000000';

export function bybitAnswer({ url }: PeerRequest): Fields {
  const category = url.searchParams.get('category');
  const isFirst = url.searchParams.get('settleCoin') !== 'USDC' && category === 'linear';
  const prices = { tickSize: '0.01' };
  const names = { symbol: 'SOLUSDT', baseCoin: 'SOL', quoteCoin: 'USDT', status: 'Trading', priceFilter: prices };
  const spot = { ...names, lotSizeFilter: { basePrecision: '0.001', quotePrecision: '0.00001', minOrderQty: '0.01', minOrderAmt: '5' } };
  const terms = { contractType: 'LinearPerpetual', settleCoin: 'USDT', deliveryTime: '0', leverageFilter: {} };
  const perpetual = { ...names, ...terms, lotSizeFilter: { qtyStep: '0.1', minOrderQty: '0.1' } };
  const size = { qty: '1', cumExecQty: '0', leavesQty: '1', cumExecValue: '0', avgPrice: '' };
  const order = {
    orderId: '7',
    symbol: 'SOLUSDT',
    side: 'Buy',
    orderType: 'Limit',
    price: '90',
    orderStatus: 'New',
    stopOrderType: '',
    ...size,
  };
  const short = { symbol: 'SOLUSDT', side: 'Sell', size: '3', avgPrice: '100', markPrice: '90', unrealisedPnl: '30', positionIdx: 0 };
  const coins = [
    { coin: 'USDT', walletBalance: '1000', locked: '0' },
    { coin: 'SOL', walletBalance: '2', locked: '0' },
  ];
  const results: Record<string, Fields> = {
    'market/time': { timeSecond: time.slice(0, -3), timeNano: `${time}000000` },
    'market/instruments-info': { category, list: { spot: [spot], linear: [perpetual] }[category ?? ''] ?? [] },
    'market/tickers': { category, list: [{ symbol: 'SOLUSDT', lastPrice: '100' }] },
    'user/query-api': { unified: 0, uta: 1 },
    'account/info': { unifiedMarginStatus: 6 },
    'account/wallet-balance': { list: [{ accountType: 'UNIFIED', coin: coins }] },
    'position/list': { category, list: isFirst ? [short] : [] },
    'order/create': { orderId: '7' },
    'order/amend': { orderId: '7' },
    'order/cancel': { orderId: '7' },
    'order/realtime': { category, list: [order] },
  };
  return { retCode: 0, retMsg: 'OK', result: results[url.pathname.slice('/v5/'.length)], time: Number(time) };
}

export function bitgetAnswer({ url }: PeerRequest): Fields {
  const isFirst = url.searchParams.get('productType') === 'USDT-FUTURES';
  const names = { symbol: 'SOLUSDT', baseCoin: 'SOL', quoteCoin: 'USDT' };
  const spot = {
    ...names,
    pricePrecision: '2',
    quantityPrecision: '3',
    quotePrecision: '5',
    minTradeAmount: '0',
    minTradeUSDT: '1',
    status: 'online',
  };
  const steps = { minTradeNum: '0.1', priceEndStep: '1', pricePlace: '2', volumePlace: '1', sizeMultiplier: '0.1' };
  const perpetual = { ...names, ...steps, supportMarginCoins: ['USDT'], symbolType: 'perpetual', symbolStatus: 'normal' };
  const order = { orderId: '7', symbol: 'SOLUSDT', side: 'buy', orderType: 'limit', price: '90', size: '1', baseVolume: '0' };
  const short = {
    symbol: 'SOLUSDT',
    holdSide: 'short',
    total: '3',
    available: '3',
    openPriceAvg: '100',
    markPrice: '90',
    unrealizedPL: '30',
  };
  const coins = [
    { coin: 'USDT', available: '500', frozen: '0', locked: '0' },
    { coin: 'SOL', available: '2', frozen: '0', locked: '0' },
  ];
  const results: Record<string, unknown> = {
    'public/time': { serverTime: time },
    'market/instruments': [],
    'margin/currencies': [],
    'spot/public/symbols': [spot],
    'mix/market/contracts': isFirst ? [perpetual] : [],
    'spot/market/tickers': [{ symbol: 'SOLUSDT', lastPr: '100' }],
    'mix/market/ticker': [{ symbol: 'SOLUSDT', lastPr: '100' }],
    'spot/account/assets': coins,
    'mix/account/account': { marginMode: 'crossed', posMode: 'one_way_mode' },
    'mix/account/accounts': isFirst ? [{ marginCoin: 'USDT', available: '530', accountEquity: '530', maxTransferOut: '400' }] : [],
    'mix/position/all-position': isFirst ? [{ ...short, marginCoin: 'USDT', marginMode: 'crossed', posMode: 'one_way_mode' }] : [],
    'spot/trade/place-order': { orderId: '7' },
    'mix/order/place-order': { orderId: '7' },
    'spot/trade/cancel-order': { orderId: '7' },
    'mix/order/cancel-order': { orderId: '7' },
    'spot/trade/cancel-replace-order': { orderId: '8', success: 'success' },
    'mix/order/modify-order': { orderId: '8' },
    'spot/trade/orderInfo': [{ ...order, status: 'live' }],
    'mix/order/detail': { ...order, state: 'live' },
    'spot/trade/unfilled-orders': [{ ...order, status: 'live' }],
    'spot/trade/current-plan-order': { nextFlag: false, idLessThan: '', orderList: [] },
    'mix/order/orders-pending': { entrustedList: [] },
    'mix/order/orders-plan-pending': { entrustedList: [] },
    'mix/order/orders-plan-history': { entrustedList: [] },
    'mix/order/cancel-plan-order': { successList: [{ orderId: '9', clientOid: '' }], failureList: [] },
  };
  const path = url.pathname.replace(/^\/api\/v\d\//, '');
  // What a classic account hears of the newer kind.
  if (path === 'account/settings') return { code: '40084', msg: 'You are in Classic Account mode', data: null };
  return { code: '00000', msg: 'success', data: results[path] };
}

export function hyperliquidAnswer({ url, body }: PeerRequest): unknown {
  const { type, action } = JSON.parse(body) as { type?: string; action?: { type: string } };
  if (url.pathname === '/exchange') {
    const statuses = [{ resting: { oid: 7 } }];
    return { status: 'ok', response: { type: action?.type, data: { statuses: action?.type === 'cancel' ? ['success'] : statuses } } };
  }
  const prices = { markPx: '100', midPx: '100', prevDayPx: '100', dayNtlVlm: '1', oraclePx: '100', funding: '0', openInterest: '1' };
  const order = {
    coin: 'SOL',
    oid: 7,
    side: 'B',
    limitPx: '90',
    origSz: '1',
    sz: '1',
    orderType: 'Limit',
    isTrigger: false,
    timestamp: Number(time),
  };
  const short = {
    coin: 'SOL',
    szi: '-3',
    entryPx: '100',
    positionValue: '270',
    unrealizedPnl: '30',
    leverage: { type: 'cross', value: 2 },
  };
  const tokens = [
    { name: 'USDC', szDecimals: 8, index: 0 },
    { name: 'HYPE', szDecimals: 2, index: 1 },
  ];
  const balances = [
    { coin: 'USDC', token: 0, total: '500', hold: '0' },
    { coin: 'HYPE', token: 1, total: '2', hold: '0' },
  ];
  const answers: Record<string, unknown> = {
    exchangeStatus: { time: Number(time), specialStatuses: null },
    metaAndAssetCtxs: [{ universe: [{ name: 'SOL', szDecimals: 2, maxLeverage: 20 }] }, [prices]],
    spotMetaAndAssetCtxs: [{ tokens, universe: [{ name: '@1', tokens: [1, 0], index: 0 }] }, [prices]],
    userAbstraction: 'default',
    spotClearinghouseState: { balances },
    clearinghouseState: {
      marginSummary: { accountValue: '530', totalMarginUsed: '130' },
      assetPositions: [{ type: 'oneWay', position: short }],
      time: Number(time),
    },
    frontendOpenOrders: [order],
    orderStatus: { status: 'order', order: { order, status: 'open', statusTimestamp: Number(time) } },
  };
  return answers[type ?? ''];
}
