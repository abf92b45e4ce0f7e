// The caller of each of these holds the app's repository in the operation coordinator.
import { z } from "zod";
import { toRepoSlug } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { assertHasCode, folderOfApp, loadApp } from "#host/apps/app-records.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { urlPath } from "#host/cloud/url-path.ts";
import { safeRef } from "#host/git/arguments.ts";
import {
  gitCreateBranch,
  gitListLocalBranches,
  gitNameBranch,
  gitRenameBranch,
} from "#host/git/branches.ts";
import { gitService } from "#host/git/git-service.ts";
import { assertNoMergeOrRebase, gitBeginBranch } from "#host/git/merges.ts";
import { gitIsMadeHere } from "#host/git/publish.ts";
import { gitCheckout, gitCommitExists, gitCurrentBranch } from "#host/git/refs.ts";
import { gitAddOrigin, gitFetch, gitNameRemote, type Remote } from "#host/git/remotes.ts";
import { gitIsClean } from "#host/git/working-tree.ts";
import { refusalOf, requestGitHub, requireGitHubToken, statusOf } from "../account/api.ts";
import { resolveOwner } from "../account/user.ts";
import { log } from "../log.ts";
import {
  defaultBranch,
  type GitHubRepo,
  linkAppToGitHubRepo,
  remoteUrlOf,
  repoApiPath,
} from "./link.ts";

/** New repositories are always private. An empty `org` stands for the user's own account. */
export async function createGitHubRepo(
  appId: number,
  request: { org: string; repo: string; branch?: string },
): Promise<string | undefined> {
  const { org } = request;
  const branch = checkLinkRequest(appId, request.branch);
  const repo = toRepoSlug(request.repo);
  const owner = await resolveOwner(org);
  const response = await requestGitHub(org ? urlPath`/orgs/${org}/repos` : "/user/repos", {
    method: "POST",
    body: { name: repo, private: true },
  });
  if (!response.ok) {
    const message = await describeCreationFailure(response);
    log.error("GitHub API error when creating repo:", statusOf(response), message);
    throw new Error(message);
  }
  const note = await prepareLocalBranch(appId, { owner, repo }, branch);
  linkAppToGitHubRepo(appId, { owner, repo }, branch);
  return note;
}

export async function connectExistingGitHubRepo(
  appId: number,
  request: GitHubRepo & { branch: string },
): Promise<string | undefined> {
  const branch = checkLinkRequest(appId, request.branch);
  const response = await requestGitHub(repoApiPath(request));
  if (!response.ok) {
    const reason = (await refusalOf(response)) ?? response.statusText;
    throw new Error(`Repository not found or access denied: ${reason}`);
  }
  const note = await prepareLocalBranch(appId, request, branch);
  linkAppToGitHubRepo(appId, request, branch);
  return note;
}

/** Refuses what can be known before anything changes, here or on GitHub. Returns the branch. */
function checkLinkRequest(appId: number, branch = ""): string {
  assertHasCode(loadApp(appId), "linked to GitHub");
  return safeRef(branch.trim() || defaultBranch);
}

/**
 * Checks out the branch: the local one, else that of the remote, else a new one from HEAD. Returns what
 * the user should know of his files and of his own remote.
 */
async function prepareLocalBranch(
  appId: number,
  repo: GitHubRepo,
  branch: string,
): Promise<string | undefined> {
  const path = folderOfApp(appId);
  const url = remoteUrlOf(repo);
  const origin = await gitAddOrigin({ path, url });
  const remote = { path, url, name: await gitNameRemote(path, url), token: requireGitHubToken() };
  await gitFetch(remote).catch((error: unknown) =>
    log.debug(`[GitHub Handler] Fetch failed (expected for new repos): ${errorMessage(error)}`),
  );
  const left = await writeInFolder(appId, "github:connect-repo", async () => {
    // A user of git commits himself what he wants to publish.
    if (!(await gitIsClean({ path })) && (await gitIsMadeHere(remote)))
      await commitLocalChanges(path);
    return checkOutBranch(remote, branch);
  });
  const notes: string[] = [];
  if (left)
    notes.push(`The app now has the files of "${branch}". Its own are on the branch "${left}".`);
  if (origin && remote.name !== "origin")
    notes.push(
      `A "git push" of your own still goes to ${withoutLogin(origin)}, your remote "origin".`,
    );
  return notes.join(" ") || undefined;
}

const withoutLogin = (url: string) => url.replace(/^([a-z+]+:\/\/)[^/@]*@/i, "$1");

/** Returns the branch that the app was on, if files of the remote have taken the place of its own. */
async function checkOutBranch({ path, name }: Remote, branch: string): Promise<string | null> {
  const isHere = (await gitListLocalBranches({ path })).includes(branch);
  const onRemote = isHere ? null : await gitNameBranch({ path, branch, remote: name });
  // In a repository without commits, the current branch is not listed yet.
  const current = await gitCurrentBranch({ path });
  if (current === branch) {
    if (onRemote) await gitBeginBranch({ path, branch: onRemote });
    return null;
  }
  // There a new branch has nothing to begin with.
  const isEmpty = !(await gitCommitExists({ path, commitHash: "HEAD" }));
  if (isEmpty && current !== null && !isHere && !onRemote) {
    await gitRenameBranch({ path, oldBranch: current, newBranch: branch });
    return null;
  }
  assertNoMergeOrRebase({ path }, `prepare branch '${branch}'`);
  if (!isHere) await gitCreateBranch({ path, branch, from: onRemote ?? "HEAD" });
  // A checkout takes uncommitted changes along, or refuses.
  await gitCheckout({ path, ref: branch });
  return onRemote && !isEmpty ? current : null;
}

async function commitLocalChanges(path: string): Promise<void> {
  assertNoMergeOrRebase({ path }, "auto-commit changes");
  try {
    const message = "chore: auto-commit local changes before connecting to GitHub";
    const commit = await gitService.stageAllAndCommit({ path, message });
    log.info(`[GitHub Handler] Auto-committed local changes (${commit}).`);
  } catch (cause) {
    log.error("[GitHub Handler] Failed to auto-commit local changes:", cause);
    throw new Error(
      "Failed to auto-commit uncommitted changes. Please commit or stash your changes manually and try again.",
      { cause },
    );
  }
}

const faultTextSchema = z.union([
  z.string(),
  z.object({ message: z.string().min(1) }).transform(({ message }) => message),
  z
    .object({ field: z.string().default("field"), code: z.string() })
    .transform(({ field, code }) => `${field}: ${code}`),
  z.unknown().transform((fault) => JSON.stringify(fault)),
]);
const creationFailureSchema = z.object({
  message: z.string().optional(),
  errors: z.array(faultTextSchema).optional(),
});

async function describeCreationFailure(response: Response): Promise<string> {
  const failure = creationFailureSchema.safeParse(await response.json().catch(() => null)).data;
  if (!failure) return `GitHub API error: ${statusOf(response)}`;
  const { message, errors } = failure;
  if (errors) return `${message || "Repository creation failed"}: ${errors.join(", ")}`;
  return message || `Failed to create repository (${statusOf(response)})`;
}
