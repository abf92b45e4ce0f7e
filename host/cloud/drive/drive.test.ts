import * as fs from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { googleDriveContracts as drive } from "#bridge/contracts/google-drive.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { db, driveAccount } from "#host/core/database/index.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GoogleService, googleUserEmail } from "#testing/services/google.ts";
import { getGoogleDriveAccessToken } from "./account.ts";

// Root can read every file, so a refusal has to be played.
vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  return { ...real, lstat: vi.fn<typeof real.lstat>(real.lstat) };
});

const google = new GoogleService();
google.largestPage = 2;
const server = serveForTests(google);
const host = startTestHost();
beforeEach(() => server.reset());

async function startSignIn() {
  host.desktop.opened.length = 0;
  const result = host.window.request(drive.connect, undefined);
  const page = new URL(await vi.waitUntil(() => host.desktop.opened[0]));
  const callback = (query: string) => fetch(`${page.searchParams.get("redirect_uri")}?${query}`);
  return { result, page, callback, state: page.searchParams.get("state") };
}

async function signIn() {
  const { result, page } = await startSignIn();
  await fetch(page);
  return result;
}

const accountStatus = () => host.window.request(drive.getAccountStatus, undefined);

describe("the Google account", () => {
  test("ignores stray requests while it waits, and stores the tokens encrypted", async () => {
    const { result, page, callback } = await startSignIn();
    expect((await callback("state=forged&error=access_denied")).status).toBe(400);
    expect(
      (await fetch(new URL("/favicon.ico", page.searchParams.get("redirect_uri")!))).status,
    ).toBe(404);
    await expect(host.window.request(drive.connect, undefined)).rejects.toThrow(
      "already in progress",
    );

    expect(await (await fetch(page)).text()).toContain("Google Drive is now connected.");
    expect(await result).toEqual({ email: googleUserEmail });
    const stored = db.select().from(driveAccount).get()!.accessTokenEncrypted!;
    const token = await getGoogleDriveAccessToken();
    expect(google.accessTokens).toContain(token);
    expect(stored + Buffer.from(stored, "base64").toString()).not.toContain(token);
  });

  test("reports a refusal, escaped in the page", async () => {
    const { result, callback, state } = await startSignIn();
    const [outcome, page] = await Promise.all([
      result.catch(String),
      callback(`state=${state}&error=<denied>`),
    ]);
    expect(outcome).toContain("Google sign-in failed: <denied>");
    expect(await page.text()).toContain("&#60;denied&#62;");
  });

  test("reports Google's refusal of a client without its secret, also in the browser", async () => {
    vi.stubEnv("GOOGLE_DRIVE_CLIENT_SECRET", "");
    onTestFinished(() => void vi.unstubAllEnvs());
    const { result, page } = await startSignIn();
    const advice = "client_secret is missing. Set GOOGLE_DRIVE_CLIENT_SECRET";
    const [outcome, shown] = await Promise.all([result.catch(String), fetch(page)]);
    expect(outcome).toContain(advice);
    expect(await shown.text()).toContain(advice);
  });

  test("does not connect when the user has left the boxes on Google's page empty", async () => {
    const { result, page } = await startSignIn();
    const granted = { access_token: "a", refresh_token: "r", scope: "openid email" };
    server.script(/token/, () => Response.json(granted));
    const [outcome] = await Promise.all([result.catch(String), fetch(page)]);
    expect(outcome).toContain("tick the boxes");
  });

  test("refreshes a token in its last minute, and keeps the account when that fails", async () => {
    await signIn();
    const first = await getGoogleDriveAccessToken();
    db.update(driveAccount)
      .set({ accessTokenExpiresAt: new Date(Date.now() + 59_000) })
      .run();
    server.script(/token/, () => Response.json({ error: "invalid_grant" }, { status: 400 }));
    await expect(getGoogleDriveAccessToken()).rejects.toThrow(
      "Reconnect Google Drive in Settings.",
    );

    const second = await getGoogleDriveAccessToken();
    expect(second).not.toBe(first);
    expect(await getGoogleDriveAccessToken()).toBe(second);
  });

  test("stays disconnected when a refresh ends after the disconnect", async () => {
    await signIn();
    db.update(driveAccount).set({ accessTokenExpiresAt: null }).run();
    server.script(/token/, async () => {
      await host.window.request(drive.disconnect, undefined);
      return Response.json({ access_token: "late", expires_in: 3600 });
    });
    await getGoogleDriveAccessToken();
    expect(await accountStatus()).toMatchObject({ connected: false, email: null });
  });
});

describe("syncing a project", () => {
  beforeEach(async () => {
    if (!(await accountStatus()).connected) await signIn();
  });

  async function addSyncedApp(files: Record<string, string>) {
    const app = host.addApp(files);
    const ref = { appId: app.id };
    await host.window.request(drive.enableProjectSync, ref);
    const readFolderId = async () =>
      (await host.window.request(drive.getProjectSyncStatus, ref)).folderId!;
    const path = (name: string) => join(app.folder, name);
    return {
      ...app,
      path,
      folderId: await readFolderId(),
      remote: async () => google.list(await readFolderId()),
      /** Returns the counts that are not zero. */
      sync: async () => {
        const result = await host.window.request(drive.syncProjectNow, ref);
        return Object.fromEntries(Object.entries(result).filter(([, count]) => count > 0));
      },
      local: () => {
        const names = fs
          .globSync("**/*", { cwd: app.folder })
          .filter((name) => fs.lstatSync(path(name)).isFile());
        return Object.fromEntries(names.map((name) => [name, fs.readFileSync(path(name), "utf8")]));
      },
      change(changes: Record<string, string | null>) {
        for (const [name, text] of Object.entries(changes)) {
          if (text === null) fs.rmSync(path(name));
          else {
            app.write({ [name]: text });
            // The clock of the file system may not have moved since the sync.
            fs.utimesSync(path(name), 1, 1);
          }
        }
      },
    };
  }

  const kept = { "b.txt": "b", "c.txt": "c" };
  test.each([
    { here: "ours", there: undefined, counts: { uploaded: 1 }, texts: ["ours"] },
    { here: undefined, there: "theirs", counts: { downloaded: 1 }, texts: ["theirs"] },
    {
      here: "ours",
      there: "theirs",
      counts: { uploaded: 1, conflicts: 1 },
      texts: ["ours", "theirs"],
    },
    { here: null, there: undefined, counts: { deletedRemote: 1 }, texts: [] },
    { here: undefined, there: null, counts: { deletedLocal: 1 }, texts: [] },
    { here: null, there: "theirs", counts: { downloaded: 1, conflicts: 1 }, texts: ["theirs"] },
    { here: "ours", there: null, counts: { uploaded: 1 }, texts: ["ours"] },
    { here: null, there: null, counts: {}, texts: [] },
  ])("here $here, on Drive $there", async ({ here, there, counts, texts }) => {
    const app = await addSyncedApp({ "src/a.ts": "first", ...kept });
    if (here !== undefined) app.change({ "src/a.ts": here });
    if (there !== undefined) google.change(app.folderId, { "src/a.ts": there });

    expect(await app.sync()).toEqual(counts);
    expect(app.local()["src/a.ts"]).toBe(texts[0]);
    expect(Object.values(app.local()).toSorted()).toEqual(["b", "c", ...texts]);
    await app.sync();
    expect(await app.remote()).toEqual(app.local());
    expect(await app.sync()).toEqual({});
  });

  test("syncs the latest version while an earlier one is shown", async () => {
    const app = await addSyncedApp(kept);
    const versionId = commit(app, {});
    commit(app, { "new.txt": "new" });
    await app.sync();
    const preview = await openPreview(host.window, app.id);
    await preview.run({ type: "SELECT_VERSION", versionId });
    await app.sync();
    expect(await app.remote()).toMatchObject({ ...kept, "new.txt": "new" });
  });

  test("shows in the running app what has come from Drive", async () => {
    const app = addRunnableApp(host);
    const ref = { appId: app.appId };
    await host.window.request(drive.enableProjectSync, ref);
    await app.start();
    const { folderId } = await host.window.request(drive.getProjectSyncStatus, ref);
    google.change(folderId!, { "server.cjs": smallServer("Welcome") });
    await host.window.request(drive.syncProjectNow, ref);
    await expect.poll(() => app.get().catch(String)).toContain("Welcome");
    await app.stop();
  });

  test("carries bytes unchanged", async () => {
    const app = await addSyncedApp({});
    const bytes = Buffer.from(Array.from({ length: 256 }, (_, byte) => byte));
    fs.writeFileSync(app.path("image.png"), bytes);
    await app.sync();
    fs.rmSync(app.path("image.png"));
    fs.rmSync(app.path(".velkrinStudio"), { recursive: true });
    expect(await app.sync()).toEqual({ downloaded: 1 });
    expect(fs.readFileSync(app.path("image.png"))).toEqual(bytes);
  });

  test.each(["binned", "deleted"])(
    "uploads everything again when the folder was %s",
    async (how) => {
      const app = await addSyncedApp(kept);
      if (how === "binned") google.files.get(app.folderId)!.trashed = true;
      else google.files.delete(app.folderId);
      expect(await app.sync()).toEqual({ uploaded: 2 });
      expect([app.local(), await app.remote()]).toEqual([kept, kept]);
    },
  );

  test("keeps the Drive copy of a file that cannot be read", async () => {
    const app = await addSyncedApp({ "a.txt": "a" });
    vi.mocked(lstat).mockRejectedValueOnce(Object.assign(new Error("denied"), { code: "EACCES" }));
    expect(await app.sync()).toEqual({ failed: 1 });
    expect(await app.remote()).toEqual({ "a.txt": "a" });
  });

  test.each([
    ["fails", () => new Response("Backend Error", { status: 500 })],
    ["is no listing", () => Response.json({})],
  ])("touches nothing when the listing %s", async (_, respond) => {
    const app = await addSyncedApp(kept);
    server.script(/GET .*\/files$/, respond);
    await expect(app.sync()).rejects.toBeInstanceOf(Error);
    expect(app.local()).toEqual(kept);
  });

  test("uploads edits of a file that the user has put on Drive himself", async () => {
    const app = await addSyncedApp({});
    google.change(app.folderId, { "a.txt": "theirs" });
    expect(await app.sync()).toEqual({ downloaded: 1 });
    app.change({ "a.txt": "ours" });
    expect(await app.sync()).toEqual({ uploaded: 1 });
    expect(await app.remote()).toEqual({ "a.txt": "ours" });
    expect(await app.sync()).toEqual({});
  });

  test("deletes nothing that only the listing lacks", async () => {
    const app = await addSyncedApp(kept);
    app.change({ "b.txt": "ours" });
    server.script(/GET .*\/files$/, () => Response.json({ files: [] }));
    expect(await app.sync()).toEqual({ uploaded: 1 });
    expect(app.local()).toEqual({ ...kept, "b.txt": "ours" });
    expect(await app.remote()).toEqual(app.local());
  });

  test("loses neither version when a sync is cut in the middle", async () => {
    const app = await addSyncedApp(kept);
    app.change({ "b.txt": "ours", "d.txt": "new" });
    google.change(app.folderId, { "b.txt": "theirs", "c.txt": "changed" });
    server.script(/GET .*\/files$/, async (request) => {
      google.largestPage = 1000;
      const listing = await google.respond(request, "/drive/v3/files");
      google.largestPage = 2;
      server.script(/files/, () => new Response(null, { status: 503 }), { times: 99 });
      return listing;
    });
    expect(await app.sync()).toEqual({ failed: 3 });

    server.reset();
    await app.sync();
    await app.sync();
    expect(Object.values(app.local())).toEqual(
      expect.arrayContaining(["ours", "theirs", "changed", "new"]),
    );
    expect(await app.remote()).toEqual(app.local());
  });

  test("does in the next sync what has failed", async () => {
    const app = await addSyncedApp(kept);
    google.change(app.folderId, { "b.txt": "theirs" });
    app.change({ "c.txt": null });
    const ids = [...google.files.values()].flatMap(({ id, parent }) =>
      parent === app.folderId ? id : [],
    );
    server.script(new RegExp(ids.join("|")), () => new Response(null, { status: 503 }), {
      times: ids.length,
    });
    expect(await app.sync()).toEqual({ failed: 2 });
    expect(await app.sync()).toEqual({ downloaded: 1, deletedRemote: 1 });
    expect(app.local()).toEqual({ "b.txt": "theirs" });
    expect(await app.remote()).toEqual(app.local());
  });

  test("makes no conflict copies of what a killed sync had uploaded", async () => {
    const app = await addSyncedApp(kept);
    fs.rmSync(app.path(".velkrinStudio"), { recursive: true });
    expect(await app.sync()).toEqual({});
    expect(app.local()).toEqual(kept);
  });

  test.each([
    {
      how: "the app is renamed",
      move: (app: { id: number }) =>
        host.window.request(appContracts.renameApp, {
          appId: app.id,
          appName: "Moved",
          appPath: "moved",
        }),
      outcome: { uploaded: 1 },
    },
    {
      how: "its disk is unplugged",
      move: async (app: { folder: string }) => fs.renameSync(app.folder, `${app.folder}-away`),
      outcome: expect.stringContaining("folder is missing"),
    },
  ])("deletes nothing on Drive when $how in the middle", async ({ move, outcome }) => {
    const app = await addSyncedApp(kept);
    app.change({ "a.txt": "new" });
    let moved: Promise<unknown> | undefined;
    server.script(/POST .*upload/, (request) => {
      moved = move(app);
      return google.respond(request, "/upload/drive/v3/files");
    });
    expect(await app.sync().catch(String)).toEqual(outcome);
    await moved;
    expect(await app.remote()).toEqual({ "a.txt": "new", ...kept });
    expect(fs.existsSync(app.folder)).toBe(false);
  });

  test("keeps an edit that is made during the download", async () => {
    const app = await addSyncedApp(kept);
    google.change(app.folderId, { "b.txt": "theirs" });
    const file = [...google.files.values()].findLast(({ name }) => name === "b.txt")!;
    server.script(new RegExp(file.id), () => {
      app.change({ "b.txt": "ours" });
      return new Response("theirs");
    });
    await app.sync();
    expect(app.local()["b.txt"]).toBe("ours");
  });

  test("keeps an edit for which a deletion had to wait", async () => {
    const app = await addSyncedApp(kept);
    google.change(app.folderId, { "b.txt": null });
    const editing = Promise.withResolvers<void>();
    const edit = writeInFolder(app.id, "edit", async () => {
      await editing.promise;
      app.change({ "b.txt": "edited" });
    });
    vi.mocked(lstat).mockClear();
    const sync = app.sync();
    const { calls, settledResults } = vi.mocked(lstat).mock;
    const place = () => calls.findIndex(([path]) => path === app.path("b.txt"));
    await vi.waitUntil(() => settledResults[place()]?.type === "fulfilled");
    editing.resolve();
    await edit;
    expect(await sync).toEqual({ failed: 1 });
    expect(await app.sync()).toEqual({ uploaded: 1 });
    expect(app.local()["b.txt"]).toBe("edited");
  });

  test("runs two syncs one after the other", async () => {
    const app = await addSyncedApp({});
    app.write(kept);
    expect(await Promise.all([app.sync(), app.sync()])).toEqual([{ uploaded: 2 }, {}]);
  });

  test("writes no hostile name, and follows no link out of the project", async () => {
    const app = await addSyncedApp(kept);
    const outside = fs.mkdtempSync(join(host.home, "outside-"));
    fs.writeFileSync(join(outside, "key"), "secret");
    fs.symlinkSync(outside, app.path("out"));
    fs.symlinkSync(join(outside, "key"), app.path("key"));
    fs.symlinkSync(".git", app.path("inside"));
    const names = [
      "../escaped",
      join(outside, "absolute"),
      ".git/hooks/pre-commit",
      ".GIT/config",
      "x/../.git/config",
      "out/through-link",
      "inside/hooks/pre-commit",
      "node_modules/a.js",
      "web/.env.local",
      ".velkrinStudio/x",
      "./.velkrinStudio/x",
    ];
    google.change(app.folderId, Object.fromEntries(names.map((name) => [name, "hostile"])));

    expect(await app.sync()).toEqual({ failed: 5 });
    const written = names.filter(
      (name) => name !== "x/../.git/config" && fs.existsSync(app.path(name)),
    );
    expect(written).toEqual([]);
    expect(fs.readdirSync(outside)).toEqual(["key"]);
    expect(fs.readFileSync(app.path(".git/config"), "utf8")).not.toBe("hostile");
    expect(Object.values(await app.remote())).not.toContain("secret");
  });

  test("refuses while sync is off, and forgets a folder that it deletes", async () => {
    const app = await addSyncedApp(kept);
    const ref = { appId: app.id };
    await host.window.request(drive.disableProjectSync, ref);
    await expect(app.sync()).rejects.toThrow("Drive sync is not enabled for this project.");
    await host.window.request(drive.deleteProjectDriveFolder, ref);
    expect(google.files.has(app.folderId)).toBe(false);
    expect(await host.window.request(drive.getProjectSyncStatus, ref)).toMatchObject({
      folderId: null,
    });
  });
});
