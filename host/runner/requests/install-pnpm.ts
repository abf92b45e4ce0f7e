/*
 * Handles the request to install pnpm: waits for the search path, installs, and answers with the
 * version. A failure is logged in full, then shortened to one line for the user.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { testVariable } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { searchPathReady } from "../node/search-path.ts";
import { installManagedPnpmOnce } from "../pnpm/managed-pnpm.ts";
import { commandFailureOutput } from "../processes/run-command-for-output.ts";

const log = createLogger("node_handlers");

export function registerInstallPnpm(): void {
  registerContractHandler(systemContracts.installPnpm, async () => {
    // Stands outside the try block, so a failure here is not reported as one of pnpm.
    await searchPathReady();
    try {
      // When this test variable is set, its value is the answer and nothing is installed.
      const pretended = testVariable("VELKRIN_STUDIO_TEST_INSTALL_PNPM_VERSION");
      return { pnpmVersion: pretended ?? (await installManagedPnpmOnce()) };
    } catch (error) {
      log.error("Failed to install pnpm:", error);
      const output = commandFailureOutput(error);
      if (output) log.error("pnpm install command output:", output);
      // The last lines are often no more than the frames of a spinner.
      const lastWords = output?.split("\n").findLast((line) => /[\p{L}\p{N}]/u.test(line));
      // Output of "ERR no network" followed by a spinner frame yields "ERR no network". Without a
      // line that has a letter or digit, the error's message serves, and a fixed phrase if that is
      // blank.
      const reason = (lastWords ?? errorMessage(error)).trim() || "the install command failed";
      const message = `Could not install pnpm because of ${reason}`;
      throw new VelkrinStudioError(message, ErrorKind.Precondition, { cause: error });
    }
  });
}
