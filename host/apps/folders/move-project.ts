import { cpSync, existsSync, statSync } from "node:fs";
import { lstat, mkdir, readdir, realpath } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { renamePath } from "#host/base/rename.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { gitFolderOf } from "#host/git/git-folder.ts";
import { runGit } from "#host/git/run.ts";
import { assertKeepsPackages } from "../files/workspace.ts";
import { linkProject } from "./copy-project.ts";
import { withLeftoverNote } from "./leftovers.ts";
import { assertHoldsOneProject } from "./remove-project.ts";
import {
  discardFolder,
  discardPackagesInBackground,
  placeFolder,
  withStagingFolder,
} from "./staging.ts";

const log = createLogger("app_handlers");

/**
 * Moves an app's folder and stores its new place. Until that is stored, the app is whole in its old
 * folder; from then on, in the new one.
 */
export async function moveProject({
  appId,
  from,
  to,
  stop,
  store,
}: {
  appId: number;
  from: string;
  to: string;
  /** Ends what runs in the folder. Where the app has to stay, it runs on. */
  stop(): Promise<unknown>;
  store(): void;
}): Promise<void> {
  const parent = dirname(to);
  await mkdir(parent, { recursive: true });
  if (isWithin(await realpath(from), await realpath(parent)))
    throw new Error("A folder can't be moved into itself.");
  await assertHoldsOneProject(from, appId);
  const isLink = (await lstat(from)).isSymbolicLink();
  if (!isLink) await assertKeepsPackages(from, to, { isMove: true });
  await stop();

  // The times of files are a little behind the clock.
  const startedAt = Date.now() - 1_000;
  await withLeftoverNote(from, async () => {
    await withStagingFolder(parent, (staging) =>
      withLeftoverNote(staging, async () => {
        await linkProject(from, staging);
        await placeFolder(staging, () => ({
          place: to,
          store() {
            takeLaterMissions(from, staging, startedAt);
            store();
          },
        }));
      }),
    );
    await repairWorktrees(from, to).catch(log.warn);
    // A linked folder keeps its content: only the link goes.
    if (!isLink) {
      await movePackages(from, to);
      await discardPackagesInBackground(from);
    }
    await discardFolder(from).catch((error: unknown) =>
      log.warn(`Error deleting old app directory ${from}:`, error),
    );
  });
}

/**
 * A repository and its further working trees know each other by their places. The user may have moved the folder
 * himself, and with it the one around all of them.
 */
export async function repairWorktrees(from: string, to: string): Promise<void> {
  const former = await realpath(from).catch(() => from);
  const present = await realpath(to);
  const movedAlong = (path: string) => resolve(present, relative(former, path));
  const noted = gitFolderOf(to);
  const repository = existsSync(noted) ? noted : movedAlong(noted);
  const readTree = async (folder: string) => (await readProjectText(folder, "gitdir"))?.trim();

  const worktrees = join(repository, "worktrees");
  if (existsSync(worktrees)) {
    const names = await readdir(worktrees);
    const trees = await Promise.all(names.map((name) => readTree(join(worktrees, name))));
    const moved = trees.flatMap((tree) => (tree ? movedAlong(dirname(tree)) : []));
    await runGit(["worktree", "repair", ...moved.filter((tree) => existsSync(tree))], to);
  }
  // Not by git, which we don't let use a repository that names another folder.
  if ((await readTree(repository)) !== join(former, ".git")) return;
  await writeProjectFile(repository, "gitdir", `${join(present, ".git")}\n`);
  if (repository !== noted) await writeProjectFile(to, ".git", `gitdir: ${repository}\n`);
}

/**
 * Without them, the next start would install all packages again. It still does after a move to another
 * disk, and on Windows, where they are linked to each other by their whole paths.
 */
async function movePackages(from: string, to: string): Promise<void> {
  if (process.platform === "win32") return;
  await renamePath(join(from, "node_modules"), join(to, "node_modules")).catch(() => {});
}

/**
 * The ledgers of missions are written at once, whoever holds the folder. Nothing can come between
 * this and the new place, so their last state goes along.
 */
function takeLaterMissions(from: string, to: string, startedAt: number): void {
  const missions = join(".morvint", "missions");
  if (!existsSync(join(from, missions))) return;
  const isLater = (source: string, target: string) => {
    const { mtimeMs, ino, dev } = statSync(source);
    const placed = statSync(target, { throwIfNoEntry: false });
    return mtimeMs >= startedAt && !(placed?.ino === ino && placed.dev === dev);
  };
  cpSync(join(from, missions), join(to, missions), {
    recursive: true,
    filter: (source, target) => statSync(source).isDirectory() || isLater(source, target),
  });
}
