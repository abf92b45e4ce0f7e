/*
 * Runs the placing, removing and recovering of project folders against real files, links, git
 * repositories and the app database, and judges the outcome by what is left on disk. The cases
 * build their input through one shared `projects` helper. For recovery, the state that a killed
 * host leaves is made by hand with the prefixes from staging.ts, since `recoverProjectFolders`
 * picks folders by them.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, test } from "vitest";
import { apps, chats, db } from "#host/core/database/index.ts";
import { getAppsFolder, getUserDataPath, getWorkspacesFolder } from "#host/core/folders.ts";
import { listEveryFile } from "../files/list-files.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { recoverProjectFolders } from "./recover.ts";
import { removeProjectFolder } from "./remove-project.ts";
import { placeFolder, replacedPrefix, scratchPrefix } from "./staging.ts";

const projects = temporaryProjects();

test("a folder keeps its old place when what refers to it can't be stored", async () => {
  const staging = projects.folder("staging", { "a.txt": "" });
  const place = join(dirname(staging), "place");
  const store = () => {
    // The database finds out only when it commits.
    db.$client.pragma("defer_foreign_keys = ON");
    // No app has the number 99. With the check deferred the insert itself passes, so the failure
    // comes after `store` has returned and the folder's move has to be undone as well.
    db.insert(chats).values({ appId: 99 }).run();
  };
  const placed = placeFolder(staging, () => ({ place, store }));
  await expect(placed).rejects.toThrow("FOREIGN KEY");
  expect(existsSync(place)).toBe(false);
  expect(readdirSync(staging)).toEqual(["a.txt"]);
  expect(db.select().from(chats).all()).toEqual([]);
});

describe("removing a project's folder", () => {
  test("takes a link away, and not what it leads to", async () => {
    const real = projects.folder("real", { "a.txt": "", "b/c.txt": "" });
    const links = projects.folder("links", { "inner/d.txt": "" });
    // The links lie beside the removed folder, directly in it and one level deeper. A removal that
    // followed one of them would empty `real`, which the last expectation rules out.
    for (const link of ["link", "links/link", "links/inner/link"])
      symlinkSync(real, join(dirname(real), link));
    await removeProjectFolder(join(dirname(real), "link"), 1);
    await removeProjectFolder(links, 1);
    expect(readdirSync(dirname(real))).not.toContain("link");
    expect(existsSync(links)).toBe(false);
    expect(await listEveryFile(real)).toEqual(["a.txt", "b/c.txt"]);
  });

  test("spares the folders of the application, of the user and of other projects", async () => {
    const shop = projects.add("code/shop", { "a.txt": "" });
    const alias = join(homedir(), "alias");
    // Gives the shop a second path, so that `alias/shop` is refused only if links are resolved
    // before paths are compared.
    symlinkSync(dirname(shop.folder), alias);
    const spared = [
      getAppsFolder(),
      join(getAppsFolder(), "."),
      dirname(getAppsFolder()),
      getWorkspacesFolder(),
      getUserDataPath(),
      homedir(),
      "/",
      shop.folder,
      dirname(shop.folder),
      join(alias, "shop"),
    ];
    // The shop has another number than 99, so its folder counts as somebody else's, and so does
    // the folder around it. The second argument of `expect` names the folder in a failure.
    for (const folder of spared) {
      await expect(removeProjectFolder(folder, 99), folder).rejects.toThrow("still needed");
      expect(existsSync(folder)).toBe(true);
    }
  });

  test("spares the repository that another project uses as a further worktree", async () => {
    const shop = projects.add("shop", { "a.txt": "" }, { withGit: true });
    // The new tree holds only a pointer into the shop's `.git`. Removing the shop would take the
    // history of `fix` along, while `fix` can go without harm to the shop.
    shop.git("worktree", "add", "--quiet", "../fix");
    const fix = projects.add("fix");
    await expect(removeProjectFolder(shop.folder, shop.id)).rejects.toThrow("still needed");
    expect(fix.git("log", "--format=%H")).toBe(shop.git("rev-parse", "HEAD"));
    await removeProjectFolder(fix.folder, fix.id);
    expect(existsSync(fix.folder)).toBe(false);
  });
});

describe("after a kill", () => {
  test("a replaced folder comes back when its successor is missing", async () => {
    const folder = getAppsFolder();
    // Each folder holds its first name, so that after a rename its content still tells where it
    // came from.
    const make = (name: string) => {
      mkdirSync(join(folder, name));
      writeFileSync(join(folder, name, "name.txt"), name);
    };
    make(`${replacedPrefix}shop`);
    make(`${replacedPrefix}blog`);
    make("blog");
    // Nobody has this number.
    make(`${scratchPrefix}4194305-x`);
    // This process is running, so its scratch folder counts as in use and stays.
    make(`${scratchPrefix}${process.pid}-x`);
    await recoverProjectFolders();
    expect(readdirSync(folder).toSorted()).toEqual([
      `${scratchPrefix}${process.pid}-x`,
      "blog",
      "shop",
    ]);
    expect(readFileSync(join(folder, "blog", "name.txt"), "utf8")).toBe("blog");
  });

  test("a replaced folder comes back where the link of its app leads to", async () => {
    const shop = projects.add("data/shop", { "a.txt": "" });
    const link = join(getAppsFolder(), "shop");
    symlinkSync(shop.folder, link);
    db.update(apps).set({ path: "shop" }).run();
    // The link now leads nowhere. Recovery has to read its target without following it, and look
    // for the replaced folder beside that target instead of in the apps folder.
    renameSync(shop.folder, join(dirname(shop.folder), `${replacedPrefix}shop`));
    await recoverProjectFolders();
    expect(readdirSync(link)).toEqual(["a.txt"]);
  });
});
