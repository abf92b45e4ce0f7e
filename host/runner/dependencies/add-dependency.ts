import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { shouldWarnPnpmMinimumReleaseAge } from "#bridge/shared/settings-record.ts";
import { listPackageFolders } from "#host/apps/files/list-files.ts";
import type { FolderOperation } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { runNpmWithPeers } from "#host/base/npm-peers.ts";
import { runOnOwnStore } from "#host/base/pnpm-store.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { readSettingsWithRemoteDefaults } from "#host/core/settings/index.ts";
import { getNodePath } from "../node/status.ts";
import { sortedNames } from "../pnpm/allow-builds-list.ts";
import { recordIgnoredBuilds } from "../pnpm/build-policy.ts";
import {
  buildAddPackagesCommand,
  buildUpdatePackagesCommand,
  pnpmSafeFlags,
} from "../pnpm/commands.ts";
import { detectIgnoredBuilds } from "../pnpm/ignored-builds.ts";
import { installFlags } from "../pnpm/install-flags.ts";
import { waitForManagedPnpmInstall } from "../pnpm/managed-pnpm.ts";
import {
  appUsesPnpm,
  choosePackageManager,
  isBun,
  type PackageManagerId,
  type PackageManagerSignals,
  readPackageManagerSignals,
} from "../pnpm/package-manager.ts";
import { probePnpm, probeSocketFirewall } from "../pnpm/probes.ts";
import { inProject } from "../processes/in-project.ts";
import { managedPnpmEnv } from "../processes/managed-tools.ts";
import {
  CommandExecutionError,
  commandFailureOutput,
  type CommandRunner,
  runCommandForOutput,
} from "../processes/run-command-for-output.ts";
import type { CommandLine } from "../processes/spawn-command.ts";
import { readRuntimeMode } from "../servers/running-apps.ts";
import { ExecuteAddDependencyError } from "./install-error.ts";
import { findNpmBuilds, npmRebuildArgs, readNpmPackages } from "./npm-builds.ts";
import { hasOwnPackages, noteNpmEnd, prepareNpmInstall } from "./npm-install.ts";
import { type PackageSpec, parsePackageSpecs } from "./package-spec.ts";

const logger = createLogger("add_dependency");

const timeoutMs = 10 * 60_000;

/** On a new user's machine, the first app may be written before Node.js is there. */
const needsNode = "Node.js is not installed yet: add the packages once it is.";

export interface InstallResult {
  installResults: string;
  warningMessages: string[];
}

interface Installer {
  manager: PackageManagerId;
  useFirewall: boolean;
}

/** To be passed to `workInFolder` for an installation: two at once would break each other. */
export const installOperation: FolderOperation = {
  operation: "install-packages",
  resources: ["packages"],
};

/**
 * Installs packages with the app's own package manager. Fails with `ExecuteAddDependencyError`;
 * the steps that had succeeded by then stay installed.
 */
export async function executeAddDependency(
  { packages, appPath, dev = false }: { packages: string[]; appPath: string; dev?: boolean },
  run: CommandRunner = runCommandForOutput,
): Promise<InstallResult> {
  const warningMessages: string[] = [];
  const completedPackages: string[] = [];
  const outputs: string[] = [];
  try {
    const specs = parsePackageSpecs(packages);
    await refuseWithoutManifest(appPath);
    const declared = await readDeclaredPackages(appPath);
    const { installer, warnings } = await chooseInstaller(appPath, run);
    warningMessages.push(...warnings);
    const { manager } = installer;
    const ownFlags = await installFlags(appPath, manager);
    if (manager === "npm") await prepareNpmInstall(appPath);
    const before = await readNpmPackages(appPath);
    const noteInstallEnd = async (exitCode: number | null) => {
      if (manager === "npm") await noteNpmEnd(appPath, exitCode);
    };
    // npm warns of each of pnpm's settings in its environment. Yarn would print hundreds of bars.
    const others = { ...userEnvironment(), YARN_ENABLE_PROGRESS_BARS: "false" };
    const env = manager === "pnpm" ? managedPnpmEnv() : others;
    const runInApp = (line: CommandLine, useFirewall: boolean) => {
      const start = { ...line, cwd: appPath, env };
      const { command, args, ...place } = inProject(start, { useFirewall });
      return run(command, args, { ...place, timeoutMs });
    };
    const outputOf = (error: unknown) => commandFailureOutput(error) ?? "";
    const install = { command: manager, args: [...pnpmSafeFlags, "install", ...ownFlags] };

    for (const step of planSteps(specs, declared, installer, dev)) {
      const { command, args } = step.command;
      const { stdout, stderr } = await runNpmWithPeers(
        (flags) =>
          runOnOwnStore(
            () =>
              runInApp({ command, args: [...args, ...ownFlags, ...flags] }, installer.useFirewall),
            () => runInApp(install, installer.useFirewall),
            outputOf,
          ),
        outputOf,
      ).catch(async (error: unknown) => {
        // A failure without a code is a signal or a timeout.
        if (error instanceof CommandExecutionError) await noteInstallEnd(error.exitCode || null);
        throw error;
      });
      completedPackages.push(...step.packages);
      outputs.push(...[stdout, stderr].map(withoutProgress).filter(Boolean));
    }
    await noteInstallEnd(0);

    const { allowedPackages, note } = await decideOnBuilds(appPath, manager, before);
    // pnpm does not build an installed package just because it is allowed now.
    if (allowedPackages.length > 0 && readRuntimeMode() === "host") {
      const words = manager === "npm" ? npmRebuildArgs : ["rebuild"];
      const rebuild = { command: manager, args: [...words, ...ownFlags, ...allowedPackages] };
      await runInApp(rebuild, false).catch((error: unknown) => {
        logger.warn("Failed to rebuild newly allowed packages:", error);
        const { displayDetails } = new ExecuteAddDependencyError({ error });
        const names = allowedPackages.join(", ");
        outputs.push(`The packages are here, but building ${names} failed:\n${displayDetails}`);
      });
    }
    return { installResults: outputs.join("\n") + note, warningMessages };
  } catch (error) {
    const installResults = outputs.join("\n");
    const isStopped = error instanceof CommandExecutionError && readRuntimeMode() === "host";
    throw new ExecuteAddDependencyError({
      error: isStopped && !(await getNodePath()) ? new Error(needsNode) : error,
      warningMessages,
      completedPackages,
      installResults,
    });
  }
}

/** The folders right in a project that have packages of their own, such as that of a client. */
export async function listFoldersWithPackages(appPath: string): Promise<string[]> {
  const folders = await listPackageFolders(appPath);
  return folders.filter((folder) => !folder.includes("/")).map((folder) => `${folder}/`);
}

/**
 * A package manager would write a new package.json. Programs in the folders below find its packages,
 * too, so all works until one of these folders is installed without it, as on a server.
 */
async function refuseWithoutManifest(appPath: string): Promise<void> {
  if (existsSync(join(appPath, "package.json"))) return;
  const folders = await listFoldersWithPackages(appPath);
  if (folders.length === 0) return;
  throw new VelkrinStudioError(
    `Nothing was installed: the project has no package.json of its own, only one in ${folders.join(" and ")}. Add the packages to the one whose code uses them, and install them in that folder.`,
    ErrorKind.Precondition,
  );
}

/** pnpm prints dozens of these lines, and the model would be sent them in every later turn. */
function withoutProgress(output: string): string {
  return output.replaceAll(/^Progress: .*\n?/gm, "");
}

const dependencyTable = z.record(z.string(), z.unknown()).catch({});
const manifestSchema = z.object({
  dependencies: dependencyTable,
  devDependencies: dependencyTable,
  optionalDependencies: dependencyTable,
});

async function readDeclaredPackages(appPath: string): Promise<Set<string>> {
  try {
    const manifest: unknown = JSON.parse((await readProjectText(appPath, "package.json")) ?? "{}");
    const tables = Object.values(manifestSchema.safeParse(manifest).data ?? {});
    return new Set(tables.flatMap((table) => Object.keys(table)));
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    throw new VelkrinStudioError(
      `Cannot install dependencies because package.json contains invalid JSON: ${errorMessage(error)}`,
      ErrorKind.Validation,
    );
  }
}

/** A protection that is unavailable becomes a warning and never stops the install. */
async function chooseInstaller(
  appPath: string,
  run: CommandRunner,
): Promise<{ installer: Installer; warnings: string[] }> {
  const settings = await readSettingsWithRemoteDefaults();
  const signal = await readPackageManagerSignals(appPath);
  await waitForManagedPnpmInstall();
  const [firewall, pnpm] = await Promise.all([
    settings.blockUnsafeNpmPackages === false ? undefined : findFirewall(signal, run),
    probePnpm(run),
  ]);
  const warnsOfPnpm =
    appUsesPnpm(signal) &&
    !pnpm.minimumReleaseAgeSupported &&
    shouldWarnPnpmMinimumReleaseAge(settings);
  // pnpm would replace packages in git that the user may have changed.
  const isOfPnpm = signal.hasPnpmNodeModules || signal.hasPnpmLockfile;
  const pnpmAvailable = pnpm.available && (isOfPnpm || !(await hasOwnPackages(appPath)));
  return {
    installer: {
      manager: choosePackageManager({ signal, pnpmAvailable }),
      useFirewall: firewall?.available ?? false,
    },
    warnings: [firewall?.warningMessage, warnsOfPnpm ? pnpm.warningMessage : undefined].filter(
      (warning) => warning !== undefined,
    ),
  };
}

async function findFirewall({ yarnOrBun }: PackageManagerSignals, run: CommandRunner) {
  if (!yarnOrBun || !isBun(yarnOrBun)) return probeSocketFirewall(run);
  const warningMessage =
    "the npm firewall does not know Bun. Warning: can not check if npm packages are safe";
  return { available: false, warningMessage };
}

/** Adding a declared name again would move it to its newest major version, so it is updated. */
function planSteps(
  specs: PackageSpec[],
  declared: Set<string>,
  { manager }: Installer,
  dev: boolean,
): { packages: string[]; command: CommandLine }[] {
  const {
    add = [],
    exact = [],
    refresh = [],
  } = Object.groupBy(specs, (spec) => {
    if (spec.exact) return "exact";
    return spec.selector === undefined && declared.has(spec.name) ? "refresh" : "add";
  });
  const step = (group: PackageSpec[], commandFor: (packages: string[]) => CommandLine) => {
    const packages = group.map(({ raw }) => raw);
    return packages.length > 0 ? [{ packages, command: commandFor(packages) }] : [];
  };
  return [
    ...step(add, (packages) => buildAddPackagesCommand(packages, manager, { dev })),
    ...step(exact, (packages) =>
      buildAddPackagesCommand(packages, manager, { dev, saveExact: true }),
    ),
    ...step(refresh, (packages) => buildUpdatePackagesCommand(packages, manager)),
  ];
}

/** Older versions of pnpm run all build scripts, as Yarn does. */
const holdsBuildsBack = (manager: PackageManagerId) => /^pnpm(@1\d)?$/.test(manager);

/** The note corrects what the output of the install says of build scripts, or leaves out. */
async function decideOnBuilds(
  appPath: string,
  manager: PackageManagerId,
  before: Awaited<ReturnType<typeof readNpmPackages>>,
) {
  if (manager === "npm" && readRuntimeMode() === "host") {
    const allowedPackages = await findNpmBuilds(appPath, before, await readNpmPackages(appPath));
    const built = allowedPackages.join(", ");
    const note = built && `\n\nNote: the install scripts of ${built} were run after that.`;
    return { allowedPackages, note };
  }
  if (!holdsBuildsBack(manager)) return { allowedPackages: [], note: "" };
  const ignoredBuilds = await detectIgnoredBuilds(appPath);
  const { allowedPackages, deniedBuilds } = await recordIgnoredBuilds({
    appPath,
    ignoredBuilds,
    source: "add-dependency",
  });
  const names = sortedNames(deniedBuilds.map(({ packageName }) => packageName)).join(", ");
  const note =
    names && `\n\nNote: build scripts for ${names} were not run (Morvint Studio security policy).`;
  return { allowedPackages, note };
}
