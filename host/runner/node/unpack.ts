/*
 * Turns a downloaded archive into the managed Node.js in three steps: unpack beside the archive,
 * run the program to see that it reports the expected version, then rename it into place. Nothing
 * touches the installed version before the last step, and a failed rename there puts it back.
 * Failures leave as `ManagedNodeInstallError` with a category, except that an aborted signal takes
 * precedence.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { renamePath } from "#host/base/rename.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { powerShellProgram, powerShellScript } from "#host/base/windows-programs.ts";
import { ManagedNodeInstallError } from "./install-error.ts";
import { binFolderOf, findNodeIn, getManagedNodeRoot, managedNodeVersion } from "./installation.ts";

const log = createLogger("managed_node");

/** Makes a verified archive the managed Node.js. Until that has worked, the former one stays. */
export async function installArchive(
  file: string,
  { version, signal, onUnpacked }: { version: string; signal: AbortSignal; onUnpacked(): void },
): Promise<void> {
  const folder = join(dirname(file), `extract-${Date.now()}`);
  try {
    const unpacked = await extract(file, folder, signal);
    const reported = (await findNodeIn(binFolderOf(unpacked)))?.version;
    // Comes before the version check, so that a cancelled install isn't reported as a blocked
    // executable.
    signal.throwIfAborted();
    if (reported !== version) {
      const message = `Installed Node.js reported ${reported ?? "no version"} instead of ${version}. Your antivirus may have blocked the executable.`;
      throw new ManagedNodeInstallError(message, "av-blocked");
    }
    onUnpacked();
    await swapIn(unpacked);
  } catch (error) {
    // Aborting makes the unpacking tool fail too; throwing the signal's reason here keeps that
    // from being classed as an extraction error.
    signal.throwIfAborted();
    if (error instanceof ManagedNodeInstallError) throw error;
    const message = `Could not extract managed Node.js: ${errorMessage(error)}`;
    throw new ManagedNodeInstallError(message, /space/i.test(message) ? "disk" : "extract");
  } finally {
    // After a success this removes what is left around the moved folder; if the whole folder was
    // moved, `force` lets the removal pass.
    await discard(folder, "Failed to remove the extracted managed Node.js:");
  }
}

/** Returns the folder that holds the installation. */
async function extract(file: string, folder: string, signal: AbortSignal): Promise<string> {
  await mkdir(folder, { recursive: true });
  // The paths travel as environment variables, so quotes, spaces or `$` in them are not parsed as
  // PowerShell.
  const expand = "Expand-Archive -LiteralPath $env:ARCHIVE -DestinationPath $env:FOLDER -Force";
  const tool =
    process.platform === "win32"
      ? {
          command: powerShellProgram(),
          args: ["-ExecutionPolicy", "Bypass", ...powerShellScript(expand)],
          env: { ...userEnvironment(), ARCHIVE: file, FOLDER: folder },
        }
      : { command: "tar", args: ["-xzf", file, "-C", folder] };
  const { code, stderr } = await spawnBuffered({ ...tool, signal });
  if (code !== 0) throw new Error(stderr.trim() || `${tool.command} exited with code ${code}`);
  // An archive with a single top folder, such as `release/`, is entered; with several entries at
  // the top, the extraction folder itself is the installation.
  const [only, ...others] = await readdir(folder, { withFileTypes: true });
  return only?.isDirectory() && others.length === 0 ? join(folder, only.name) : folder;
}

async function swapIn(unpacked: string): Promise<void> {
  const target = join(getManagedNodeRoot(), managedNodeVersion);
  // The leading dot keeps the backup out of `installedVersions`, which takes only names that start
  // with "v".
  const backup = join(getManagedNodeRoot(), `.${managedNodeVersion}-backup-${Date.now()}`);
  const hasPrevious = existsSync(target);
  // The former version is moved aside and not deleted, so that the catch below can bring it back.
  if (hasPrevious) await renamePath(target, backup);
  try {
    await renamePath(unpacked, target);
  } catch (error) {
    if (hasPrevious)
      await renamePath(backup, target).catch((failure: unknown) =>
        log.error("Failed to restore previous managed Node.js installation:", failure),
      );
    throw error;
  }
  // Without a former version there is no such folder, which `force` tolerates. A failure is only
  // logged, as the new version is already in place.
  await discard(backup, "Failed to remove previous managed Node.js backup:");
}

export async function discard(path: string, warning: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch((error: unknown) =>
    log.warn(warning, error),
  );
}
