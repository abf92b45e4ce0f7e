import { delimiter } from "node:path";

/** The name under which an environment holds its search path; Windows spells it in any case. */
export function pathEnvKey(env: NodeJS.ProcessEnv): string {
  return Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
}

export function searchPathEntries(env: NodeJS.ProcessEnv): string[] {
  return (env[pathEnvKey(env)] ?? "").split(delimiter).filter((entry) => entry !== "");
}

export function withSearchPath(env: NodeJS.ProcessEnv, entries: string[]): NodeJS.ProcessEnv {
  return { ...env, [pathEnvKey(env)]: entries.join(delimiter) };
}

/** Makes the search path of `env` that of this process, and so of all that it starts from now on. */
export function adoptSearchPath(env: NodeJS.ProcessEnv): void {
  process.env[pathEnvKey(process.env)] = env[pathEnvKey(env)] ?? "";
}

function isSameFolder(a: string, b: string): boolean {
  return process.platform === "win32" ? a.toLowerCase() === b.toLowerCase() : a === b;
}

export function prependPathEntry(env: NodeJS.ProcessEnv, folder: string): NodeJS.ProcessEnv {
  const entries = searchPathEntries(env);
  if (entries[0] !== undefined && isSameFolder(entries[0], folder)) return env;
  return withSearchPath(env, [folder, ...entries.filter((entry) => !isSameFolder(entry, folder))]);
}

export function appendPathEntry(env: NodeJS.ProcessEnv, folder: string): NodeJS.ProcessEnv {
  const others = searchPathEntries(env).filter((entry) => !isSameFolder(entry, folder));
  return withSearchPath(env, [...others, folder]);
}
