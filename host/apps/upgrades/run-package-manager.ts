import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { runNpmWithPeers } from "#host/base/npm-peers.ts";
import type { AppCommand, AppToolchain } from "./toolchain.ts";

const log = createLogger("app_upgrade_utils");

type Step = Pick<AppCommand, "args" | "successMessage" | "errorPrefix">;

/**
 * Runs a command of the app's own package manager. Where pnpm fails, npm steps in; an app of npm or
 * Yarn gets nothing of the others: with their packages and lock file it would go on with them.
 */
export async function runPackageManager(
  toolchain: AppToolchain,
  cwd: string,
  { pnpm, npm, yarn }: { pnpm: Step; npm: Step; yarn: Step },
): Promise<void> {
  const own = await toolchain.packageManagerOf(cwd);
  if (own === "pnpm") {
    try {
      const flags = await toolchain.lockFlags(cwd, own);
      const args = ["--config.pm-on-fail=ignore", ...pnpm.args, ...flags];
      await toolchain.runCommandWithBuildSelfHeal({ ...pnpm, command: own, args, cwd });
      return;
    } catch (error) {
      log.info("pnpm install failed, falling back to npm", error);
    }
  } else if (own !== "npm") {
    await toolchain.runLoggedCommand({ ...yarn, command: own, cwd });
    return;
  }
  const keepLock = await toolchain.lockFlags(cwd, "npm");
  await runNpmWithPeers((flags) => {
    const args = [...npm.args, ...keepLock, ...flags];
    return toolchain.runLoggedCommand({ ...npm, command: "npm", args, cwd });
  }, errorMessage);
}
