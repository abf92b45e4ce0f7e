import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppServices } from "./services.ts";

const log = createLogger("app_handlers");

/** Ends what runs in the app's folder before that is replaced; returns whether its server ran. */
export async function stopServer(
  { servers }: Pick<AppServices, "servers">,
  appId: number,
  purpose: string,
): Promise<boolean> {
  // The terminal's shell would stay in the old folder, which is about to be deleted.
  servers.endTerminal(appId);
  if (!servers.runningAppIds().includes(appId)) return false;
  try {
    await servers.stop(appId);
    return true;
  } catch (error) {
    log.error(`Error stopping app ${appId} before ${purpose}:`, error);
    throw externalError(`Failed to stop app before ${purpose}: ${errorMessage(error)}`, error);
  }
}
