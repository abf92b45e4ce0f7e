import { existsSync } from "node:fs";
import { join } from "node:path";
import { fromAppRoot } from "#host/apps/files/from-app-root.ts";
import { resolveAttachment } from "#host/apps/files/media-manifest.ts";

/** A file of the project, or one that a prompt attached, as "attachments:<name>". */
export async function locateToRead(appPath: string, path: string): Promise<string> {
  const place = join(appPath, fromAppRoot(appPath, path));
  if (existsSync(place)) return place;
  // Models also leave out "attachments:".
  return (await resolveAttachment(appPath, path))?.filePath ?? place;
}
