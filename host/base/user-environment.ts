import { tmpdir } from "node:os";
import { searchPathEntries, withSearchPath } from "./search-path.ts";
import { ownTemporaryFolder } from "./temporary-folder.ts";

/** Set by our scripts, bundler or test runner. Under NODE_ENV=production npm would skip dev tools. */
const ourVariables =
  /^(NODE_ENV|NODE_COMPILE_CACHE|E2E_TEST_BUILD|VITEST(_.*)?|(VITE_)?MORVINT_.*|VELKRIN_STUDIO_.*)$/;

/** What `npm run` adds. It includes the settings of our .npmrc, such as ignore-scripts. */
const npmVariables = /^(npm_.*|INIT_CWD|NODE|COLOR)$/;

/** Our .npmrc says nothing about the network, so these are the user's and may be needed. */
const npmNetworkSettings = /^npm_config_(.*registry|(https_)?proxy|cafile|strict_ssl|.*_auth.*)$/;

const addedByHost = new Set<string>();

/** Sets a variable for the host alone, such as a key from its `.env`, unless the user has set it. */
export function addHostVariable(name: string, value: string | undefined): void {
  if (name in process.env) return;
  process.env[name] = value;
  addedByHost.add(name);
}

/**
 * The environment for everything that runs for the user: apps, terminals, commands, git hooks, MCP
 * servers. It is the host's, less what starting the host has added, with a temporary folder of their own.
 */
export function userEnvironment(hostEnv: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const isStartedByNpm = hostEnv.npm_lifecycle_event !== undefined;
  const isOurs = (name: string) =>
    ourVariables.test(name) ||
    addedByHost.has(name) ||
    (isStartedByNpm && npmVariables.test(name) && !npmNetworkSettings.test(name));
  const env = Object.fromEntries(Object.entries(hostEnv).filter(([name]) => !isOurs(name)));
  const temporary = ownTemporaryFolder();
  if (temporary !== tmpdir()) env.TMPDIR = temporary;
  const entries = searchPathEntries(env);
  if (!entries.some(isOurToolFolder)) return env;
  return withSearchPath(
    env,
    entries.filter((entry) => !isOurToolFolder(entry)),
  );
}

/** npm puts the `node_modules` of our folder and of every folder above it on the search path. */
function isOurToolFolder(entry: string): boolean {
  if (/[\\/]node-gyp-bin$/.test(entry)) return true;
  const [, owner] = /^(.*?[\\/])node_modules[\\/]/.exec(entry) ?? [];
  return owner !== undefined && import.meta.dirname.startsWith(owner);
}
