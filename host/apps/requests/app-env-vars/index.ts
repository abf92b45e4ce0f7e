import type { TellRunningApp } from "../../services.ts";
import { registerGetAppEnvVars } from "./get-app-env-vars.ts";
import { registerChangeAppEnvVars } from "./change-app-env-vars.ts";

/** Handles the requests on the variables that an app finds in its environment on this machine. */
export function registerAppEnvVarHandlers(tellRunningApp: TellRunningApp): void {
  registerGetAppEnvVars();
  registerChangeAppEnvVars(tellRunningApp);
}
