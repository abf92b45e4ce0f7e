// A file in the app's packages notes for which version of Playwright the browser was downloaded.
import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { findLockFolder } from "#host/apps/files/workspace.ts";
import { inProject } from "#host/runner/processes/in-project.ts";

const log = createLogger("playwright_bootstrap");

export const browserMarkerFile = "node_modules/.velkrin-studio-playwright-chromium-installed";

export async function isBrowserDownloaded(appPath: string): Promise<boolean> {
  const version = await readPlaywrightVersion(appPath);
  if (
    !version ||
    version !== (await readTextField(appPath, browserMarkerFile, "playwrightVersion"))
  )
    return false;
  const executable =
    (await readTextField(appPath, browserMarkerFile, "executablePath")) ??
    (await resolvePlaywrightChromiumPath(appPath));
  return executable !== null && existsSync(executable);
}

/** Never throws: without the marker the next run only asks Playwright again. */
export async function writeBrowserMarker(appPath: string): Promise<void> {
  try {
    const marker = {
      playwrightVersion: await readPlaywrightVersion(appPath),
      executablePath: await resolvePlaywrightChromiumPath(appPath),
    };
    await writeProjectFile(appPath, browserMarkerFile, `${JSON.stringify(marker, null, 2)}\n`);
  } catch (error) {
    log.warn(`Failed to write browser marker: ${errorMessage(error)}`);
  }
}

/**
 * The folder of the package, if it is installed. A workspace keeps those of its parts among its own, and package
 * managers also link a package from a folder that several projects share.
 */
export async function findPlaywright(appPath: string): Promise<string | undefined> {
  const places = [appPath, await findLockFolder(appPath)];
  const folders = places.map((place) => join(place, "node_modules/@playwright/test"));
  const found = folders.find((folder) => existsSync(join(folder, "package.json")));
  return found && realpath(found);
}

async function readPlaywrightVersion(appPath: string): Promise<string | null> {
  const folder = await findPlaywright(appPath);
  return folder ? readTextField(folder, "package.json", "version") : null;
}

async function readTextField(appPath: string, file: string, name: string): Promise<string | null> {
  const text = await readProjectText(appPath, file).catch(() => null);
  const value: unknown = Reflect.get(Object(parseJson(text ?? "")), name);
  return typeof value === "string" ? value : null;
}

/** Asked in a process of its own: a project's packages never run inside the host. */
async function resolvePlaywrightChromiumPath(appPath: string): Promise<string | null> {
  try {
    const { code, stdout, stderr } = await spawnBuffered({
      ...inProject({
        command: "node",
        args: ["-p", 'require("@playwright/test").chromium.executablePath()'],
        cwd: appPath,
      }),
      timeoutMs: 30_000,
    });
    if (code !== 0) throw new Error(stderr);
    return stdout.trim();
  } catch (error) {
    log.warn(`Failed to resolve Playwright Chromium executable: ${errorMessage(error)}`);
    return null;
  }
}
