// As a program, this ends with 0 when the application runs already.
import { join } from "node:path";
import { buildMode } from "#host/base/build-mode.ts";
import { platformAppDataFolder } from "#host/core/user-data.ts";
import { tellRunningInstance } from "#host/desktop/instance-lock.ts";

/**
 * Lets the running application show itself, if there is one. It needs its packages and its build as
 * they are.
 */
export async function handOver(): Promise<boolean> {
  if (buildMode() === "test") return false;
  const userData = join(platformAppDataFolder(), "morvint-studio");
  const isRunning = await tellRunningInstance(userData, process.argv.slice(2));
  if (isRunning) console.log("Morvint Studio is running. Changes count from its next start.");
  return isRunning;
}

if (process.argv[1] === import.meta.filename) process.exit((await handOver()) ? 0 : 1);
