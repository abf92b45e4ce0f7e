import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { runNpmWithPeers } from "#host/base/npm-peers.ts";
import { runOnOwnStore } from "#host/base/pnpm-store.ts";
import type { AppToolchain } from "./toolchain.ts";

const log = createLogger("app_upgrade_utils");

/** What is installed, with the arguments for each package manager. */
interface Installation {
  what: string;
  errorPrefix(manager: string): string;
  pnpm: string[];
  npm: string[];
  yarnOrBun: string[];
}

/**
 * Runs a command of the app's own package manager. Where pnpm fails, npm steps in; an app of npm,
 * Yarn or Bun gets nothing of the others: with their packages and lock file it would go on with them.
 */
export async function runPackageManager(
  toolchain: AppToolchain,
  cwd: string,
  { what, errorPrefix, pnpm, npm, yarnOrBun }: Installation,
): Promise<void> {
  const textsFor = (manager: string) => ({
    successMessage: `${what} installed successfully with ${manager}`,
    errorPrefix: errorPrefix(manager),
  });
  const own = await toolchain.packageManagerOf(cwd);
  if (own.startsWith("pnpm")) {
    try {
      const flags = await toolchain.installFlags(cwd, own);
      const run = (args: string[]) =>
        toolchain.runCommandWithBuildSelfHeal({
          ...textsFor("pnpm"),
          command: own,
          args: ["--config.pm-on-fail=ignore", ...args, ...flags],
          cwd,
        });
      await runOnOwnStore(
        () => run(pnpm),
        () => run(["--config.confirmModulesPurge=false", "install"]),
        errorMessage,
      );
      return;
    } catch (error) {
      // What npm finds instead would not last: pnpm installs the packages of each start.
      if (errorMessage(error).includes("ERR_PNPM_UNSUPPORTED_ENGINE")) throw error;
      log.info("pnpm install failed, falling back to npm", error);
    }
  } else if (own !== "npm") {
    const texts = textsFor(own.startsWith("yarn") ? "Yarn" : "Bun");
    await toolchain.runLoggedCommand({ ...texts, command: own, args: yarnOrBun, cwd });
    return;
  }
  const keepLock = await toolchain.installFlags(cwd, "npm");
  await runNpmWithPeers((flags) => {
    const args = [...npm, ...keepLock, ...flags];
    return toolchain.runLoggedCommand({ ...textsFor("npm"), command: "npm", args, cwd });
  }, errorMessage);
}
