/*
 * Builds an app whose files hold known texts, lets agent tools and window requests work on it, and
 * reports which texts can no longer be found. `addShop` returns a record of plain values, and
 * `openShop`, `findFaults` and `goOn` find the app again by the ids in it, so they need no object
 * from the setting up. `findFaults` looks for the texts anywhere in the app's folder, the kept
 * files and the Git log, not in particular files. `deleteShops` belongs at the end, since it
 * deletes every app that the host lists.
 */
import { execFileSync, execSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { createExecutor } from "#host/agent/tool-set/executor.ts";
import type { AgentTool } from "#host/agent/tool-set/tool.ts";
import { findApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { changesFolder } from "#host/apps/changes/contents.ts";
import { keptFilesFolder } from "#host/apps/changes/kept-files.ts";
import { recordChange } from "#host/apps/changes/record.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { db, messages } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { openPreview } from "#host/versions/test-support/test-preview.ts";
import { writeFiles } from "#testing/files.ts";
import type { TestHost } from "#testing/host.ts";
import { commitAll } from "#testing/repository.ts";

const kinds = ["clean", "changed", "chat project"] as const;

/** What a later host needs to find the app again. */
export interface ShopRecord {
  appId: number;
  chatId: number;
  /** Whether it has uncommitted changes. A chat project has no versions. */
  kind: (typeof kinds)[number];
  /**
   * For code, the hash that HEAD had before the commits "Clash" and "Later".
   */
  firstVersion: string;
}

export type Shop = Awaited<ReturnType<typeof openShop>>;

/**
 * Written by `addShop` unless the kind is "clean", so `findFaults` has to leave them out for that
 * kind.
 */
const uncommittedTexts = ["text-uncommitted", "text-untracked"];
/**
 * These are there for each kind. In code, "text-first" is overwritten by a later commit and
 * "text-ignored" is in no commit, so the search has to cover both the log and the folder.
 */
const committedTexts = ["first", "moved", "committed", "later", "ignored"].map(
  (name) => `text-${name}`,
);
/** An undo takes it out of the files, and a redo can bring it back. */
const answeredText = "text-answered";

/** Prints the first version. In one shell, since the setting up takes longer than what is tried. */
const history = `
  git rev-parse HEAD && git branch other && git checkout --quiet -b clash
  printf text-clash > committed.txt && git commit --quiet --all -m Clash && git checkout --quiet main
  printf text-committed > committed.txt && printf text-later > later.txt
  git add --all && git commit --quiet -m Later
`;

/** A project whose committed, uncommitted, untracked and ignored files each hold a text. */
export async function addShop(host: TestHost): Promise<ShopRecord> {
  // The product is at least 0 and below 3, so the index is 0, 1 or 2 and the assertion holds. The
  // choice goes into the record because the later checks depend on it.
  const kind = kinds[Math.floor(Math.random() * kinds.length)]!;
  // Both ways of adding return `id`, `folder` and `write`, so the steps below are the same for
  // code and documents.
  const { firstVersion, ...app } =
    kind === "chat project" ? await addDocuments(host) : addCode(host);
  const chatId = host.addChat(app.id);
  const requestId = randomUUID();
  // The write runs inside `recordChange`, under the id that the two messages below get too. That
  // shared id ties the change of the file to the turn.
  await recordChange({ folder: app.folder, record: requestId }, ["answered.txt"], async () =>
    app.write({ "answered.txt": answeredText }),
  );
  addAnswerOf(chatId, requestId);

  // "clean" commits the answer as well. The other kinds leave it uncommitted and overwrite
  // `later.txt`; "text-later" is still in the log of code, and in `committed.txt` of a chat
  // project.
  if (kind === "clean") commitAll(app.folder, "Answered");
  else app.write({ "later.txt": "text-uncommitted", "new.txt": "text-untracked" });
  return { appId: app.id, chatId, firstVersion, kind };
}

function addCode(host: TestHost) {
  // In `.gitignore` the last pattern that matches wins, so `!server.cjs` has to follow `server.*`
  // to keep the server tracked.
  const app = host.addApp(
    {
      "committed.txt": "text-first",
      "shared.txt": "",
      "moved.txt": "text-moved",
      "server.cjs": smallServer("Shop"),
      ".gitignore":
        ".env.local\nignored/\n.morvint/\n.velkrinStudio/\nport\nserver.*\n!server.cjs\n",
    },
    { installCommand: "true", startCommand: "node server.cjs $(cat port)" },
  );
  // Only `git rev-parse` prints here, so the trimmed output is the hash alone. "Clash" and "Later"
  // change `committed.txt` from the same parent, so merging `clash` into `main` gives a conflict.
  const firstVersion = execSync(history, { cwd: app.folder, encoding: "utf8" }).trim();
  // The port depends on the app's id, so it can be written only once the app exists. The start
  // command reads it from this file, which has to be there before the app starts.
  app.write({ "ignored/data.txt": "text-ignored", port: String(getAppPort(app.id)) });
  return { ...app, firstVersion };
}

async function addDocuments({ window }: TestHost) {
  const input = { name: "Documents" };
  const { appId: id } = await window.request(appContracts.createChatProject, input);
  const folder = resolveAppDirectory(findApp(id)!);
  const write = (files: Record<string, string>) => writeFiles(folder, files);
  // Without commits, no older content is kept in a log, so one file holds the three texts that
  // code spreads over its history.
  write({
    "committed.txt": "text-first text-committed text-later",
    "shared.txt": "",
    "moved.txt": "text-moved",
    "ignored/data.txt": "text-ignored",
  });
  return { id, folder, write, firstVersion: "" };
}

/** The messages of a turn whose changes have this record. */
export function addAnswerOf(chatId: number, requestId: string): number {
  const add = (role: "user" | "assistant") =>
    db.insert(messages).values({ chatId, role, content: "Answer", requestId }).returning().get();
  // The question is inserted before the answer, as in a real turn. The caller gets the id of the
  // answer.
  add("user");
  return add("assistant").id;
}

/**
 * Each call opens a window and a preview of its own and draws a new request id. All tool calls of
 * one shop share that id and the same `KnownFiles`, as the calls of a single turn would.
 */
export async function openShop(host: TestHost, record: ShopRecord) {
  // A window can watch only so many apps.
  const window = host.openWindow();
  const { appId, chatId } = record;
  const options = {
    appId,
    chatId,
    requestId: randomUUID(),
    knownFiles: new KnownFiles(),
    chatMode: "local-agent",
    sender: undefined,
    readConsents: () => ({ execute_command: "always" as const }),
    prompt: "",
    inFolder: (work) => workInFolder(appId, "chat-turn", work),
    onFilesChanged() {},
  } satisfies Parameters<typeof createExecutor>[1];
  return {
    ...record,
    requestId: options.requestId,
    preview: await openPreview(window, appId),
    request: window.request.bind(window),
    // Rejects if the tool has failed. The executor reports a failure through a callback, so the
    // flag turns it into an error, with the result as its message.
    async call(tool: AgentTool, input: object): Promise<void> {
      let hasFailed = false;
      const onToolCallFailed = () => void (hasFailed = true);
      // The executor is made anew for each call, so that its callback sets the flag of this call
      // and not that of an earlier one.
      const execute = createExecutor(tool, { ...options, onToolCallFailed }, 8000);
      const result = await execute(input, { toolCallId: "1" });
      if (hasFailed) throw new Error(String(result));
    },
  };
}

/**
 * Turns a returned error into a thrown one; other results pass silently.
 */
export const refuse = ({ kind, message }: { kind?: string; message?: string }) => {
  if (kind === "error") throw new Error(message);
};

/** What of the user's is missing or half done, given the texts that were written since. */
export async function findFaults(
  record: ShopRecord,
  written: readonly string[],
  { hasDiscarded, hasDeleted, hasCommanded }: Record<`has${string}`, boolean>,
): Promise<string[]> {
  const app = findApp(record.appId);
  // A missing app is a fault only if nobody deleted it. Its texts went with it, so the search ends
  // here either way.
  if (!app) return hasDeleted ? [] : ["The app is gone"];
  const folder = resolveAppDirectory(app);
  const log = (...refs: string[]) => {
    if (record.kind === "chat project") return "";
    const args = ["log", ...refs, "--patch", "--format=%s"];
    // The patches hold removed lines too, which is how overwritten texts are found. Without
    // `maxBuffer`, Node would throw once the output exceeds its default limit.
    return execFileSync("git", args, { cwd: folder, encoding: "utf8", maxBuffer: Infinity });
  };
  // `readTree` throws for a folder that does not exist, hence the check.
  const replaced = existsSync(keptFilesFolder()) ? readTree(keptFilesFolder()) : "";
  const everything = [readTree(folder), replaced, log("--all", "HEAD")].join("\n");
  // The user cannot look into what is kept for an undo; only a redo can.
  const undone = readTree(changesFolder("contents"));
  const uncommitted = record.kind === "clean" || hasDiscarded ? [] : uncommittedTexts;
  const first = [...committedTexts, ...uncommitted];
  // What a command has deleted is there again after an undo.
  const places = hasCommanded ? everything + undone : everything;
  // For the kind "changed" with nothing discarded, seven first texts are sought; for "clean",
  // five. The texts written since have to be in `everything`, even after a command: a copy kept
  // for an undo does not count for them.
  const lost = [
    ...first.filter((text) => !places.includes(text)),
    ...written.filter((text) => !everything.includes(text)),
  ];
  // A patch names its file in a line such as `diff --git a/x.tmp b/x.tmp`, and the `m` flag lets
  // `^` match at the start of each line.
  return [
    ...lost.map((text) => `${text} is lost`),
    ...(hasDiscarded || (everything + undone).includes(answeredText) ? [] : ["The answer is lost"]),
    ...(/^diff .*\.tmp/m.test(everything) ? ["An unfinished file is in the history"] : []),
  ];
}

/** Whether the user can simply go on, whatever has happened. */
export async function goOn(host: TestHost, record: ShopRecord): Promise<string[]> {
  const { appId, kind } = record;
  if (!findApp(appId)) return [];
  try {
    const { preview, request } = await openShop(host, record);
    // A copy from before the commands, so at most one of the two branches runs. The state is read
    // afresh at the end, after the edit.
    const { type } = preview.state;
    if (type === "recovery-required") refuse(await preview.run({ type: "RETRY_RETURN" }));
    if (type === "previewing") refuse(await preview.run({ type: "CLOSE" }));
    await request(appContracts.editAppFile, { appId, filePath: "last.txt", content: "last" });
    if (kind !== "chat project")
      await request(gitContracts.commitChanges, { appId, message: "Last" });
    const { type: last } = preview.state;
    return last === "closed" || last === "browsing" ? [] : [`The preview stays "${last}"`];
  } catch (error) {
    // Whatever was thrown above, also by `refuse`, becomes a fault in the list, so the caller can
    // go on with its other checks.
    return [`The user cannot go on: ${String(error)}`];
  }
}

/** Deletes all apps, and finds what is left of them. */
export async function deleteShops({ window }: TestHost): Promise<string[]> {
  const { apps } = await window.request(appContracts.listApps, undefined);
  for (const { id: appId } of apps) await window.request(appContracts.deleteApp, { appId });
  // Read only after the last deletion, so each folder still listed is a leftover.
  const left = existsSync(getAppsFolder()) ? readdirSync(getAppsFolder()) : [];
  return left.map(
    (name) =>
      `The folder ${name} belongs to no app: ${readdirSync(join(getAppsFolder(), name)).join()}`,
  );
}

/**
 * Skips what is inside `.git`, whose objects are compressed; `log` reads them instead. The pattern
 * matches `/app/.git` and `/app/.git/refs` but not `/app/.github`. Symbolic links are not followed
 * to their files, since `isFile` is false for them.
 */
function readTree(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/[\\/]\.git([\\/]|$)/.test(entry.parentPath))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"))
    .join("\n");
}
