/*
 * Runs the keeper with real browsers through three difficult first starts: a program that fails, a
 * profile locked elsewhere and a full disk. Each test then sends a command, which is answered only
 * if a browser is really running in the end.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statfsSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findBrowser } from "../browser-path.ts";
import { BrowserKeeper } from "./browser-keeper.ts";

// The functions stay real but can be replaced one by one, as the last test does with `statfsSync`.
vi.mock("node:fs", { spy: true });

function startKeeper(folder: string, program: string): BrowserKeeper {
  const keeper = new BrowserKeeper({
    program,
    profile: join(folder, "profile"),
    crashDumps: folder,
    hostRules: "",
    headless: true,
    openToTests: false,
    hold: () => () => {},
    prepareWindows: async () => {},
    findOther: async () => findBrowser()!.path,
  });
  // The browser has to stop first, as its profile lies in the folder that is removed.
  onTestFinished(async () => {
    await keeper.stop();
    rmSync(folder, { recursive: true });
  });
  return keeper;
}

test("another browser takes the place of one that can't run, in the same start", async () => {
  const folder = mkdtempSync(join(tmpdir(), "keeper-"));
  const keeper = startKeeper(folder, "/bin/false");
  // Resolves only after the failed start has led to `findOther` and the second program runs.
  await keeper.started();
  expect(await keeper.send("Browser.getVersion")).toHaveProperty("product");
});

test("a profile from a backup is not taken for one that another computer uses", async () => {
  const folder = mkdtempSync(join(tmpdir(), "keeper-"));
  mkdirSync(join(folder, "profile"));
  // The lock is a link that names a computer and a process; its target need not exist.
  symlinkSync("old-laptop-1234", join(folder, "profile", "SingletonLock"));
  const keeper = startKeeper(folder, findBrowser()!.path);
  await keeper.started();
  expect(await keeper.send("Browser.getVersion")).toHaveProperty("product");
});

test("a browser that could lose the user's data on a full disk shows messages only, without them", async () => {
  const folder = mkdtempSync(join(tmpdir(), "keeper-"));
  const data = join(folder, "profile", "Default");
  mkdirSync(data, { recursive: true });
  const disk = statfsSync(folder);
  // No free blocks, so the disk seems full whatever the block size.
  vi.mocked(statfsSync).mockReturnValue(Object.assign(disk, { bsize: 1024, bavail: 0 }));
  onTestFinished(() => vi.mocked(statfsSync).mockRestore());
  const keeper = startKeeper(folder, findBrowser()!.path);
  await expect(keeper.started()).rejects.toThrow("The disk is full");
  // `started` reports the error, yet `send` reaches the browser that runs in a temporary profile.
  expect(await keeper.send("Browser.getVersion")).toHaveProperty("product");
  await keeper.stop();
  // Nothing was added to the user's profile, so no browser has worked in it.
  expect([readdirSync(join(folder, "profile")), readdirSync(data)]).toEqual([["Default"], []]);
});
