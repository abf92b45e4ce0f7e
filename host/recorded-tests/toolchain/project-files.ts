/*
 * Adds to an app's ignore lists and its package.json what the tests need. Both exported edits turn
 * their errors into a logged warning, so the preparation goes on without them. They compare with
 * the present text first and write only if something is missing, which makes repeated calls
 * harmless to the user's files.
 */
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { formatManifest } from "#host/apps/changed-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";

const log = createLogger("playwright_bootstrap");

export const configFileName = "playwright-velkrinStudio.config.ts";

/**
 * Compared as whole lines, so `test-results/` without the leading slash doesn't stand for the
 * first one.
 */
const artifactPatterns = [
  "/test-results/",
  "/playwright-report/",
  "/playwright/.cache/",
  ".last-run.json",
];

/** Never throws. */
export async function ensurePlaywrightGitignore(appPath: string): Promise<void> {
  try {
    await ignoreArtifacts(appPath, ".gitignore");
    // Earlier versions of .gitignore lack the lines. With one of them checked out, the artifacts
    // would count as uncommitted work, and git's own list is the only one that stays.
    const exclude = ".git/info/exclude";
    // The folder is missing where there is no repository, or where `.git` is a file, and the list
    // is then left out.
    if (existsSync(join(appPath, dirname(exclude)))) await ignoreArtifacts(appPath, exclude);
  } catch (error) {
    log.warn(`Failed to update .gitignore: ${errorMessage(error)}`);
  }
}

async function ignoreArtifacts(appPath: string, file: string): Promise<void> {
  const text = (await readProjectText(appPath, file)) ?? "";
  // Trimming also takes off the `\r` of Windows line ends, without which no pattern would be found
  // there.
  const present = new Set(text.split("\n").map((line) => line.trim()));
  const missing = artifactPatterns.filter((pattern) => !present.has(pattern));
  // A folder of mere pages had no packages until now.
  if (!text.includes("node_modules")) missing.push("node_modules/");
  if (missing.length === 0) return;
  const lineEnd = text.includes("\r\n") ? "\r\n" : "\n";
  // Without a closing line end, the first added line would join the user's last: `dist` becomes
  // `dist`, an empty line, then the heading.
  const ended = text === "" || text.endsWith("\n") ? text : text + lineEnd;
  const added = ["", "# Playwright test artifacts", ...missing, ""].join(lineEnd);
  await writeProjectFile(appPath, file, ended + added);
  log.info(`Appended ${missing.length} gitignore entries`);
}

/** Never throws. A script of the user's own stays. */
export async function ensurePlaywrightTestScript(appPath: string): Promise<void> {
  try {
    const text = await readProjectText(appPath, "package.json");
    if (text === null) return;
    const manifest = JSON.parse(text) as { scripts?: Record<string, string> };
    const script = manifest.scripts?.test;
    // Playwright finds only its standard file names by itself, so a bare `playwright test` would
    // miss ours. With a `playwright.config.ts` present, that script is kept.
    const lacksConfig = script === "playwright test" && !hasStandardConfig(appPath);
    if (script && !lacksConfig) return;
    // The spread keeps the other scripts, and works when there are none.
    manifest.scripts = { ...manifest.scripts, test: `playwright test --config ${configFileName}` };
    await writeProjectFile(appPath, "package.json", formatManifest(manifest, text));
    log.info(
      script
        ? "Updated VelkrinStudio test script to use explicit config"
        : "Added test script to package.json",
    );
  } catch (error) {
    log.warn(`Failed to update package.json test script: ${errorMessage(error)}`);
  }
}

export function hasStandardConfig(appPath: string): boolean {
  return ["ts", "js", "mjs", "cjs", "mts", "cts"].some((extension) =>
    existsSync(join(appPath, `playwright.config.${extension}`)),
  );
}
