/*
 * Turns an existing folder into an app by storing an app row and a first chat for it. The folder
 * is either registered where it lies, or copied into a staging folder and then moved to its place.
 * On both ways it is given a git repository, if it has none, before the rows are written, because
 * the chat stores the commit. The name is checked early, to refuse before the slow work, and again
 * right before storing, since another import may take it during the awaits.
 */
import { existsSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { normalizeAppName } from "#bridge/shared/app-names.ts";
import { conflictError, notFoundError, validationError } from "#bridge/shared/errors.ts";
import { apps, chats, db } from "#host/core/database/index.ts";
import { getAppsFolder, isInsideAppsFolder } from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitCreateBranch, gitListLocalBranches } from "#host/git/branches.ts";
import { gitService } from "#host/git/git-service.ts";
import { isMergeOrRebaseInProgress } from "#host/git/merges.ts";
import { importedSubject } from "#host/git/publish.ts";
import { gitCheckout, gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import {
  findPartOfRepository,
  type PartOfRepository,
  startRepositoryOfPart,
} from "./files/part-of-repository.ts";
import { assertKeepsPackages } from "./files/workspace.ts";
import { copyAppTree } from "./folders/copy-project.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { findAppAround } from "./folders/remove-project.ts";
import { placeFolder, withStagingFolder } from "./folders/staging.ts";
import { findAppPlace, isAppNameTaken } from "./new-app-place.ts";

const log = createLogger("import-handlers");

export interface ImportedProject {
  appId: number;
  chatId: number;
}

interface ImportRequest {
  path: string;
  appName: string;
  installCommand?: string | undefined;
  startCommand?: string | undefined;
  /** Takes the folder where it is. */
  skipCopy?: boolean | undefined;
  /** What the copy takes along of what git ignores. */
  withIgnored?: string[] | undefined;
}

export async function findSourceFolder(path: string): Promise<string> {
  const source = resolve(path);
  const status = await stat(source).catch(() => null);
  // An empty or relative path would name whichever folder the host was started in.
  if (!isAbsolute(path) || !status?.isDirectory())
    throw notFoundError("Source folder does not exist");
  return source;
}

/** Makes an app of a project that exists, by a copy unless the folder is an app's already. */
export async function importProject(request: ImportRequest): Promise<ImportedProject> {
  const name = normalizeAppName(request.appName);
  const source = await findSourceFolder(request.path);
  const appsFolder = getAppsFolder();
  // Real paths are compared, so a link can't hide that the source is or holds the apps folder. An
  // apps folder that doesn't exist yet has no real path and is compared as it is named.
  if (isWithin(await realpath(source), await realpath(appsFolder).catch(() => appsFolder)))
    throw validationError("A folder that holds the folder of all apps can't be imported");
  assertNameIsFree(name);
  // An owner is also found when the source lies deeper inside an app's folder. Such a part may be
  // copied, but not taken where it is.
  const owner = await findAppAround(await realpath(source));
  // Two apps with the same files would change and delete each other's.
  if (owner && (owner.isSameFolder || request.skipCopy))
    throw conflictError(`This folder already belongs to the app "${owner.name}"`);

  // Writes two rows that belong together, so it must run inside a transaction: the path without a
  // copy opens one itself, and placeFolder does so for the other.
  const store = (folder: string, initialCommitHash: string | null) => {
    const { installCommand, startCommand } = request;
    const app = { name, path: folder, installCommand, startCommand };
    const { id: appId } = db.insert(apps).values(app).returning().get();
    const chat = db.insert(chats).values({ appId, initialCommitHash }).returning().get();
    return { appId, chatId: chat.id };
  };

  // Asked of the source and before any copy, because a staging folder lies outside the repository
  // that the source may be a part of.
  const part = await findPartOfRepository(await realpath(source));
  // A folder that already lies in the apps folder and belongs to no app is registered in place,
  // even without `skipCopy`.
  if (request.skipCopy || (isInsideAppsFolder(source) && !owner)) {
    const commit = await ensureRepository(source, part);
    // From here to the end of the transaction nothing is awaited, so the name can't be taken in
    // between.
    assertNameIsFree(name);
    return db.transaction(() => store(source, commit));
  }
  const target = findAppPlace(name);
  await assertKeepsPackages(source, target.folder, { isMove: false });
  return withStagingFolder(target.parent, async (staging) => {
    await copyAppTree(source, staging, { ...request, part });
    const commit = await ensureRepository(staging, part);
    // placeFolder may call this again while another program holds the folder. Name and place are
    // therefore chosen anew on each try; the earlier `target` could be taken by then.
    return placeFolder(staging, () => {
      assertNameIsFree(name);
      const { folder } = findAppPlace(name);
      return { place: folder, store: () => store(folder, commit) };
    });
  });
}

function assertNameIsFree(name: string): void {
  if (isAppNameTaken(name)) throw conflictError("An app with this name already exists");
}

/** Returns the commit that the project stands at; a repository without commits has none. */
async function ensureRepository(
  path: string,
  part: PartOfRepository | null,
): Promise<string | null> {
  // An existing repository is kept as it is. A failure to start a new one is not caught and ends
  // the import, unlike the failures below, which are logged and leave the commit null.
  if (!existsSync(join(path, ".git"))) {
    if (part) await startRepositoryOfPart(path, part);
    const message = importedSubject;
    await gitService.initRepoWithInitialCommit({ path, message, isMadeHere: false });
  }
  try {
    const commit = await gitResolveRef({ path });
    await ensureBranch(path, commit);
    return commit;
  } catch (error) {
    log.error("Error getting git revision for imported app:", error);
    return null;
  }
}

/** Versions, sync and undo need a branch, and nothing in the app leads from a lone commit to one. */
async function ensureBranch(path: string, commit: string): Promise<void> {
  // Without a current branch the project stands at a lone commit. A merge or rebase may be the
  // cause, and switching branches would disturb it.
  if ((await gitCurrentBranch({ path })) !== null || isMergeOrRebaseInProgress({ path })) return;
  const hasMain = (await gitListLocalBranches({ path })).includes("main");
  const isMainHere = hasMain && (await gitResolveRef({ path, ref: "refs/heads/main" })) === commit;
  // For a commit 1a2b3c4d…: without a "main" that branch is created, a "main" at this commit is
  // checked out, and a "main" elsewhere stays untouched while "imported-1a2b3c4" is created.
  const branch = isMainHere || !hasMain ? "main" : `imported-${commit.slice(0, 7)}`;
  if (!isMainHere) await gitCreateBranch({ path, branch });
  await gitCheckout({ path, ref: branch });
}
