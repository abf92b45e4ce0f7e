import { preconditionError } from "#bridge/shared/errors.ts";
import { hasCapacitorConfig } from "../../upgrades/capacitor.ts";
import { locateApp } from "../../upgrades/locate-app.ts";

/** The folder of an app that has mobile projects. */
export function mobileProjectPath(appId: number): string {
  const { appPath } = locateApp(appId);
  if (!hasCapacitorConfig(appPath))
    throw preconditionError("Capacitor is not installed in this app");
  return appPath;
}
