import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../browser-path.ts";
import { BrowserKeeper } from "./browser-keeper.ts";

test("another browser takes the place of one that can't run, in the same start", async () => {
  const folder = mkdtempSync(join(tmpdir(), "keeper-"));
  const keeper = new BrowserKeeper({
    program: "/bin/false",
    profile: join(folder, "profile"),
    crashDumps: folder,
    hostRules: "",
    headless: true,
    openToTests: false,
    hold: () => () => {},
    prepareWindows: async () => {},
    findOther: async () => findBrowser()!.path,
  });
  onTestFinished(async () => {
    await keeper.stop();
    rmSync(folder, { recursive: true });
  });
  await keeper.started();
  expect(await keeper.send("Browser.getVersion")).toHaveProperty("product");
});
