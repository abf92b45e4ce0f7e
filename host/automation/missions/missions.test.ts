/*
 * Exercises missions from the window's requests down to the ledger, tasks, cards and files, with a
 * scripted model in place of a real one. Replies are consumed in the order in which the workers
 * ask: the manager first, then the specialists, with extra replies for tool calls, sub-agents and
 * verdict questions. The helper launch creates a mission and returns functions that poll the
 * window's view until a state is reached. Replies have to be queued before the step that asks for
 * them. Several tests index or count model.requests, so an added request shifts those numbers.
 */
import { execFileSync } from "node:child_process";
import { existsSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import {
  missionContracts,
  type MissionStatus,
  type MissionView,
} from "#bridge/contracts/mission.ts";
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { taskContracts } from "#bridge/contracts/task.ts";
import {
  userInputContracts,
  userInputEvents,
  type UserInputRequest,
} from "#bridge/contracts/user-input.ts";
import { createMissionLedger } from "#host/agent/missions/ledger.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { createChatForApp } from "#host/chat/records/create-chat.ts";
import { updateChatRow } from "#host/chat/records/load-chat.ts";
import { db, messages } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { readForeignFile } from "#host/office/documents/test-support/office-files.ts";
import { forkChat, readForkPoint } from "#host/versions/operations/chat-fork.ts";
import { TestChat } from "#testing/chat.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { findTaskChat } from "../tasks/records.ts";
import { readMission, writeMission } from "./execute-mission.ts";
import { loadMissionTasks } from "./mission-tasks.ts";
import { recoverInProgressMissions, stopMissionRunners } from "./runners.ts";

const model = scriptModel();
const host = startTestHost();

/**
 * Accepted as a verdict when it stands on a line of its own; at the end of a sentence it leads to
 * another question.
 */
const passed = "VERDICT: passed";

/** A manager, a code steward and a sentinel. */
async function launch(projectId: number | null, fromChatId?: number) {
  // The wording of the objective chooses the specialists, so other words could change the team,
  // and with it the number of replies that a test must queue.
  const created = await host.window.request(missionContracts.createMission, {
    projectId,
    title: "Launch",
    objective: "Build a landing page app",
    fromChatId,
  });
  const ref = { projectId, slug: created.slug };
  const get = () => host.window.request(missionContracts.getMission, ref);
  // find returns the mission itself or undefined, so the wait goes on until the condition holds
  // and then resolves with the very state that met it.
  const until = (isReached: (mission: MissionView) => boolean) =>
    vi.waitUntil(async () => [await get()].find(isReached), { interval: 20 });
  return {
    created,
    ref,
    get,
    until,
    becomes: (status: MissionStatus) => until((mission) => mission.status === status),
    set: (status: MissionStatus) =>
      host.window.request(missionContracts.updateStatus, { ...ref, status }),
    // Sorted by id, which is the order of creation, so a card's index is that of its milestone
    // even after the card was moved.
    cards: async () =>
      (await host.window.request(plannerContracts.listTasks, {}))
        .filter(({ appId }) => appId === projectId)
        .toSorted((a, b) => a.id - b.id),
  };
}

const statuses = (items: { status: string }[]) => items.map(({ status }) => status);

test("a mission without project goes through its milestones where its workers reach the ledger", async () => {
  const report = { file_path: ".morvint/missions/launch/artifacts/qa/report.md", content: "Fine" };
  const built = `Built\nit\n\n**${passed}**`;
  // Five requests are scripted: the strategist's answer, his separate verdict, the steward's
  // answer, the sentinel's tool call and the sentinel's verdict. Index 2 below is therefore the
  // steward's brief.
  model.reply(`Planned. ${passed}`, passed, built, { tools: { write_file: report } }, passed);
  const mission = await launch(null);
  expect(mission.created.status).toBe("PLANNING");

  const done = await mission.becomes("DONE");
  // A pause that arrives after the end is ignored, so the finished mission stays finished.
  expect((await mission.set("PAUSED")).status).toBe("DONE");
  // The verdict line is cut from the steward's summary, and the sentinel said nothing but a
  // verdict, which leaves null.
  expect(done.milestones.map(({ botName, summary }) => `${botName}: ${summary}`)).toEqual([
    // The strategist's verdict was no line of its own, so it was asked for one.
    `Lead-Strategist: Planned. ${passed}`,
    "Code Steward: Built\nit",
    "QA Sentinel: null",
  ]);
  expect(done.history[0]).toContain("QA passed and all mission milestones are complete.");
  const brief = JSON.stringify(model.requests[2]);
  expect(brief).toContain("mission_slug='launch' and bot_name='Code Steward'");
  expect(brief).toContain(".morvint/missions/launch/consensus.md");
  expect(brief.match(/You are the Code Steward/g)).toHaveLength(1);
  expect(await mission.cards()).toMatchObject(
    ["high", "high", "medium"].map((priority) => ({ priority, status: "done" })),
  );
  // Missions without a project are listed for the default chat project as well, so both ids give
  // the same one.
  for (const projectId of [null, ensureDefaultChatProject().id]) {
    expect(await host.window.request(missionContracts.listMissions, { projectId })).toMatchObject([
      { projectId: null, artifactsCount: 1, latestChatId: done.chatRuns?.at(-1)?.chatId },
    ]);
  }
  await expect(host.window.request(missionContracts.startMission, mission.ref)).rejects.toThrow(
    "Mission 'launch' cannot start from DONE",
  );

  const read = (relativePath: string) =>
    host.window.request(missionContracts.readArtifact, { ...mission.ref, relativePath });
  expect(await read("qa/report.md")).toMatchObject({ content: "Fine", extension: ".md" });
  // The sibling folder shares the beginning of the name "artifacts", so a mere comparison of path
  // prefixes would let it through. The .docx holds no readable document and gives null content
  // instead of an error.
  writeFiles(done.missionDirPath, { "artifacts-old/secret": "", "artifacts/a.docx": "PK\0\u0003" });
  expect(await read("a.docx")).toMatchObject({ content: null });
  const contract = join(done.missionDirPath, "artifacts/contract.docx");
  writeFileSync(contract, await readForeignFile("contract.docx"));
  expect((await read("contract.docx")).content).toContain("vertreten durch");
  symlinkSync("../consensus.md", join(done.missionDirPath, "artifacts/link"));
  // A parent path, a sibling, an absolute path, a link that leads out and a directory all get the
  // same answer as a file that does not exist.
  for (const path of ["../consensus.md", "../artifacts-old/secret", "/etc/hosts", "link", "qa"])
    await expect(read(path)).rejects.toThrow("Artifact not found");

  // A reopened card takes the mission's end back, and the user can start it.
  const [card] = await mission.cards();
  await host.window.request(plannerContracts.moveTask, {
    taskId: card!.id,
    status: "backlog",
    position: 0,
  });
  expect(await mission.get()).toMatchObject({
    status: "PAUSED",
    milestones: [{ status: "todo" }, { status: "done" }, { status: "done" }],
  });
  await mission.set("ABORTED");
});

test("a failed turn blocks the mission at its milestone, and a start takes it up there", async () => {
  model.fail(401, "The key is wrong");
  const mission = await launch(host.addApp().id);
  const blocked = await mission.becomes("BLOCKED");
  expect(blocked.lastError).toContain("The key is wrong");
  expect(statuses(blocked.milestones)).toEqual(["in_progress", "todo", "todo"]);

  // Three replies must do for two starts: with the failed request that makes four, so the second
  // start may not bring a second run.
  model.reply(passed, passed, passed);
  await host.window.request(missionContracts.startMission, mission.ref);
  await host.window.request(missionContracts.startMission, mission.ref);
  const done = await mission.becomes("DONE");
  expect(done.lastError).toBeNull();
  expect(model.requests).toHaveLength(4);
  // The retry goes on in the chat of the failed turn, so three runs are listed, not four.
  expect(statuses(done.chatRuns ?? [])).toEqual(Array(3).fill("completed"));
  const page = { page: 1, pageSize: 9 };
  expect(await host.window.request(taskContracts.listTasks, page)).toMatchObject({ totalCount: 0 });
});

// Reasons may contain markup, full-width punctuation and other scripts. In the third case the
// first answer brings the question for a verdict, and "12 of 15 passed" is none although it
// contains the word.
test.each([
  [["All links work.\n## VERDICT: failed, the pack has *no* map"], "the pack has *no* map"],
  [["VERDICT：❌ failed，测试没有通过"], "测试没有通过"],
  [
    ["I cannot tell.", "VERDICT: 12 of 15 passed"],
    "The answer does not say whether the work passed.",
  ],
])("a milestone that ends with %j stops the mission", async (answers, reason) => {
  model.reply(...answers);
  const mission = await launch(host.addApp().id);
  const blocked = await mission.becomes("BLOCKED");
  expect(blocked.lastError).toBe(`Lead-Strategist: ${reason}`);
  expect(statuses(blocked.milestones)).toEqual(["in_progress", "todo", "todo"]);
  // runMilestone puts the worker's name before the error, while the task's result keeps the bare
  // reason.
  expect(blocked.milestones[0]?.summary).toBe(reason);
  expect(blocked.chatRuns).toMatchObject([{ status: "failed" }]);
});

test("a mission without workers, as in a copied project, says so instead of staying in progress", async () => {
  const { id: projectId, folder } = host.addApp();
  const milestones = [{ id: "", title: "Plan", status: "todo" as const }];
  // The ledger is made without createMission, so no tasks exist. The loop in executeMission has
  // nothing to run and comes straight to the check for open milestones.
  createMissionLedger(folder, { title: "Go", objective: "Go", milestones, teamRoster: [] });
  const ref = { projectId, slug: "go" };
  // Set in the ledger alone, with no runner behind it, which is why the view shows PAUSED.
  writeMission(ref, { status: "IN PROGRESS" });
  const seen = { status: "PAUSED" };
  expect(await host.window.request(missionContracts.getMission, ref)).toMatchObject(seen);
  expect(await host.window.request(missionContracts.listMissions, ref)).toMatchObject([seen]);
  await host.window.request(missionContracts.startMission, ref);
  await vi.waitUntil(() => readMission(ref).status === "BLOCKED");
  expect(readMission(ref).lastError).toBe(
    "The milestone 'Plan' is still open, and nobody works on it.",
  );
});

test("a word without end in a ledger, as in a stranger's project, does not reach the window whole", async () => {
  const { id: projectId, folder } = host.addApp();
  const objective = "w".repeat(1_000_000);
  createMissionLedger(folder, { title: "Go", objective, milestones: [], teamRoster: [] });
  const mission = await host.window.request(missionContracts.getMission, { projectId, slug: "go" });
  const [listed] = await host.window.request(missionContracts.listMissions, { projectId });
  // The detailed and the listed mission must both cut the million characters to less than a tenth.
  for (const shown of [mission, listed]) expect(shown?.objective.length).toBeLessThan(100_000);
});

test("a mission names the chat where a consent waits, and is not done when that is declined", async () => {
  // The model claims success after the declined command, but the refusal outweighs the verdict, so
  // the milestone stays in progress.
  model.reply({ tools: { execute_command: { command: "touch", args: ["ran"] } } }, passed);
  const mission = await launch(host.addApp().id);
  // Waits for the request rather than a status: the call is held in the middle of the worker's
  // turn, and the event names its chat.
  const asked = await vi.waitUntil(() =>
    (host.window.received(userInputEvents.requested.channel) as UserInputRequest[]).at(-1),
  );
  expect(await mission.get()).toMatchObject({ activeChatId: asked.chatId });
  const response = { kind: "agent-consent", decision: "decline" } as const;
  await host.window.request(userInputContracts.respond, { requestId: asked.requestId, response });
  const blocked = await mission.becomes("BLOCKED");
  expect(blocked.lastError).toContain("execute_command was declined");
  expect(statuses(blocked.milestones)).toEqual(["in_progress", "todo", "todo"]);
});

test("after a pause or a quit, a worker goes on with what it has done, and does nothing twice", async () => {
  const prices = { file_path: "prices.csv", content: "110" };
  // The first request writes the file and the second hangs on an open stream, so the pause falls
  // into a turn that already has one finished tool call.
  model.stream().endWithToolCall("write_file", prices);
  const first = model.stream("Thinking");
  const mission = await launch(host.addApp().id);
  await first.requested;

  const second = model.stream("Thinking again");
  await Promise.all([mission.set("PAUSED"), mission.set("IN PROGRESS")]);
  await second.requested;
  expect(statuses(await mission.cards())).toEqual(["in_progress", "todo", "todo"]);

  // Stopping the runners as a quit does leaves IN PROGRESS in the ledger, and the recovery below
  // takes the mission up from there.
  await stopMissionRunners("all");
  expect((await mission.get()).status).toBe("IN PROGRESS");
  model.reply(passed, passed, passed);
  recoverInProgressMissions();
  await mission.becomes("DONE");
  expect(model.requests).toHaveLength(6);
  // Requests 0 to 3 belong to the strategist: tool call, first stream, restart after the pause,
  // restart after the quit. The last two are the other workers', who see neither the written
  // file's result nor the notice of a resumed turn.
  const hasSeen = (text: string) =>
    model.requests.map((request) => JSON.stringify(request).includes(text));
  expect(hasSeen("Wrote prices.csv")).toEqual([false, true, true, true, false, false]);
  expect(hasSeen("YOU HAVE BEGUN")).toEqual([false, false, true, true, false, false]);
});

test("a decision whose call is gone, as after a crash, stops the mission or takes it up", async () => {
  model.fail(401, "Gone");
  const mission = await launch(host.addApp().id);
  await mission.becomes("BLOCKED");
  // Writes a pending approval straight into the ledger, so no call waits for it and the decision
  // goes through decideLostApproval.
  const decide = (approvalId: string, decision: "approved" | "rejected") => {
    const command = 'execute_command({"command":"git push nowhere"})';
    const asked = { requestingBot: "Ada", tool: "execute_command", actionCategory: "git_push" };
    writeMission(mission.ref, {
      approvalsPending: [{ ...asked, id: approvalId, summary: "Push", status: "pending", command }],
    });
    const input = { ...mission.ref, approvalId, decision };
    return host.window.request(missionContracts.approveAction, input);
  };
  expect(await decide("first", "rejected")).toMatchObject({
    status: "BLOCKED",
    lastError: expect.stringContaining("declined"),
  });

  const worker = { description: "Ship", role: "executor", mission_slug: "launch" };
  const push = { execute_command: { command: "git", args: ["push", "nowhere"] } };
  // In order: the manager spawns a sub-agent, which tries the push and answers "Tried", then the
  // manager gives a verdict. The push matches the approved command, though the ledger has it as
  // one string and the call as a command with arguments.
  model.reply({ tools: { spawn_subagent: worker } }, { tools: push }, "Tried", passed);
  model.reply(passed, passed);
  expect((await decide("second", "approved")).status).toBe("IN PROGRESS");
  // The very call that was approved runs without another question.
  expect((await mission.becomes("DONE")).approvalsPending).toHaveLength(1);
});

test("a worker's own call is held like those of its sub-agents, and its chat asks, too; a note sends nothing", async () => {
  const app = host.addApp({ "a.txt": "" });
  // Writing the word "webhook" into a file is not held; the single approval below comes from the
  // deletion.
  const note = { file_path: "b.txt", content: "Test the webhook" };
  model.reply({ tools: { write_file: note } }, { tools: { delete_file: { file_path: "a.txt" } } });
  model.reply(passed, passed, passed);
  const mission = await launch(app.id);
  const { approvalsPending } = await mission.becomes("BLOCKED");
  expect(approvalsPending).toMatchObject([
    { summary: "Lead-Strategist requested destructive_fs." },
  ]);
  expect(existsSync(join(app.folder, "a.txt"))).toBe(true);
  // The same approval is also offered as a question in the chat, and deciding it through the
  // mission must clear that question.
  const getPending = () => host.window.request(userInputContracts.getPending, undefined);
  const [asked] = (await getPending()).map(({ descriptor }) => descriptor);
  if (asked?.kind !== "mission-approval") throw new Error("The chat does not ask.");
  const { projectId, missionSlug: slug, approval } = asked;
  const decision = { projectId, slug, approvalId: approval.id, decision: "approved" } as const;
  await host.window.request(missionContracts.approveAction, decision);
  expect(await getPending()).toEqual([]);
  await mission.becomes("DONE");
  expect(existsSync(join(app.folder, "a.txt"))).toBe(false);
});

describe("the push of a mission's sub-agent", () => {
  // Brings a mission to the point where the sub-agent's push waits for a decision. The remote is a
  // bare repository on disk, so the branch file in it shows whether the push has really run.
  async function holdPush() {
    const app = host.addApp();
    const remote = join(host.home, `remote-${app.id}.git`);
    execFileSync("git", ["init", "--quiet", "--bare", remote]);
    const worker = { description: "Ship", role: "executor", bot_name: "Ada" };
    model.reply(
      { tools: { spawn_subagent: worker } },
      { tools: { execute_command: { command: "git", args: ["push", remote, "main"] } } },
    );
    const mission = await launch(app.id);
    const [approval] = (await mission.becomes("BLOCKED")).approvalsPending;
    expect(approval).toMatchObject({ summary: "Ada requested git_push.", status: "pending" });
    const isPushed = () => existsSync(join(remote, "refs/heads/main"));
    expect(isPushed()).toBe(false);
    const decide = (decision: "approved" | "rejected") =>
      host.window.request(missionContracts.approveAction, {
        ...mission.ref,
        approvalId: approval!.id,
        decision,
        feedback: "Not yet",
      });
    return { mission, decide, isPushed, remote };
  }

  test.each(["runs the worker", "writes in his chat", "writes in a fork", "writes in a new chat"])(
    "is held as well when the user %s",
    async (way) => {
      // A general consent to the command must not release the push: the mission's hold applies
      // besides it.
      writeSettings({ agentToolConsents: { execute_command: "always" } });
      const { mission, decide, isPushed, remote } = await holdPush();
      model.reply("Not shipped", passed);
      await decide("rejected");
      // The error marks the end of the rejected attempt; replies queued earlier could be taken by
      // that attempt.
      await mission.until(({ lastError }) => lastError !== null);
      model.reply(
        { tools: { spawn_subagent: { description: "Ship", role: "executor" } } },
        { tools: { execute_command: { command: "git", args: ["push", remote, "main"] } } },
      );
      const { projectId, slug } = mission.ref;
      const worker = loadMissionTasks(projectId, slug).get("milestone-1");
      let chatId = findTaskChat(worker!.id)!;
      // A fork needs a message to start from, so one is inserted into the worker's chat.
      if (way.includes("fork")) {
        const question = { chatId, role: "user", content: "Why?" } as const;
        const { id: messageId } = db.insert(messages).values(question).returning().get();
        chatId = await forkChat(readForkPoint({ appId: projectId!, chatId, messageId }), null);
      }
      if (way.includes("new"))
        chatId = await createChatForApp({ appId: projectId!, fromChatId: chatId });
      const chat = await TestChat.open(host.window, chatId);
      await (way === "runs the worker"
        ? host.window.request(taskContracts.runTaskNow, worker!.id)
        : chat.submit("Ship it"));
      // One is the rejected request and the other the new one, so the earlier decision did not
      // settle the new push.
      await mission.until(({ approvalsPending }) => approvalsPending.length === 2);
      expect(isPushed()).toBe(false);
      // The new push still waits for a decision, so the turn would not end by itself.
      await chat.cancel();
    },
  );

  test("runs once it is approved, without a second question", async () => {
    const { mission, decide, isPushed } = await holdPush();
    // The sub-agent answers "Shipped" after the push, then the manager and the two specialists
    // give their verdicts.
    model.reply("Shipped", passed, passed, passed);
    await decide("approved");
    await mission.becomes("DONE");
    expect(isPushed()).toBe(true);
  });

  test("does not run when it is rejected, and its milestone is not done", async () => {
    const { mission, decide, isPushed } = await holdPush();
    model.reply("Not shipped", passed);
    await decide("rejected");
    const { milestones } = await mission.until(({ lastError }) => lastError !== null);
    expect(statuses(milestones)).toEqual(["in_progress", "todo", "todo"]);
    expect(isPushed()).toBe(false);
    // Request 0 is the manager's, 1 the sub-agent's, and 2 the sub-agent's next one, which carries
    // the refusal with the user's feedback.
    expect(JSON.stringify(model.requests[2])).toContain("BLOCKED: Not yet");
  });

  test("never runs after an abort", async () => {
    const { mission, decide, isPushed } = await holdPush();
    await mission.set("ABORTED");
    const aborted = await mission.until(
      ({ milestones }) => milestones[0]?.summary === "Mission aborted",
    );
    expect(statuses(aborted.approvalsPending)).toEqual(["rejected"]);
    // The abort has already rejected the entry, so the late approval changes nothing and returns
    // the aborted mission.
    expect((await decide("approved")).status).toBe("ABORTED");
    expect(isPushed()).toBe(false);
  });
});

test.each(["lmstudio", "auto"])(
  "a mission begun with a model of %s keeps the one that the user chooses in its chat",
  async (provider) => {
    const modelSelection = { provider, name: provider, effortLevel: "medium" } as const;
    const chosen = { provider: "lmstudio", name: "chosen", effortLevel: "medium" } as const;
    const app = host.addApp();
    model.reply("VERDICT: failed, too hard");
    const mission = await launch(app.id, host.addChat(app.id, { modelSelection }));
    const { chatRuns = [] } = await mission.becomes("BLOCKED");
    updateChatRow(chatRuns[0]!.chatId, { modelSelection: chosen });
    model.reply("VERDICT: failed, too hard");
    await host.window.request(missionContracts.startMission, mission.ref);
    await vi.waitUntil(() => model.requests.length === 2);
    await mission.becomes("BLOCKED");
    const first = provider === "auto" ? "scripted" : provider;
    // The first turn takes the model of the chat where the mission began, with "auto" resolved to
    // the scripted one. The retry takes the choice made since then in the worker's own chat.
    expect(model.requests).toMatchObject([{ model: first }, { model: "chosen" }]);
  },
);
