// How the processes of a home find the connector service, know whether it is wanted, and have it restarted.

export const DEFAULT_CONNECTOR_PORT = 47_334;
export const CONNECTOR_HEALTH_PATH = '/__connector/health';
/** Set by a runtime that keeps what has no way to its chat at the moment: there it outlives the service, and is sent later. */
export const KEPT_BY_RUNTIME_HEADER = 'x-brivora-kept';
/** The connectors that a report is still to go to, with commas between them. Without it, to all. */
export const REMAINING_HEADER = 'x-brivora-remaining';
/** How the service refuses what may not wait there, while there is no way to the chat. */
export const CUT_OFF_STATUS = 503;
/** Below the home. Writing this file asks the supervisor to restart the service. */
export const CONNECTOR_RESTART_FLAG = 'data/control/restart-connector.flag';
/** Below the home: whether the owner has switched the service on. */
export const CONNECTOR_SWITCH_FILE = 'data/config/connector-service.json';
