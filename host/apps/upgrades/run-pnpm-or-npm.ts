import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { runNpmWithPeers } from "#host/base/npm-peers.ts";
import type { AppCommand, AppToolchain } from "./toolchain.ts";

const log = createLogger("app_upgrade_utils");

type Step = Pick<AppCommand, "args" | "successMessage" | "errorPrefix">;

/**
 * Runs a command of pnpm, and when that fails, the one of npm that does the same. An app of npm gets
 * only the latter: with packages and a lock file of pnpm, it would go on with pnpm.
 */
export async function runPnpmOrNpm(
  toolchain: AppToolchain,
  cwd: string,
  { pnpm, npm }: { pnpm: Step; npm: Step },
): Promise<void> {
  if (await toolchain.usesPnpm(cwd)) {
    try {
      const args = ["--config.pm-on-fail=ignore", ...pnpm.args];
      await toolchain.runCommandWithBuildSelfHeal({ ...pnpm, command: "pnpm", args, cwd });
      return;
    } catch (error) {
      log.info("pnpm install failed, falling back to npm", error);
    }
  }
  await runNpmWithPeers((flags) => {
    const args = [...npm.args, ...flags];
    return toolchain.runLoggedCommand({ ...npm, command: "npm", args, cwd });
  }, errorMessage);
}
