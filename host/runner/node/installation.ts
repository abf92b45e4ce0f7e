import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { runProgram } from "#host/base/run-program.ts";
import { getManagedToolsDir } from "../processes/managed-tools.ts";

export const managedNodeVersion = "v24.18.0";

export const nodeExecutableName = process.platform === "win32" ? "node.exe" : "node";

/** Holds one folder for each installed version. */
export const getManagedNodeRoot = () => join(getManagedToolsDir(), "node");

/** The folder of an installation that holds its programs. */
export function binFolderOf(installation: string): string {
  return process.platform === "win32" ? installation : join(installation, "bin");
}

/** The newest first. */
export function installedVersions(): string[] {
  const root = getManagedNodeRoot();
  return (existsSync(root) ? readdirSync(root) : [])
    .filter((name) => name.startsWith("v"))
    .toSorted((a, b) => b.localeCompare(a, "en", { numeric: true }));
}

export function hasExecutable(version: string): boolean {
  return existsSync(join(binFolderOf(join(getManagedNodeRoot(), version)), nodeExecutableName));
}

/** The folder of the pinned version; until that is installed, the one of an earlier version. */
export function managedNodeBinFolder(): string {
  const version = [managedNodeVersion, ...installedVersions()].find(hasExecutable);
  return binFolderOf(join(getManagedNodeRoot(), version ?? managedNodeVersion));
}

export interface FoundNode {
  folder: string;
  executable: string;
  version: string;
}

/** The Node.js in a folder, if there is one that runs. */
export async function findNodeIn(folder: string | null | undefined): Promise<FoundNode | null> {
  if (!folder) return null;
  const executable = join(folder, nodeExecutableName);
  const result = await runProgram(executable, ["--version"], { timeoutMs: 30_000 }).catch(
    () => null,
  );
  const version = result?.code === 0 ? result.output.trim() : "";
  return version ? { folder, executable, version } : null;
}

export async function getManagedNodeVersion(): Promise<string | null> {
  return (await findNodeIn(managedNodeBinFolder()))?.version ?? null;
}
