/*
 * Plays a user's first minutes with different model providers, each test in an application started
 * just for it. A test scripts the model's answers, sends an idea while no model is usable, sets up
 * a provider, and then waits for the saved idea to be answered. The local model is the exception:
 * it is picked before anything is sent. The fake server and the model service are shared by the
 * whole file, so they are reset before each run.
 */
import type { Page } from "@playwright/test";
import { describe, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";
import type { Studio } from "./studio.ts";

const models = new ModelService({ chunkSize: 40 });
const server = serveForTests(models);

const indexFile = "src/pages/Index.tsx";
const pageSaying = (heading: string) =>
  `export default function Index() {\n  return <h1>${heading}</h1>;\n}\n`;
/**
 * The arguments travel as JSON text inside the tool call, not as an object, hence the inner
 * stringify.
 */
const calling = (name: string, input: object) => ({
  finishReason: "stop",
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});

/**
 * Set anew by each test before its steps run. The helpers below read it when they are called, so
 * none of them may be used while the tests are still being collected.
 */
let page: Page;
/**
 * Exactness counts for string names only; Playwright ignores it for a regular expression, which is
 * why the provider buttons are found by how their name begins.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const composer = () => page.getByRole("textbox", { name: "Message" });
const previewShows = (name: string) =>
  page.frameLocator("iframe[title^=Preview]").getByRole("heading", { name }).waitFor();

/** A test with an application of its own, which has just been started for the first time. */
function onEmptyMachine(title: string, run: (studio: Studio) => Promise<void>): void {
  // The block gives the hooks that the journey registers a scope of their own. Without it they
  // would belong to the whole file, and all applications would start before the first test.
  describe("on an empty machine", () => {
    const journey = startJourney(() => ({ env: server.env }));
    test(title, async () => {
      // Server and models outlive the single test, so what an earlier one scripted has to go
      // before this one adds its answers.
      server.reset();
      models.mock.clearFixtures();
      page = await journey.studio.window();
      await run(journey.studio);
    });
  });
}

/**
 * Returns once the window confirms that the prompt is kept, so that the provider steps which
 * follow start from a waiting prompt.
 */
async function sendIdeaWithoutModel(idea: string): Promise<void> {
  await composer().fill(idea);
  await composer().press("Enter");
  await page.getByText("Your prompt is saved").waitFor();
}

async function saveKey(key: string): Promise<void> {
  // The label only has to end in "API Key", so one helper serves every provider here.
  await page.getByRole("textbox", { name: /API Key$/ }).fill(key);
  await button("Save Key").click();
}

async function pickModel(...path: RegExp[]): Promise<void> {
  await page.getByTestId("model-picker").click();
  // The names go from the outer menu inwards and are clicked one after another, as an inner item
  // can only be clicked once its parent is open.
  for (const name of path) await page.getByRole("menuitem", { name }).click();
}

/** Refuses every request that does not carry this key. */
function acceptOnly(key: string): void {
  // Any header may carry the key, bare or behind a prefix: "Bearer the-right-key" ends with it,
  // "wrong-key" does not. For an accepted request the service's own path is cut off the front, and
  // the rest selects the answer. The rule holds for any number of requests, so retries meet it
  // too.
  server.script(
    /^POST /,
    (request) =>
      [...request.headers.values()].some((value) => value.endsWith(key))
        ? models.respond(request, new URL(request.url).pathname.slice(models.path.length))
        : Response.json({ error: { code: 401, message: "Incorrect API key" } }, { status: 401 }),
    { times: Infinity },
  );
}

onEmptyMachine(
  "an idea, a Google key, a blueprint, and the app is in the preview",
  async (studio) => {
    const blueprint = {
      app_name: "Tide Table",
      design_direction: "Calm",
      primary_color: "#0F766E",
    };
    // Answers are tied to what a request contains, not to a fixed sequence. The idea leads to a
    // blueprint, its approval to a written file, and a tool's result to the closing sentence.
    models.mock
      .on({ userMessage: "What number" }, { content: "5" })
      .on({ hasToolResult: true }, { content: "The table is ready." })
      .on(
        { userMessage: "blueprint has been approved" },
        calling("write_file", { file_path: indexFile, content: pageSaying("Tides today") }),
      )
      .on(
        { userMessage: "tide table", toolName: "write_app_blueprint" },
        calling("write_app_blueprint", blueprint),
      );
    acceptOnly("the-right-key");

    await sendIdeaWithoutModel("A tide table for our harbour");
    await button(/^Google/).click();
    // Here the wrong key is noticed while it is being set up, before any turn; the OpenAI test
    // below covers the other case.
    await saveKey("wrong-key");
    await button("Try another API key").click();
    await saveKey("the-right-key");

    await button("Approve Plan").click();
    await page.getByText("The table is ready.").waitFor();
    // No step opened the preview, so the button that hides it shows that it opened by itself.
    await button("Hide preview").waitFor();
    await previewShows("Tides today");
    // The pattern covers the refused key as well as the accepted one, since "the-right-key"
    // contains "right-key".
    expect(studio.log()).not.toMatch(/wrong-key|right-key/);
  },
);

onEmptyMachine(
  "in build mode with an Anthropic key, the approved answer is in the preview",
  async () => {
    const content = `Here it is.\n<velkrin-studio-write path="${indexFile}">\n${pageSaying("Seed ledger")}</velkrin-studio-write>`;
    models.mock.on({ userMessage: "seed ledger" }, { content });
    await button(/^Chat mode/).click();
    await page.getByRole("menuitemradio", { name: /^Build/ }).click();

    await sendIdeaWithoutModel("A seed ledger");
    await button("Other providers").click();
    await button(/^Anthropic/).click();
    await saveKey("anthropic-key");

    // The answer arrives as a proposal; the heading is awaited only after the approval.
    await page.getByTestId("approve-proposal-button").click();
    await previewShows("Seed ledger");
  },
);

onEmptyMachine(
  "a wrong OpenAI key, which only the first turn finds out, is replaced and the turn retried",
  async () => {
    // An empty condition matches every request, so only the key decides whether the turn succeeds.
    models.mock.on({}, { content: "Which bus line?" });
    acceptOnly("the-right-key");
    await sendIdeaWithoutModel("A night bus map");
    await button("Other providers").click();
    await button(/^OpenAI/).click();
    await saveKey("wrong-key");
    await page.getByTestId("chat-error-box").getByText("Incorrect API key").waitFor();

    await page.getByRole("link", { name: "Settings" }).click();
    await button(/^OpenAI/).click();
    await saveKey("the-right-key");
    // The masked text keeps the first and last four characters. "wrong-key" would not begin with
    // "the-", so this proves that the new key has replaced the old one.
    await page.getByText("the-••••••••-key").waitFor();
    // Two steps back, from the provider's page over the settings to the chat with the failed turn.
    await button("Go Back").click();
    await button("Go Back").click();
    await button("Retry").click();
    await page.getByText("Which bus line?").waitFor();
  },
);

onEmptyMachine("with an OpenRouter key the saved prompt is sent once", async (studio) => {
  models.mock.on({}, { content: "How many voices?" });
  await sendIdeaWithoutModel("A choir library");
  await button(/^OpenRouter/).click();
  await saveKey("openrouter-key");
  await page.getByText("How many voices?").waitFor();
  const { apps } = await studio.request(appContracts.listApps, undefined);
  // A prompt sent twice would leave two apps. The default chat project is not counted.
  expect(apps.filter((app) => !app.isDefaultChatProject)).toHaveLength(1);
});

onEmptyMachine(
  "a custom provider is ready once it has a model, and gets the saved prompt",
  async () => {
    models.mock.on({ model: "own-model" }, { content: "Which pantry?" });
    await sendIdeaWithoutModel("A pantry planner");
    await button("Other providers").click();
    await button(/^Add custom provider/).click();
    await page.getByLabel("Provider ID").fill("office");
    await page.getByLabel("Display Name").fill("Office");
    // The first attempt leaves out the scheme. The form has to stay open after it, because the
    // full address is then filled into the same field.
    await page
      .getByLabel("API Base URL")
      .fill(`${server.url}${models.path}/v1`.slice("http://".length));
    await button("Add Provider").click();
    await page.getByLabel("API Base URL").fill(`${server.url}${models.path}/v1`);
    await button("Add Provider").click();
    await button(/^Office/).click();
    await saveKey("office-key");
    // The key alone is not enough: the saved prompt gets its answer only after a model has been
    // added.
    await button("Add Custom Model").click();
    await page.getByLabel("Model ID").fill("own-model");
    await page.getByLabel("Name*").fill("Own");
    await button("Add Model").click();
    await page.getByText("Which pantry?").waitFor();
    expect(server.requests.at(-1)?.body).toContain("A pantry planner");
  },
);

onEmptyMachine("a local model needs no key at all", async () => {
  models.mock.on({ model: "qwen3:latest" }, { content: "Which sauna?" });
  await pickModel(/^Local models/, /^Ollama/, /^Qwen/);
  await composer().fill("A sauna booking page");
  // Waits until the choice is visible in the picker, so that Enter cannot send the message ahead
  // of it.
  await page.getByTestId("model-picker").getByText("Qwen").waitFor();
  await composer().press("Enter");
  await page.getByText("Which sauna?").waitFor();
});
