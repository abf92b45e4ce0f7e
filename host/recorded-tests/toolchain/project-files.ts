import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { locateTestFile } from "../specs/test-files.ts";

const log = createLogger("playwright_bootstrap");

export const configFileName = "playwright-velkrinStudio.config.ts";

const artifactPatterns = [
  "/test-results/",
  "/playwright-report/",
  "/playwright/.cache/",
  ".last-run.json",
];

export async function readAppFile(appPath: string, file: string): Promise<string | undefined> {
  try {
    return await readFile(join(appPath, file), "utf8");
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export async function writeAppFile(appPath: string, file: string, text: string): Promise<void> {
  await writeWholeFile(await locateTestFile(appPath, file, { followFinalSymlink: true }), text);
}

/** Never throws. */
export async function ensurePlaywrightGitignore(appPath: string): Promise<void> {
  try {
    await ignoreArtifacts(appPath, ".gitignore", (text) =>
      writeAppFile(appPath, ".gitignore", text),
    );
    // Earlier versions of .gitignore lack the lines. With one of them checked out, the artifacts
    // would count as uncommitted work, and git's own list is the only one that stays.
    const exclude = ".git/info/exclude";
    if (existsSync(join(appPath, dirname(exclude))))
      await ignoreArtifacts(appPath, exclude, (text) =>
        writeWholeFile(join(appPath, exclude), text),
      );
  } catch (error) {
    log.warn(`Failed to update .gitignore: ${errorMessage(error)}`);
  }
}

async function ignoreArtifacts(
  appPath: string,
  file: string,
  write: (text: string) => Promise<void>,
): Promise<void> {
  const text = (await readAppFile(appPath, file)) ?? "";
  const present = new Set(text.split("\n").map((line) => line.trim()));
  const missing = artifactPatterns.filter((pattern) => !present.has(pattern));
  if (missing.length === 0) return;
  const ended = text === "" || text.endsWith("\n") ? text : `${text}\n`;
  await write(ended + ["", "# Playwright test artifacts", ...missing, ""].join("\n"));
  log.info(`Appended ${missing.length} gitignore entries`);
}

/** Never throws. A script of the user's own stays. */
export async function ensurePlaywrightTestScript(appPath: string): Promise<void> {
  try {
    const text = await readAppFile(appPath, "package.json");
    if (text === undefined) return;
    const manifest = JSON.parse(text) as { scripts?: Record<string, string> };
    const script = manifest.scripts?.test;
    const lacksConfig = script === "playwright test" && !hasStandardConfig(appPath);
    if (script && !lacksConfig) return;
    manifest.scripts = { ...manifest.scripts, test: `playwright test --config ${configFileName}` };
    await writeAppFile(appPath, "package.json", `${JSON.stringify(manifest, null, 2)}\n`);
    log.info(
      script
        ? "Updated VelkrinStudio test script to use explicit config"
        : "Added test script to package.json",
    );
  } catch (error) {
    log.warn(`Failed to update package.json test script: ${errorMessage(error)}`);
  }
}

function hasStandardConfig(appPath: string): boolean {
  return ["ts", "js", "mjs", "cjs", "mts", "cts"].some((extension) =>
    existsSync(join(appPath, `playwright.config.${extension}`)),
  );
}
