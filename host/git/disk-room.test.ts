/*
 * Checks that a checkout is refused before any file changes when the disk lacks room, with
 * `statfs` made to report chosen amounts.
 */
import { statfs } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

vi.mock("node:fs/promises", { spy: true });

const map = "x".repeat(3 * 1024 ** 2);
const app = temporaryRepository({ "map.svg": map, "copy.svg": map });

test("a version whose files find no room on the disk is not checked out", async () => {
  const { path } = app;
  app.commit({ "map.svg": "small", "copy.svg": "small" });
  const disk = await statfs(path);
  const leave = (megabytes: number) =>
    vi
      .mocked(statfs)
      .mockResolvedValue(Object.assign(disk, { bsize: 1024, bavail: megabytes * 1024 }));
  // Both files share one blob but count separately: 3 + 3 MB and the spare 10 make 16. With 15 MB
  // free, 1 is missing; with 17, the checkout goes through.
  leave(15);
  await expect(gitCheckout({ path, ref: "main~1" })).rejects.toThrow("Free up 1 MB");
  expect([app.read("map.svg"), app.git("status", "--short")]).toEqual(["small", ""]);
  leave(17);
  await gitCheckout({ path, ref: "main~1" });
  expect(app.read("map.svg")).toBe(map);
});
