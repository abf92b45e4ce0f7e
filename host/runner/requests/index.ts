/*
 * Registers the request handlers of the runner in one call, by calling the register function of
 * each module beside it. The only service passed on is the shell, which choosing a Node folder and
 * managing the Node installation receive.
 */
import type { RunnerServices } from "../services.ts";
import { registerAppLogHandlers } from "./app-logs.ts";
import { registerCloudSandboxHandlers } from "./cloud-sandbox.ts";
import { registerInstallPnpm } from "./install-pnpm.ts";
import { registerManagedNodeHandlers } from "./managed-node.ts";
import { registerNodejsStatusHandlers } from "./nodejs-status.ts";
import { registerRespondToAppInput } from "./respond-to-app-input.ts";
import { registerRunHandlers } from "./run-app.ts";
import { registerSelectAppForPreview } from "./select-app-for-preview.ts";
import { registerSelectNodeFolder } from "./select-node-folder.ts";
import { registerTerminalHandlers } from "./terminal.ts";

/** Handles the requests on running apps, on the tools that they need and on their terminals. */
export function registerRunnerHandlers(services: RunnerServices): void {
  registerRunHandlers();
  registerSelectNodeFolder(services.shell);
  registerAppLogHandlers();
  registerCloudSandboxHandlers();
  registerInstallPnpm();
  // The shell is passed as a function, not called here; the install handler calls it when a
  // request arrives, so registration doesn't depend on its result.
  registerManagedNodeHandlers(services.shell);
  registerNodejsStatusHandlers();
  registerRespondToAppInput();
  registerSelectAppForPreview();
  registerTerminalHandlers();
}
