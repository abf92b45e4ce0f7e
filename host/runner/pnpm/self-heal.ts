import { errorMessage } from "#bridge/shared/errors.ts";
import { type LoggedCommand, runLoggedCommand } from "../processes/run-logged-command.ts";
import { recordIgnoredBuilds } from "./build-policy.ts";
import { detectIgnoredBuilds } from "./ignored-builds.ts";

function isIgnoredBuildsError(error: unknown): boolean {
  return errorMessage(error).includes("ERR_PNPM_IGNORED_BUILDS");
}

/** Decides on the undecided builds that have failed an install. True when another try makes sense. */
export async function selfHealIgnoredBuilds({
  appPath,
  error,
  source = "self-heal",
}: {
  appPath: string;
  /** The failure, or the output of the install. */
  error: unknown;
  source?: string;
}): Promise<boolean> {
  if (!isIgnoredBuildsError(error)) return false;
  const ignoredBuilds = await detectIgnoredBuilds(appPath, errorMessage(error));
  const { allowedPackages, deniedBuilds } = await recordIgnoredBuilds({
    appPath,
    ignoredBuilds,
    source,
  });
  return allowedPackages.length + deniedBuilds.length > 0;
}

/** Runs a command of pnpm once more when only undecided build scripts have stopped it. */
export async function runCommandWithBuildSelfHeal(command: LoggedCommand): Promise<void> {
  try {
    await runLoggedCommand(command);
  } catch (error) {
    if (!(await selfHealIgnoredBuilds({ appPath: command.cwd, error }))) throw error;
    await runLoggedCommand(command);
  }
}
