/** Thrown for what only the trading service itself can do. */
export class NotImplementedInSDK extends Error {
  override name = 'NotImplementedInSDK';
  constructor(operation: string, route: string) {
    super(`${operation} is not yet wired through the UTA HTTP boundary — needs route ${route}. Tracked under Step 6 follow-up routes.`);
  }
}
