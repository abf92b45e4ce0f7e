/*
 * Has a scripted model delegate the writing of a Word memo, a spreadsheet and a presentation to a
 * sub-agent, then looks for their contents in the chat. The user's message starts the run, and the
 * prepared answers carry it through to the closing words.
 */
import { expect, test } from "vitest";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { startJourney } from "./journey.ts";

const models = new ModelService({ chunkSize: 200 });
const server = serveForTests(models);
const model = new ScriptedModel(models, server);
const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: scriptedModelSelection, enableAppBlueprint: false },
}));

test("a sub-agent writes office files, and their cards show what is in them", async () => {
  const { studio } = journey;
  const app = await studio.seedIdleApp("Harbour");
  const page = await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  // Parent and sub-agent draw from one queue, so the order matters: the parent spawns, the
  // sub-agent calls its three tools and ends with "Written.", and the parent closes with "All
  // done."
  model.reply(
    {
      tools: { spawn_subagent: { role: "executor", description: "Write a document on the fees" } },
    },
    {
      tools: {
        create_office_documents_batch: {
          kind: "docx",
          template: "memo_template",
          outputDir: ".",
          filenamePrefix: "memo",
          records: [{ values: { Subject: "New mooring fees" } }],
          incomplete: true,
        },
        create_spreadsheet: { filename: "fees", csv: "Boat,Fee\nKetch,$4321.00" },
        create_presentation: {
          filename: "deck",
          template: "presentation_academic",
          values: { "[RESEARCH TOPIC]": "TIDES" },
        },
      },
    },
    "Written.",
    "All done.",
  );
  const composer = page
    .getByTestId("chat-input-container")
    .getByRole("textbox", { name: "Message" });
  await composer.fill("Announce the new fees");
  await composer.press("Enter");
  await page.getByText("All done.").waitFor();

  await page.getByText("New mooring fees").waitFor();
  // The topic's placeholder in the template was replaced by TIDES.
  await page.getByText("A STUDY OF TIDES").waitFor();
  const cells = page.getByRole("row", { name: "Ketch" }).getByRole("cell");
  // The CSV said $4321.00; the separator shows that the card formats the amount instead of
  // repeating the text.
  await expect.poll(() => cells.allTextContents()).toEqual(["Ketch", "$4,321.00"]);
});
