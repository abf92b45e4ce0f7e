/*
 * Plays the host for tests by answering the app contracts from an app list held in memory. The
 * constructor registers one handler per contract, and the private methods do the work on `apps`,
 * the list inherited from the base class. Changes made through one contract therefore show in the
 * answers of the next: an app that was created makes its name taken, and deleting it frees the
 * name.
 */
import { appContracts, type AppListItem } from "#bridge/contracts/app.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { slugifyAppName } from "#bridge/shared/app-names.ts";
import { builtInTemplates } from "#bridge/shared/built-in-templates.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { TestLibrary } from "../../test-support/test-library.ts";

/**
 * A relative path lies under /projects, so "tides" becomes "/projects/tides", while "/code/tides"
 * stays as it is.
 */
const folderOf = (path: string) => (path.startsWith("/") ? path : `/projects/${path}`);

/** A library whose apps can be created, renamed, copied, moved and deleted as in the host. */
export class TestProjects extends TestLibrary {
  constructor() {
    super();
    this.answer(templateContracts.getTemplates, () => builtInTemplates);
    this.answer(appContracts.checkAppName, ({ appName }) => ({ exists: this.#isTaken(appName) }));
    this.answer(appContracts.previewAppFolderName, ({ name, appId }) => ({
      folderName: this.#freeFolderFor(name, appId),
    }));
    // The app has to be added first, because the chat needs its id.
    this.answer(appContracts.createApp, ({ name }) => {
      const app = this.#addProject(name);
      return { app, chatId: this.addChat({ appId: app.id }).id };
    });
    // A chat project has an empty path and lives in its directory, so it takes up no folder name.
    this.answer(appContracts.createChatProject, ({ name, directory }) => {
      const folder = directory ?? `/workspaces/${slugifyAppName(name)}`;
      const place = { path: "", directory: folder, resolvedPath: folder };
      return { appId: this.addApp({ name, type: "chat", ...place }).id };
    });
    this.answer(appContracts.copyApp, ({ newAppName }) => ({ app: this.#addProject(newAppName) }));
    this.answer(appContracts.renameApp, ({ appId, appName: name, appPath: path }) => {
      this.#change(appId, { name, path, resolvedPath: folderOf(path) });
      return { name, path };
    });
    this.answer(appContracts.changeAppLocation, ({ appId, parentDirectory }) => {
      const { path } = this.apps.find(({ id }) => id === appId)!;
      // Keeps the last segment: "tides" or "/code/tides" moved to "/work" both become
      // "/work/tides".
      const resolvedPath = `${parentDirectory}/${path.split("/").at(-1)}`;
      this.#change(appId, { path: resolvedPath, resolvedPath });
      return { resolvedPath };
    });
    this.answer(appContracts.addToFavorite, ({ appId }) => {
      const isFavorite = !this.apps.find(({ id }) => id === appId)?.isFavorite;
      this.#change(appId, { isFavorite });
      return { isFavorite };
    });
    this.answer(appContracts.deleteApp, ({ appId }) => this.#delete(appId));
    this.answer(appContracts.deleteApps, ({ appIds }) => ({
      results: appIds.map((appId) => {
        this.#delete(appId);
        return { appId, success: true };
      }),
    }));
    this.answer(appContracts.listAppScreenshots, () => ({ screenshots: [] }));
    this.answer(appContracts.listAppThumbnails, () => ({ thumbnails: [] }));
  }

  #addProject(name: string): AppListItem & { resolvedPath: string } {
    // Thrown before anything is added, so a conflict leaves the list unchanged.
    if (this.#isTaken(name))
      throw new VelkrinStudioError("An app with this name already exists", ErrorKind.Conflict);
    const path = this.#freeFolderFor(name);
    const resolvedPath = folderOf(path);
    return { ...this.addApp({ name, path, resolvedPath }), resolvedPath };
  }

  #isTaken(name: string): boolean {
    return this.apps.some((app) => app.name === name);
  }

  /**
   * An app's own folder does not count as taken when `ownId` is given. Without it, each app in the
   * list counts.
   */
  #freeFolderFor(name: string, ownId?: number): string {
    const slug = slugifyAppName(name);
    const isTaken = this.apps.some(({ id, path }) => id !== ownId && path === slug);
    return isTaken ? `${slug}-2` : slug;
  }

  /**
   * Builds a new list and a new object for the changed app. An unknown id changes nothing.
   */
  #change(appId: number, changes: Partial<AppListItem>): void {
    this.apps = this.apps.map((app) => (app.id === appId ? { ...app, ...changes } : app));
  }

  #delete(appId: number): void {
    this.apps = this.apps.filter(({ id }) => id !== appId);
  }
}
