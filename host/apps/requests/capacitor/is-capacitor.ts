/*
 * Tells whether an app has a Capacitor config, but only after the installed Node.js has proved new
 * enough. With an old version the request fails, even for an app without Capacitor.
 */
import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { runProgram } from "#host/base/run-program.ts";
import { hasCapacitorConfig } from "../../upgrades/capacitor.ts";
import { locateApp } from "../../upgrades/locate-app.ts";

const lowestNodeMajor = 20;

export function registerIsCapacitor(): void {
  registerContractHandler(capacitorContracts.isCapacitor, async (_event, { appId }) => {
    const { appPath } = locateApp(appId);
    // The Node that runs the commands of apps, not the one that runs this host.
    const version = (await runProgram("node", ["--version"])).output.trim();
    // The "v" has to go, as parseInt would give NaN for it. "v18.2.0" becomes 18 and is refused,
    // "v20.1.0" becomes 20 and passes.
    if (Number.parseInt(version.replace(/^v/, "")) < lowestNodeMajor) {
      throw new Error(
        `Capacitor requires Node.js v${lowestNodeMajor} or higher, but you are using ${version}. Please upgrade your Node.js and try again.`,
      );
    }
    return hasCapacitorConfig(appPath);
  });
}
