/*
 * Takes one reserve file through a disk that fills up and is cleared again. The calls build on
 * each other: each starts with the file size that the one before has left.
 */
import { mkdtempSync, rmSync, statfsSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { keepReserve } from "./disk-space.ts";

// Keeps the real functions, so the reserve is truly written and cut, while the free space can be
// set.
vi.mock("node:fs", { spy: true });

test("a full disk gets the room of the reserve step by step, until the user has made enough for a new one", () => {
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
    return [
      keepReserve(folder, file),
      (statSync(file, { throwIfNoEntry: false })?.size ?? 0) / 1024 ** 2,
    ];
  };

  // Above 20 GB no file is needed; at 1000 MB one of 50 MB is written.
  expect(keepWith(100_000)).toEqual([true, 0]);
  expect(keepWith(1000)).toEqual([true, 50]);
  expect(keepWith(30)).toEqual([true, 50]);
  // Below 10 MB free, a step of 10 MB is given up. With exactly 10 free, the file stays at 40.
  expect(keepWith(0)).toEqual([false, 40]);
  expect(keepWith(10)).toEqual([false, 40]);
  for (const left of [30, 20, 10, 0, 0]) expect(keepWith(0)).toEqual([false, left]);
  // A new reserve needs 100 MB free, twice its size.
  expect(keepWith(50)).toEqual([false, 0]);
  expect(keepWith(1000)).toEqual([true, 50]);
});
