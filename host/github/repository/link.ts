import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp, loadApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { urlPath } from "#host/cloud/url-path.ts";
import { gitHubAddresses } from "#host/core/service-addresses.ts";
import { gitNameRemote } from "#host/git/remotes.ts";
import { requireGitHubToken } from "../account/api.ts";
import { log } from "../log.ts";

export interface GitHubRepo {
  owner: string;
  repo: string;
}

export const defaultBranch = "main";

export const repoApiPath = ({ owner, repo }: GitHubRepo) => urlPath`/repos/${owner}/${repo}`;

/** Never holds credentials: git keeps it in a plain file. */
export const remoteUrlOf = ({ owner, repo }: GitHubRepo) =>
  gitHubAddresses().git + urlPath`/${owner}/${repo}.git`;

/** What it takes to reach the app's repository on GitHub; throws without a token or a link. */
export function requireLink(appId: number) {
  const token = requireGitHubToken();
  const app = findApp(appId);
  if (!app?.githubOrg || !app.githubRepo)
    throw new VelkrinStudioError("App is not linked to a GitHub repo.", ErrorKind.Precondition);
  return {
    token,
    path: resolveAppDirectory(app),
    owner: app.githubOrg,
    repo: app.githubRepo,
    branch: app.githubBranch || defaultBranch,
  };
}

/** The name by which git here knows the app's repository on GitHub; "origin" without one. */
export async function remoteOfApp(appId: number): Promise<string> {
  const app = loadApp(appId);
  if (!app.githubOrg || !app.githubRepo) return "origin";
  const url = remoteUrlOf({ owner: app.githubOrg, repo: app.githubRepo });
  return gitNameRemote(resolveAppDirectory(app), url);
}

/** The same, with what git needs to reach it. */
export async function reachLink(appId: number) {
  const link = requireLink(appId);
  const url = remoteUrlOf(link);
  return { ...link, url, name: await gitNameRemote(link.path, url) };
}

export function linkAppToGitHubRepo(
  appId: number,
  { owner, repo }: GitHubRepo,
  branch: string,
): void {
  updateApp(appId, { githubOrg: owner, githubRepo: repo, githubBranch: branch });
}

/** Sets the branch that a sync pushes. An app without a repository on GitHub stays unlinked. */
export function recordSyncBranch(appId: number, branch: string): void {
  updateApp(appId, { githubBranch: branch });
}

/** The local repository keeps its remote and its branches. */
export function disconnectGitHubRepo(appId: number): void {
  log.info(`Disconnecting GitHub repo for appId: ${appId}`);
  loadApp(appId);
  updateApp(appId, { githubOrg: null, githubRepo: null, githubBranch: null });
}
