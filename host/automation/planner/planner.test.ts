/*
 * Tests the planner from its three sides: the requests of a window, the tools that an agent calls
 * in a test turn, and direct calls of the card functions. What comes of them is read back from the
 * board, from the card itself, from the mission's ledger or from the text that goes into the
 * agent's prompt. The tests use one host and add their own apps to it, so that each has a board to
 * itself.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { plannerContracts, type PlannerTaskStatus } from "#bridge/contracts/planner.ts";
import {
  createMissionLedger,
  readMissionLedger,
  writeMissionLedger,
} from "#host/agent/missions/ledger.ts";
import { startTestTurn } from "#host/agent/test-support/test-turn.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { describePlannerTasks } from "#host/chat/stream/input/prompt-additions.ts";
import { startTestHost } from "#testing/host.ts";
import { plannerTools } from "../tools/planner.ts";
import { createCard, findCard, updateCard } from "./cards.ts";

const host = startTestHost();

/**
 * Makes one string of each card, in the order in which the request lists them, so that a single
 * comparison covers status, order and position.
 */
const board = async (appId: number) =>
  (await host.window.request(plannerContracts.listTasks, { appId })).map(
    ({ status, title, position }) => `${status} ${title} ${position}`,
  );

test("a move makes room in its own app's column, and an update keeps the position", async () => {
  const [appId, otherId] = [host.addApp().id, host.addApp().id];
  const add = (title: string, status: PlannerTaskStatus, inApp = appId) =>
    host.window.request(plannerContracts.createTask, { appId: inApp, title, status });
  await add("A", "todo");
  const b = await add("B", "todo");
  const c = await add("C", "backlog");
  await add("Other", "todo", otherId);

  await host.window.request(plannerContracts.moveTask, {
    taskId: c.id,
    status: "todo",
    position: 0,
  });
  await host.window.request(plannerContracts.updateTask, { taskId: b.id, status: "done" });
  expect(await board(appId)).toEqual(["done B 2", "todo C 0", "todo A 1"]);
  // The move pushed down only cards of its own app, or this one would be at 1.
  expect(await board(otherId)).toEqual(["todo Other 0"]);
  await expect(add("Lost", "todo", 999)).rejects.toThrow("Project not found");
  await expect(host.window.request(plannerContracts.deleteTask, 999)).rejects.toThrow(
    "Planner task not found",
  );
});

test("the agent works on its own app's board, and its changes reach the mission", async () => {
  // Due dates without an offset are read in local time. A fixed zone that is not UTC lets the
  // checks below tell local time from UTC.
  vi.stubEnv("TZ", "Asia/Karachi");
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = host.addApp();
  const { call, onToolCallFailed } = startTestTurn(host, app, {
    usesPlanner: true,
    // With room for few tools, these are among them.
    contextWindow: 32_768,
    services: { tools: plannerTools },
  });
  const milestones = ["One", "Two"].map((title) => ({ id: "", title, status: "todo" as const }));
  createMissionLedger(app.folder, { title: "Go", objective: "Go", milestones, teamRoster: [] });
  // A status that a card must not change as long as a milestone is open; the last check of the
  // ledger relies on it.
  writeMissionLedger(app.folder, "go", { status: "PAUSED" });
  const { id } = createCard({
    appId: app.id,
    title: "One",
    missionSlug: "go",
    missionMilestoneId: "milestone-1",
  });

  // The answer shows the title without its spaces and the time with seconds. The pattern leaves
  // open what follows them.
  const ship = { title: " Ship ", status: "done", dueAt: "2030-01-02T09:00" };
  expect(await call("create_planner_task", ship)).toMatch(
    /"Ship" \[done\] due 2030-01-02T09:00:00\S+\.$/,
  );
  // A title that is too long fails the call itself, which onToolCallFailed reports. A date that
  // cannot be read, as further down, comes back as an answer instead.
  await call("create_planner_task", { title: "x".repeat(181) });
  expect(onToolCallFailed).toHaveBeenLastCalledWith("create_planner_task", {});
  // A date without a time means the end of that day: 23:59, not the midnight with which it begins.
  await call("update_planner_task", { taskId: id, dueAt: "2030-01-02" });
  expect(findCard(id)?.dueAt).toEqual(new Date(2030, 0, 2, 23, 59));
  await call("update_planner_task", { taskId: id, dueAt: "2030-01-02T10:00:00Z" });
  // The Z does not count. The card is due at 10:00 by the local clock, while 10:00 UTC would be
  // 15:00 in Karachi.
  expect(findCard(id)?.dueAt).toEqual(new Date(2030, 0, 2, 10));
  // The second could be a day in May or in June, the third names a day that February does not
  // have, and the last is only a year. Each is refused rather than guessed at.
  for (const dueAt of ["tomorrow", "05.06.2030", "2030-02-30", "2030"])
    expect(await call("update_planner_task", { taskId: id, status: "done", dueAt })).toBe(
      `Invalid dueAt date: ${dueAt}`,
    );
  // As the board shows it.
  await call("update_planner_task", { taskId: id, status: "In progress" });
  expect(findCard(id)?.status).toBe("in_progress");
  await call("update_planner_task", { taskId: id, status: "done", title: "First" });
  // When the tool changes the status, the card goes to the end of its new column: First comes
  // after Ship, at 1, though it was created at the top of another column.
  expect(await board(app.id)).toEqual(["done Ship 0", "done First 1"]);
  // The ledger takes over the new title along with the status. One of two milestones is still
  // open, so the mission stays paused.
  expect(readMissionLedger(app.folder, "go")).toMatchObject({
    status: "PAUSED",
    milestones: [{ title: "First", status: "done" }, { status: "todo" }],
  });

  // From a project's chat, a card without a project is answered as if it did not exist.
  const taskId = createCard({ title: "Of no project" }).id;
  expect(await call("update_planner_task", { taskId, title: "Mine" })).toBe(
    `Planner card #${taskId} not found.`,
  );
  // Both cards of this project are done by now, so the filter finds nothing, and the answer says
  // so.
  expect(await call("list_planner_tasks", { status: "todo" })).toMatch(
    /^No planner card has the status todo\./,
  );
});

test("what a model adds to the notes of the user takes the place of none", async () => {
  const app = host.addApp();
  const services = { tools: plannerTools };
  const { call } = startTestTurn(host, app, { usesPlanner: true, services });
  const notes = "Ada, 555 0199\n12 sacks at 18,500";
  const { id } = createCard({ appId: app.id, title: "Ship", description: notes });
  // Returns the first word of the tool's answer, which tells a refusal from an update, and the
  // notes that the card holds afterwards.
  const write = async (description: string) => {
    const result = await call("update_planner_task", { taskId: id, description });
    return [result.split(" ", 1)[0], findCard(id)?.description];
  };
  // Both texts bring something new and drop what the user wrote, so the card keeps its notes.
  for (const text of ["Container 12", "Container MSKU 1234567 arrives in Durban on 12 January"])
    expect(await write(text)).toEqual(["Nothing", notes]);
  // Corrections, additions and cuts go through. "Container 12" was refused above, but here the
  // step before has made it a line of the notes, so writing it alone only removes lines.
  for (const text of [notes.replace("18", "9"), `${notes}\nContainer 12`, "Container 12", ""])
    expect(await write(text)).toEqual(["Updated", text]);
});

test("notes that somebody writes while a model works on the card stay, until the model has seen them", async () => {
  const app = host.addApp();
  const services = { tools: plannerTools };
  const { call } = startTestTurn(host, app, { usesPlanner: true, services });
  const { id: taskId } = createCard({ appId: app.id, title: "Visit", description: "Open at 8" });
  // The model sees the card here with its first notes. The update after it stands for somebody
  // else's edit, of which the model knows nothing yet.
  await call("list_planner_tasks", {});
  const notes = "Open at 8\nThe back door is closed";
  updateCard(taskId, { description: notes });
  const description = "Open at 8\nDone";
  // The refusal quotes the present notes, and so shows them to the model.
  expect(await call("update_planner_task", { taskId, description })).toContain(notes);
  expect(findCard(taskId)?.description).toBe(notes);
  await call("update_planner_task", { taskId, description: `${notes}\nDone` });
  // The same text that was refused before is accepted now, because the model has seen the line
  // that it leaves out.
  await call("update_planner_task", { taskId, description });
  expect(findCard(taskId)?.description).toBe(description);
});

test("a card sets no mission going, nor one at work back to its planning", () => {
  const { id: appId, folder } = host.addApp();
  const milestones = ["One", "Two"].map((title) => ({ id: "", title, status: "todo" as const }));
  createMissionLedger(folder, { title: "Go", objective: "Go", milestones, teamRoster: [] });
  const link = { appId, missionSlug: "go", missionMilestoneId: "milestone-1" };
  const { id } = createCard({ ...link, title: "One", status: "in_progress" });
  // The milestone is in progress, but the mission stays in planning: a card can only finish a
  // mission or reopen one that was done.
  expect(readMissionLedger(folder, "go").status).toBe("PLANNING");
  writeMissionLedger(folder, "go", { status: "IN PROGRESS" });
  updateCard(id, { status: "todo" });
  expect(readMissionLedger(folder, "go").status).toBe("IN PROGRESS");
});

test("a mission that the user finishes by himself has no error and no next milestone", () => {
  const { id: appId, folder } = host.addApp();
  const milestones = ["One", "Two"].map((title) => ({ id: "", title, status: "todo" as const }));
  createMissionLedger(folder, { title: "Go", objective: "Go", milestones, teamRoster: [] });
  writeMissionLedger(folder, "go", { status: "BLOCKED", activeBot: null, lastError: "No key" });
  // Creating a card that is already done is enough to finish its milestone; no later update is
  // needed.
  const finish = (missionMilestoneId: string) => {
    createCard({ appId, title: "Done", status: "done", missionSlug: "go", missionMilestoneId });
    const { status, nextMilestoneId, lastError } = readMissionLedger(folder, "go");
    return [status, nextMilestoneId, lastError];
  };
  // With one milestone open, the mission keeps its status and its error, and the next milestone
  // moves on to the second.
  expect(finish("milestone-1")).toEqual(["BLOCKED", "milestone-2", "No key"]);
  expect(finish("milestone-2")).toEqual(["DONE", null, null]);
});

test("a chat without a project works on the cards that have none", async () => {
  const { id } = ensureDefaultChatProject();
  const { call } = startTestTurn(
    host,
    { id },
    { usesPlanner: true, services: { tools: plannerTools } },
  );
  // Months count from zero, so 6 is the July that the prompt shows below.
  createCard({ title: "Call Ada", dueAt: new Date(2030, 6, 2, 9) });
  await call("create_planner_task", { title: "Call Bob" });
  expect(await call("list_planner_tasks")).toMatch(/Call Ada.*\n.*Call Bob/);
  expect(describePlannerTasks(id)).toMatch(
    /Call Ada .*to_do_by=2030-07-02T09:00:00(Z|[+-]).*\n.*Call Bob/,
  );
});

test("an agent knows that the user's planner holds more than its project", async () => {
  const [shop, { id }] = [host.addApp(), host.addApp()];
  const services = { tools: plannerTools };
  const { call } = startTestTurn(host, { id }, { usesPlanner: true, services });
  // Reads the number out of the prompt's sentence about the other cards, and takes 0 when the
  // prompt has no such sentence.
  const countOthers = () => Number(/ do not: (\d+)\./.exec(describePlannerTasks(id))?.[1] ?? 0);
  // Counted first, so that the test holds whatever cards there are already.
  const before = countOthers();
  createCard({ appId: id, title: "Call Ada" });
  createCard({ appId: shop.id, title: "Book the hotel" });
  createCard({ title: "Send the invoice" });
  createCard({ appId: shop.id, title: "Plan", status: "done" });
  // The hotel and the invoice count. Ada's card belongs to this project, and the plan is done.
  expect(countOthers()).toBe(before + 2);
  expect(await call("list_planner_tasks")).toContain(` do not: ${before + 2}.`);
});

test("an agent sees what is to be done on a board that is full of what was", async () => {
  const { id } = host.addApp();
  const services = { tools: plannerTools };
  const { call } = startTestTurn(host, { id }, { usesPlanner: true, services });
  // With the open card there are 221. It is created last, so an order by age alone would leave it
  // at the end, where the list is cut.
  for (let count = 0; count < 220; count++)
    createCard({ appId: id, title: `Call guest ${count}`, status: "done" });
  createCard({ appId: id, title: "Order wood", status: "todo" });
  expect(await call("list_planner_tasks")).toMatch(/^#\d+ \[todo\] Order wood[^]* more cards\./);
  // 221 cards less the 21 left out makes 200 that the prompt names, the open one among them.
  expect(describePlannerTasks(id)).toMatch(/- \[todo\] Order wood[^]*\[21 more tasks/);
});

test("a card that leaves its project leaves its mission, too", async () => {
  const [shop, blog] = [host.addApp(), host.addApp()];
  const milestones = [{ id: "", title: "Plan", status: "todo" as const }];
  // Both projects get a mission with the same slug and the same milestone id. A card that kept its
  // link after the move would therefore finish the milestone of the wrong project.
  for (const { folder } of [shop, blog])
    createMissionLedger(folder, { title: "Go", objective: "Go", milestones, teamRoster: [] });
  const link = { missionSlug: "go", missionMilestoneId: "milestone-1" };
  const [moved, left] = ["Moved", "Left"].map((title) =>
    createCard({ appId: shop.id, title, ...link }),
  );

  // Project and status change in one update, so the link has to be gone before the ledger is
  // written.
  const toBlog = { taskId: moved!.id, appId: blog.id, status: "done" } as const;
  await host.window.request(plannerContracts.updateTask, toBlog);
  expect(readMissionLedger(blog.folder, "go").milestones).toMatchObject([{ status: "todo" }]);

  await host.window.request(appContracts.deleteApp, { appId: shop.id });
  // The card outlives its project. Had it kept the link, its missing project would lead this
  // update to the missions of the default workspace.
  const done = { taskId: left!.id, status: "done" } as const;
  expect(await host.window.request(plannerContracts.updateTask, done)).toMatchObject({
    appId: null,
    status: "done",
    missionSlug: null,
  });
});
