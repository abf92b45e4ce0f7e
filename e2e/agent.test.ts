/*
 * Drives the agent through whole conversations in the chat, with a scripted model in place of a
 * real one. A test queues the model's replies, sends a prompt or clicks a button, and waits for
 * the closing text of the turn. It then checks the preview, the app's git state, or what the last
 * request to the model carried. The first two tests belong together: the second goes on in the
 * page and the app that the first one opened.
 */
import type { Page } from "@playwright/test";
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { seeBriefly, startJourney } from "./journey.ts";
import { openPreviewMode } from "./preview-modes.ts";

const models = new ModelService({ chunkSize: 200 });
const server = serveForTests(models);
const model = new ScriptedModel(models, server);
const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection },
}));

const indexFile = "src/pages/Index.tsx";
/**
 * The search text is the blank app's own heading. It is gone after one edit, so this works once
 * for each app.
 */
const retitle = (replace: string) => ({
  search_replace: { file_path: indexFile, search: "Welcome to Your Blank App", replace },
});

/** A check of the types alone takes a minute beside other work. */
const untilTestEnds = { timeout: 0 };

let page: Page;
/**
 * Set by the first test and read by the second for its git checks, so the second cannot run alone.
 */
let harbour: Awaited<ReturnType<typeof openApp>>;
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const previewShows = (name: string) =>
  page.frameLocator("iframe[title^=Preview]").getByRole("heading", { name }).waitFor();
/**
 * The result is JSON text, so a line break in the prompt reads as a backslash and an n. Expected
 * strings must be written that way too.
 */
const lastPrompt = () =>
  JSON.stringify(model.requests.at(-1)?.messages.findLast(({ role }) => role === "user"));

// The last test reads `model.requests[0]` as its own first request, which relies on this.
beforeEach(() => model.reset());

/**
 * Besides returning the app, this points the shared `page` at the app's chat, where `button`,
 * `previewShows` and `send` then look.
 */
async function openApp(name: string, seed: "seedApp" | "seedIdleApp" = "seedApp") {
  const { studio } = journey;
  const app = await studio[seed](name);
  page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  return app;
}

/**
 * Returns as soon as the prompt is sent. Callers queue the replies before it and wait for the
 * answer after it.
 */
async function send(prompt: string): Promise<void> {
  const composer = page
    .getByTestId("chat-input-container")
    .getByRole("textbox", { name: "Message" });
  await composer.fill(prompt);
  await composer.press("Enter");
}

/**
 * The id stays the same, so a later call with another status is about the same item.
 */
const todos = (status: string) => ({
  update_todos: { todos: [{ id: "1", content: "Build the page", status }] },
});

/**
 * The last request repeats the tool results of the steps before it, so one look covers the whole
 * turn. The order of the results is not checked, and a single result may satisfy several texts.
 */
function expectResults(...expected: string[]): void {
  const results = model.requests
    .at(-1)
    ?.messages.filter(({ role }) => role === "tool")
    .map(({ content }) => content);
  for (const text of expected) expect(results).toContainEqual(expect.stringContaining(text));
}

test("a new app: questions, a blueprint, then the agent looks round", async () => {
  harbour = await openApp("Harbour");
  const questions = [
    { id: "mood", type: "radio", question: "Which mood?", options: ["Calm", "Bold"] },
  ];
  const blueprint = {
    app_name: "Harbour",
    design_direction: "Calm blues",
    primary_color: "#0F766E",
  };
  // The replies are used up in order. The questions hold the turn until they are submitted, and
  // only then is the blueprint asked for.
  model.reply(
    { tools: { planning_questionnaire: { questions } } },
    { tools: { write_app_blueprint: blueprint } },
  );
  await send("A tide table for our harbour");
  await page.getByRole("radio", { name: "Calm" }).click();
  await button("Submit").click();
  await button("Approve Plan").waitFor();

  // These are queued before the approval, because the approval sets the agent going. The subagent
  // draws from the same queue: the sentence about src/App.tsx is its answer, which the main agent
  // gets back as the result of `spawn_subagent`.
  model.reply(
    {
      tools: {
        ...todos("in_progress"),
        grep: { query: "blank app" },
        explore_code: { query: "app routes" },
      },
    },
    { tools: { spawn_subagent: { role: "explorer", description: "Find the routes" } } },
    "They are in src/App.tsx.",
    // An open task would let the turn go on, with the replies to the next prompt.
    { tools: todos("completed") },
    "I know my way.",
  );
  await button("Approve Plan").click();
  await page.getByText("I know my way.").waitFor(untilTestEnds);
  expectResults(`${indexFile}:`, "\n--- src/App.tsx\n", "They are in src/App.tsx.");
});

test("the agent writes files, checks them, runs a command, and its work is committed", async () => {
  // The hour is pasted in as source code. `"noon"` with its quotes gives a string where a number
  // is declared, and so a type error, while `12` gives a valid file.
  const writeTides = (hour: string) => ({
    write_file: { file_path: "src/tides.ts", content: `export const high: number = ${hour};\n` },
  });
  // The first type check has to fail on the noon version, and the second has to pass after the
  // rewrite. Both results stay in the history, which is why both messages are expected below.
  model.reply(
    { tools: { ...retitle("Tides today"), ...writeTides('"noon"') } },
    { tools: { run_type_checks: {} } },
    {
      tools: {
        ...writeTides("12"),
        execute_sandbox_script: { script: "(await list_files('src')).join()" },
      },
    },
    { tools: { execute_command: { command: "node", args: ["-p", "6 * 7"] } } },
    { tools: { run_type_checks: {}, restart_app: {} } },
    { tools: todos("completed") },
    "The table is ready.",
  );
  await send("Build it");
  // The command waits for the user's permission. A type check comes before it, so the click may
  // have to wait long as well.
  await button("Allow once").click(untilTestEnds);
  await page.getByText("The table is ready.").waitFor(untilTestEnds);
  await previewShows("Tides today");
  await page.getByText("All tasks completed").waitFor();

  expectResults(
    "Type 'string' is not assignable to type 'number'.",
    "src/main.tsx",
    "Command exited with code 0.\n42",
    "No type errors.",
    "Restarted the app.",
  );
  // Nothing is committed up to here: the page is a changed file and the new module is still
  // untracked.
  expect(harbour.git("status", "--short", "src").split("\n")).toEqual([
    `M ${indexFile}`,
    "?? src/tides.ts",
  ]);

  await button("Review & commit").click();
  await button("Commit").click();
  await button("Review & commit").waitFor({ state: "hidden" });
  await expect.poll(() => harbour.git("show", "HEAD:src/tides.ts")).toContain("12");
});

test("a plan is commented on, accepted and carried out in a new chat", async () => {
  await journey.studio.seedSettings({ enableAppBlueprint: false });
  const app = await openApp("Sauna");
  // The mode is changed by a direct request and not through the page, so the page is loaded again
  // afterwards.
  await journey.studio.request(chatContracts.updateChat, {
    chatId: app.chatId,
    chatMode: "plan",
  });
  await page.reload();
  page = await journey.studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  const plan = (heading: string) => ({
    tools: {
      write_plan: {
        title: "A front page for the sauna",
        summary: "One heading that says what this is.",
        plan: `## Overview\n\nVisitors should see at once **what we offer** and when we are open.\n\n## Steps\n\n1. Replace the placeholder\n2. Check it on a phone\n\n\`\`\`tsx\n<h1>${heading}</h1>\n\`\`\``,
      },
    },
  });
  // Two turns of two replies each: the first plan with its closing text, then the revised plan
  // that answers the comment.
  model.reply(plan("Sauna"), "Here is my plan.", plan("Hot room"), "I changed it.");
  await send("Plan the front page");

  const content = page.getByTestId("plan-content");
  await page.getByText("Here is my plan.").waitFor();
  // Three clicks select the whole line, and the comment is attached to the selection.
  await content.getByText("Replace the placeholder").click({ clickCount: 3 });
  await button("Add comment").click();
  await page.getByRole("textbox", { name: "Comment" }).fill("Call it Hot room");
  await button("Add Comment").click();
  await button("View comment for Replace the placeholder").click();
  await page.getByRole("dialog").getByText("Call it Hot room").waitFor();
  await button("View comments: 1").click();
  await button("Send Comments").click();
  await content.getByText("Hot room").waitFor();
  await button("View comments: 1").waitFor({ state: "hidden" });
  // The commented passage arrives as a Markdown quote with the comment below it.
  expect(lastPrompt()).toContain("> Replace the placeholder\\n\\nCall it Hot room");

  model.reply({ tools: retitle("Hot room") }, "It is built.");
  await button("Accept plan and start a new chat").click();
  await page.getByText("It is built.").waitFor();
  // The closing `&` ends the number. Without it, chat 1 would also be found in an address with
  // `id=12`.
  expect(page.url()).not.toContain(`id=${app.chatId}&`);
  await previewShows("Hot room");
});

test("a security review lists its findings, and one is fixed in a chat of its own", async () => {
  await openApp("Ledger", "seedIdleApp");
  const finding = (title: string, level: string, text: string) =>
    `<velkrin-studio-security-finding title="${title}" level="${level}">\n${text}\n</velkrin-studio-security-finding>`;
  const longText =
    "**What**: The user lookup pastes the id from the address straight into a database query, so a visitor can add commands of their own to it.\n\n**Risk**: Anyone can read every record.";
  // The low finding comes first in the reply, yet the critical one is looked for in row 1, right
  // below the header. The table therefore has to sort by severity.
  model.reply(
    finding("Verbose errors", "low", "Stack traces reach visitors.") +
      finding("SQL injection", "critical", longText),
    "Fixed it.",
  );

  await openPreviewMode(page, "security");
  await button("Edit rules").click();
  await page.getByRole("textbox", { name: "Security rules" }).fill("The admin page is internal.");
  await seeBriefly(page, "Security rules saved", () => button("Save").click());

  await button("Run review").first().click();
  const worst = page.getByTestId("security-findings-table").getByRole("row").nth(1);
  await worst.getByText("SQL injection").waitFor();
  expect(JSON.stringify(model.requests[0])).toContain("The admin page is internal.");
  await worst.getByRole("button", { name: "Fix Issue" }).click();
  await page.getByText("Fixed it.").waitFor();
  // The same row changes its button once the fix is done, so the finding stays linked to the chat
  // that fixed it.
  await worst.getByRole("button", { name: "Show fix" }).waitFor();
  expect(lastPrompt()).toContain("**SQL injection** (critical severity)");
});
