/*
 * Adds the component tagger to the Vite configuration of an app, installs its package and commits
 * both. Whatever can be refused early, such as a configuration without plugins, is worked out
 * before the first write. From then on, a failure puts the noted files back and is passed on,
 * while a failed commit is only logged and leaves the tagger installed.
 */
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { ErrorKind, externalError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { installedFiles, noteChangedFiles } from "../changed-files.ts";
import { commitFiles } from "../commit-files.ts";
import { runPackageManager } from "./run-package-manager.ts";
import type { AppToolchain } from "./toolchain.ts";
import {
  addTaggerToViteConfig,
  componentTaggerPackage,
  findViteConfigPath,
} from "./vite-config.ts";

const log = createLogger("app_upgrade_utils");
const scaffold = join(applicationFolder, "scaffold");

interface PackageFile {
  devDependencies?: Record<string, string>;
}

export async function needsComponentTaggerUpgrade(appPath: string): Promise<boolean> {
  const configPath = findViteConfigPath(appPath);
  if (!configPath) return false;
  try {
    const config = (await readProjectText(appPath, basename(configPath))) ?? "";
    // The second condition turns false once the tagger is in the configuration, so the upgrade is
    // not offered twice.
    return config.includes("plugin-react") && !config.includes(componentTaggerPackage);
  } catch (error) {
    log.error("Error reading vite config", error);
    // A configuration that can't be read counts as one that needs nothing, so the check itself
    // doesn't fail for it.
    return false;
  }
}

/** Lets the elements of an app tell where they stand in its source. A failure leaves the app as it was. */
export async function installComponentTagger(
  appPath: string,
  toolchain: AppToolchain,
): Promise<void> {
  const configPath = findViteConfigPath(appPath);
  if (!configPath) throw externalError("Could not find vite.config.js or vite.config.ts");
  const configName = basename(configPath);
  const config = await addTaggerToViteConfig(
    (await readProjectText(appPath, configName)) ?? "",
    configName,
  );
  const { source, shippedFile } = await findTaggerPackage();
  // Has to come before the first write, since `putBack` returns to what is noted here.
  const files = await noteChangedFiles(appPath, [componentTaggerPackage]);
  try {
    await files.write(configName, config);
    // The package manager resolves the "file:" source inside the app, so the file must be there
    // before the installation. It is read without an encoding, which keeps its bytes as they are.
    if (shippedFile) await files.write(shippedFile, await readFile(join(scaffold, shippedFile)));
    await installPackage(appPath, source, toolchain);
  } catch (error) {
    // A failure in here is only logged, so that the caller still gets the error that stopped the
    // installation.
    await files
      .putBack()
      .catch((rollbackError: unknown) =>
        log.error("Failed to rollback vite config changes", rollbackError),
      );
    throw error;
  }
  const message = "add VelkrinStudio component tagger";
  await commitFiles(appPath, [...installedFiles, ...files.names()], message).catch(
    (error: unknown) => log.warn("Failed to commit the component tagger:", error),
  );
}

/**
 * Where apps install the package from: a file that new apps have, too, or what an environment
 * variable names in its place, such as a version in a registry.
 */
async function findTaggerPackage(): Promise<{ source: string; shippedFile?: string }> {
  const otherSource = process.env.MORVINT_COMPONENT_TAGGER;
  // Without a `shippedFile`, nothing is copied into the app.
  if (otherSource) return { source: otherSource };
  // The manifest of the scaffold must list the tagger among its `devDependencies`; otherwise this
  // throws, before the app is touched.
  const source = (await readPackageFile(scaffold)).devDependencies![componentTaggerPackage]!;
  // The rest after "file:" serves as a path twice: below the scaffold to read from, and below the
  // app to write to.
  return { source, shippedFile: source.replace(/^file:/, "") };
}

async function installPackage(
  appPath: string,
  source: string,
  toolchain: AppToolchain,
): Promise<void> {
  const spec = `${componentTaggerPackage}@${source}`;
  try {
    await runPackageManager(toolchain, appPath, {
      what: "component-tagger dependency",
      errorPrefix: (manager) => `Failed to install dependency via ${manager}`,
      pnpm: ["add", "--ignore-workspace-root-check", "-D", spec],
      npm: ["install", "--save-dev", spec],
      yarnOrBun: ["add", "--dev", spec],
    });
  } catch (error) {
    const message = "Failed to install component tagger dependency";
    // The message is the same whichever manager failed; what it reported is kept in `cause`.
    throw new VelkrinStudioError(message, ErrorKind.Internal, { cause: error });
  }
}

async function readPackageFile(folder: string): Promise<PackageFile> {
  return JSON.parse((await readProjectText(folder, "package.json")) ?? "") as PackageFile;
}
