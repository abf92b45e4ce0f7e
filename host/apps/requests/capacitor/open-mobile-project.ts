/*
 * Registers one handler for each platform in the table, all with the same steps: find the mobile
 * project, then have Capacitor open it. In a test build the handler stops after logging what it
 * would open.
 */
import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppToolchain } from "../../upgrades/toolchain.ts";
import { mobileProjectPath } from "./mobile-project.ts";

const log = createLogger("capacitor_handlers");

/**
 * The id goes into the command line, so it must be a platform name that "cap open" knows. The name
 * and program appear only in messages.
 */
const platforms = [
  { contract: capacitorContracts.openIos, id: "ios", name: "iOS", program: "Xcode" },
  {
    contract: capacitorContracts.openAndroid,
    id: "android",
    name: "Android",
    program: "Android Studio",
  },
];

/** Opens the project of a platform in the program that builds it. */
export function registerOpenMobileProject(toolchain: AppToolchain): void {
  for (const { contract, id, name, program } of platforms) {
    registerContractHandler(contract, async (_event, { appId }) => {
      // Comes before the test mode check, so an app without mobile projects is refused in a test
      // build as well.
      const cwd = mobileProjectPath(appId);
      if (buildMode() === "test") {
        log.info(`Test mode: Simulating opening ${name} project in ${program}`);
        return;
      }
      await toolchain.runLoggedCommand({
        command: "npx",
        args: ["cap", "open", id],
        cwd,
        successMessage: `${name} project opened successfully`,
        errorPrefix: `Failed to open ${name} project`,
        failureOutput: /Unable to launch/,
      });
    });
  }
}
