import { existsSync } from "node:fs";
import { join } from "node:path";
import { ignorePeersFlag } from "#host/base/npm-peers.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { runGit } from "#host/git/run.ts";
import { findLockFolder } from "#host/apps/files/workspace.ts";
import { lacksPeers } from "../dependencies/npm-lock.ts";
import { isPnpm, type PackageManagerId } from "./package-manager.ts";

const locks = {
  pnpm: { files: ["pnpm-lock.yaml"], noLock: "--config.lockfile=false" },
  npm: { files: ["package-lock.json", "npm-shrinkwrap.json"], noLock: "--no-package-lock" },
};

/**
 * The flags with which an installation adds no lock file to a project whose author keeps none, or
 * only that of another package manager. The versions are then noted in `node_modules` alone. One that
 * does not speak of pnpm gets its packages in the places where npm can add to them, and one whose packages
 * were installed without those beside them goes on so.
 */
export async function installFlags(appPath: string, manager: PackageManagerId): Promise<string[]> {
  const lock = isPnpm(manager) ? locks.pnpm : manager === "npm" && locks.npm;
  if (!lock) return [];
  const hasLock = (folder: string) => lock.files.some((file) => existsSync(join(folder, file)));
  const peers = lock === locks.npm && (await lacksPeers(appPath)) ? [ignorePeersFlag] : [];
  if (hasLock(await findLockFolder(appPath))) return peers;
  // One that was only deleted to be written anew still counts.
  const { stdout } = await runGit(["ls-files", "--", ...lock.files], appPath);
  if (stdout) return peers;
  const manifest = await readProjectText(appPath, "package.json").catch(() => null);
  const isGuest = lock === locks.pnpm && !manifest?.includes("pnpm");
  return [lock.noLock, ...peers, ...(isGuest ? ["--config.node-linker=hoisted"] : [])];
}
