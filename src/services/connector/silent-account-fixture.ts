const silent = () => Promise.reject(new Error('silent'));

/** A trading account that tells nothing of itself. */
export const silentAccount = {
  guards: [],
  isReal: false,
  simulated: false,
  getPositions: silent,
  getAccount: silent,
  getQuote: silent,
  getDollarRates: silent,
  getContractDetails: silent,
  show: silent,
};
