import { existsSync } from "node:fs";
import { join } from "node:path";

/** Where a git that ships with the application keeps what it would look for elsewhere. */
const ownFiles = {
  GIT_EXEC_PATH: ["libexec", "git-core"],
  GIT_CONFIG_SYSTEM: ["etc", "gitconfig"],
  GIT_TEMPLATE_DIR: ["share", "git-core", "templates"],
  GIT_SSL_CAINFO: ["ssl", "cacert.pem"],
};

export interface GitInstallation {
  program: string;
  /** Points git at its own files. */
  env: Record<string, string>;
  isShipped: boolean;
}

/** The git below `LOCAL_GIT_DIRECTORY`, else the one of the system. */
export function findGit(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): GitInstallation {
  const folder = env.LOCAL_GIT_DIRECTORY;
  // With its ending it stands for no script.
  const program = platform === "win32" ? "git.exe" : "git";
  if (!folder) return { program, env: {}, isShipped: false };
  // On Windows this program finds the files of its installation by itself.
  if (platform === "win32")
    return { program: join(folder, "cmd", program), env: {}, isShipped: true };
  const present = Object.entries(ownFiles)
    .map(([name, path]) => [name, join(folder, ...path)] as const)
    .filter(([, path]) => existsSync(path));
  return {
    program: join(folder, "bin", program),
    env: Object.fromEntries(present),
    isShipped: true,
  };
}
