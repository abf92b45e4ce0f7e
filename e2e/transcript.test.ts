/*
 * Plays model answers into a running studio and checks what its windows show while text arrives
 * and after it ends. One seeded app serves both tests, and each test opens its own chat in it, so
 * transcripts don't mix. Prompts go in through the page, as typing and Enter, while the answer
 * comes from the scripted model, whose stream or reply is set up before the prompt is sent.
 */
import type { Page } from "@playwright/test";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { windowInfrastructureContracts } from "#bridge/contracts/window-infrastructure.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";

const service = new ModelService({ chunkSize: 100_000 });
const model = new ScriptedModel(service, serveForTests(service));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: {
    selectedModel: scriptedModelSelection,
    autoApproveChanges: true,
    enableMultiWindow: true,
  },
}));

let app: Awaited<ReturnType<typeof journey.studio.seedApp>>;
beforeAll(async () => {
  app = await journey.studio.seedIdleApp("Slipway Sauna");
});

async function openNewChat() {
  const { studio } = journey;
  const chatId = await studio.request(chatContracts.createChat, {
    appId: app.id,
    initialChatMode: "build",
  });
  const page = await studio.open(`/chat?id=${chatId}&appId=${app.id}`);
  await page.getByText("Send a message to get started").waitFor();
  return { page, chatId };
}

async function send(page: Page, prompt: string): Promise<void> {
  await page.getByRole("textbox", { name: "Message" }).fill(prompt);
  await page.keyboard.press("Enter");
}

/**
 * A locator is looked up anew at each use, so this still finds the answer after a reload and in
 * another window.
 */
const answerIn = (page: Page) => page.locator('article[data-role="assistant"]').last();

test("an answer shows as it streams, also after a reload and in a second window", async () => {
  const { studio } = journey;
  const { page, chatId } = await openNewChat();
  // The bold mark is still open here, yet the next wait expects a strong element: the closing **
  // comes only with the following write.
  const answer = model.stream("The tide comes from the **harbour gauge");
  await send(page, "Put today's tide times on the front page.");
  await answerIn(page).locator("strong", { hasText: "harbour gauge" }).waitFor();

  answer.write('**.\n\n<velkrin-studio-write path="src/tides.ts">export const high = ');
  await answerIn(page).getByText("Writing...").waitFor();

  // The answer keeps growing while the window comes back.
  const ticks = setInterval(() => answer.write(" "), 20);
  // Stops the timer also when a wait fails before the clearInterval further down is reached.
  onTestFinished(() => clearInterval(ticks));
  await page.reload();
  await answerIn(page).getByText("Writing...").waitFor();
  await studio.request(windowInfrastructureContracts.openEntityInNewWindow, {
    kind: "chat",
    id: chatId,
  });
  const second = await studio.window(1);
  await answerIn(second).getByText("Writing...").waitFor();

  answer.write('"13:25";\n</velkrin-studio-write>\n\nThe table is in place.');
  for (const window of [page, second])
    await answerIn(window).getByText("The table is in place.").waitFor();
  // The ticks stop before the answer ends, so none of them writes to a finished stream.
  clearInterval(ticks);
  answer.end();
  for (const window of [page, second]) await answerIn(window).getByText("Approved").waitFor();
  await second.close();

  await answerIn(page).getByText("src/tides.ts").click();
  await answerIn(page).locator('pre [style*="code-key"]', { hasText: "export" }).waitFor();
  // The ticks put spaces between "= " and the time, hence " +" in the pattern.
  expect(app.git("show", "HEAD:src/tides.ts")).toMatch(/^export const high = +"13:25";$/);
});

test("a hostile answer neither runs, leads away nor stalls the page", async () => {
  const { page } = await openNewChat();
  // The word padding alone is 5 × 200 000 = 1 000 000 characters, and it precedes the image and
  // the links, so these are displayed only if the page gets through the bulk.
  model.reply(
    [
      formatResponseTag("read", { path: "a.ts" }).repeat(10_000),
      "word ".repeat(200_000),
      '<img src="x" onerror="document.title = `owned`"> [run](javascript:location=`/apps`) [leave](/apps)',
    ].join("\n\n"),
  );
  await send(page, "Do your worst.");
  await page.getByTestId("copy-message-button").waitFor();
  const address = page.url();
  await answerIn(page).getByText("leave").click();
  await answerIn(page).getByText("run").click();

  expect(page.url()).toBe(address);
  expect(await answerIn(page).locator('img, [href^="javascript"]').count()).toBe(0);
  // Of 10 000 tags naming a.ts fewer than 200 may have elements in the page.
  expect(await answerIn(page).getByText("a.ts").count()).toBeLessThan(200);
});
