import { appendFile, mkdir, readdir, realpath, rm } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { and, eq, isNull } from "drizzle-orm";
import { slugifyAppName } from "#bridge/shared/app-names.ts";
import {
  ErrorKind,
  errorMessage,
  preconditionError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { type AppRecord, chats, db } from "#host/core/database/index.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitListIgnoredFiles } from "#host/git/contents.ts";
import { gitService } from "#host/git/git-service.ts";
import { gitLog } from "#host/git/history.ts";
import type { KeepFiles } from "#host/git/put-back.ts";
import { toExcludeRule } from "#host/git/local-excludes.ts";
import { ensureRepoConfig } from "#host/git/repo-config.ts";
import { pathsFromStdin, readGit, runGitChecked } from "#host/git/run.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import { gitStageAll } from "#host/git/working-tree.ts";
import { assertHasCode, loadApp, updateApp } from "../app-records.ts";
import { replaceFiles } from "../changes/kept-files.ts";
import { copyDirectory } from "../files/copy-tree.ts";
import { ignoreAppDataFolders } from "../files/gitignore.ts";
import { assertHoldsOneProject } from "../folders/remove-project.ts";
import {
  discardFolder,
  placeFolder,
  replaceFolder,
  withStagingFolder,
} from "../folders/staging.ts";
import { allocateAppFolderName, resolveAppDirectory } from "../names.ts";
import { type AppOperationRequest, appOperationCoordinator } from "../operation-coordinator.ts";
import type { AppServices } from "../services.ts";
import { stopServer } from "../stop-server.ts";
import { copyTemplateIntoApp } from "./copy-template.ts";

const log = createLogger("template_handlers");

export interface TemplateRequest {
  appId: number;
  templateId: string;
  /** Gets the new commit as its first one, if it has none. */
  chatId?: number;
}

type Servers = Pick<AppServices, "servers">;

/** Replaces the files from an app's template by those of another one, and commits that. */
export async function applyAppTemplate(services: Servers, request: TemplateRequest) {
  const operation: AppOperationRequest = {
    appId: request.appId,
    operation: "apply-app-template",
    resources: ["app-path", "chat-content", "repository", "runtime"],
    refuseWhenRecording: "apply a template",
  };
  return appOperationCoordinator.run(operation, async () => {
    const app = loadApp(request.appId);
    assertHasCode(app, "filled from a template");
    // The blueprint of this chat came too late: the template would replace what has been built since.
    if (request.chatId !== undefined && !app.needsAppBlueprint)
      return { applied: false, needsRestart: false };
    const folder = resolveAppDirectory(app);
    await assertUnchanged(folder);
    await assertHoldsOneProject(folder, app.id);
    return refill(services, request, app, folder);
  });
}

async function assertUnchanged(folder: string): Promise<void> {
  if ((await listUncommittedPaths({ path: folder })).length === 0) return;
  throw preconditionError(
    "Cannot change templates after local modifications. Please commit or discard your changes first.",
  );
}

/** Builds the new state beside the old one, which stays until the new one is whole. */
async function refill(services: Servers, request: TemplateRequest, app: AppRecord, folder: string) {
  const { templateId, chatId } = request;
  const newFolder = planTemplateFolderSwap(app);
  // What a link leads to is replaced, not the link.
  const place = newFolder?.path ?? (await realpath(folder));

  return withStagingFolder(dirname(place), async (staging) => {
    // First: while a repository can't be reached, the app goes on running.
    await copyTemplateIntoApp({ fullAppPath: staging, templateId });
    // A new app mostly is what its template makes, and need not install its packages again.
    const unchanged = { applied: false, needsRestart: false };
    if (!(await commitTemplate(templateId, folder, staging))) return unchanged;
    const wasStopped = await stopServer(services, app.id, "applying a template");
    try {
      // Anew, since the app's data may have changed until now.
      const commit = await commitTemplate(templateId, folder, staging);
      if (commit === null) return { ...unchanged, needsRestart: wasStopped };
      const { warning } = await replaceFiles(folder, async ({ keepFiles }) => {
        await carryIgnoredFiles(folder, staging, keepFiles);
        // Fetching the template takes a while, in which other programs may have changed a file.
        await assertUnchanged(folder);
        if (newFolder) {
          const store = () => updateApp(app.id, { path: newFolder.name });
          await placeFolder(staging, () => ({ place, store }));
          await discardFolder(folder).catch((error: unknown) =>
            log.warn(`Failed to delete the old folder ${folder}:`, error),
          );
        } else {
          await replaceFolder(staging, place);
        }
      });
      if (chatId !== undefined) storeFirstCommit(chatId, app.id, commit);
      return { applied: true, needsRestart: true, warning };
    } catch (error) {
      throw wasStopped ? failureAfterStop(templateId, error) : error;
    }
  });
}

/** Returns the commit on top of the app's history, or null when it would change nothing. */
async function commitTemplate(templateId: string, folder: string, staging: string) {
  await copyKeptTemplateEntries({ fromPath: folder, toPath: staging });
  await ignoreAppDataFolders(staging);
  await ensureRepoConfig({ path: staging, isNew: true });
  await carryOwnFiles(folder, staging);
  const message = `Apply ${templateId} template`;
  return gitService.stageAllAndCommitIfChanged({ path: staging, message });
}

/**
 * What the user has added and committed, such as his prices and pictures, and what he has changed where
 * the template brings nothing new.
 */
async function carryOwnFiles(folder: string, staging: string): Promise<void> {
  const present = await listIndex(staging);
  await gitStageAll({ path: staging });
  const next = await listIndex(staging);
  const ofTemplates = await listFilesOfTemplates(staging);
  const isOwn = (file: string, oid: string) => !ofTemplates.has(`${oid} ${file}`);
  const carried = [...present].flatMap(([file, oid]) => {
    const replacement = next.get(file);
    return isOwn(file, oid) && !(replacement && isOwn(file, replacement)) ? file : [];
  });
  for (const file of carried) {
    await mkdir(dirname(join(staging, file)), { recursive: true });
    await copyDirectory(join(folder, file), join(staging, file));
  }
  // The template may ignore some of them.
  const add = ["--literal-pathspecs", "add", "--force", ...pathsFromStdin];
  await runGitChecked(add, staging, "Failed to stage files", { stdin: carried.join("\0") });
}

/** By file, the name of its content. */
async function listIndex(path: string): Promise<Map<string, string>> {
  const output = await readGit(["ls-files", "--stage", "-z"], path, "Failed to list files");
  const entries = output.matchAll(/\d+ (\w+) \d\t([^\0]+)\0/g);
  return new Map(Array.from(entries, ([, oid = "", file = ""]) => [file, oid]));
}

/** By content and name, what the template with which the app began, and each that followed, has brought. */
async function listFilesOfTemplates(path: string): Promise<Set<string>> {
  const history = await gitLog({ path });
  const versions = history.filter(
    ({ commit }, index) =>
      index === history.length - 1 || /^Apply \S+ template$/.test(commit.message.trim()),
  );
  const options = ["--root", "--no-commit-id", "--no-renames", "-r", "-z"];
  const changes = await mapConcurrently(versions, 4, ({ oid }) =>
    readGit(["diff-tree", ...options, oid], path, "Failed to read a version"),
  );
  const files = changes.join("").matchAll(/:\d+ \d+ \w+ (\w+) \w+\0([^\0]+)\0/g);
  return new Set(Array.from(files, ([, oid, file]) => `${oid} ${file}`));
}

/** The folder that an app moves to when its own isn't called like the app; null when it stays. */
function planTemplateFolderSwap(app: AppRecord): { name: string; path: string } | null {
  if (isAbsolute(app.path)) return null;
  const name = allocateAppFolderName(slugifyAppName(app.name), { excludeAppId: app.id });
  const path = resolveAppPath(name);
  return path.toLowerCase() === resolveAppPath(app.path).toLowerCase() ? null : { name, path };
}

/** Takes over the history, what the system stores in the app, and the environment. */
async function copyKeptTemplateEntries({
  fromPath,
  toPath,
}: {
  fromPath: string;
  toPath: string;
}): Promise<void> {
  const kept = (await readdir(fromPath)).filter(isKeptTemplateEntry);
  for (const name of kept) {
    const target = join(toPath, name);
    await rm(target, { recursive: true, force: true });
    await copyDirectory(join(fromPath, name), target);
  }
}

/** No commit has them, so they would be gone for good. One that the template brings is kept aside. */
async function carryIgnoredFiles(
  fromPath: string,
  toPath: string,
  keepFiles: KeepFiles,
): Promise<void> {
  const ignored = await gitListIgnoredFiles({ path: fromPath, entries: ["."] });
  for (const file of ignored.filter((path) => !isKeptTemplateEntry(path.split("/")[0]!))) {
    const target = join(toPath, file);
    if (await findEntry(target)) {
      await keepFiles([file]);
      continue;
    }
    await mkdir(dirname(target), { recursive: true });
    await copyDirectory(join(fromPath, file), target);
  }
  // The template need not ignore them.
  const visible = await listUncommittedPaths({ path: toPath });
  const rules = visible.map((path) => `${toExcludeRule(path)}\n`).join("");
  if (rules) await appendFile(join(toPath, ".git/info/exclude"), `\n${rules}`);
}

function isKeptTemplateEntry(name: string): boolean {
  return [".git", ".velkrinStudio", ".morvint"].includes(name) || name.startsWith(".env");
}

function storeFirstCommit(chatId: number, appId: number, initialCommitHash: string): void {
  const hasNone = and(
    eq(chats.id, chatId),
    eq(chats.appId, appId),
    isNull(chats.initialCommitHash),
  );
  db.update(chats).set({ initialCommitHash }).where(hasNone).run();
}

function failureAfterStop(templateId: string, error: unknown): VelkrinStudioError {
  const message = `Failed to apply template "${templateId}". The dev server was stopped before the failure and will need to be started manually. (${errorMessage(error)})`;
  return new VelkrinStudioError(message, ErrorKind.Unknown, { cause: error });
}
