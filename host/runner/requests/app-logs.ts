/*
 * Connects two requests to the app logs: one appends an entry as received, the other clears the
 * logs of one app.
 */
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appendAppLog, clearAppLogs } from "../servers/app-logs.ts";

export function registerAppLogHandlers(): void {
  registerContractHandler(miscContracts.addLog, (_event, entry) => appendAppLog(entry));
  registerContractHandler(miscContracts.clearLogs, (_event, { appId }) => clearAppLogs(appId));
}
