import { normalizeAppName } from "#bridge/shared/app-names.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { type AppRecord, apps, chats, db } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { gitService } from "#host/git/git-service.ts";
import { ignoreAppDataFolders } from "./files/gitignore.ts";
import { placeFolder, withStagingFolder } from "./folders/staging.ts";
import { assertNameIsFree, findAppPlace } from "./new-app-place.ts";
import { copyTemplateIntoApp } from "./templates/copy-template.ts";

/**
 * Makes an app from the selected template, with its repository and its first chat. Until it is
 * finished nobody sees anything of it, so a failure or a kill leaves nothing behind. `assertWanted`
 * is the last that may fail it.
 */
export async function createApp(
  { name: wantedName, initialChatMode }: { name: string; initialChatMode?: ChatMode },
  assertWanted = () => {},
): Promise<{ app: AppRecord; chatId: number }> {
  const name = normalizeAppName(wantedName);
  assertNameIsFree(name);
  return withStagingFolder(findAppPlace(name).parent, async (staging) => {
    await copyTemplateIntoApp({ fullAppPath: staging });
    await ignoreAppDataFolders(staging);
    const initialCommitHash = await gitService.initRepoWithInitialCommit({ path: staging });

    return placeFolder(staging, () => {
      assertWanted();
      assertNameIsFree(name);
      const { path, folder: place } = findAppPlace(name);
      const store = () => {
        const settings = readSettings();
        const app = db
          .insert(apps)
          .values({
            name,
            path,
            needsAppBlueprint: settings.enableAppBlueprint,
            testingEnabled: settings.enableTestingForNewApps ?? false,
          })
          .returning()
          .get();
        const chat = db
          .insert(chats)
          .values({ appId: app.id, chatMode: initialChatMode ?? null, initialCommitHash })
          .returning()
          .get();
        return { app, chatId: chat.id };
      };
      return { place, store };
    });
  });
}
