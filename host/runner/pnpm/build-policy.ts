// Decides which packages may run their build scripts. Nothing here throws: a file that we can't
// handle must not keep the app from starting.
import { join } from "node:path";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { commitFiles } from "#host/apps/commit-files.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { listedPackages } from "./allow-builds-list.ts";
import { detectIgnoredBuilds, type IgnoredBuild, packageNameFromSpec } from "./ignored-builds.ts";
import { lacksPackages, lockedSpecs } from "./installed-packages.ts";
import { decideBuilds, hasOutdatedDenial } from "./workspace-edits.ts";
import { sectionEntries, splitLines } from "./workspace-lines.ts";

const log = createLogger("socket_firewall");

export const workspaceFile = "pnpm-workspace.yaml";

/**
 * The packages that pnpm would leave unbuilt at the next install, although they are known to need
 * their build scripts. Running an app decides nothing in its own files.
 */
export async function findBuildsToRun(appPath: string): Promise<string[]> {
  try {
    const read = async (path: string) => (await readProjectText(appPath, path)) ?? "";
    const listed = await listedPackages();
    // pnpm names none of these among the builds that it has skipped.
    const { allowedPackages = [] } = hasOutdatedDenial(await read(workspaceFile), listed)
      ? await recordIgnoredBuilds({ appPath, ignoredBuilds: [], source: "app-run" })
      : {};
    const entries = sectionEntries(splitLines(await read(workspaceFile)));
    const decisions = new Map(entries.map(({ key, value }) => [key, value === "true"]));

    const skipped = (await detectIgnoredBuilds(appPath)).map(({ packageName }) => packageName);
    const locked = lockedSpecs(await read("pnpm-lock.yaml"));
    const installed = new Set(lockedSpecs(await read("node_modules/.pnpm/lock.yaml")));
    const isUnknown = locked.length === 0 && (await lacksPackages(appPath));
    const coming = isUnknown ? [...listed] : locked.filter((spec) => !installed.has(spec));
    return [
      ...new Set([
        ...allowedPackages,
        ...skipped.filter((name) => decisions.get(name) ?? listed.has(name)),
        // What is allowed there, pnpm builds by itself when it installs it.
        ...coming
          .map(packageNameFromSpec)
          .filter((name) => !decisions.has(name) && listed.has(name)),
      ]),
    ];
  } catch (error) {
    log.warn("Failed to look for the builds of an install:", error);
    return [];
  }
}

/** Decides on the builds that pnpm has skipped, in the app's own files, and commits that. */
export async function recordIgnoredBuilds({
  appPath,
  ignoredBuilds,
  source,
}: {
  appPath: string;
  ignoredBuilds: readonly IgnoredBuild[];
  /** Where the install ran, for telemetry. */
  source: string;
}): Promise<{ allowedPackages: string[]; deniedBuilds: IgnoredBuild[] }> {
  try {
    const names = ignoredBuilds.map(({ packageName }) => packageName);
    const { allowedPackages, deniedPackages } = await decideInWorkspaceFile(appPath, names);
    const deniedBuilds = ignoredBuilds.filter(({ packageName }) =>
      deniedPackages.includes(packageName),
    );
    const packages = deniedBuilds.map(({ packageSpec }) => packageSpec);
    if (packages.length > 0) sendTelemetryEvent("pnpm:build-auto-denied", { packages, source });
    return { allowedPackages, deniedBuilds };
  } catch (error) {
    log.warn("Failed to record pnpm builds:", error);
    return { allowedPackages: [], deniedBuilds: [] };
  }
}

/** The commit belongs to it: else it would hold the next decisions, too, under its own message. */
function decideInWorkspaceFile(appPath: string, names: string[]) {
  return withKeyedLock(join(appPath, workspaceFile), async () => {
    // Before reading: the file may change while the service takes its time.
    const listed = await listedPackages();
    const before = (await readProjectText(appPath, workspaceFile)) ?? "";
    const edit = decideBuilds(before, listed, names);
    if (edit.content === before) return edit;
    await appOperationCoordinator.claimFiles(() =>
      writeProjectFile(appPath, workspaceFile, edit.content),
    );
    const what = edit.deniedPackages.length > 0 ? "record denied" : "approve";
    await commitFiles(appPath, [workspaceFile], `${what} pnpm dependency builds`).catch(
      (error: unknown) => log.warn("Failed to commit pnpm allowBuilds config:", error),
    );
    return edit;
  });
}
