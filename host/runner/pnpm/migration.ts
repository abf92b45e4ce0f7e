/*
 * Moves an app whose lock file or pin is of an old pnpm to the pnpm at hand. `needsPnpmMigration`
 * only reads and decides; `migrateAppToPnpmMajor` does not ask it again, but writes the pin,
 * installs, records the ignored builds and commits. The available pnpm is checked before anything
 * is written. A failed install takes the pin back, whereas after a successful one the changes
 * stay, even if the commit fails.
 */
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { commitFiles } from "#host/apps/commit-files.ts";
import { formatManifest, parseManifest, putBackFields } from "#host/apps/changed-files.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectFile, writeProjectFile } from "#host/base/project-folder.ts";
import { recordIgnoredBuilds } from "./build-policy.ts";
import { pnpmSafeFlags } from "./commands.ts";
import { detectIgnoredBuilds } from "./ignored-builds.ts";
import { findLockFolder } from "#host/apps/files/workspace.ts";
import { managedPnpmMajor } from "./managed-major.ts";
import { inProject } from "../processes/in-project.ts";
import {
  appUsesPnpm,
  hasSettingsOfPnpm10,
  readPackageManagerSignals,
  readPnpmLockfileVersion,
} from "./package-manager.ts";
import { probePnpm } from "./probes.ts";
import { runCommandWithBuildSelfHeal } from "./self-heal.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";

const log = createLogger("pnpm_migration");

/** Older versions of pnpm can't read the lockfile that ours writes. */
const oldestCompatibleMajor = 9;

export async function needsPnpmMigration(appPath: string): Promise<boolean> {
  const signals = await readPackageManagerSignals(appPath);
  // A part of a workspace has no lock file of its own that could be migrated.
  if (!appUsesPnpm(signals) || (await findLockFolder(appPath)) !== appPath) return false;
  // By a migration such an app would lose its overrides and patches.
  if (managedPnpmMajor() > 10 && (await hasSettingsOfPnpm10(appPath))) return false;
  const [, pinnedMajor] = /^pnpm@(\d+)/.exec(signals.packageManagerField ?? "") ?? [];
  const lockfileVersion = await readPnpmLockfileVersion(appPath);
  // One old sign is enough: a lock file of format 6.0 counts even beside a pin of pnpm 10. What is
  // absent becomes Infinity and so never counts as old.
  return [lockfileVersion ?? Infinity, Number(pinnedMajor ?? Infinity)].some(
    (version) => version < oldestCompatibleMajor,
  );
}

/** Updates an app's pin and lockfile together, and commits them. */
export async function migrateAppToPnpmMajor({ appPath }: { appPath: string }): Promise<void> {
  const version = await requireCompatiblePnpm();
  // Read before the install, which rewrites the lock file.
  const fromLockfileVersion = await readPnpmLockfileVersion(appPath);
  const restoreManifest = await pinPnpm(appPath, version);
  try {
    await runCommandWithBuildSelfHeal({
      ...inProject({ command: "pnpm", args: [...pnpmSafeFlags, "install"], cwd: appPath }),
      successMessage: "Reinstalled dependencies with the managed pnpm",
      errorPrefix: "Failed to reinstall dependencies with pnpm",
    });
  } catch (error) {
    // This takes back the pin alone. It logs a failure of its own instead of throwing, so the
    // caller gets the error of the install.
    await restoreManifest();
    throw error;
  }
  const ignoredBuilds = await detectIgnoredBuilds(appPath);
  await recordIgnoredBuilds({ appPath, ignoredBuilds, source: "app-upgrade" });

  const files = ["package.json", "pnpm-lock.yaml"];
  try {
    await commitFiles(appPath, files, `migrate to pnpm ${managedPnpmMajor()}`);
  } catch (error) {
    log.warn("Failed to commit pnpm migration changes:", error);
    throw externalError(
      "The migration ran but the changes could not be committed. Please commit package.json and pnpm-lock.yaml manually.",
    );
  }
  sendTelemetryEvent("pnpm:version-migration-applied", {
    fromLockfileVersion,
    toPnpmVersion: version,
  });
}

async function requireCompatiblePnpm(): Promise<string> {
  // Asked through `probePnpm` and not `findPnpm`, so that no remembered probe is used. Where no
  // pnpm answers, `version` is undefined.
  const { version } = await probePnpm();
  // This bound is lower than `minimumPnpmVersion`: 8.15.0 is refused, but 9.0.0 will do.
  if (version && isVersionAtLeast(version, `${oldestCompatibleMajor}.0.0`)) return version;
  const reason = version
    ? `The available pnpm (${version}) is older than pnpm ${oldestCompatibleMajor}`
    : "pnpm is not available";
  throw externalError(
    `${reason}, so the project cannot be migrated. Restart Morvint Studio and try again.`,
  );
}

/** Returns the function that takes the pin back. */
async function pinPnpm(appPath: string, version: string): Promise<() => Promise<void>> {
  try {
    const before = await readProjectFile(appPath, "package.json");
    if (!before) throw new Error("The project has no package.json");
    // A pin that is there already keeps its place among the fields and only its value changes; a
    // new one goes last.
    const manifest = { ...parseManifest(before), packageManager: `pnpm@${version}` };
    const text = formatManifest(manifest, before.toString());
    await writeProjectFile(appPath, "package.json", text);
    return () =>
      putBackFields(appPath, before, [["packageManager"]]).then(
        () => {},
        (error: unknown) =>
          log.warn("Failed to restore package.json after pnpm migration install failed:", error),
      );
  } catch (error) {
    // A missing package.json ends up here too. The cause goes to the log alone, since the error
    // for the user holds just the advice.
    log.error("Failed to update packageManager pin:", error);
    throw externalError(
      "The packageManager pin could not be updated. Please update package.json manually.",
    );
  }
}
