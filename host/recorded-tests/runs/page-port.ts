import { getAppLogs } from "#host/runner/servers/app-logs.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { createAddressFinder } from "#host/runner/servers/process-output.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";

const portOf = (address: string | null | undefined) =>
  Number(URL.parse(address ?? "")?.port) || null;

/**
 * The port that an app's page has wherever the app is started, if what the app prints does not tell it: the
 * user has set it, or an API prints its address, too, often before the page's server does.
 */
export function findPagePort(appId: number, previewUrl: string | null): number | null {
  if (previewUrl) return portOf(previewUrl);
  const run = runningApps.get(appId);
  const port = portOf(run?.proxy?.originalUrl);
  // Elsewhere, the app does not get the port that we have given to it.
  if (run?.mode !== "host" || run.hasOtherPort || port === getAppPort(appId)) return null;
  const printed = getAppLogs(appId).filter(({ type }) => type === "server");
  const addresses = printed.flatMap(({ message }) => createAddressFinder()(`${message}\n`));
  return addresses.some((address) => portOf(address) !== port) ? port : null;
}
