import type { CommandLine } from "../processes/spawn-command.ts";
import { isPackageName } from "./ignored-builds.ts";
import type { PackageManagerId } from "./package-manager.ts";

const ignorePinFlag = "--config.pm-on-fail=ignore";

/** With these, pnpm asks nothing and fails neither on a project's pin nor on an undecided build. */
export const pnpmSafeFlags = [
  ignorePinFlag,
  "--config.confirmModulesPurge=false",
  "--config.strictDepBuilds=false",
];

/** With these, npm prints only what it has done: no advertisement, and no line of dots that turn. */
export const npmQuietFlags = ["--no-audit", "--no-fund", "--progress=false"];

export const defaultPnpmInstallCommand = `pnpm ${pnpmSafeFlags.join(" ")} install`;
export const pnpmRunCommand = (task: string) => `pnpm ${ignorePinFlag} ${task}`;
export const defaultPnpmDevCommand = pnpmRunCommand("run dev");

/** The arguments with which npx runs the npm firewall, which checks what a command installs. */
export const firewallArgs = ["--prefer-offline", "--yes", "sfw@2.0.4"];

export function buildAddPackagesCommand(
  packages: readonly string[],
  packageManager: PackageManagerId,
  { dev = false, saveExact = false } = {},
): CommandLine {
  const [add, devFlag] =
    packageManager === "pnpm"
      ? [[...pnpmSafeFlags, "add", "--ignore-workspace-root-check"], "-D"]
      : [["install", ...npmQuietFlags], "--save-dev"];
  const flags = [...(dev ? [devFlag] : []), ...(saveExact ? ["--save-exact"] : [])];
  return { command: packageManager, args: [...add, ...flags, ...packages] };
}

export function buildUpdatePackagesCommand(
  packages: readonly string[],
  packageManager: PackageManagerId,
): CommandLine {
  const update =
    packageManager === "pnpm" ? [...pnpmSafeFlags, "update"] : ["update", ...npmQuietFlags];
  return { command: packageManager, args: [...update, ...packages] };
}

/**
 * A shell line that installs the packages, and then builds these, which pnpm would skip: the
 * project itself need not say that they may. A failed build never fails the line.
 */
export function pnpmInstallAndBuildCommand(packageNames: readonly string[]): string {
  // Only plain names get into the line.
  const names = packageNames.filter(isPackageName).join(" ");
  if (!names) return defaultPnpmInstallCommand;
  const rebuild = `pnpm ${ignorePinFlag} --config.dangerouslyAllowAllBuilds=true rebuild ${names}`;
  return `${defaultPnpmInstallCommand} && (${rebuild} || echo pnpm rebuild skipped)`;
}
