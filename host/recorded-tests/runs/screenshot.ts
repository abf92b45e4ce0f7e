import { realpath } from "node:fs/promises";
import { extname, join, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectFile } from "#host/base/project-folder.ts";

const log = createLogger("test_screenshot");

export const resultsFolder = "test-results";
const maxBytes = 5 * 1024 * 1024;

const isPng = (path: string) => extname(path).toLowerCase() === ".png";

/** The path comes from a window or a report, so only a PNG among the app's test results is read. */
export async function readTestScreenshot(appPath: string, path: string): Promise<Buffer | null> {
  try {
    if (!isPng(path)) return null;
    const root = join(await realpath(appPath), resultsFolder);
    const file = await realpath(resolve(appPath, path));
    return isPng(file) ? await readProjectFile(root, file, { maxBytes }) : null;
  } catch (error) {
    log.warn(`Failed to read screenshot ${path}: ${errorMessage(error)}`);
    return null;
  }
}
