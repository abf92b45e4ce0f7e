import { expect, test, vi } from "vitest";
import { canReplace } from "#host/base/safe-paths.ts";
import { gitRestoreVersion } from "./older-version.ts";
import { gitPutBack } from "./put-back.ts";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

vi.mock("#host/base/safe-paths.ts", { spy: true });

const app = temporaryRepository({ "a.txt": "old", "open.xlsx": "old", "same.txt": "same" });

test("with a file that can't be replaced, the others stay as they are, too", async () => {
  const { path } = app;
  app.commit({ "a.txt": "new", "open.xlsx": "new" });
  vi.mocked(canReplace).mockImplementation((file) => !/open|same/.test(file));
  const message = "since open.xlsx can't be replaced";
  await expect(gitCheckout({ path, ref: "main~1" })).rejects.toThrow(message);
  const restore = { path, version: "main~1", message: "Back", savedMessage: "Saved" };
  await expect(gitRestoreVersion(restore)).rejects.toThrow(message);
  expect([app.read("a.txt"), app.git("status", "--short")]).toEqual(["new", ""]);
  const keepFiles = vi.fn();
  const discard = gitPutBack({ path, files: ["a.txt", "open.xlsx"], keepFiles });
  await expect(discard).rejects.toThrow(message);
  expect(keepFiles).not.toHaveBeenCalled();
});
