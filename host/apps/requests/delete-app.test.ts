import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { appFieldName } from "#bridge/contracts/chat.ts";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { windowInfrastructureEvents } from "#bridge/contracts/window-infrastructure.ts";
import { apps, chats, db, drafts } from "#host/core/database/index.ts";
import { markErrorToastReady } from "#host/core/settings/error-toasts.ts";
import { getAppsFolder, getUserDataPath, getWorkspacesFolder } from "#host/core/folders.ts";
import { ensureDefaultChatProject } from "../default-chat-project.ts";
import { withLeftoverNote } from "../folders/leftovers.ts";
import { recoverProjectFolders } from "../folders/recover.ts";
import { workInFolder } from "../work-in-folder.ts";
import type { AppServices } from "../services.ts";
import { fakeFolderPicker } from "../test-support/test-projects.ts";
import { registerChatProjectHandlers } from "./chat-project.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
registerChatProjectHandlers(fakeFolderPicker().shell);
/**
 * Leaves keepProjectFiles out unless it is given, so that the handler's own default of false is
 * tested too.
 */
const deleteApp = (appId: number, keepProjectFiles?: boolean) =>
  host.window.request(appContracts.deleteApp, {
    appId,
    ...(keepProjectFiles !== undefined && { keepProjectFiles }),
  });
const addChat = (appId: number) => db.insert(chats).values({ appId }).returning().get().id;
const storedApps = () =>
  db
    .select()
    .from(apps)
    .all()
    .map(({ id }) => id);

test("an app goes with its chats and its folder, and the windows are notified of it", async () => {
  const shop = host.addToAppsFolder("shop");
  const blog = host.addToAppsFolder("blog");
  const [first, second] = [addChat(shop), addChat(shop)];
  addChat(blog);
  const fields = [shop, blog].map((appId) => appFieldName("secret env-var", appId));
  // Both drafts belong to the same window, so a clean-up that went by window instead of by app
  // would also remove the one for blog.
  const begun = fields.map((field) => ({ windowSessionId: "window", field, text: "sk-1" }));
  db.insert(drafts).values(begun).run();
  await deleteApp(shop);
  expect(storedApps()).toEqual([blog]);
  expect(db.select().from(drafts).all()).toMatchObject([{ field: fields[1] }]);
  expect(db.select().from(chats).all()).toMatchObject([{ appId: blog }]);
  expect(host.appFolders()).toEqual(["blog"]);
  // The chats are disposed of before the app they belong to.
  expect(host.window.received(windowInfrastructureEvents.entityDisposed.channel)).toMatchObject([
    { entity: { kind: "chat", id: first } },
    { entity: { kind: "chat", id: second } },
    { entity: { kind: "app", id: shop } },
  ]);
  // A request to delete an app does not allow for a missing one, so the second attempt is refused.
  await expect(deleteApp(shop)).rejects.toMatchObject({ message: "App not found" });
});

test("deleting a chat project removes the folder that was made for it, and no other", async () => {
  host.addToAppsFolder("shop");
  const chosen = host.add("documents", { "letter.md": "" }, { type: "chat" });
  const create = async (directory?: string) => {
    const input = { name: "Notes", directory };
    return (await host.window.request(appContracts.createChatProject, input)).appId;
  };
  // The folder of this project is made for it. It is deleted only after the files have been
  // compared, as the one folder that has to go.
  const appId = await create();
  // Such as one that he has copied from his former computer.
  const brought = join(getWorkspacesFolder(), "contracts");
  mkdirSync(brought);
  writeFileSync(join(brought, "rent.docx"), "");
  // A second way into the workspaces folder: a project created at link/contracts has a path that
  // does not look as if it were in there.
  const link = join(host.folder("."), "link");
  symlinkSync(getWorkspacesFolder(), link);
  // The deletions from here to the comparison must leave exactly these files.
  const { files } = host.state();

  await deleteApp(ensureDefaultChatProject().id);
  await deleteApp(chosen.id);
  await deleteApp(await create(brought));
  // In each row the project is created in the first folder and then switched to the later ones.
  // The second row starts in the brought folder, changes to the chosen one and ends with null, so
  // without a chosen folder.
  for (const [first, ...later] of [
    [chosen.folder, brought],
    [brought, chosen.folder, null],
    [join(link, "contracts")],
  ]) {
    // The second row contains null, which widens the type, but no row begins with it.
    const projectId = await create(first!);
    for (const directory of later)
      await host.window.request(chatProjectContracts.setDirectory, { projectId, directory });
    await deleteApp(projectId);
  }
  expect(host.state().files).toEqual(files);
  await deleteApp(appId);
  // Missions without a project are in the default workspace.
  expect(readdirSync(getWorkspacesFolder())).toEqual(["contracts", "default-workspace"]);
  expect(host.appFolders()).toEqual(["shop"]);

  // Chats without a project have used another one in earlier versions.
  const { id } = ensureDefaultChatProject();
  const former = join(getUserDataPath(), "chat-projects", String(id));
  mkdirSync(former, { recursive: true });
  // With directory null the row names no folder, and the deletion must not take the former one for
  // the project's own.
  db.update(apps).set({ directory: null }).where(eq(apps.id, id)).run();
  await deleteApp(id);
  expect(existsSync(former)).toBe(true);
});

test("files stay when the user wants to keep them, or when another project needs them", async () => {
  const shop = host.add("shop", { "a.txt": "" });
  const blog = host.add("shop/packages/blog", { "b.txt": "" });
  // Joined to the apps folder, an empty path gives the apps folder itself. Deleting this app must
  // not take that along, which the last line of the test checks.
  const broken = db.insert(apps).values({ name: "broken", path: "" }).returning().get();
  markErrorToastReady(host.window);
  // The folder of blog is inside that of shop. The row of shop goes, but the files stay, and the
  // toast names the folder that stands in the way.
  await deleteApp(shop.id);
  expect(host.window.received(miscEvents.errorToast.channel)).toEqual([
    { message: expect.stringContaining(`${blog.folder}, which is still needed`) },
  ]);
  await deleteApp(broken.id);
  // Nothing else needs the folder by now, so it stays only because of the true for
  // keepProjectFiles.
  await deleteApp(blog.id, true);
  expect(storedApps()).toEqual([]);
  expect(existsSync(join(blog.folder, "b.txt"))).toBe(true);
  expect(existsSync(getAppsFolder())).toBe(true);
});

test("a folder inside another app stays", async () => {
  host.add("shop", { "a.txt": "" });
  const part = host.add("shop/src", { "b.txt": "" });
  // Here the inner app is deleted. Its files are part of shop as well, so they stay.
  await deleteApp(part.id);
  expect(existsSync(join(part.folder, "b.txt"))).toBe(true);
});

test("a deletion waits for running work, and finishes though a clean-up throws", async () => {
  const shop = host.add("shop", { "a.txt": "" });
  // Throws as soon as it is called. The deletion must still resolve and remove the folder.
  host.services.servers.forget = () => expect.unreachable();
  const work = Promise.withResolvers<void>();
  // The work ends when the promise is resolved, and reads the stored apps only then. If the
  // deletion had not waited, the list would no longer contain shop.
  const working = workInFolder(shop.id, "write", () => work.promise.then(storedApps));
  const deleting = deleteApp(shop.id);
  // Long enough for a deletion that does not wait.
  await new Promise((resolve) => setTimeout(resolve, 200));
  work.resolve();
  expect(await working).toEqual([shop.id]);
  await deleting;
  expect(existsSync(shop.folder)).toBe(false);
});

test("the next start removes the folder of a deletion that was cut off after its row", async () => {
  const [gone, kept] = [host.add("gone", { "a.txt": "" }), host.add("kept", { "a.txt": "" })];
  // Removes the row past the request handler, which leaves the folder behind as a stop between the
  // two steps would.
  db.$client.prepare("DELETE FROM apps WHERE id = ?").run(gone.id);
  // Both folders have a note while the recovery runs. Only the one whose row is missing may go, so
  // a note alone is no reason to remove a folder.
  await withLeftoverNote(gone.folder, () => withLeftoverNote(kept.folder, recoverProjectFolders));
  expect([gone.folder, kept.folder].filter(existsSync)).toEqual([kept.folder]);
});

test("several apps are deleted each for itself", async () => {
  const shop = host.addToAppsFolder("shop");
  const { results } = await host.window.request(appContracts.deleteApps, {
    appIds: [shop, 99, shop],
  });
  // Results come in the order in which the deletions ended, so they are sorted by id. The sort is
  // stable: of the two for shop, the refused duplicate stays first because it ended first.
  expect(results.toSorted((a, b) => a.appId - b.appId)).toEqual([
    { appId: shop, success: false, error: "This app is already being deleted." },
    { appId: shop, success: true },
    { appId: 99, success: false, error: "App not found" },
  ]);
});

/** Notes in their order what other subsystems are asked for. */
function watchServices(calls: string[], changes: Partial<AppServices> = {}): void {
  // Gives a function that writes the call to the list when it is run, and returns the result. The
  // result can be such a function itself: "hold app" is noted at once, and "release app" when the
  // returned function is called.
  const note =
    <T>(call: string, result?: T) =>
    () => {
      calls.push(call);
      return result as T;
    };
  const noteAsync = <T>(call: string, result?: T) => note(call, Promise.resolve(result as T));
  const work = (name: string) => ({
    name,
    close: note(`close ${name}`, {
      settle: noteAsync(`settle ${name}`),
      dispose: noteAsync(`dispose ${name}`),
      // The flag is noted as well, because it tells a finished deletion (true) from a failed one
      // (false).
      reopen: (isDeleted: boolean) => calls.push(`reopen ${name} ${isDeleted}`),
    }),
  });
  Object.assign(host.services, {
    backgroundWork: [work("previews"), work("images")],
    turns: {
      holdAppStreamStarts: note("hold turns", note("release turns")),
      holdAppUnavailable: note("hold app", note("release app")),
      holdChatUnavailable: note("hold chat", note("release chat")),
      waitForChatActorIdle: noteAsync("end turn"),
      settleUserInput: noteAsync("settle questions"),
      settleChatActorsForDeletion: noteAsync("settle chat"),
      settleAllChats: noteAsync("settle all questions"),
    },
    servers: {
      ...host.services.servers,
      runningAppIds: () => [1],
      stop: noteAsync("stop server"),
      forget: noteAsync("forget server"),
      fence: note("fence runs", {
        seal: noteAsync("seal runs"),
        commit: note("commit runs"),
        abort: note("abort runs"),
        release: note("release runs"),
      }),
    },
    ...changes,
  } satisfies Partial<AppServices>);
}

test("an app is deleted while new work is blocked, after all work on it has ended", async () => {
  const shop = host.addToAppsFolder("shop");
  addChat(shop);
  const calls: string[] = [];
  watchServices(calls);
  await deleteApp(shop);
  // New work is shut out first, then the running work is ended, and only then are the runs
  // committed. Everything is let go in the reverse order of holding: the chat was held last and is
  // released first, while the fence around the runs was put up first and comes down last.
  expect(calls.join(", ")).toBe(
    [
      "fence runs, hold turns, close previews, close images, hold app",
      "hold chat, end turn, settle previews, settle images",
      "stop server, seal runs, commit runs",
      "dispose previews, dispose images, settle questions, settle chat, forget server",
      "release chat, release app, reopen images true, reopen previews true, release turns",
      "release runs",
    ].join(", "),
  );
});

test("an app whose test user can't be deleted stays, and can be deleted later", async () => {
  const shop = host.addToAppsFolder("shop");
  const before = host.state();
  const calls: string[] = [];
  let isReachable = false;
  // Reads isReachable at each call, so the test can let the same service succeed later on.
  const cloud = { ...host.services.cloud, deleteTestUser: async () => isReachable };
  watchServices(calls, { cloud });
  await expect(deleteApp(shop)).rejects.toThrow(
    "Failed to delete app from database: Failed to delete the app's temporary Supabase test user.",
  );
  expect(host.state()).toEqual(before);
  // The failed deletion lets go of its holds too. The work is reopened with false since the app is
  // still there, and the runs are aborted instead of committed.
  expect(calls.slice(-5).join(", ")).toBe(
    "release app, reopen images false, reopen previews false, release turns, abort runs",
  );
  isReachable = true;
  // Would be refused if the first attempt had left the app marked as being deleted.
  await deleteApp(shop);
  expect(host.appFolders()).toEqual([]);
});
