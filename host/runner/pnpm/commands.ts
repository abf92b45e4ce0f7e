import type { CommandLine } from "../processes/spawn-command.ts";
import { isPackageName } from "./ignored-builds.ts";
import { isBun, isClassicYarn, isPnpm, type PackageManagerId } from "./package-manager.ts";

const ignorePinFlag = "--config.pm-on-fail=ignore";

/** With these, pnpm asks nothing and fails neither on a project's pin nor on an undecided build. */
export const pnpmSafeFlags = [
  ignorePinFlag,
  "--config.confirmModulesPurge=false",
  "--config.strictDepBuilds=false",
];

/** With these, npm prints only what it has done: no advertisement, and no line of dots that turn. */
const npmQuietFlags = ["--no-audit", "--no-fund", "--progress=false"];

export const defaultPnpmInstallCommand = `pnpm ${pnpmSafeFlags.join(" ")} install`;
export const pnpmRunCommand = (task: string, pnpm = "pnpm") => `${pnpm} ${ignorePinFlag} ${task}`;
export const defaultPnpmDevCommand = pnpmRunCommand("run dev");

/** Two at a time break each other's packages, which lie in one cache. Newer versions of Yarn take care. */
export const classicYarnInTurn = "--mutex=network";

/** The npm firewall, whose `sfw` checks what a command installs. */
export const firewallPackage = "sfw@2.0.4";

/** How each package manager adds and updates packages. */
function wordsOf(manager: PackageManagerId) {
  if (isPnpm(manager))
    return {
      add: [...pnpmSafeFlags, "add", "--ignore-workspace-root-check"],
      update: [...pnpmSafeFlags, "update"],
      dev: "-D",
      exact: "--save-exact",
    };
  if (manager === "npm")
    return {
      add: ["install", ...npmQuietFlags],
      update: ["update", ...npmQuietFlags],
      dev: "--save-dev",
      exact: "--save-exact",
    };
  if (isBun(manager)) return { add: ["add"], update: ["update"], dev: "--dev", exact: "--exact" };
  // On a terminal it would look for a newer Yarn, and fail after its work where it finds no answer.
  const quiet = [classicYarnInTurn, "--non-interactive"];
  const classic = {
    add: ["add", ...quiet, "--ignore-workspace-root-check"],
    update: ["upgrade", ...quiet],
  };
  const modern = { add: ["add"], update: ["up", "--recursive"] };
  return { ...(isClassicYarn(manager) ? classic : modern), dev: "--dev", exact: "--exact" };
}

export function buildAddPackagesCommand(
  packages: readonly string[],
  packageManager: PackageManagerId,
  { dev = false, saveExact = false } = {},
): CommandLine {
  const words = wordsOf(packageManager);
  const flags = [...(dev ? [words.dev] : []), ...(saveExact ? [words.exact] : [])];
  return { command: packageManager, args: [...words.add, ...flags, ...packages] };
}

export function buildUpdatePackagesCommand(
  packages: readonly string[],
  packageManager: PackageManagerId,
): CommandLine {
  return { command: packageManager, args: [...wordsOf(packageManager).update, ...packages] };
}

/**
 * A shell line that installs the packages, and then builds these, which pnpm would skip: the
 * project itself need not say that they may. A failed build never fails the line. Both steps get the
 * flags: without that for the layout of `node_modules`, the second finds no package and says nothing.
 */
export function pnpmInstallAndBuildCommand(
  packageNames: readonly string[],
  flags: readonly string[] = [],
  pnpm = "pnpm",
): string {
  const install = [pnpm, ...pnpmSafeFlags, "install", ...flags].join(" ");
  // Only plain names get into the line.
  const names = packageNames.filter(isPackageName).join(" ");
  if (!names) return install;
  const build = [
    pnpm,
    ignorePinFlag,
    "--config.dangerouslyAllowAllBuilds=true",
    "rebuild",
    ...flags,
  ];
  return `${install} && (${build.join(" ")} ${names} || echo pnpm rebuild skipped)`;
}
