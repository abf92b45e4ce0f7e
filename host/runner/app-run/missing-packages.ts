import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { z } from "zod";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { gitFileAtCommit } from "#host/git/history.ts";
import { runningApps } from "../servers/running-apps.ts";
import { appRunController } from "./controller.ts";

const log = createLogger("app_run");

/**
 * For whoever gives an app the files of another version, by an undo, a branch or a look at it: a running
 * app that lacks packages of theirs is started again, which installs them. With a commit that is still
 * to be checked out, the page never shows it without them. Returns whether any are missing; the preview
 * shows how the installation goes.
 */
export async function installMissingPackages(appId: number, commitHash?: string): Promise<boolean> {
  const run = runningApps.get(appId);
  if (!run?.isInstalled || run.isStopping || run.mode === "cloud") return false;
  const report = (error: unknown) => log.warn(`Packages of app ${appId} may be missing:`, error);
  const isMissing = await workInFolder(appId, "find-missing-packages", (path) =>
    lacksPackages(path, commitHash),
  ).catch(report);
  if (!isMissing) return false;
  appRunController.executeExternalLifecycle({ appId, operation: "restart" }).catch(report);
  return true;
}

const ranges = z.record(z.string(), z.string()).catch({});
const manifestSchema = z.object({ dependencies: ranges, devDependencies: ranges });

/** Packages too many harm nobody, so most older versions lack none. */
async function lacksPackages(path: string, commitHash?: string): Promise<boolean> {
  // Yarn's Plug'n'Play keeps them elsewhere.
  if (existsSync(join(path, ".pnp.cjs"))) return false;
  const filePath = "package.json";
  const text = commitHash
    ? await gitFileAtCommit({ path, filePath, commitHash })
    : await readProjectText(path, filePath);
  const { dependencies, devDependencies } = manifestSchema.parse(JSON.parse(text ?? "{}"));
  const wanted = Object.entries({ ...devDependencies, ...dependencies });
  const found = await Promise.all(wanted.map(([name, range]) => isInstalled(path, name, range)));
  return found.includes(false);
}

async function isInstalled(path: string, name: string, range: string): Promise<boolean> {
  const file = `node_modules/${name}/package.json`;
  // A link may lead to a package outside of the project, which is not ours to read.
  const text = await readProjectText(path, file).catch(() => "{}");
  if (text !== null) return takes(range, (JSON.parse(text) as { version?: string }).version);
  // A project inside of another one may have it from there.
  const folders = createRequire(join(path, "package.json")).resolve.paths(name) ?? [];
  return folders.some((folder) => existsSync(join(folder, name)));
}

/** Of a range that no package manager writes by itself, any version will do. */
function takes(range: string, version: string | undefined): boolean {
  const [, sign, lowest] = /^([\^~]?)(\d+\.\d+\.\d+)$/.exec(range) ?? [];
  if (lowest === undefined || version === undefined) return true;
  if (!sign) return version === lowest;
  const [kept = ""] = (sign === "~" || lowest.startsWith("0.") ? /^\d+\.\d+\./ : /^\d+\./).exec(
    lowest,
  )!;
  return version.startsWith(kept) && isVersionAtLeast(version, lowest);
}
