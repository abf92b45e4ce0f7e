import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { ownCommand } from "#host/base/own-command.ts";
import { runProgram } from "#host/base/run-program.ts";
import { registerLinuxProtocolHandler } from "./linux.ts";
import { registerOnMac } from "./mac.ts";
import { registerOnWindows } from "./windows.ts";

const log = createLogger("url_handler");

/** Makes this installation the one that opens the application's links. Never fails. */
export async function registerUrlHandler(
  userData: string,
  { platform = process.platform, mode = buildMode(), command = ownCommand, run = runProgram } = {},
): Promise<void> {
  if (platform === "linux") await registerLinuxProtocolHandler(userData);
  // A link could not tell a development run which data it works on.
  if (mode !== "production") return;
  try {
    if (platform === "win32") await registerOnWindows(userData, command, run);
    if (platform === "darwin") await registerOnMac(userData, command, run);
  } catch (error) {
    log.warn("The application's links will not open it:", error);
  }
}
