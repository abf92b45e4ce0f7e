import { runDiagnostic } from "./run-diagnostic.ts";

/** The JavaScript tools that the user's apps run with; null for what can't be found. */
export interface Toolchain {
  nodeVersion: string | null;
  pnpmVersion: string | null;
  nodePath: string | null;
}

/** `pnpmEnv` leads to the pnpm that the system installs. */
export async function readToolchain(pnpmEnv: NodeJS.ProcessEnv): Promise<Toolchain> {
  const isWindows = process.platform === "win32";
  const [nodeVersion, pnpmVersion, nodePath] = await Promise.all([
    ask("node", ["--version"]),
    ask("pnpm", ["--config.pm-on-fail=ignore", "--version"], pnpmEnv),
    ask(isWindows ? "where.exe" : "which", ["node"]),
  ]);
  return { nodeVersion, pnpmVersion, nodePath };
}

const ask = (...command: Parameters<typeof runDiagnostic>) =>
  runDiagnostic(...command).then(
    (output) => output.trim(),
    () => null,
  );
