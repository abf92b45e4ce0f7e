import { constants } from "node:fs";
import { type FileHandle, open, realpath } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { isWithin } from "#host/base/safe-paths.ts";

const log = createLogger("test_screenshot");

export const resultsFolder = "test-results";
const maxBytes = 5 * 1024 * 1024;

const isPng = (path: string) => extname(path).toLowerCase() === ".png";

/** The path comes from a window or a report, so only a PNG among the app's test results is read. */
export async function readTestScreenshot(appPath: string, path: string): Promise<Buffer | null> {
  let handle: FileHandle | undefined;
  try {
    if (!isPng(path)) return null;
    const file = await realpath(resolve(appPath, path));
    if (!isPng(file) || !isWithin(join(await realpath(appPath), resultsFolder), file)) return null;

    handle = await open(file, constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const stats = await handle.stat();
    if (!stats.isFile()) return null;
    if (stats.size > maxBytes) throw new Error(`it is ${stats.size} bytes (limit ${maxBytes})`);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(stats.size), 0, stats.size, 0);
    if (bytesRead !== stats.size || (await handle.stat()).size !== stats.size)
      throw new Error("it changed while being read");
    return buffer;
  } catch (error) {
    log.warn(`Failed to read screenshot ${path}: ${errorMessage(error)}`);
    return null;
  } finally {
    await handle?.close();
  }
}
