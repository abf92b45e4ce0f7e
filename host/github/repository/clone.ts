/*
 * Turns a GitHub address into a new app. The address is parsed, the repository is looked up if a
 * token is stored, and its clone is made and inspected in a staging folder. Only then is the
 * folder put in its place, together with the app's database row. The name is checked both before
 * the clone and at the placing, because other imports can run in between. Refusals mostly come
 * back as an `error` in the result.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { CloneRepoRequest, CloneRepoResult } from "#bridge/contracts/github.ts";
import { normalizeAppName } from "#bridge/shared/app-names.ts";
import { errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { gitHubRepoUrl, parseGitHubUrl } from "#bridge/shared/github-url.ts";
import { toLocatedAppView } from "#host/apps/app-records.ts";
import { placeFolder, withStagingFolder } from "#host/apps/folders/staging.ts";
import { detectAppFramework } from "#host/apps/framework.ts";
import { findAppPlace, isAppNameTaken } from "#host/apps/new-app-place.ts";
import { apps, db } from "#host/core/database/index.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { gitClone } from "#host/git/remotes.ts";
import { gitListSubmodules } from "#host/git/submodules.ts";
import { requestGitHub, storedGitHubToken } from "../account/api.ts";
import { log } from "../log.ts";
import { defaultBranch, type GitHubRepo, remoteUrlOf, repoApiPath } from "./link.ts";

/** Imports a repository as a new app, and changes nothing in it. A public one needs no token. */
export async function cloneRepoFromUrl(request: CloneRepoRequest): Promise<CloneRepoResult> {
  const source = parseGitHubUrl(request.url);
  if (!source)
    return { error: `Invalid GitHub URL. Expected format: ${gitHubRepoUrl("owner/repo.git")}` };
  try {
    // Git's own failure would not tell a missing repository from a bad connection, so a user with
    // a token gets a clear answer first. Without one the lookup is skipped, and a private or
    // missing repository shows only as a failed clone.
    if (storedGitHubToken() && !(await requestGitHub(repoApiPath(source))).ok)
      return { error: "Repository not found or you do not have access to it." };
    return await cloneAsApp(source, request);
  } catch (error) {
    // These keep their kind for the caller. A plain Error, such as the one for a name taken during
    // the clone, becomes an `error` result instead.
    if (isVelkrinStudioError(error)) throw error;
    log.error("[GitHub Handler] Unexpected error in clone flow:", error);
    return { error: errorMessage(error) || "An unexpected error occurred during cloning." };
  }
}

async function cloneAsApp(source: GitHubRepo, request: CloneRepoRequest): Promise<CloneRepoResult> {
  // A name of nothing but spaces counts as none: "  " falls back to the repository's name.
  const name = normalizeAppName(request.appName?.trim() || source.repo);
  const nameIsTaken = { error: `An app named "${name}" already exists.` };
  // Spares a needless clone, but does not reserve the name.
  if (isAppNameTaken(name)) return nameIsTaken;

  const url = remoteUrlOf(source);
  return withStagingFolder<CloneRepoResult>(findAppPlace(name).parent, async (staging) => {
    try {
      await gitClone({ path: staging, url, token: storedGitHubToken(), singleBranch: false });
    } catch (error) {
      log.error("[GitHub Handler] Clone failed:", error);
      return { error: "Failed to clone repository. Please check the URL and try again." };
    }
    // The branch is read from the clone, so a repository whose default is "master" is linked to
    // "master"; "main" stands in only where git reports no current branch. Empty commands are
    // stored as null.
    const row = {
      name,
      githubOrg: source.owner,
      githubRepo: source.repo,
      githubBranch: (await gitCurrentBranch({ path: staging })) ?? defaultBranch,
      installCommand: request.installCommand || null,
      startCommand: request.startCommand || null,
    };
    const hasAiRules = existsSync(join(staging, "AI_RULES.md"));
    const frameworkType = await detectAppFramework(staging);
    // Not fetched: with the user's token, a stranger's repository could have his private ones lie in the app.
    const submodules = await gitListSubmodules(staging);

    const stored = await placeFolder(staging, () => {
      // Two imports of one repository can both pass the first check while they clone. Here the
      // check and the choice of the place follow each other without an await, so no other import
      // can slip in between them.
      if (isAppNameTaken(name)) throw new Error(nameIsTaken.error);
      const { path, folder: place } = findAppPlace(name);
      const values = { ...row, path };
      return { place, store: () => db.insert(apps).values(values).returning().get() };
    });
    log.info(`Successfully cloned repo ${source.owner}/${source.repo} as ${stored.path}`);
    const details = { files: [], frameworkType, supabaseProjectName: null, vercelTeamSlug: null };
    return { app: { ...toLocatedAppView(stored), ...details }, hasAiRules, submodules };
  });
}
