import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppOperationRequest, appOperationCoordinator } from "./operation-coordinator.ts";
import type { AppServices } from "./services.ts";

const log = createLogger("app_handlers");

/** Ends what runs in the app's folder before that is replaced; returns whether its server ran. */
export async function stopServer(
  { servers }: Pick<AppServices, "servers">,
  appId: number,
  purpose: string,
): Promise<boolean> {
  // Its shell would stay in the old folder, which is about to be deleted.
  servers.endTerminal(appId);
  if (!servers.runningAppIds().includes(appId)) return false;
  try {
    await servers.stop(appId);
    return true;
  } catch (error) {
    log.error(`Error stopping app ${appId} before ${purpose}:`, error);
    const message = `Failed to stop app before ${purpose}: ${errorMessage(error)}`;
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
  }
}

/**
 * Runs an operation that may have to stop the app's server. When it is over, also by a failure, the
 * server starts again.
 */
export async function runAndStartAgain<T>(
  services: Pick<AppServices, "servers">,
  operation: AppOperationRequest,
  work: (stop: (purpose: string) => Promise<void>) => Promise<T>,
): Promise<T> {
  let wasStopped = false;
  const stop = async (purpose: string) => {
    wasStopped = await stopServer(services, operation.appId, purpose);
  };
  try {
    return await appOperationCoordinator.run(operation, () => work(stop));
  } finally {
    if (wasStopped) services.servers.start(operation.appId);
  }
}
