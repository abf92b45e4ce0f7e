import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type RunProgram, runProgram } from "#host/base/run-program.ts";
import {
  powerShellProgram,
  powerShellScript,
  windowsSystemProgram,
} from "#host/base/windows-programs.ts";

const log = createLogger("windows_env_path");

const commandTimeoutMs = 5_000;

/** The program's output, or null when it failed or took too long. */
export async function captureCommandStdout(
  program: string,
  args: string[],
  run: RunProgram = runProgram,
): Promise<string | null> {
  try {
    const { code, output, timedOut } = await run(program, args, { timeoutMs: commandTimeoutMs });
    if (timedOut) log.warn(`${program} timed out after ${commandTimeoutMs}ms`);
    else if (code !== 0) log.warn(`${program} exited with status ${code}`);
    return code === 0 ? output : null;
  } catch (error) {
    log.warn(`Failed to run ${program}:`, errorMessage(error));
    return null;
  }
}

/**
 * Reads the search path that Windows keeps in its registry. A running process has the one of its
 * start, which lacks what was installed since.
 */
export class WindowsPathReader {
  readonly #run: RunProgram;
  readonly #env: NodeJS.ProcessEnv;
  #isPowerShellUsable = true;

  constructor(run: RunProgram = runProgram, env: NodeJS.ProcessEnv = process.env) {
    this.#run = run;
    this.#env = env;
  }

  /** The current path with what the registry adds; null when it cannot be read. */
  async refreshWindowsPath(currentPath: string): Promise<string | null> {
    const registryPath =
      (await this.readWindowsRegistryPath()) ?? (await this.readRegistryPathWithReg());
    if (registryPath !== null) return mergeWindowsPath(currentPath, registryPath);
    log.warn("Could not read PATH from the Windows registry; keeping the current PATH.");
    return null;
  }

  async readWindowsRegistryPath(): Promise<string | null> {
    if (!this.#isPowerShellUsable) return null;
    const read = (scope: string) => `[Environment]::GetEnvironmentVariable('Path','${scope}')`;
    const args = powerShellScript(`${read("Machine")} + ';' + ${read("User")}`);
    const output = await captureCommandStdout(powerShellProgram(this.#env), args, this.#run);
    const path = (output ?? "").trim().replace(/^;+|;+$/g, "");
    this.#isPowerShellUsable = path !== "";
    return path || null;
  }

  async readRegistryPathWithReg(): Promise<string | null> {
    const reg = windowsSystemProgram("reg.exe", this.#env);
    const outputs = await Promise.all(
      registryKeys.map((key) => captureCommandStdout(reg, ["query", key, "/v", "Path"], this.#run)),
    );
    const paths = outputs.flatMap((output) => parseRegQueryPath(output ?? "") ?? []);
    return paths.length > 0 ? expandWindowsEnvReferences(paths.join(";"), this.#env) : null;
  }
}

const registryKeys = [
  "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment",
  "HKCU\\Environment",
];

function parseRegQueryPath(output: string): string | null {
  const [, value] = /^\s*Path\s+REG_(?:EXPAND_)?SZ\s+(.*)$/im.exec(output) ?? [];
  return value?.trim() || null;
}

export function expandWindowsEnvReferences(path: string, env: NodeJS.ProcessEnv): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]));
  return path.replace(
    /%([^%;]+)%/g,
    (reference, name: string) => values.get(name.toLowerCase()) ?? reference,
  );
}

/** Entries that only the current path has come first; where both have one, its spelling stays. */
export function mergeWindowsPath(currentPath: string, registryPath: string): string {
  const current = entriesOf(currentPath);
  const registry = entriesOf(registryPath);
  const spelling = new Map(
    // The first entry of each form wins.
    current.toReversed().map((entry) => [normalizeWindowsPathEntry(entry), entry]),
  );
  const inRegistry = new Set(registry.map(normalizeWindowsPathEntry));
  const own = current.filter((entry) => !inRegistry.has(normalizeWindowsPathEntry(entry)));
  const merged = new Map<string, string>();
  for (const entry of [...own, ...registry]) {
    const form = normalizeWindowsPathEntry(entry);
    if (!merged.has(form)) merged.set(form, spelling.get(form) ?? entry);
  }
  return [...merged.values()].join(";");
}

function entriesOf(path: string): string[] {
  return path
    .split(";")
    .map((entry) => entry.trim())
    .filter((entry) => entry !== "");
}

/** The form in which entries are compared; a drive keeps its backslash. */
function normalizeWindowsPathEntry(entry: string): string {
  let form = entry.toLowerCase();
  while (form.length > 3 && /[\\/]$/.test(form)) form = form.slice(0, -1);
  return form;
}
