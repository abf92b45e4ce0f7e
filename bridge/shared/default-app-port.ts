export const APP_PORT_BASE = 32_100;

/** The port of an app's development server, unless tests have moved the ports of all apps. */
export function defaultAppPort(appId: number): number {
  return APP_PORT_BASE + (appId % 10_000);
}
