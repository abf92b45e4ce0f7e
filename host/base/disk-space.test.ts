import { existsSync, mkdtempSync, rmSync, statfsSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { keepReserve } from "./disk-space.ts";

vi.mock("node:fs", { spy: true });

test("a full disk gets the room of the reserve, until the user has made enough for a new one", () => {
  const folder = mkdtempSync(join(tmpdir(), "reserve-"));
  const file = join(folder, "reserve");
  const disk = statfsSync(folder);
  onTestFinished(() => {
    vi.mocked(statfsSync).mockRestore();
    rmSync(folder, { recursive: true });
  });
  const keepWith = (freeMegabytes: number) => {
    const free = { bsize: 1024 ** 2, bavail: freeMegabytes };
    vi.mocked(statfsSync).mockReturnValue(Object.assign(disk, free));
    return [keepReserve(folder, file), existsSync(file)];
  };

  expect(keepWith(1000)).toEqual([true, true]);
  const size = statSync(file).size / 1024 ** 2;
  expect(keepWith(30)).toEqual([true, true]);
  expect(keepWith(0)).toEqual([false, false]);
  expect(keepWith(size)).toEqual([false, false]);
  expect(keepWith(1000)).toEqual([true, true]);
});
