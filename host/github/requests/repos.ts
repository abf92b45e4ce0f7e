/*
 * Answers the requests that concern repositories as a whole: listing them and their branches,
 * checking a name for a new one, describing a push and importing by address. Lists are read page
 * by page until one comes back short. The name check reports its failures as an answer rather than
 * by rejecting.
 */
import type { z } from "zod";
import { type GitHubRepoAvailability, githubContracts } from "#bridge/contracts/github.ts";
import { createLoggedContractHandler, registerContractHandler } from "#bridge/host/registrar.ts";
import { explainLostName, toRepoSlug } from "#bridge/shared/app-names.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { readGitHub, refusalOf, requestGitHub } from "../account/api.ts";
import { resolveOwner } from "../account/user.ts";
import { claimsOf } from "../ops/operations.ts";
import { cloneRepoFromUrl } from "../repository/clone.ts";
import { repoApiPath } from "../repository/link.ts";
import { describePush } from "../repository/sync.ts";

const handle = createLoggedContractHandler("github_handlers");

export function registerRepoHandlers(): void {
  const { listRepos, getRepoBranches, isRepoAvailable } = githubContracts;
  handle(listRepos, () => readAllPages("/user/repos", listRepos.output, { sort: "updated" }));
  handle(getRepoBranches, (_event, repo) =>
    readAllPages(`${repoApiPath(repo)}/branches`, getRepoBranches.output),
  );
  // A lookup that fails, for instance with a revoked token, thus shows up as the reason why the
  // name is unavailable.
  handle(isRepoAvailable, (_event, { org, repo }) =>
    isGitHubRepoAvailable(org, repo).catch((error: unknown) => unavailable(errorMessage(error))),
  );
  // `describePush` fetches, and expects its caller to hold the app's repository in the
  // coordinator.
  handle(githubContracts.describePush, (_event, { appId }) =>
    appOperationCoordinator.run(claimsOf(appId, "fetch"), () => describePush(appId)),
  );
  // Not logged: a pasted address may hold a token.
  registerContractHandler(githubContracts.cloneRepoFromUrl, (_event, request) =>
    cloneRepoFromUrl(request),
  );
}

/**
 * The most that GitHub gives per page. With a larger number the first page would already look
 * short, and the reading would end there.
 */
const pageSize = 100;

/** Without its "main", the form that links a repository would offer another branch. */
async function readAllPages<T>(
  path: string,
  schema: z.ZodType<T[]>,
  order: Record<string, string> = {},
): Promise<T[]> {
  const all: T[] = [];
  for (let page = 1; ; page++) {
    const query = new URLSearchParams({ ...order, per_page: `${pageSize}`, page: `${page}` });
    const entries = await readGitHub(`${path}?${query.toString()}`, schema);
    all.push(...entries);
    // 201 branches come as 100, 100 and 1, in three requests. A list of exactly 100 costs a second
    // request, which returns an empty page.
    if (entries.length < pageSize) return all;
  }
}

/** Checks the name that a new repository would really get. */
async function isGitHubRepoAvailable(org: string, name: string): Promise<GitHubRepoAvailability> {
  const problem = explainLostName(name);
  if (problem) return unavailable(problem);
  const owner = await resolveOwner(org);
  const response = await requestGitHub(repoApiPath({ owner, repo: toRepoSlug(name) }));
  // Only a 404 means that the name is free. Success means that it is taken, and any other status
  // is reported as a refusal.
  if (response.status === 404) return { available: true };
  return unavailable(response.ok ? "Repository already exists." : await refusalOf(response));
}

/**
 * `||` also replaces an empty text, so the answer has a reason in any case.
 */
const unavailable = (error?: string) => ({ available: false, error: error || "Unknown error" });
