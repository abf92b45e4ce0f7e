import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";

const source = join(import.meta.dirname, "quick-starts.s");
const library = join(import.meta.dirname, "../node_modules/.cache/quick-starts.so");

/** A variable with which a process of Node starts programs in a fraction of the time, where `buildQuickStarts` could. */
export const quickStarts = (): Record<string, string> =>
  existsSync(library) ? { LD_PRELOAD: library } : {};

/** Only for Linux on x64, and only with an assembler. All tests pass without it. */
export function buildQuickStarts(): void {
  // The loader takes a blank and a colon for the end of a path.
  if (process.platform !== "linux" || process.arch !== "x64" || /[\s:]/.test(library)) return;
  // Another run may be using the last one.
  const own = `${library}.${process.pid}`;
  mkdirSync(dirname(library), { recursive: true });
  try {
    execFileSync("as", ["-o", `${own}.o`, source], { stdio: "ignore" });
    execFileSync("ld", ["-shared", "-o", own, `${own}.o`, "-l:libc.so.6"], { stdio: "ignore" });
    renameSync(own, library);
  } catch {
    // There is no assembler.
  } finally {
    rmSync(`${own}.o`, { force: true });
  }
}
