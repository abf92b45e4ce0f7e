import { delimiter, isAbsolute } from "node:path";

/** The name under which an environment holds its search path; Windows spells it in any case. */
export function pathEnvKey(env: NodeJS.ProcessEnv): string {
  return Object.keys(env).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
}

/**
 * Without those such as "." and "node_modules/.bin", which lead into the folder where a program starts: whoever has
 * made a project could put a "git" there. Others begin with a sign, as "~/bin" and "%SystemRoot%" do.
 */
const fixedPlaces = (list = ""): string[] =>
  list.split(delimiter).filter((entry) => isAbsolute(entry) || /^[^\w.]/.test(entry));

export const searchPathEntries = (env: NodeJS.ProcessEnv): string[] =>
  fixedPlaces(env[pathEnvKey(env)]);

/** An empty place, as `$LD_LIBRARY_PATH:/lib` often leaves, is the folder where a program starts, too. */
export function dropPlacesInProjects(env: NodeJS.ProcessEnv): void {
  for (const name of [pathEnvKey(env), "LD_LIBRARY_PATH", "DYLD_LIBRARY_PATH"])
    if (env[name] !== undefined) env[name] = fixedPlaces(env[name]).join(delimiter);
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
