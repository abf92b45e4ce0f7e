/*
 * Takes missions, the planner board and scheduled tasks through their pages, with a scripted model
 * behind the agents. The tests share one profile and run in order: the board test works on cards
 * of the mission that the first test created, and counts them at the end. Replies are queued
 * before the step that makes an agent ask for them, since background runs start without a prompt
 * in the chat. Two tests also stop the studio and launch it again, to see what is carried over.
 */
import { join } from "node:path";
import type { Locator, Page } from "@playwright/test";
import Sqlite from "better-sqlite3";
import { expect, test } from "vitest";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { plannerContracts } from "#bridge/contracts/planner.ts";
import { taskContracts } from "#bridge/contracts/task.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";

const service = new ModelService();
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: { selectedModel: scriptedModelSelection },
}));

/**
 * `exact` applies to names given as text. Playwright ignores it for a regular expression.
 */
const button = (scope: Page | Locator, name: string | RegExp) =>
  scope.getByRole("button", { name, exact: true });
const column = (page: Page, name: string) => page.getByRole("region", { name, exact: true });

test("a mission waits for an approval, is paused and resumed, and goes on after a killed host", async () => {
  const { studio } = journey;
  const artifacts = ".morvint/missions/supplier-research/artifacts";
  const worker = { description: "Tidy up", role: "executor", mission_slug: "supplier-research" };
  // The mission writes its report first and tries to delete it last. The deletion needs an
  // approval, so the run stops there until the user decides.
  model.reply(
    { tools: { write_file: { file_path: `${artifacts}/report.md`, content: "Three suppliers." } } },
    { tools: { spawn_subagent: worker } },
    { tools: { delete_file: { file_path: `${artifacts}/report.md` } } },
  );
  let page = await studio.open("/tasks");
  await button(page, "Create Mission").click();
  await page.getByLabel("Mission Title").fill("Supplier research");
  await page.getByLabel("Objective & Strategy Scope").fill("Research suppliers in Spain");
  await button(page, "Launch Mission").click();

  await button(column(page, "Chats"), /Lead-Strategist/).waitFor();
  await button(page, "Review Approval").click();
  await page.getByText("Lead-Strategist wants to delete files or data.").waitFor();
  // The stream is set up before the click, so it is ready for the request that follows the
  // rejection. Waiting for `requested` proves that the agent went on and did not end with the
  // refused step.
  const afterRejection = model.stream("Thinking");
  await button(page, "Reject").click();
  await afterRejection.requested;
  await button(page.getByRole("dialog"), "Close").click();

  await button(page, "Pause mission").click();
  // A new request has to come after the restart of the mission. The stream from before the pause
  // would prove nothing.
  const resumed = model.stream("Thinking again");
  await button(page, "Start mission").click();
  await resumed.requested;

  // A killed host gets no chance to tidy up, and it dies with a request under way. The next start
  // has only what was stored before.
  await studio.quit("SIGKILL");
  const passed = "VERDICT: passed";
  // These must be queued before the launch, because the mission goes on without a click on its
  // page. The last one also carries the sentence that is looked for in the chat at the end.
  model.reply(passed, passed, `Verified.\n\n${passed}`);
  await studio.launch();
  await button((await studio.window()).getByRole("dialog"), "OK").click();
  page = await studio.open("/tasks");
  await page.getByText("3/3 Phases (100%)").waitFor();
  await button(page, "1 Report").click();
  await button(page, "View").click();
  // The text of the report can still be read, so the rejected deletion was never carried out.
  await page.getByText("Three suppliers.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("tab", { name: /^AI Chats/ }).click();
  await button(page, /^Open Chat/)
    .last()
    .click();
  await column(page, "Chat").getByText("Verified.", { exact: true }).waitFor();
});

test("the board moves cards by mouse and keyboard, and follows changes from elsewhere", async () => {
  const { studio } = journey;
  const page = await studio.open("/planner");
  const [backlog, todo, doing, done] = [
    column(page, "Backlog"),
    column(page, "To do"),
    column(page, "In progress"),
    column(page, "Done"),
  ];
  await button(backlog, "Add task").click();
  await page.getByLabel("Title").fill("Order samples");
  // A deadline long past, so that the filter for overdue cards finds this one later.
  await page.getByLabel("Deadline (optional)").fill("2020-01-02T09:30");
  await button(page, "Create task").click();
  await button(backlog, "Order samples").dragTo(doing);
  await button(doing, "Order samples").waitFor();

  // This card comes from the mission of the first test. Reopening it has to reach back into that
  // mission, which the request below confirms.
  await button(done, "Strategic Planning & Team Decomposition").press("Enter");
  await button(page, "Reopen task").press("Enter");
  await button(todo, "Strategic Planning & Team Decomposition").waitFor();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // Matches only if the column itself has the focus. The card and its dialog are gone from where
  // they were, so the focus needs a new place.
  await todo.and(page.locator(":focus")).waitFor();
  const mission = await studio.request(missionContracts.getMission, { slug: "supplier-research" });
  // The empty objects match whatever the other two milestones hold, but there must be exactly
  // three in all.
  expect(mission).toMatchObject({
    status: "PAUSED",
    milestones: [{ status: "todo" }, {}, {}],
  });
  // The next replies are meant for the task, and a mission that ran on would draw from the same
  // queue.
  await studio.request(missionContracts.updateStatus, { slug: mission.slug, status: "ABORTED" });

  model.reply({ tools: { create_planner_task: { title: "From the agent" } } }, "Added.");
  // The task is created and started by requests alone. The open board has to show the new card
  // without being loaded again.
  const { id } = await studio.request(taskContracts.createTask, {
    title: "Plan",
    prompt: "Add a card",
  });
  await studio.request(taskContracts.runTaskNow, id);
  await button(todo, "From the agent").waitFor();

  await page.getByRole("combobox", { name: "Filter by deadline" }).click();
  await page.getByRole("option", { name: "Overdue" }).click();
  await expect.poll(() => page.getByTestId(/^planner-task-/).count()).toBe(1);
  await button(page, "Actions for Order samples").click();
  await page.getByRole("menuitem", { name: "Delete task" }).click();
  await button(page, "Delete task").click();
  // The mission's three cards and the one from the agent remain after the deletion: 3 + 1 = 4.
  await expect.poll(() => studio.request(plannerContracts.listTasks, {})).toHaveLength(4);
});

test("a task from the sidebar runs when it is due, and the page shows its chat", async () => {
  const { studio } = journey;
  let page = await studio.open("/tasks");
  await button(column(page, "Tasks"), "New task").click();
  await page.getByLabel("Title").fill("Harbour gauge");
  await page.getByLabel("Prompt").fill("Check the gauge");
  await page.getByRole("radio", { name: "Custom" }).click();
  // The first attempt leaves the minutes empty and has to be refused with a message. The second
  // one, with 120 minutes, is shown further down as every 2 hours.
  await button(page, "Create task").click();
  await page.getByText("Enter a valid number of minutes for the custom schedule.").waitFor();
  await page.getByLabel("Minutes between runs").fill("120");
  await page.getByLabel("Minutes between runs").press("Enter");
  await button(column(page, "Tasks"), "Harbour gauge").waitFor();

  // The first pass of the scheduler comes with the start.
  await studio.quit();
  // On a busy machine the scheduler's next pass may have run the task before that.
  const database = new Sqlite(join(studio.userData, "morvint.db"));
  // With no last run the task counts as due, so the scheduler takes it up after the next launch.
  // The edit is made while the studio is closed, so nothing else writes to the database.
  database.exec("UPDATE tasks SET last_run_at = NULL WHERE title = 'Harbour gauge'");
  database.close();
  const read = { action: "run", tool: "cache_content" };
  model.reply({ tools: { browser_automation: read } }, "The water is calm.");
  await studio.launch();
  page = await studio.open("/tasks");
  await page.getByRole("tab", { name: /^Scheduled Tasks/ }).click();
  await button(page, "New Task").click();
  await page.getByLabel("Title").fill("Weekly summary");
  await page.getByLabel("Prompt").fill("Sum up the week");
  await page.getByRole("radio", { name: "Weekly" }).click();
  // Switched off, this task shows as paused and does not take the reply meant for the other one.
  await page.getByRole("switch", { name: "Enabled" }).click();
  await button(page, "Create task").click();
  await page.getByRole("article", { name: "Weekly summary" }).getByText("Paused").waitFor();

  const card = page.getByRole("article", { name: "Harbour gauge" });
  await card.getByText("Every 2 hours").click();
  await card.getByText("Project: Default chat project").waitFor();
  await button(card, "Open latest run").click();
  await column(page, "Chat").getByText("The water is calm.").waitFor();
  // The embedded browser belongs to a window.
  expect(JSON.stringify(model.requests.at(-1)?.messages)).not.toContain("browser is unavailable");
});
