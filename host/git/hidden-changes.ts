import { errorMessage } from "#bridge/shared/errors.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { runGit } from "./run.ts";
import { buildPolicyFile, isUserVisiblePath, parseStatusPaths } from "./status-lines.ts";

const refusal = /would be overwritten|You have unstaged changes|index contains uncommitted changes/;

/**
 * Each start of an app may rewrite its build policy file. The user is not shown that change, so
 * they can neither commit nor discard it. When it alone makes git refuse `work`, it is stashed (it
 * may hold edits made by hand) and the work is tried again; the next start writes the file anew.
 */
export async function despiteHiddenChanges(path: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!refusal.test(errorMessage(error)) || !(await stashBuildPolicy(path))) throw error;
    await work();
  }
}

async function stashBuildPolicy(path: string): Promise<boolean> {
  const { stdout } = await runGit(["status", "--porcelain"], path);
  const changed = stdout.split("\n").filter(Boolean).flatMap(parseStatusPaths);
  if (!changed.includes(buildPolicyFile) || changed.some(isUserVisiblePath)) return false;
  const args = [
    "stash",
    "push",
    "--include-untracked",
    "-m",
    buildPolicyFile,
    "--",
    buildPolicyFile,
  ];
  return (await runGit(await commitAuthorArgs(args), path)).exitCode === 0;
}
