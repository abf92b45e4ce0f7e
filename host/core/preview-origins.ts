import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { getUserDataPath } from "./user-data.ts";

const log = createLogger("preview-origins");

/** The servers of an app read it through `assets/admit-preview.cjs`. */
export const previewOriginsFile = (appId: number): string =>
  join(getUserDataPath(), "previews", `${appId}`);

/** `usual` is where the page would be without us, and where the app's APIs expect it; `others`, where it is. */
export function notePreviewOrigins(appId: number, usual: string, others: string[]): void {
  const file = previewOriginsFile(appId);
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, [usual, ...others].join(" "));
  } catch (error) {
    log.warn(`APIs of app ${appId} may refuse its preview:`, error);
  }
}
