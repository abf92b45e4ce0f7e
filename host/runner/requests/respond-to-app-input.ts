/*
 * Passes the user's answer to the standard input of a running app's process. The checks run from
 * the answer itself to the run and its stream, and each throws its own error, so nothing is
 * written unless all of them pass.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { runningApps } from "../servers/running-apps.ts";

const log = createLogger("app_handlers");

/** Answers a yes-or-no question that an app's server has printed. */
export function registerRespondToAppInput(): void {
  registerContractHandler(appContracts.respondToAppInput, (_event, { appId, response }) => {
    if (response !== "y" && response !== "n")
      throw new VelkrinStudioError(`Invalid response: ${response}`, ErrorKind.Validation);
    const run = runningApps.get(appId);
    if (!run) throw new VelkrinStudioError(`App ${appId} is not running`, ErrorKind.External);
    // Must precede the access to the process below, which is used only for runs outside the cloud.
    if (run.mode === "cloud")
      throw new Error(`App ${appId} is running in cloud mode and does not accept stdin responses.`);
    const { stdin } = run.process;
    if (!stdin.writable)
      throw new VelkrinStudioError(
        `App ${appId} process has no stdin available`,
        ErrorKind.External,
      );
    stdin.write(`${response}\n`);
    // Cleared only after the write, so a rejected answer leaves the question open.
    run.question = undefined;
    log.debug(`Sent response '${response}' to app ${appId} stdin`);
  });
}
