/*
 * Tests the chat's composer against a scripted model: mentions and attachments, the queue of
 * prompts, and the agent's questions and consents. The tests share one page and one chat, and the
 * last one switches that chat from build mode to the agent. Each test scripts the model's answers
 * first, then acts in the composer and looks at the page, the requests the model received or the
 * app's folder. Automatic approval is off, so a proposed change has to wait for a click.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { pressBriefly, see, startJourney } from "./journey.ts";

const models = new ModelService();
const server = serveForTests(models);
const model = new ScriptedModel(models, server);
const journey = startJourney(() => ({
  env: server.env,
  settings: {
    selectedModel: scriptedModelSelection,
    autoApproveChanges: false,
    enableAppBlueprint: false,
  },
}));

let page: Page;
let app: { id: number; chatId: number; folder: string };

beforeAll(async () => {
  const { studio } = journey;
  await studio.request(promptContracts.create, { title: "House style", content: "Use teal." });
  await studio.seedIdleApp("Night Bus");
  app = await studio.seedIdleApp("Shop");
  await studio.request(chatContracts.updateChat, { chatId: app.chatId, chatMode: "build" });
  page = await studio.window();
  // The prompt and the apps were created by requests and not in the window. Loading the page anew
  // makes it start with them in place.
  await page.reload();
  await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  await page.getByTestId("chat-input-container").waitFor();
});

const editor = () => page.getByRole("textbox", { name: "Message" });
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The whole request is searched as JSON, wherever a text sits in it. Quotes and line breaks are
 * escaped there, so the texts looked for contain neither.
 */
const lastRequest = () => JSON.stringify(model.requests.at(-1));

async function send(prompt: string): Promise<void> {
  await editor().fill(prompt);
  await editor().press("Enter");
}

/**
 * Types at the cursor, so several mentions can follow each other where fill would replace the
 * earlier ones. The entry must be visible before Enter is pressed, as that key otherwise sends the
 * prompt.
 */
async function mention(query: string, entry: string): Promise<void> {
  await page.keyboard.type(`@${query}`);
  await page.getByRole("option", { name: entry }).waitFor();
  await page.keyboard.press("Enter");
}

test("mentions and a file reach the model, and its proposal is applied on approval", async () => {
  model.reply('<velkrin-studio-write path="src/teal.ts">export {};</velkrin-studio-write>');
  await button("More actions").click();
  await page.getByRole("menuitem", { name: "Attach files" }).click();
  // The listener has to exist before the click that opens the file dialog, or the event could be
  // missed.
  const dialog = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: "Attach file as chat context" }).click();
  const notes = {
    name: "notes.txt",
    mimeType: "text/plain",
    buffer: Buffer.from("Open at nine"),
  };
  await (await dialog).setFiles(notes);
  await editor().click();
  await mention("night", "Night Bus");
  await mention("house", "House style");
  // No suggestion is open any more, so this Enter sends the message.
  await page.keyboard.press("Enter");

  await button("Approve").waitFor();
  for (const text of ["Referenced App: Night Bus", "Use teal.", "Open at nine"])
    expect(lastRequest()).toContain(text);
  const file = join(app.folder, "src/teal.ts");
  // The proposal is on screen, but nothing may be written before it is approved.
  expect(existsSync(file)).toBe(false);
  await button("Approve").click();
  // This button appears after the proposal was applied, so the file can be read without polling.
  await button("Keep going").waitFor();
  expect(readFileSync(file, "utf8")).toContain("export {};");
});

test("prompts queue behind a turn, can be edited, and wait after a stop", async () => {
  const answer = model.stream("Working");
  await send("First");
  // The first turn must be under way before the second prompt is sent, or there would be nothing
  // to queue behind.
  await answer.requested;
  await send("Second");
  await page.getByText("1 Queued").waitFor();
  // A draft is in the composer when the queued prompt is opened for editing. It has to make way
  // for that prompt and come back once the edit is sent.
  await editor().fill("Unsent");
  await page.getByRole("region", { name: "Queued messages" }).getByLabel("Edit").click();
  await see(editor()).toHaveText("Second");
  await send("Second, better");
  await see(editor()).toHaveText("Unsent");

  await button("Stop generating").click();
  // The stopped turn is over when sending is possible again. The queued prompt does not start by
  // itself, which leaves time to script its answer.
  await button("Send message").waitFor();
  model.reply("Done with the second.");
  await button("Resume queue").click();
  await page.getByText("Done with the second.").waitFor();
  expect(model.requests.at(-1)?.messages.at(-1)?.content).toContain("Second, better");
  // Sending from the queue must leave the draft in the composer alone.
  await see(editor()).toHaveText("Unsent");
});

test("the agent's questions and consents are answered in the composer, also after a reload", async () => {
  const questions = [{ id: "a", type: "radio", question: "Colour?", options: ["Red", "Mauve"] }];
  const todos = [{ id: "1", content: "Leave a mark", status: "in_progress" }];
  // The replies are used up in order as the agent carries on: first the list and the question,
  // then the command, then the finished list, and last the closing text.
  model.reply(
    { tools: { update_todos: { todos }, planning_questionnaire: { questions } } },
    { tools: { execute_command: { command: "touch", args: ["mark"] } } },
    { tools: { update_todos: { todos: [{ ...todos[0], status: "completed" }] } } },
    "Marked.",
  );
  await button("Chat mode: Build").click();
  await pressBriefly(page, "Never show again", () =>
    page.getByRole("menuitemradio", { name: "Agent v2" }).click(),
  );
  // The toast hands the focus back to the mode's button, which must not happen before Enter.
  await button("Never show again").waitFor({ state: "detached" });
  await page.getByRole("menu").waitFor({ state: "detached" });
  await send("Mark it");

  // One entry that is still in progress counts as 0 done out of 1.
  await button("Leave a mark (0/1)").waitFor();
  await page.getByRole("radio", { name: "Mauve" }).click();
  await button("Submit").click();
  await page.getByText("Allow execute_command to run?").waitFor();
  // The request that led to the command already carries the chosen answer.
  expect(model.requests.at(-1)?.messages.at(-1)?.content).toContain("Mauve");

  // The command is still waiting for consent, and the question has to come back after the page was
  // loaded again.
  await page.reload();
  await button("Allow once").click();
  await page.getByText("Marked.").waitFor();
  // The relative name "mark" turns up in the app's folder, so the command ran there.
  expect(existsSync(join(app.folder, "mark"))).toBe(true);
});
