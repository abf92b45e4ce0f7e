/*
 * Registers the two protocols through which pages load files and media of the apps. Both handlers
 * find an app's folder by its number in the database, so the database has to be open by the time
 * they look one up.
 */
import { eq } from "drizzle-orm";
import { resolveAppDirectory } from "#host/apps/names.ts";
import type { Shell } from "#host/desktop/types.ts";
import { apps, db } from "#host/core/database/index.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import { createFileProtocolHandler } from "#host/apps/protocols/app-files.ts";
import { createMediaProtocolHandler } from "#host/apps/protocols/media.ts";
import { createThumbnailService } from "#host/office/media/thumbnails/service.ts";

/** Lets window pages show media and files of the apps without reading the disk themselves. */
export function installProtocolHandlers(shell: Pick<Shell, "protocol">): void {
  // Reads the row anew on each call, so a changed path counts at once. A number without a row
  // gives undefined.
  const resolveAppRoot = (appId: number) => {
    const app = db.select().from(apps).where(eq(apps.id, appId)).get();
    return app && resolveAppDirectory(app);
  };
  shell.protocol("velkrin-studio-file", createFileProtocolHandler({ resolveAppRoot }));
  shell.protocol(
    "velkrin-studio-media",
    createMediaProtocolHandler({
      resolveAppPath,
      resolveAppId: resolveAppRoot,
      thumbnails: createThumbnailService(),
    }),
  );
}
