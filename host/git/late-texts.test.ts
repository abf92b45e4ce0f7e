/*
 * Gives one file a text that arrives after its creation and another an old time, then checks that
 * only the first gets a new modification time.
 */
import { closeSync, openSync, rmSync, statSync, utimesSync, writeSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { announceLateTexts } from "./late-texts.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "late.ts": "1", "whole.ts": "1" });

test("a server hears again of a file whose text came after it, and of no other", async () => {
  const [late, whole] = ["late.ts", "whole.ts"].map((name) => join(app.path, name));
  // Overwriting would keep the old creation time.
  rmSync(late!);
  const file = openSync(late!, "wx");
  await wait(20);
  writeSync(file, "1");
  closeSync(file);
  utimesSync(whole!, 1, 1);
  const written = statSync(late!).mtimeMs;
  await announceLateTexts(app.path, ["late.ts", "whole.ts", "deleted.ts"]);
  expect(statSync(late!).mtimeMs - written).toBeGreaterThan(50);
  expect(statSync(whole!).mtimeMs).toBe(1000);
  // Git compares file times with its index, so no output means the index was refreshed.
  expect(app.git("diff-files")).toBe("");
});
