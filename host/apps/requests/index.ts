/*
 * Gathers the registration of the app requests into one call. The services object is handed
 * through unchanged to those functions that work with it, while the others take no argument. No
 * call uses the result of an earlier one, so nothing here passes between them except the shared
 * services.
 */
import { buildMode } from "#host/base/build-mode.ts";
import type { AppServices } from "../services.ts";
import { registerAppFields } from "./app-fields.ts";
import { registerAppFiles } from "./app-files.ts";
import { registerAppPlace } from "./app-place.ts";
import { registerApplicationRequests } from "./application.ts";
import { registerBranches } from "./branches.ts";
import { registerCreateApp } from "./create-app.ts";
import { registerDeleteApp } from "./delete-app.ts";
import { registerEditAppFile } from "./edit-app-file.ts";
import { registerPreviewAppFolderName } from "./preview-app-folder-name.ts";
import { registerScreenshots } from "./screenshots.ts";
import { registerSearchApps } from "./search-apps.ts";
import { registerShowApps } from "./show-apps.ts";
import { registerTemplates } from "./templates.ts";
import { registerTestChannels } from "./test-channels.ts";

/** Handles the requests that create, show, change and delete apps. */
export function registerAppHandlers(services: AppServices): void {
  registerApplicationRequests(services);
  registerCreateApp(services);
  registerDeleteApp(services);
  registerAppPlace(services);
  registerAppFields();
  registerAppFiles(services);
  registerEditAppFile(services);
  registerBranches(services);
  registerPreviewAppFolderName();
  registerScreenshots();
  registerSearchApps();
  registerShowApps(services);
  registerTemplates(services);
  // The mode is read once, while the handlers are being registered. In any other mode this
  // function leaves the test channels out.
  if (buildMode() === "test") registerTestChannels();
}
