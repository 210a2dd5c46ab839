// How the processes of a home find the trading account service and have it restarted, and what it tells the owner.

export const DEFAULT_UTA_PORT = 47333;
export const UTA_HEALTH_PATH = '/__uta/health';
/** Below the home. Writing it asks the supervisor for a restart of the service. */
export const UTA_RESTART_FLAG = 'data/control/restart-uta.flag';

/** Begins the notice about an account that is not in service. */
export const notStartedText = (id: string): string => `The account ${id} was not started.`;
