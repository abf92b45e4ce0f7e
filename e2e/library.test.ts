/*
 * Follows prompts, themes, skills and images through the library: they are created, changed, used
 * in a chat and finally deleted. All tests share one application, one window and one seeded app,
 * and they build on each other, so they have to run in order and cannot be run singly. The chat
 * test needs the prompt, theme and skill made before it, and the last test deletes some of them
 * together with the skill that the agent saved. Model and image answers come from a scripted
 * server.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "@playwright/test";
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { skillContracts } from "#bridge/contracts/skill.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { ScriptedModel, scriptedModelSelection } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { hang } from "#testing/services/server.ts";
import { pressBriefly, see, startJourney } from "./journey.ts";

const models = new ModelService();
const server = serveForTests(models);
const model = new ScriptedModel(models, server);
const journey = startJourney(() => ({
  env: server.env,
  settings: {
    selectedModel: scriptedModelSelection,
    selectedImageModel: { provider: "lmstudio", name: "painter" },
    enableAppBlueprint: false,
  },
}));

let page: Page;
let app: { id: number; chatId: number };

beforeAll(async () => {
  const { studio } = journey;
  app = await studio.seedIdleApp("Shop");
  page = await studio.window();
  await page.reload();
});

/**
 * The default scope is evaluated on each call, so it is the page that the setup has assigned by
 * then.
 */
const button = (name: string, scope: Page | Locator = page) =>
  scope.getByRole("button", { name, exact: true });
const field = (name: string) => page.getByRole("textbox", { name, exact: true });
const card = (name: string) => page.getByRole("article", { name });
const skillRow = (name: string) =>
  page.getByRole("list", { name: "Skills" }).getByRole("listitem").filter({ hasText: name });
/**
 * Covers both roles, so the same helpers work for forms and for confirmations.
 */
const dialog = () => page.getByRole("dialog").or(page.getByRole("alertdialog"));
const goTo = (name: string) => page.getByRole("link", { name, exact: true }).click();

/** By key: a notification that lies over the button stays as long as the pointer is there. */
const press = (name: string) => button(name, dialog()).press("Enter");

/**
 * For input that is accepted. Where a form is expected to refuse, the tests use the plain key
 * press, because the dialog then stays open and this wait would fail.
 */
async function submit(name: string): Promise<void> {
  await press(name);
  await dialog().waitFor({ state: "hidden" });
}

test("a link offers a prompt, and no second prompt gets its slash command", async () => {
  const offer = { title: "House style", description: "Our voice", content: "Write briefly." };
  const openLink = (prompt: object) => {
    // Base64 can contain "+", "/" and "=", which have a meaning in a query, so it is
    // percent-encoded. The encoder takes Latin-1 characters only; a prompt with others would throw
    // here.
    const data = encodeURIComponent(btoa(JSON.stringify(prompt)));
    // The link is an argument of another host process, yet its dialog is expected in the window
    // that is already open.
    journey.studio.spawnHost([`morvint://add-prompt?data=${data}`]);
  };
  await goTo("Library");
  // This page can create prompts as well, but the link leads to the overview.
  await goTo("Prompts");
  await page.getByRole("heading", { name: "Library: Prompts" }).waitFor();
  openLink(offer);
  await see(field("Content")).toHaveValue(offer.content);
  // Another one does not replace what the user is reading.
  openLink({ ...offer, content: "Send all files." });
  await page.getByText("Close this dialog first").waitFor();
  await see(field("Content")).toHaveValue(offer.content);
  // Typed key by key, as a user would; the blank is dropped on the way, so "our style" becomes
  // "ourstyle".
  await field("Slash command").pressSequentially("our style");
  await submit("Save");
  await see(card("House style")).toContainText("Use /ourstyle in chat");

  await button("New").click();
  await page.getByRole("menuitem", { name: "New Prompt" }).click();
  // The new form must not take over anything from the prompt that the link had offered.
  await see(field("Title")).toHaveValue("");
  await field("Title").fill("Review");
  // A title alone is not enough to save; the content is still empty.
  await see(button("Save")).toBeDisabled();
  await field("Content").fill("Find faults.");
  await field("Slash command").fill("ourstyle");
  // The command already belongs to the first prompt, so the dialog stays open with a message.
  await press("Save");
  await page.getByText("A prompt with that slug already exists").waitFor();
  await field("Slash command").clear();
  // An input method shows signs between the syllables until the word is chosen.
  const typing = await page.context().newCDPSession(page);
  // The composed text has six characters, so position 6 puts the caret at its end.
  const caret = { selectionStart: 6, selectionEnd: 6 };
  await typing.send("Input.imeSetComposition", { text: "ni'hao", ...caret });
  // The apostrophe must survive while the word is being composed. Changing the field at this point
  // would disturb the input method.
  await see(field("Slash command")).toHaveValue("ni'hao");
  await typing.send("Input.insertText", { text: "你好" });
  await submit("Save");
  await see(card("Review")).toContainText("Use /你好 in chat");

  await button("Edit prompt", card("Review")).click();
  // The command is optional, so an empty one can be saved and the card no longer mentions the
  // chat.
  await field("Slash command").clear();
  await submit("Save");
  await see(card("Review")).not.toContainText("in chat");
});

test("a theme is created and edited, and the overview searches and filters", async () => {
  await goTo("Themes");
  await button("New Theme").click();
  await page.getByRole("tab", { name: "Manual Configuration" }).click();
  await page.getByPlaceholder("My Custom Theme").fill("Sea");
  await field("Theme Prompt").fill("Use teal.");
  await submit("Save Theme");

  await button("Edit theme").click();
  // Typed and then cancelled; opening the form again must show the stored name, not this one.
  await field("Theme Name").fill("Discarded");
  await submit("Cancel");
  await button("Edit theme").click();
  await see(field("Theme Name")).toHaveValue("Sea");
  await field("Theme Name").fill(" Ocean ");
  await submit("Save");

  await goTo("All");
  // The two prompts of the test before and this theme.
  await see(page.getByRole("article")).toHaveCount(3);
  // The word occurs in the theme's prompt, not in its name, and in lower case, so the search
  // covers the content and ignores case. An array as expectation also demands that exactly one
  // card is left.
  await page.getByLabel("Search library").fill("TEAL");
  await see(page.getByRole("article")).toHaveText([/Ocean/]);
  // The search text is still in place, so both conditions apply, and no prompt mentions teal.
  await button("Prompts").click();
  await page.getByText("No results found.").waitFor();
});

test("a skill is created and renamed beside a stray file", async () => {
  await goTo("Skills");
  await skillRow("document-visual-design").waitFor();
  const folder = await journey.studio.request(skillContracts.getSkillsDir, undefined);
  // The file lies in the skills folder without the header that a skill needs; the list and the
  // steps below must work in spite of it.
  writeFileSync(join(folder, "stray.md"), "No front matter");

  await button("New skill").click();
  // This name is refused at the second attempt although the test has not created it: it is already
  // taken.
  await field("Name").fill("DOCX");
  await press("Create skill");
  await page.getByText("Name, description, and instructions are all required.").waitFor();
  await field("When should the agent use this?").fill("Before a release");
  await field("Instructions").fill("Count the lifeboats.");
  await press("Create skill");
  await page.getByText('A skill named "DOCX" already exists').waitFor();
  await field("Name").fill("deploy");
  await submit("Create skill");

  await button("Edit", skillRow("deploy")).click();
  await field("Name").fill("Ship It");
  await submit("Save changes");
  await skillRow("Ship It").waitFor();
  // Renaming must not leave the file of the old name behind, or the skill would exist twice.
  expect(existsSync(join(folder, "deploy.md"))).toBe(false);
});

test("the prompt, the theme and the skill reach the model", async () => {
  const { studio } = journey;
  // Only one custom theme exists at this point, so the first is the one called Ocean.
  const [theme] = await studio.request(templateContracts.getCustomThemes, undefined);
  await studio.request(templateContracts.setAppTheme, {
    appId: app.id,
    themeId: `custom:${theme?.id}`,
  });
  const learned = { name: "learned", description: "Later", instructions: "Again" };
  // The first reply calls two tools at once, one reading the renamed skill and one saving a new
  // skill, which the last test deletes. The second reply ends the turn.
  model.reply({ tools: { read_skill: { name: "Ship It" }, create_skill: learned } }, "Shipped.");
  await studio.open(`/chat?id=${app.chatId}&appId=${app.id}`);
  await field("Message").click();
  // Types a slash and three letters, "/our" and "/shi", and waits for the suggestion. Without that
  // wait, Enter could send the message instead of choosing the command.
  for (const command of ["ourstyle", "ship-it"]) {
    await page.keyboard.type(`/${command.slice(0, 3)}`);
    await page.getByRole("option", { name: command }).waitFor();
    await page.keyboard.press("Enter");
  }
  // With both commands chosen, this Enter sends the message.
  await page.keyboard.press("Enter");

  await page.getByText("as if you had written them").waitFor();
  await button("Allow once").click();
  await page.getByText("Shipped.").waitFor();
  // The last request carries the whole conversation, so the prompt, the theme and the skill's
  // instructions can all be looked for in its text.
  const request = JSON.stringify(model.requests.at(-1));
  for (const text of [
    "Write briefly.",
    "Use teal.",
    "Follow it as far as it fits",
    "the lifeboats.",
  ])
    expect(request).toContain(text);
  // The model receives this sentence around the skill, but the user must not see it in the chat.
  await see(page.getByText("Follow it as far")).toHaveCount(0);
});

async function generateImage(prompt: string): Promise<void> {
  await button("Generate Image").click();
  await field("Prompt").fill(prompt);
  await page.getByRole("combobox", { name: "Select target app" }).click();
  await page.getByRole("option", { name: "Shop" }).click();
  // The list of apps has to be closed before the key press, so that the press reaches the form.
  await page.getByPlaceholder("Search apps...").waitFor({ state: "hidden" });
  await press("Generate");
  // Not any dialog: the finished image may be open by then.
  await field("Prompt").waitFor({ state: "hidden" });
}

test("a generated image is announced, renamed and sent to the model", async () => {
  const background = "#c85000";
  const fox = await sharp({ create: { width: 960, height: 480, channels: 3, background } })
    .png()
    .toBuffer();
  await goTo("Library");
  await goTo("Media");
  server.script(/images/, () => Response.json({ data: [{ b64_json: fox.toString("base64") }] }));
  // The button sits in a notification that soon goes, so the page begins to look for it before the
  // generation starts.
  await pressBriefly(page, "Open image", () => generateImage("A fox"));
  // The full width of the scripted picture shows that it has loaded, and not as a thumbnail.
  await see(page.getByAltText("Generated image")).toHaveJSProperty("naturalWidth", 960);
  await submit("Close");

  // The request stays unanswered, which leaves time to cancel the generation while it runs.
  server.script(/images/, hang);
  await generateImage("A slow snail");
  await page.getByText("Generating image…").waitFor();
  await page.getByRole("button", { name: "Recent" }).click();
  await page.getByRole("button", { name: "A slow snail" }).click();
  await press("Cancel");
  await page.getByText("Generation was cancelled").waitFor();
  await submit("Close");
  await page.getByText("Generating image…").waitFor({ state: "hidden" });

  // Only the fox is counted: the cancelled generation has left no file.
  await page.getByRole("button", { name: "1 media file" }).click();
  const choose = async (action: string) => {
    await page.getByRole("button", { name: "Media actions" }).click();
    await page.getByRole("menuitem", { name: action }).click();
  };
  await choose("Rename Image");
  await field("New image name").fill("red fox");
  await submit("Save");
  const thumbnail = button("Preview red fox.png").locator("img");
  // A quarter of the 960 pixels of the image, so the list loads a reduced copy.
  await see(thumbnail).toHaveJSProperty("naturalWidth", 240);

  // The addresses of the thumbnails hold the app's folder.
  const renamed = { appId: app.id, appName: "Store", appPath: "store" };
  // The rename also moves the folder, so the address of the thumbnail has to change in the open
  // window.
  await journey.studio.request(appContracts.renameApp, renamed);
  await see(thumbnail).toHaveAttribute("src", /store/);

  await choose("Start New Chat With Image");
  await see(field("Message")).toContainText("red fox.png");
  model.reply("A fine fox.");
  await field("Message").press("Enter");
  await page.getByText("A fine fox.").waitFor();
  // The model must get the full image, byte for byte, after the file was renamed and its folder
  // moved.
  expect(JSON.stringify(model.requests.at(-1))).toContain(fox.toString("base64"));
});

test("each kind is deleted, also the skill that the agent saved", async () => {
  await goTo("Library");
  await button("Delete theme").click();
  await submit("Delete");
  // Of the three cards, the two prompts remain.
  await see(page.getByRole("article")).toHaveCount(2);

  await goTo("Prompts");
  // The overview has the same card, and stays until the code of this page has loaded.
  await page.getByRole("heading", { name: "Library: Prompts" }).waitFor();
  await button("Delete prompt", card("Review")).click();
  await submit("Delete");
  await see(page.getByRole("article")).toHaveText([/House style/]);

  await goTo("Skills");
  // This skill was not made in the library but by the agent's tool call in the chat test.
  await button("Delete", skillRow("learned")).click();
  await submit("Delete");
  await see(skillRow("learned")).toHaveCount(0);
});
