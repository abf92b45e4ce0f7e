/*
 * Records a journey through the controls of one app, has a scripted model turn it into a
 * Playwright spec, and replays that spec against the working app and then a broken one. The page
 * under test writes each use of a control into a visible log, and the expected text of that log
 * links the tests: the recording must produce it, the generated check asserts it, and the broken
 * page spoils it. The model's answers are queued by the tests, which also read its requests to see
 * what the studio has told it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { renderPlaywrightConfig } from "#host/recorded-tests/toolchain/config-file.ts";
import { configFileName } from "#host/recorded-tests/toolchain/project-files.ts";
import { writeFiles } from "#testing/files.ts";
import { givePlaywright, givePlaywrightBrowser } from "#testing/playwright.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { see, startJourney } from "./journey.ts";
import { openPreviewMode } from "./preview-modes.ts";
import type { Studio } from "./studio.ts";

// One app from the scaffold, and the real Playwright runner. Each test goes on from the last.

const models = new ModelService();
const model = new ScriptedModel(models, serveForTests(models));
const journey = startJourney(() => ({
  env: model.server.env,
  settings: { selectedModel: scriptedModelSelection, defaultChatMode: "local-agent" },
  // The replay starts a browser of its own, so one has to be in the journey's home before the
  // tests run.
  prepare: ({ home }) => givePlaywrightBrowser(home),
}));

let page: Page;
let app: Awaited<ReturnType<Studio["seedApp"]>>;

const frame = () => page.getByTestId("preview-iframe-element").contentFrame();
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The name comes from the test's name, "Book a sauna", which the agent passes on later in this
 * file. Changing one requires changing the other.
 */
const specPath = "e2e-tests/recorded-book-a-sauna.spec.ts";
/**
 * Leaves out the first message of the latest request. The result is JSON, so quotes in it are
 * escaped, and a check for text with quotes would have to allow for that.
 */
const lastPrompt = () => JSON.stringify(model.requests.at(-1)?.messages.slice(1));

const kit = (names: string, file: string) => `import { ${names} } from "@/components/ui/${file}";`;

/** The page notes each use of a control, so a replay must end with the same list as the recording. */
const bookingPage = (separator: string) => `import { useState } from "react";
${kit("Accordion, AccordionContent, AccordionItem, AccordionTrigger", "accordion")}
${kit("Button", "button")}
${kit("Checkbox", "checkbox")}
${kit("Dialog, DialogClose, DialogContent, DialogTitle, DialogTrigger", "dialog")}
${kit("DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger", "dropdown-menu")}
${kit("Input", "input")}
${kit("Label", "label")}
${kit("RadioGroup, RadioGroupItem", "radio-group")}
${kit("Select, SelectContent, SelectItem, SelectTrigger, SelectValue", "select")}
${kit("Slider", "slider")}
${kit("Switch", "switch")}
${kit("Tabs, TabsList, TabsTrigger", "tabs")}
${kit("Toggle", "toggle")}

export default function Index() {
  const [log, setLog] = useState<string[]>([]);
  const [isRevealed, reveal] = useState(false);
  const note = (entry: unknown) => setLog((earlier) => [...earlier, String(entry)]);
  return (
    <main className="grid grid-cols-3 items-center gap-3 p-4">
      <form onSubmit={(event) => { event.preventDefault(); note(new FormData(event.currentTarget).get("guest")); }}>
        <Label htmlFor="guest">Guest</Label><Input id="guest" name="guest" />
        <button hidden />
      </form>
      <Label>Door code <span aria-hidden>*</span><Input type={isRevealed ? "text" : "password"} /></Label>
      <Button variant="outline" onClick={() => reveal(true)}>Show</Button>
      <Select onValueChange={note}>
        <SelectTrigger><SelectValue placeholder="Room" /></SelectTrigger>
        <SelectContent><SelectItem value="dry">Dry</SelectItem><SelectItem value="steam">Steam</SelectItem></SelectContent>
      </Select>
      <DropdownMenu>
        <DropdownMenuTrigger asChild><Button variant="outline">Extras</Button></DropdownMenuTrigger>
        <DropdownMenuContent><DropdownMenuItem onSelect={() => note("towel")}>Towel</DropdownMenuItem></DropdownMenuContent>
      </DropdownMenu>
      <div><Checkbox id="rules" onCheckedChange={note} /><Label htmlFor="rules">I know the rules</Label></div>
      <Switch aria-label="Music" onCheckedChange={note} />
      <RadioGroup onValueChange={note}><RadioGroupItem value="early" /><RadioGroupItem value="late" /></RadioGroup>
      <Slider defaultValue={[80]} onValueChange={note} />
      <Tabs defaultValue="day" onValueChange={note}>
        <TabsList><TabsTrigger value="day">Day</TabsTrigger><TabsTrigger value="night">Night</TabsTrigger></TabsList>
      </Tabs>
      <Toggle onPressedChange={note}>Ice</Toggle>
      <Accordion type="single" onValueChange={note}>
        <AccordionItem value="faq"><AccordionTrigger>Questions</AccordionTrigger><AccordionContent>None</AccordionContent></AccordionItem>
      </Accordion>
      <Dialog>
        <DialogTrigger asChild><Button>Book</Button></DialogTrigger>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Sure?</DialogTitle><DialogClose onClick={() => note("booked")}>Yes</DialogClose>
        </DialogContent>
      </Dialog>
      <output data-testid="log" className="col-span-2">{log.join(${JSON.stringify(separator)})}</output>
    </main>
  );
}
`;
/**
 * In the order of use: guest, room, extra, rules, music, arrival, slider, tab, ice, question and
 * booking. The slider starts at 80 and one press of the arrow key makes it 81. The door code is
 * missing because its field notes nothing.
 */
const expectedLog = 'Ada "L" steam towel true true late 81 night true faq booked';

beforeAll(async () => {
  const { studio } = journey;
  app = await studio.seedApp("Sauna");
  // A trace of every step makes the replay slow, and a busy machine then exceeds the usual limit.
  const config = renderPlaywrightConfig(undefined, { command: "npm run dev", takesPort: false })
    .replace(/trace: .*/, "")
    .replace("workers: 1,", "$& timeout: 60_000,");
  // The space is the separator that `expectedLog` is written with. The last test writes the same
  // page with another one in order to break the check.
  writeFiles(app.folder, { "src/pages/Index.tsx": bookingPage(" "), [configFileName]: config });
  page = await studio.open(`/chat?id=${app.chatId}`);
  await frame().getByLabel("Guest").waitFor();
  // Comes last, when the app is already served and its form is visible.
  givePlaywright(app.folder);
});

async function openTests(): Promise<void> {
  await openPreviewMode(page, "tests");
}

test("a journey through the controls of the kit is recorded, without its password", async () => {
  await openTests();
  await button("Enable testing for this app").click();
  await button("Or record one by clicking through your app").click();
  await button("Clear and start recording").click();
  await page.getByText("Interact with your app").waitFor();

  // The page that an address loads has a recorder of its own, whose box shows once it is armed.
  const address = page.getByRole("textbox", { name: "Preview path" });
  await address.fill("/?day=1");
  await address.press("Enter");
  // Repeats the whole block until it passes. The pointer has to move over the field again in each
  // round, as a hover before the recorder is armed brings up no box; the short limit inside keeps
  // a failed round from using up the time.
  await see(async () => {
    expect(await frame().locator("body").evaluate("location.search")).toBe("?day=1");
    await frame().getByLabel("Guest").hover();
    await see(frame().locator(".__velkrin_studio_recorder_overlay__")).toBeVisible({
      timeout: 500,
    });
  }).toPass();

  // Without a name, the role alone decides, which serves for controls that are the only one of
  // their kind on the page or, like the radio buttons, have no label.
  const control = (role: Parameters<Page["getByRole"]>[0], name?: string) =>
    frame().getByRole(role, { name, exact: true });
  // The quotes in the name show whether the recorder escapes text properly when it writes it into
  // code.
  await frame().getByLabel("Guest").pressSequentially('Ada "L"');
  await frame().getByLabel("Guest").press("Enter");
  // Turns the door code into a plain text field before anything is typed there. The recorder must
  // still treat it as a password, though its type no longer says so.
  await control("button", "Show").click();
  await frame().getByLabel("Door code").pressSequentially("hunter2");
  await control("combobox").click();
  await control("option", "Steam").click();
  await control("button", "Extras").press("Enter");
  await control("menuitem", "Towel").click();
  await frame().getByText("I know the rules").click();
  await control("button", "Questions").click({ button: "right" });
  // The right click opens a menu that belongs to the recorder. It must be there before the next
  // click, which is forced because Playwright would otherwise wait for the covered button to
  // become reachable.
  await frame().locator("[popover=manual]").waitFor();
  // Only closes our own menu. Neither click is one in the app.
  await control("button", "Show").click({ force: true });
  await control("switch").click();
  await control("radio").last().click();
  await control("slider").press("ArrowRight");
  await control("tab", "Night").click();
  await control("button", "Ice").click();
  await control("button", "Questions").click();
  await control("button", "Book").click();
  await control("button", "Yes").click();
  await see(frame().getByTestId("log")).toHaveText(expectedLog);

  await button("Stop").click();
  const steps = page.getByRole("list", { name: "Recorded steps" });
  await see(steps).toContainText('page.goto("/?day=1")');
  // The typed code is replaced already in the list of steps, so it is not only kept out of the
  // file that is written later.
  await see(steps).toContainText('.fill("REPLACE_WITH_PASSWORD")');
  await page.getByText("19 steps recorded — not saved yet").waitFor();
});

test("the agent proposes checks, and runs the spec that the approval writes", async () => {
  // The answer is held open because it must contain the recording's id, which the test learns only
  // from the request. So `requested` is awaited first, then the id is read from the prompt.
  const proposal = model.stream();
  await button("Generate test proposal").click();
  await proposal.requested;
  const recordingId = /Recording id: ([\w-]+)/.exec(lastPrompt())?.[1];
  const code = `await expect(page.getByTestId("log")).toHaveText(${JSON.stringify(expectedLog)});`;
  // Queued before the tool call is sent, so that the model has its next two answers ready once the
  // approval lets the agent go on: first running the spec, then the closing words.
  model.reply({ tools: { run_tests: { testFile: specPath } } }, "The recorded test passes.");
  // One description for each of the 19 recorded steps. They are counted from zero, so `afterStep:
  // 18` places the check after the last one, when the log is complete.
  proposal.endWithToolCall("generate_test_assertions", {
    recordingId,
    testName: "Book a sauna",
    steps: Array.from({ length: 19 }, (_, index) => `Use control ${index}`),
    assertions: [{ afterStep: 18, description: "Every choice was noted", code }],
  });

  const card = page.getByTestId("test-assertions-card");
  await see(card).toContainText("Morvint Studio is waiting on this");
  await see(page.getByRole("region", { name: "Test recording" })).toContainText("Book a sauna");
  await see(page.getByRole("region", { name: "Test recording" })).toContainText("Waiting for you");
  await button("Approve & generate").click();
  await page.getByText("The recorded test passes.").waitFor();
  expect(lastPrompt()).toContain("1 of 1 test(s) passed");
  // The spec on disk is what a user would commit, so the password is looked for there once more.
  expect(readFileSync(join(app.folder, specPath), "utf8")).not.toContain("hunter2");
  await page.getByRole("region", { name: "Test recording" }).waitFor({ state: "hidden" });

  await openTests();
  await page.getByText("1 passed of 1 file").waitFor();
  // After a reload the card can't draw on anything the page had in memory, so its result must have
  // been stored.
  await page.reload();
  await see(card).toContainText("Test generated with 1 check.");
});

test("a broken app fails the test, and the failure goes to the chat with its screenshot", async () => {
  // The log now reads `Ada "L", steam, towel` and so on. All controls still work, so the replay
  // gets through its steps and fails only at the check.
  writeFiles(app.folder, { "src/pages/Index.tsx": bookingPage(", ") });
  // The server notices the change by itself, and a replay would not wait for that.
  const served = `fetch("/src/pages/Index.tsx").then((response) => response.text())`;
  // Asks the development server for the module until it contains the new separator. A run started
  // earlier could still get the old page and pass.
  await expect.poll(() => frame().locator("body").evaluate(served)).toContain('join(", ")');
  await openTests();
  await button("Run all tests").click();
  await page.getByText("0 passed · 1 failed of 1 file").waitFor();
  await page.getByRole("button", { name: "Toggle details" }).click();
  await see(page.getByTestId("tests-panel")).toContainText("Received: ");
  await page.getByAltText("Failure screenshot for Book a sauna").waitFor();

  // Has to be queued before the click, which sends the request at once.
  model.reply("I will look into it.");
  await button("Ask AI to fix test: Book a sauna").click();
  await page.getByText("I will look into it.").waitFor();
  expect(lastPrompt()).toContain(`in \`${specPath}\` is failing`);
  // The screenshot travels inside the message as a data URL, so it can be found in the same
  // serialised prompt as the text.
  expect(lastPrompt()).toContain("data:image/png;base64,");
});
