import type { CommandLine } from "../processes/spawn-command.ts";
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
export const defaultPnpmDevCommand = `pnpm ${ignorePinFlag} run dev`;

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

/** A piece of a shell line that never fails it. Only plain package names get into it. */
export function pnpmRebuildCommand(packageNames: readonly string[]): string | null {
  const names = packageNames.filter((name) => /^(@[\w.-]+\/|(?!-))[\w.-]+$/.test(name));
  if (names.length === 0) return null;
  return `(pnpm rebuild ${names.join(" ")} || echo pnpm rebuild skipped)`;
}

/** pnpm would not build an installed package by itself just because it is allowed now. */
export function pnpmInstallAndRebuildCommand(promotedPackages: readonly string[]): string {
  const rebuild = pnpmRebuildCommand(promotedPackages);
  return rebuild ? `${defaultPnpmInstallCommand} && ${rebuild}` : defaultPnpmInstallCommand;
}
