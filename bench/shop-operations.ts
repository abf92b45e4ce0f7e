/*
 * Holds the things that a user, an agent or a crash can do to an app, each under a name, so that
 * they can be run against each other. An operation gets the shop with its ids and helpers, and a
 * token that goes into the names or contents it writes. It reports a text through the callback
 * only after the write has succeeded, which makes that text a promise to be checked later.
 * Operations that promise nothing are there for their effect on the others.
 */
import { setTimeout as wait } from "node:timers/promises";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { planContracts } from "#bridge/contracts/plan.ts";
import type { GitHubOp } from "#bridge/shared/machines/github-ops.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { executeCommandTool } from "#host/agent/tools/app/execute-command.ts";
import { copyFileTool } from "#host/agent/tools/files/copy-file.ts";
import { writeFileTool } from "#host/agent/tools/files/write-file.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { processFullResponseActions } from "#host/chat/applier/apply-response.ts";
import { addAnswer } from "#host/chat/test-support/answers.ts";
import { claimsOf, performGitHubOp } from "#host/github/ops/operations.ts";
import { addAnswerOf, refuse, type Shop } from "./shop.ts";

/** Calls `written` with each text that the user must find afterwards. A refusal throws. */
type Operation = (
  shop: Shop,
  token: string,
  written: (text: string) => void,
) => Promise<unknown> | void;

/**
 * A new entry should reject when it is refused, and call the callback last. A text reported too
 * early would be looked for though it was never stored.
 */
export const operations: Record<string, Operation> = {
  save: ({ appId, request }, token, written) =>
    eachOf(token, written, (text) =>
      request(appContracts.editAppFile, { appId, filePath: `${text}.txt`, content: text }),
    ),
  "save over": ({ appId, request }, token) =>
    request(appContracts.editAppFile, { appId, filePath: "shared.txt", content: token }),
  // All calls set the same key, so a later token replaces an earlier one.
  async variable({ appId, request }, token, written) {
    const changes = [{ to: { key: "KEY", value: token } }];
    await request(miscContracts.changeAppEnvVars, { appId, changes });
    written(token);
  },
  async move({ appId, request }, token) {
    const entries = [{ from: "moved.txt", to: `${token}/moved.txt` }];
    const { results } = await request(fileManagerContracts.movePaths, { appId, entries });
    // Failed moves come back as entries in the results and don't reject the request, so they are
    // turned into an error here.
    for (const { error } of results) if (error) throw new Error(error);
  },
  async plan({ appId, chatId, request }, token, written) {
    await request(planContracts.createPlan, { appId, chatId, title: "Plan", content: token });
    written(token);
  },
  "agent writes": ({ call }, token, written) =>
    eachOf(token, written, (text) =>
      call(writeFileTool, { file_path: `agent/${text}.txt`, content: text }),
    ),
  "agent copies": ({ call }, token) =>
    call(copyFileTool, { from: "committed.txt", to: `${token}.txt` }),
  async command({ call }, token, written) {
    // The pause keeps the command running for a while before it writes, which gives another
    // operation time to start in between.
    const script = `sleep 0.2; echo ${token} > ${token}.txt`;
    await call(executeCommandTool, { command: "sh", args: ["-c", script] });
    written(token);
  },
  /** Changes files of all kinds, and is undone. */
  async "command anywhere"({ chatId, requestId, call, preview }, token, written) {
    // Deletes, renames and overwrites, with the pause in the middle, so another operation can meet
    // a folder that is half changed.
    const script = `rm -rf ignored new.txt; sleep 0.2; mv later.txt ${token}; echo ${token} > committed.txt`;
    await call(executeCommandTool, { command: "sh", args: ["-c", script] });
    const messageId = addAnswerOf(chatId, requestId);
    refuse(await preview.run({ type: "UNDO", chatId, messageId, overwrite: false }));
    // The undo takes the token away again, so the text promised here is a different one.
    written("text-ignored");
  },
  async answer({ chatId }, token, written) {
    const text = formatResponseTag("write", { path: `answer/${token}.txt` }, `\n${token}\n`);
    // The answer is stored before its actions are applied, because applying them needs the id of
    // the message.
    const { messageId } = addAnswer(chatId, text);
    const { error, updatedFiles } = await processFullResponseActions(text, chatId, { messageId });
    // A result without updated files counts as a failure even if it names no error; otherwise the
    // token would be promised without its file.
    if (!updatedFiles) throw new Error(error ?? "An undo has removed the answer before");
    written(token);
  },
  commit: ({ appId, request }) => request(gitContracts.commitChanges, { appId, message: "Commit" }),
  async discard({ appId, request }) {
    // The list is fixed here. A file that another operation changes after this request isn't part
    // of it.
    const files = await request(gitContracts.getUncommittedFiles, { appId });
    await request(gitContracts.discardChanges, { appId, files });
  },
  // Shows the first version and closes the preview again, so it is a visit and not a lasting
  // change like the restore below.
  async preview({ preview, firstVersion }) {
    refuse(await preview.run({ type: "SELECT_VERSION", versionId: firstVersion }));
    refuse(await preview.run({ type: "CLOSE" }));
  },
  async restore({ preview, firstVersion }) {
    refuse(await preview.run({ type: "RESTORE", versionId: firstVersion }));
  },
  // Undoes the last message and redoes it at once. The chat must have a message, or there is no id
  // to take.
  async undo({ chatId, preview, request }) {
    const { messages } = await request(chatContracts.getChat, chatId);
    const messageId = messages.at(-1)!.id;
    refuse(await preview.run({ type: "UNDO", chatId, messageId, overwrite: false }));
    refuse(await preview.run({ type: "REDO", chatId, overwrite: false }));
  },
  "switch branch": ({ appId }) => runGitOp(appId, { type: "switch", branch: "other" }),
  merge: ({ appId }) => runGitOp(appId, { type: "merge", branch: "other" }),
  async "merge and cancel"({ appId }) {
    // The merge is expected to stop at a conflict, so its error is dropped, and the next step
    // cancels what it left behind.
    await runGitOp(appId, { type: "merge", branch: "clash" }).catch(() => {});
    await runGitOp(appId, { type: "merge-abort" });
  },
  // Changes the name and the folder together, so operations running meanwhile may find the app's
  // path changed.
  rename: ({ appId, request }, token) =>
    request(appContracts.renameApp, { appId, appName: token, appPath: token }),
  duplicate: ({ appId, request }, token) =>
    request(appContracts.copyApp, { appId, newAppName: `copy ${token}`, withHistory: true }),
  "new chat": ({ appId, request }) => request(chatContracts.createChat, { appId }),
  start: ({ appId, request }) => request(appContracts.runApp, { appId }),
  delete: ({ appId, request }) => request(appContracts.deleteApp, { appId }),
  /** Git is a process of its own, and ends what it was doing. */
  kill: () => void process.kill(process.pid, "SIGKILL"),
  /** Git is in the host's process group. */
  "power cut": () => void process.kill(0, "SIGKILL"),
};

/** An app has one list of variables and a chat has one plan, so the later one replaces the other. */
export const single: ReadonlySet<string> = new Set(["variable", "plan", "command anywhere"]);

/** The others need versions or a server. */
export const forChatProjects: ReadonlySet<string> = new Set(
  "save,save over,move,agent writes,agent copies,command,command anywhere,answer,undo,new chat,delete,kill,power cut".split(
    ",",
  ),
);

/** Enough of them that some fall into the other operation. */
async function eachOf(
  token: string,
  written: (text: string) => void,
  write: (text: string) => Promise<unknown>,
): Promise<void> {
  // With the token "t" this writes "t-0" to "t-7", one after another, and each is promised by
  // itself. If one fails, those before it still have to be found.
  for (let n = 0; n < 8; n++) {
    const text = `${token}-${n}`;
    await write(text);
    written(text);
    // Gives other waiting work a turn between two writes, even if the write itself finished
    // quickly.
    await wait(0);
  }
}

/**
 * Calls the Git operation directly instead of through a request, so it has to take the claims for
 * this kind of operation from the coordinator itself.
 */
async function runGitOp(appId: number, op: GitHubOp): Promise<void> {
  await appOperationCoordinator.run(claimsOf(appId, op.type), () => performGitHubOp(appId, op));
}
