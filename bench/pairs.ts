import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { planContracts } from "#bridge/contracts/plan.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { createExecutor } from "#host/agent/tool-set/executor.ts";
import type { AgentTool } from "#host/agent/tool-set/tool.ts";
import { executeCommandTool } from "#host/agent/tools/app/execute-command.ts";
import { copyFileTool } from "#host/agent/tools/files/copy-file.ts";
import { writeFileTool } from "#host/agent/tools/files/write-file.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { processFullResponseActions } from "#host/chat/applier/apply-response.ts";
import { addAnswer } from "#host/chat/test-support/answers.ts";
import { claimsOf, performGitHubOp } from "#host/github/ops/operations.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import { benchHost } from "./host.ts";
import type { Figure } from "./measure.ts";

/** PAIRS_MINUTES=60 for a long run; PAIRS="save,commit" for those operations alone. */
const minutes = Number(process.env.PAIRS_MINUTES ?? 10);
const chosen = process.env.PAIRS?.split(",");
const maxDelayMs = 200;
const patienceMs = 90_000;

type Shop = Awaited<ReturnType<typeof openShop>>;

/** Returns the texts that the user must find afterwards. A refusal throws. */
type Operation = (shop: Shop, token: string) => Promise<string[] | void>;

const operations: Record<string, Operation> = {
  save: ({ appId, request }, token) =>
    eachOf(token, (text) =>
      request(appContracts.editAppFile, { appId, filePath: `${text}.txt`, content: text }),
    ),
  async "save over"({ appId, request }, token) {
    await request(appContracts.editAppFile, { appId, filePath: "shared.txt", content: token });
  },
  async variable({ appId, request }, token) {
    await request(miscContracts.setAppEnvVars, { appId, envVars: [{ key: "KEY", value: token }] });
    return [token];
  },
  async move({ appId, request }, token) {
    const entries = [{ from: "moved.txt", to: `${token}/moved.txt` }];
    const { results } = await request(fileManagerContracts.movePaths, { appId, entries });
    for (const { error } of results) if (error) throw new Error(error);
  },
  async plan({ appId, chatId, request }, token) {
    await request(planContracts.createPlan, { appId, chatId, title: "Plan", content: token });
    return [token];
  },
  "agent writes": ({ call }, token) =>
    eachOf(token, (text) => call(writeFileTool, { file_path: `agent/${text}.txt`, content: text })),
  async "agent copies"({ call }, token) {
    await call(copyFileTool, { from: "committed.txt", to: `${token}.txt` });
  },
  async command({ call }, token) {
    const script = `sleep 0.2; echo ${token} > ${token}.txt`;
    await call(executeCommandTool, { command: "sh", args: ["-c", script] });
    return [token];
  },
  async answer({ chatId }, token) {
    const text = formatResponseTag("write", { path: `answer/${token}.txt` }, `\n${token}\n`);
    const { messageId } = addAnswer(chatId, text);
    const { error } = await processFullResponseActions(text, chatId, { messageId });
    if (error) throw new Error(error);
    return [token];
  },
  async commit({ appId, request }) {
    await request(gitContracts.commitChanges, { appId, message: "Commit" });
  },
  /** The user gives up what is not committed, so only the rest must be found. */
  async discard({ appId, request, texts }) {
    await request(gitContracts.discardChanges, { appId });
    for (const text of uncommittedTexts) texts.delete(text);
  },
  async preview({ preview, firstVersion }) {
    refuse(await preview.run({ type: "SELECT_VERSION", versionId: firstVersion }));
    refuse(await preview.run({ type: "CLOSE" }));
  },
  async restore({ preview, firstVersion }) {
    refuse(await preview.run({ type: "RESTORE", versionId: firstVersion }));
  },
  "switch branch": ({ appId }) => runGitOp(appId, "switch"),
  merge: ({ appId }) => runGitOp(appId, "merge"),
  async rename({ appId, request }, token) {
    await request(appContracts.renameApp, { appId, appName: token, appPath: token });
  },
  async duplicate({ appId, request }, token) {
    await request(appContracts.copyApp, { appId, newAppName: `copy ${token}`, withHistory: true });
  },
  async "new chat"({ appId, request }) {
    await request(chatContracts.createChat, { appId });
  },
};

/** An app has one list of variables and a chat has one plan, so the later one replaces the other. */
const single = new Set(["variable", "plan"]);

const uncommittedTexts = ["text-uncommitted", "text-untracked"];

/** Enough of them that some fall into the other operation. */
async function eachOf(token: string, write: (text: string) => Promise<unknown>): Promise<string[]> {
  const texts = Array.from({ length: 8 }, (_, n) => `${token}-${n}`);
  for (const text of texts) await write(text);
  return texts;
}

const refuse = ({ kind, message }: { kind?: string; message?: string }) => {
  if (kind === "error") throw new Error(message);
};

function runGitOp(appId: number, type: "switch" | "merge"): Promise<void> {
  return appOperationCoordinator.run(claimsOf(appId, type), () =>
    performGitHubOp(appId, { type, branch: "other" }),
  );
}

/** An app whose committed, uncommitted, untracked and ignored files each hold a text. */
async function openShop(isClean: boolean) {
  const host = await benchHost();
  // A window can watch only so many apps.
  const window = host.openWindow();
  const app = host.addApp({
    "committed.txt": "text-first",
    "shared.txt": "",
    "moved.txt": "text-moved",
    ".gitignore": ".env.local\nignored/\n.morvint/\n.velkrinStudio/\n",
  });
  const firstVersion = app.git("rev-parse", "HEAD");
  app.git("branch", "other");
  commit(app, { "committed.txt": "text-committed", "later.txt": "text-later" });
  app.write({ "ignored/data.txt": "text-ignored" });
  if (!isClean) app.write({ "later.txt": "text-uncommitted", "new.txt": "text-untracked" });
  const texts = ["first", "moved", "committed", "later", "ignored"].map((name) => `text-${name}`);
  const { id: appId, folder } = app;
  const chatId = host.addChat(appId);
  const options = {
    appId,
    chatId,
    chatMode: "local-agent",
    sender: undefined,
    agentToolConsents: { execute_command: "always" },
    prompt: "",
    inFolder: (work) => workInFolder(appId, "chat-turn", work),
    onFilesChanged() {},
  } satisfies Parameters<typeof createExecutor>[1];
  return {
    appId,
    chatId,
    folder,
    firstVersion,
    texts: new Set(isClean ? texts : [...texts, ...uncommittedTexts]),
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

/** Two operations on one app at the same time: nothing is lost, and nobody reports a false success. */
export async function benchmarkPairs(): Promise<Figure[]> {
  const names = Object.keys(operations).filter((name) => !chosen || chosen.includes(name));
  const refusals = new Map<string, number>();
  const faults: string[] = [];
  let runs = 0;
  for (const end = Date.now() + minutes * 60_000; Date.now() < end; runs++) {
    const pair = [pick(names), pick(names)] as const;
    const isReplaced = pair.includes("discard") || (pair[0] === pair[1] && single.has(pair[0]));
    const [isClean, delay] = [Math.random() < 0.5, Math.round(Math.random() * maxDelayMs)];
    const shop = await openShop(isClean);
    const run = async (name: string, pause: number): Promise<string[]> => {
      await wait(pause);
      const token = `token-${runs}-${pause === 0 ? "a" : "b"}`;
      try {
        return (await operations[name]!(shop, token)) ?? [];
      } catch (error) {
        const [reason = ""] = errorMessage(error).split("\n");
        const refusal = `${name}: ${reason.replaceAll(/token-[\w-]+|app-\d+|[0-9a-f]{40}/g, "X")}`;
        refusals.set(refusal, (refusals.get(refusal) ?? 0) + 1);
        return [];
      }
    };
    const results = await Promise.race([
      Promise.all([run(pair[0], 0), run(pair[1], delay + 1)]),
      wait(patienceMs, null),
    ]);
    const written = isReplaced ? [] : (results?.flat() ?? []);
    const found = results ? findFaults(shop, [...shop.texts, ...written]) : ["It hangs"];
    const what = `${pair.join(" + ")} after ${delay} ms, ${isClean ? "clean" : "with changes"}`;
    for (const fault of found) faults.push(`${what}: ${fault}`);
    if (found.length > 0) console.log(faults.slice(-found.length).join("\n"));
  }
  console.log("\nRefused:");
  for (const [refusal, count] of refusals) console.log(`${count}x ${refusal.slice(0, 300)}`);
  if (faults.length > 0) throw new Error(`${faults.length} faults in ${runs} runs`);
  return [{ what: "pairs of operations without a fault", ours: runs, unit: "runs" }];
}

const pick = (names: string[]) => names[Math.floor(Math.random() * names.length)]!;

function findFaults({ appId, folder: oldFolder }: Shop, texts: string[]): string[] {
  const folder = folderOfApp(appId);
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: folder, encoding: "utf8", maxBuffer: Infinity });
  const everything = [readTree(folder), git("log", "--all", "--patch", "--format=%s")].join("\n");
  const isGhost = oldFolder !== folder && existsSync(oldFolder);
  return [
    ...texts.filter((text) => !everything.includes(text)).map((text) => `${text} is lost`),
    ...(isGhost ? [`${basename(oldFolder)} is there again: ${readdirSync(oldFolder).join()}`] : []),
    ...(/^diff .*\.tmp/m.test(everything) ? ["An unfinished file is in the history"] : []),
    ...(existsSync(join(folder, ".git/index.lock")) ? ["The index is locked"] : []),
  ];
}

function readTree(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/[\\/]\.git([\\/]|$)/.test(entry.parentPath))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"))
    .join("\n");
}
