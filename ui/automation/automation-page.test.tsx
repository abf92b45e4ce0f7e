/*
 * Runs the automation page on a test host whose task list is a variable of this file, so a test
 * can change the data behind the page and then see what the page makes of it. Before each test the
 * host and eleven tasks are made anew; a test then adds or replaces answers and calls
 * `renderPage`. What the dialogs send is checked by taking the recorded calls from the host. After
 * a change to `tasks` that the page did not cause, the test calls `host.invalidate` to tell the
 * page.
 */
import "#ui/styles/base.css";
import { beforeEach, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { type ScheduledTask, taskContracts } from "#bridge/contracts/task.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { ChatHost } from "#ui/shared/chat-stream/test-support/test-chat-host.ts";
import { AutomationPage } from "./automation-page.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";

/**
 * Fills in a whole task from its id, so that a test spells out only the fields it is about. The
 * host below lists no apps, so project 9 is not among them.
 */
const task = (id: number): ScheduledTask => ({
  id,
  title: `Task ${id}`,
  prompt: "Check",
  scheduleMinutes: 43_200,
  enabled: true,
  projectId: 9,
  mcpServerIds: [4],
  modelSelection: { provider: "gone", name: "old", effortLevel: "high" },
  botType: "custom",
  role: "executor",
  lastStatus: "idle",
  lastResultSummary: null,
  lastRunAt: null,
  lastChatId: null,
  missionSlug: null,
  missionMilestoneId: null,
  botName: null,
  totalTokens: null,
  createdAt: new Date(0),
  updatedAt: new Date(0),
});

/**
 * One chat host serves all the tests, whereas `host` and `tasks` are replaced before each.
 */
const chats = new ChatHost();
let host: TestHost;
let tasks: ScheduledTask[];

beforeEach(() => {
  host = new TestHost();
  // One more than fits on a page of ten, so Task 11 stands alone on the second page.
  tasks = Array.from({ length: 11 }, (_task, index) => task(index + 1));
  host.answer(appContracts.listApps, () => ({ apps: [] }));
  host.answer(missionContracts.listMissions, () => []);
  // Cuts the page out of the current `tasks` at each request. For page 2 with a size of 10 that is
  // `slice(10, 20)`, which holds just Task 11. `totalCount` counts all tasks, not those of the
  // page.
  host.answer(taskContracts.listTasks, ({ page, pageSize }) => ({
    items: tasks.slice((page - 1) * pageSize, page * pageSize),
    totalCount: tasks.length,
    page,
    pageSize,
  }));
});

async function renderPage() {
  const { screen, store } = await renderWithToasts(() => (
    <RemoteMachineProvider connection={chats}>
      <ChatStreamProvider>
        <AutomationPage />
      </ChatStreamProvider>
    </RemoteMachineProvider>
  ));
  // Several rows have buttons of the same name, so the last one is taken: on a full first page,
  // "Edit" means the one of Task 10.
  const click = (name: string) => screen.getByRole("button", { name, exact: true }).last().click();
  return { screen, store, click };
}

test("an edit saves only what was edited, and deleting the last task turns the page back", async () => {
  host.answer(taskContracts.updateTask, ({ taskId }) => task(taskId));
  // Changes the list that `listTasks` reads, so the next request for page 2 comes back empty.
  host.answer(taskContracts.deleteTask, (taskId) => {
    tasks = tasks.filter(({ id }) => id !== taskId);
  });
  const { screen, click } = await renderPage();
  // The tab counts the tasks of the loaded page, so it says 10 and not 11.
  await screen.getByRole("tab", { name: "Scheduled Tasks (10)" }).click();
  await click("Next page");
  await expect.element(screen.getByRole("article", { name: "Task 11" })).toBeVisible();

  await click("Edit");
  await screen.getByRole("textbox", { name: "Title" }).fill("Look");
  await click("Save changes");
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  // An exact comparison: the untouched prompt, schedule and model must not be sent along.
  expect(host.take(taskContracts.updateTask)).toEqual([{ taskId: 11, title: "Look" }]);

  await click("Delete");
  // Searched within the dialog, because the row behind it has a "Delete" button too.
  await screen.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // Page 2 has nothing left, so page 1 must show, and with ten tasks there is no next page.
  await expect.element(screen.getByRole("article", { name: "Task 10" })).toBeVisible();
  await expect.element(screen.getByRole("button", { name: "Next page" })).not.toBeInTheDocument();
});

test("a task whose project was deleted asks for another before it goes on", async () => {
  const lastResultSummary = 'Paused, because its project "Shop" was deleted.';
  tasks = [{ ...task(1), projectId: null, enabled: false, lastResultSummary }];
  const { screen, click } = await renderPage();
  await screen.getByRole("tab", { name: "Scheduled Tasks (1)" }).click();
  // The answer leaves `tasks` as it is. The list therefore still holds the paused task without a
  // project, and the second button starts from the same state as the first.
  host.answer(taskContracts.updateTask, ({ taskId }) => task(taskId));
  for (const button of ["Resume", "Run now"]) {
    await click(button);
    const save = screen.getByRole("button", { name: "Save changes" });
    await expect.element(save).toBeDisabled();
    await screen.getByLabelText("Target project").click();
    await screen.getByRole("option", { name: "Default chat project" }).click();
    await save.click();
    await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
    // Both buttons send the same: `enabled` turns true, and the fields that did not change are
    // left out.
    expect(host.take(taskContracts.updateTask)).toEqual([{ taskId: 1, enabled: true }]);
  }
});

test("what a phone writes into a task's prompt meanwhile stays beside what is typed", async () => {
  const { screen, click } = await renderPage();
  await screen.getByRole("tab", { name: "Scheduled Tasks (10)" }).click();
  await expect.element(screen.getByRole("article", { name: "Task 10" })).toBeVisible();
  await click("Edit");
  const prompt = screen.getByRole("textbox", { name: "Prompt" });
  // Adds a line below "Check", the text from which both sides start.
  await prompt.fill("Check\nList the dues");
  // The other side adds a line above "Check" and renames the task. As the two additions lie on
  // different sides of the shared line, both can be kept.
  tasks = tasks.map((one) => ({ ...one, title: "Totals", prompt: "By village\nCheck" }));
  host.invalidate([{ family: "tasks" }]);
  // The title was not touched here, so it takes the new value. Waiting for it also makes sure the
  // fresh data has arrived before the prompt is checked.
  await expect.element(screen.getByRole("textbox", { name: "Title" })).toHaveValue("Totals");
  await expect.element(prompt).toHaveValue("By village\nCheck\nList the dues");
  // A newer task pushes it off the page.
  tasks = [{ ...task(12), title: "Rents" }, ...tasks];
  // The first page is now Task 12 and Tasks 1 to 9. Task 10 is gone from the loaded data while its
  // dialog is open, and the typed text must outlive that.
  host.invalidate([{ family: "tasks" }]);
  await expect.poll(() => document.body.textContent).toContain("Rents");
  await expect.element(prompt).toHaveValue("By village\nCheck\nList the dues");
});

test("a refused mission keeps its input, also after the dialog was closed", async () => {
  host.answer(missionContracts.createMission, () => Promise.reject(new Error("It exists")));
  const { screen, store, click } = await renderPage();
  // The selected chat is expected back as `fromChatId` in the request.
  store.set(selectedChatIdAtom, 7);
  await click("New Mission");
  await screen.getByLabelText("Mission Title").fill(" Launch ");
  await screen.getByLabelText("Objective & Strategy Scope").fill("Ship");
  // Has an empty line, spaces around "b" and a break at the end. The request must carry one
  // trimmed entry for each line with text: "a" and "b".
  await screen.getByLabelText("Supporting Context & Docs (optional)").fill("a\n\n b \n");
  // The box starts out checked, so this click clears it and `blockGitPush` is sent as false.
  await screen.getByRole("checkbox", { name: "Git pushes" }).click();
  await click("Cancel");
  await click("New Mission");
  await click("Launch Mission");

  await expect.element(screen.getByText("It exists")).toBeVisible();
  // The field keeps the spaces as typed; only the title in the request is trimmed.
  await expect.element(screen.getByLabelText("Mission Title")).toHaveValue(" Launch ");
  expect(host.take(missionContracts.createMission)).toMatchObject([
    {
      projectId: null,
      title: "Launch",
      context: ["a", "b"],
      hitlPolicy: { enabled: true, blockGitPush: false },
      fromChatId: 7,
    },
  ]);
});

test.for([
  [missionContracts.listMissions, "Missions", "No Autonomous Missions Found"],
  [taskContracts.listTasks, "Scheduled Tasks", "No tasks yet."],
] as const)(
  "a list that cannot be loaded is not shown as empty: $1",
  async ([list, tab, empty]) => {
    let isLocked = true;
    // Looks at `isLocked` on each call, so clearing it later is enough to let the retry succeed.
    // The two lists differ in shape: tasks come as a page with a total, missions as a bare array.
    host.answer(list, () => {
      if (isLocked) throw new Error("The database is locked.");
      return list === taskContracts.listTasks
        ? { items: [], totalCount: 0, page: 1, pageSize: 10 }
        : [];
    });
    const { screen, click } = await renderPage();
    // The ellipsis takes the place of the number for as long as no list was loaded, so a failure
    // does not read as zero.
    await screen.getByText(`${tab} (…)`).click();
    await expect.element(screen.getByText(/The database is locked/)).toBeVisible();
    await expect.element(screen.getByText(empty)).not.toBeInTheDocument();

    isLocked = false;
    await click("Retry");
    await expect.element(screen.getByText(empty)).toBeVisible();
    await expect.element(screen.getByText(`${tab} (0)`)).toBeVisible();
  },
);
