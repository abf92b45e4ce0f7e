import { execFileSync } from "node:child_process";
import { appendFileSync } from "node:fs";
import { join } from "node:path";

/** Makes a repository whose commits are Ada's. */
export function startRepository(folder: string): void {
  execFileSync("git", ["init", "--quiet", "-b", "main"], { cwd: folder });
  const author = "[user]\nname = Ada\nemail = ada@example.com\n";
  appendFileSync(join(folder, ".git", "config"), author);
}

/** In one shell, which starts a process faster than a test's large worker does. */
const steps =
  'message=$1; shift; git add --all "$@" && git commit --quiet --allow-empty -m "$message" && git rev-parse HEAD';

/** Commits all files of a folder and returns the new commit. */
export function commitAll(folder: string, message: string, ...addOptions: string[]): string {
  const args = ["-c", steps, "sh", message, ...addOptions];
  return execFileSync("sh", args, { cwd: folder, encoding: "utf8" }).trim();
}
