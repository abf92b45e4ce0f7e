/*
 * Compares the host's version requests with plain git commands on the same repository. The whole
 * history is imported through one git process before anything is timed, and the version whose
 * changes are asked for is its last commit.
 */
import { execFileSync } from "node:child_process";
import { versionContracts } from "#bridge/contracts/version.ts";
import { benchHost } from "./host.ts";
import { compare, type Figure } from "./measure.ts";

const commits = 10_000;
const changedFiles = Array.from({ length: 25 }, (_, n) => `src/file-${n}.ts`);

/** The history of an app with many versions, and the changes of one. */
export async function benchmarkVersions(): Promise<Figure[]> {
  const { addApp, window } = await benchHost();
  const { id: appId, folder } = addApp();
  // The log of so many commits can exceed Node's default output limit, at which the call would
  // throw.
  const git = (args: string[], input?: string) =>
    execFileSync("git", args, { cwd: folder, input, encoding: "utf8", maxBuffer: Infinity });
  // The first imported commit has no parent, so git would refuse to move an existing `main` to
  // this history without `--force`.
  git(["fast-import", "--quiet", "--force"], history());
  const versionId = git(["rev-parse", "HEAD"]).trim();

  const list = await compare(
    "history of 10,000 versions | git log",
    () => window.request(versionContracts.listVersions, { appId }),
    () => git(["log"]),
  );
  const changes = await compare(
    "changes of a version, 25 files | git diff-tree, git show each",
    () => window.request(versionContracts.getVersionChanges, { appId, versionId }),
    () => {
      const files = git(["diff-tree", "--no-commit-id", "--name-only", "-r", versionId]);
      for (const file of files.trim().split("\n"))
        git(["show", `${versionId}^:${file}`, `${versionId}:${file}`]);
    },
  );
  return [list, changes].map((figure) => ({ ...figure, aim: 1.5 }));
}

/**
 * Git expects the length in bytes, while `length` counts UTF-16 units. The two agree only for
 * ASCII, so keep these texts to that.
 */
const data = (text: string) => `data ${text.length}\n${text}\n`;

/** The input of `git fast-import`; the last two commits change every file. */
function history(): string {
  return Array.from({ length: commits }, (_, n) => {
    // Commits 0 to 9,997 touch one file. Number 9,998 creates the other 24, so that the parent of
    // the last commit has all 25 and `git show` finds both sides of each.
    const files = n < commits - 2 ? changedFiles.slice(0, 1) : changedFiles;
    const content = data(`export const version = ${n};\n`.repeat(100));
    return [
      `commit refs/heads/main\ncommitter Ada <ada@example.com> ${1_700_000_000 + n} +0000\n`,
      data(`Change number ${n} of the app`),
      ...files.map((file) => `M 100644 inline ${file}\n${content}`),
    ].join("");
  }).join("");
}
