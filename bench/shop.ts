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
import { keptCopiesFolder } from "#host/apps/changes/kept-copies.ts";
import { recordChange } from "#host/apps/changes/record.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { db, messages } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { smallServer } from "#host/runner/test-support/small-server.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import type { TestHost } from "#testing/host.ts";

/** What a later host needs to find the app again. */
export interface ShopRecord {
  appId: number;
  chatId: number;
  firstVersion: string;
  isClean: boolean;
}

export type Shop = Awaited<ReturnType<typeof openShop>>;

const uncommittedTexts = ["text-uncommitted", "text-untracked"];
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

/** An app whose committed, uncommitted, untracked and ignored files each hold a text. */
export async function addShop(host: TestHost, isClean: boolean): Promise<ShopRecord> {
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
  const { id: appId } = app;
  const firstVersion = execSync(history, { cwd: app.folder, encoding: "utf8" }).trim();
  app.write({ "ignored/data.txt": "text-ignored", port: String(getAppPort(appId)) });

  const chatId = host.addChat(appId);
  const requestId = randomUUID();
  await recordChange({ folder: app.folder, record: requestId }, ["answered.txt"], async () =>
    app.write({ "answered.txt": answeredText }),
  );
  for (const role of ["user", "assistant"] as const)
    db.insert(messages).values({ chatId, role, content: "Answer", requestId }).run();

  if (isClean) commit(app, {});
  else app.write({ "later.txt": "text-uncommitted", "new.txt": "text-untracked" });
  return { appId, chatId, firstVersion, isClean };
}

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
    preview: await openPreview(window, appId),
    request: window.request.bind(window),
    async call(tool: AgentTool, input: object): Promise<void> {
      let hasFailed = false;
      const onToolCallFailed = () => void (hasFailed = true);
      const execute = createExecutor(tool, { ...options, onToolCallFailed }, 8000);
      const result = await execute(input, { toolCallId: "1" });
      if (hasFailed) throw new Error(String(result));
    },
  };
}

export const refuse = ({ kind, message }: { kind?: string; message?: string }) => {
  if (kind === "error") throw new Error(message);
};

/** What of the user's is missing or half done, given the texts that were written since. */
export async function findFaults(
  record: ShopRecord,
  written: readonly string[],
  { hasDiscarded, hasDeleted }: { hasDiscarded: boolean; hasDeleted: boolean },
): Promise<string[]> {
  const app = findApp(record.appId);
  if (!app) return hasDeleted ? [] : ["The app is gone"];
  const folder = resolveAppDirectory(app);
  const log = (...refs: string[]) => {
    const args = ["log", ...refs, "--patch", "--format=%s"];
    return execFileSync("git", args, { cwd: folder, encoding: "utf8", maxBuffer: Infinity });
  };
  const replaced = existsSync(keptCopiesFolder()) ? readTree(keptCopiesFolder()) : "";
  const everything = [readTree(folder), replaced, log("--all", "HEAD")].join("\n");
  // The user cannot look into what is kept for an undo; only a redo can.
  const undone = readTree(changesFolder("contents"));
  const uncommitted = record.isClean || hasDiscarded ? [] : uncommittedTexts;
  const texts = [...committedTexts, ...uncommitted, ...written];
  return [
    ...texts.filter((text) => !everything.includes(text)).map((text) => `${text} is lost`),
    ...(hasDiscarded || (everything + undone).includes(answeredText) ? [] : ["The answer is lost"]),
    ...(/^diff .*\.tmp/m.test(everything) ? ["An unfinished file is in the history"] : []),
  ];
}

/** Whether the user can simply go on, whatever has happened. */
export async function goOn(host: TestHost, record: ShopRecord): Promise<string[]> {
  const { appId } = record;
  if (!findApp(appId)) return [];
  try {
    const { preview, request } = await openShop(host, record);
    const { type } = preview.state;
    if (type === "recovery-required") refuse(await preview.run({ type: "RETRY_RETURN" }));
    if (type === "previewing") refuse(await preview.run({ type: "CLOSE" }));
    await request(appContracts.editAppFile, { appId, filePath: "last.txt", content: "last" });
    await request(gitContracts.commitChanges, { appId, message: "Last" });
    const { type: last } = preview.state;
    return last === "closed" || last === "browsing" ? [] : [`The preview stays "${last}"`];
  } catch (error) {
    return [`The user cannot go on: ${String(error)}`];
  }
}

/** Deletes all apps, and finds what is left of them. */
export async function deleteShops({ window }: TestHost): Promise<string[]> {
  const { apps } = await window.request(appContracts.listApps, undefined);
  for (const { id: appId } of apps) await window.request(appContracts.deleteApp, { appId });
  const left = existsSync(getAppsFolder()) ? readdirSync(getAppsFolder()) : [];
  return left.map(
    (name) =>
      `The folder ${name} belongs to no app: ${readdirSync(join(getAppsFolder(), name)).join()}`,
  );
}

function readTree(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/[\\/]\.git([\\/]|$)/.test(entry.parentPath))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"))
    .join("\n");
}
