import { preconditionError } from "#bridge/shared/errors.ts";
import { isFolderOfApp } from "#host/apps/names.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { firewallPackage } from "../pnpm/commands.ts";
import { npxOptionsFor } from "../pnpm/package-manager.ts";
import { readRuntimeMode } from "../servers/running-apps.ts";
import { managedPnpmEnv } from "./managed-tools.ts";
import type { CommandLine } from "./spawn-command.ts";

/** With these, a package manager fetches packages and runs nothing that the project or a package names. */
const fetchOnly: Partial<Record<string, string[]>> = {
  pnpm: ["--config.ignore-scripts=true", "--config.ignore-pnpmfile=true"],
  npm: ["--ignore-scripts"],
};
/**
 * For a package from a git repository, npm starts itself again among its files, and obeys the .npmrc
 * there. It hands on no option that has its default value, but it does hand on its environment.
 */
const fetchOnlyEnv = { npm_config_git: "git", npm_config_node_options: " " };
const fetches = /^(add|install|update)$/;

/**
 * To be asked for every program that starts in the folder of a project: it obeys what lies there, such
 * as settings, scripts, hooks and installed tools. That is fine for an app that runs on this machine
 * anyway. For one that runs in a container or in the cloud, packages are only fetched; whatever else
 * would run its code here is refused, as all is in a folder of documents.
 */
export function inProject<
  Start extends CommandLine & { cwd: string; env?: NodeJS.ProcessEnv | undefined },
>(given: Start, { useFirewall = false } = {}): Start {
  const { command, args, cwd } = given;
  if (!isFolderOfApp(cwd)) throw preconditionError("Only an app can have packages and programs.");
  const task = args.find((arg) => !arg.startsWith("-")) ?? "";
  const [program = ""] = command.split("@");
  const flags = readRuntimeMode() === "host" ? [] : fetches.test(task) && fetchOnly[program];
  if (!flags)
    throw preconditionError(
      `This would run the app's own code on this computer (${[command, task].join(" ").trim()}), but apps run in a container or in the cloud now. To allow it, choose the runtime mode "Local" in the settings.`,
    );
  const allArgs = [...args, ...flags];
  const start =
    command === "npm" && flags.length > 0
      ? { ...given, env: { ...(given.env ?? managedPnpmEnv()), ...fetchOnlyEnv } }
      : given;
  const ownVersion = npxOptionsFor(command);
  if (useFirewall) {
    // In the project, npx would take the firewall itself from there.
    const place = `${{ pnpm: "--dir", yarn: "--cwd" }[program] ?? "--prefix"}=${cwd}`;
    const options = ownVersion.length > 0 ? ownVersion : ["--yes", "--prefer-offline"];
    const firewall = [...options, `--package=${firewallPackage}`, "sfw"];
    const line = [...firewall, program, place, ...allArgs];
    return { ...start, command: "npx", args: line, cwd: getUserDataPath() };
  }
  if (ownVersion.length > 0)
    return { ...start, command: "npx", args: [...ownVersion, program, ...allArgs] };
  return { ...start, args: allArgs };
}
