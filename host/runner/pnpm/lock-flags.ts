import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { runGit } from "#host/git/run.ts";
import type { PackageManagerId } from "./package-manager.ts";

const locks: Partial<Record<PackageManagerId, { files: string[]; noLock: string }>> = {
  pnpm: { files: ["pnpm-lock.yaml"], noLock: "--config.lockfile=false" },
  npm: { files: ["package-lock.json", "npm-shrinkwrap.json"], noLock: "--no-package-lock" },
};

/**
 * The flags with which an installation adds no lock file to a project whose author keeps none, or
 * only that of another package manager. The versions are then noted in `node_modules` alone.
 */
export async function lockFlags(appPath: string, manager: PackageManagerId): Promise<string[]> {
  const lock = locks[manager];
  if (!lock) return [];
  // A part of a workspace has its lock file in a folder above.
  for (let folder = appPath; dirname(folder) !== folder; folder = dirname(folder))
    if (lock.files.some((file) => existsSync(join(folder, file)))) return [];
  // One that was only deleted to be written anew still counts.
  const { stdout } = await runGit(["ls-files", "--", ...lock.files], appPath);
  return stdout ? [] : [lock.noLock];
}
