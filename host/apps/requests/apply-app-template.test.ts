/*
 * Applies templates to apps in real folders with real git repositories, and checks the files,
 * commits, database rows and kept files that result. The cases cover the user's committed
 * additions, ignored files, links, apps inside and outside the apps folder, and refusals that must
 * leave everything in place. Several tests replace the host's server functions to act as a running
 * app or to change files midway.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { apps, chats, db } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { keptFilesFolder } from "../changes/kept-files.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
/**
 * The spread comes last, so a test can put another template id in place of "react".
 */
const apply = (appId: number, more: { chatId?: number; templateId?: string } = {}) =>
  host.window.request(templateContracts.applyAppTemplate, { appId, templateId: "react", ...more });
afterEach(() => {});

/**
 * Only old.txt and .gitignore end up tracked by git; the other files match the ignore rules. Git
 * reads the brackets in "ignored [1]" as a pattern, so the name shows whether paths are taken
 * literally.
 */
const files = {
  "old.txt": "1",
  ".gitignore": ".env.local\n.morvint\n.velkrinStudio\nignored*\n",
  ".env.local": "KEY=1",
  ".morvint/media/a.png": "",
  ".velkrinStudio/plans/a.md": "",
  "ignored [1]": "",
};
/**
 * The ignored files, which git couldn't restore if applying a template removed them.
 */
const kept = [".env.local", ".morvint/media/a.png", ".velkrinStudio/plans/a.md", "ignored [1]"];

test("an app outside of the apps folder gets the template in its place, beside what the user has added", async () => {
  const shop = host.add("shop", files, { withGit: true });
  // Commits everything in the folder, naming the user on the command line so that the machine's
  // git settings don't matter.
  const commit = (changed: Record<string, string>) => {
    host.folder("shop", changed);
    shop.git("add", ".");
    shop.git("-c", "user.name=A", "-c", "user.email=a@example.com", "commit", "-m", "Mine");
  };
  // The second one lies where the template ignores all.
  commit({ "public/prices.csv": "Bread;3,20", "dist/flyer.txt": "Buy bread" });
  const chat = db.insert(chats).values({ appId: shop.id }).returning().get();
  // With a chat id in the request, this mark decides whether the template is applied; a later test
  // leaves it unset and gets no change.
  db.update(apps).set({ needsAppBlueprint: true }).run();
  const { files: before } = host.state();
  expect(await apply(shop.id, { chatId: chat.id })).toEqual({ applied: true, needsRestart: true });

  for (const path of kept) expect(existsSync(join(shop.folder, path)), path).toBe(true);
  expect(existsSync(join(shop.folder, "old.txt"))).toBe(false);
  // Git lists the newest first, so the template is a commit on top of the user's history and
  // doesn't replace it.
  expect(shop.git("log", "--format=%s")).toBe("Apply react template\nMine\nFirst");
  expect(shop.git("status", "--porcelain")).toBe("");
  // The flyer stays tracked although the template's own rules ignore its folder.
  expect(shop.git("ls-files", "dist")).toBe("dist/flyer.txt");
  // The chat now starts from the commit that the template made.
  expect(db.select().from(chats).all()).toMatchObject([
    { initialCommitHash: shop.git("rev-parse", "HEAD") },
  ]);
  // Nothing is left beside it.
  const outside = (paths: string[]) => paths.filter((path) => !path.startsWith("shop/"));
  expect(outside(host.state().files)).toEqual(outside(before));

  // Applied again, it changes nothing, and the server goes on running.
  commit({ "AI_RULES.md": "My rules" });
  const stop = vi.fn(async () => {});
  // The app is reported as running, so an unneeded stop would show up in the spy.
  host.services.servers = { ...host.services.servers, runningAppIds: () => [shop.id], stop };
  expect(await apply(shop.id)).toEqual({ applied: false, needsRestart: false });
  expect(stop).not.toHaveBeenCalled();
  // First, Mine, the template and the second Mine make four; applying again has added none.
  expect(shop.git("rev-list", "--count", "HEAD")).toBe("4");
  const read = (path: string) => readFileSync(join(shop.folder, path), "utf8");
  expect([read("public/prices.csv"), read("AI_RULES.md")]).toEqual(["Bread;3,20", "My rules"]);
});

test("an ignored file whose place the template takes is kept", async () => {
  const ignored = { ".gitignore": "AI_RULES.md\n", "AI_RULES.md": "Mine" };
  const shop = host.add("shop", ignored, { withGit: true });
  // Git doesn't report an ignored file as a change, so the template is applied, and the warning is
  // the only sign that a file was moved aside.
  const { applied, warning } = await apply(shop.id);
  expect(applied).toBe(true);
  expect(readFileSync(join(shop.folder, "AI_RULES.md"), "utf8")).not.toBe("Mine");
  // The folder is read from the end of the warning, so the wording of that message is part of what
  // is tested.
  const [, place = ""] = /kept in the folder (.*)$/.exec(warning ?? "") ?? [];
  expect(readFileSync(join(place, "AI_RULES.md"), "utf8")).toBe("Mine");
});

test("a blueprint that is approved after the app was built leaves its files alone", async () => {
  const shop = host.add("shop", files, { withGit: true });
  const chat = db.insert(chats).values({ appId: shop.id }).returning().get();
  // The chat id makes this a request from a blueprint, and this app isn't marked as waiting for
  // one.
  expect(await apply(shop.id, { chatId: chat.id })).toMatchObject({ applied: false });
  expect(existsSync(join(shop.folder, "old.txt"))).toBe(true);
});

test("an app in the apps folder moves to the folder that is called like it", async () => {
  const { app } = await host.window.request(appContracts.createApp, { name: "Shop" });
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: join(getAppsFolder(), "random-name"), encoding: "utf8" });
  // The name stays "Shop" while the folder becomes "random-name", so that the two differ before
  // the template is applied.
  await host.window.request(appContracts.renameApp, {
    appId: app.id,
    appName: "Shop",
    appPath: "random-name",
  });
  // Removing a file of the template gives it something to restore, and committing that leaves no
  // local modifications, which would be refused.
  git("rm", "--quiet", "AI_RULES.md");
  git("-c", "user.name=A", "-c", "user.email=a@example.com", "commit", "-m", "Change");
  expect(await apply(app.id)).toMatchObject({ applied: true });
  expect(host.appFolders()).toEqual(["shop"]);
  // An app in the apps folder is stored by its folder name and not by a full path.
  expect(db.select().from(apps).all()).toMatchObject([{ path: "shop" }]);
  expect(existsSync(join(getAppsFolder(), "shop", "AI_RULES.md"))).toBe(true);
});

test("what a link leads to is replaced, and the link stays", async () => {
  const shop = host.add("shop", files, { withGit: true });
  const link = join(dirname(shop.folder), "link");
  symlinkSync(shop.folder, link);
  // From now on the app is known only by the link.
  db.update(apps).set({ path: link }).run();
  await apply(shop.id);
  // The files set up here include no package.json. Had the link been replaced by a folder, reading
  // it from the original place would fail.
  expect(readFileSync(join(link, "package.json"), "utf8")).toBe(
    readFileSync(join(shop.folder, "package.json"), "utf8"),
  );
});

test("an app with changes, or a template that can't be had, leaves everything as it was", async () => {
  const shop = host.add("shop", files, { withGit: true });
  host.services.servers = { ...host.services.servers, runningAppIds: () => [shop.id] };
  const before = host.state();
  await expect(apply(shop.id, { templateId: "gone" })).rejects.toThrow("Template gone not found.");
  expect(host.state()).toEqual(before);

  // This changes the content of old.txt but adds no file, so the state recorded earlier still
  // serves for the comparison.
  host.folder("shop", { "old.txt": "2" });
  await expect(apply(shop.id)).rejects.toThrow("Cannot change templates after local modifications");
  expect(host.state()).toEqual(before);
});

test("what another program changes while the template is fetched is not replaced", async () => {
  const ignored = { ".gitignore": "AI_RULES.md\n", "AI_RULES.md": "Mine" };
  const shop = host.add("shop", { ...files, ...ignored }, { withGit: true });
  // Stopping the server is used as the moment at which another program writes. The app must count
  // as running, or the stop would not be called.
  host.services.servers = {
    ...host.services.servers,
    runningAppIds: () => [shop.id],
    // Stopping comes after the fetching.
    stop: async () => void host.folder("shop", { "old.txt": "2" }),
  };
  await expect(apply(shop.id)).rejects.toThrow("after local modifications");
  // The other program's text has survived, neither replaced nor reset to "1".
  expect(readFileSync(join(shop.folder, "old.txt"), "utf8")).toBe("2");
  // The ignored AI_RULES.md would have been set aside for the template; after the refusal no such
  // copy remains.
  expect(readdirSync(keptFilesFolder())).toEqual([]);
  expect(shop.git("log", "--format=%s")).toBe("First");
});
