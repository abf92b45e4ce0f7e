/*
 * Browser tests of the blueprint card, run through a whole rendered chat with a fake host behind
 * it. Most start from `showBlueprint`, which seeds a chat with an open blueprint and default host
 * answers, and then override single answers to provoke a failure, a conflict or a race. They check
 * what the user sees, which requests reached the host and which prompt the chat submitted. The
 * last tests build the chat themselves, because they need a window without a stored blueprint.
 */
import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { appBlueprintContracts as blueprints } from "#bridge/contracts/app-blueprint.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import type { IpcContract } from "#bridge/shared/contract.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { readDraft } from "#ui/shared/drafts.ts";
import { renderChat } from "../../test-support/render-chat.tsx";
import { sampleBlueprint, sampleTags } from "../../test-support/sample-tags.ts";
import { TestChat } from "../../test-support/test-chat.ts";
import { approvalPrompt } from "./approval.ts";

const { applyAppTemplate, getAppTheme, setAppTheme } = templateContracts;

/**
 * Each answer set here can be replaced later in a test by answering the same contract again.
 * Everything must be in place before `renderChat`, since the card reads the state as it renders.
 */
async function showBlueprint({ themeId = "custom:1" } = {}) {
  const chat = new TestChat();
  const { host, store, chatId } = chat;
  const { requestId } = sampleBlueprint;
  chat.setMessages("Build it", { content: sampleTags.blueprint, requestId });
  // Keeps a single visual so that the expected prompt lists exactly one asset.
  const blueprint = {
    ...sampleBlueprint,
    themeId,
    visuals: sampleBlueprint.visuals.slice(0, 1),
  };
  store.set(appBlueprintStateAtom, (state) => ({
    ...state,
    plansByChatId: new Map([[chatId, blueprint]]),
  }));
  host.accept(blueprints.editField, blueprints.approve, setAppTheme);
  host.answer(blueprints.getOpen, () => blueprint);
  const theme = { id: "default", name: "Default Theme", description: "", icon: "", prompt: "" };
  host.answer(templateContracts.getThemes, () => [theme]);
  host.answer(templateContracts.getCustomThemes, () => []);
  host.answer(templateContracts.getTemplates, () => []);
  // With no theme stored for the app, the blueprint's "custom:1" counts as a change and has to be
  // written.
  host.answer(getAppTheme, () => null);
  host.answer(applyAppTemplate, () => ({ applied: false, needsRestart: false }));
  // Echoes the request, as a host does that finds the name free.
  host.answer(appContracts.renameApp, ({ appName, appPath }) => ({ name: appName, path: appPath }));
  const { screen } = await renderChat(chat);
  // Makes a contract reject. The text "No luck" comes back in parentheses in the card's reports,
  // and the kind decides whether a rename counts as a conflict.
  const fail = (contract: IpcContract, kind: ErrorKind = ErrorKind.External) =>
    host.answer(contract, () => Promise.reject(new VelkrinStudioError("No luck", kind)));
  return {
    chat,
    host,
    screen,
    fail,
    approve: screen.getByRole("button", { name: "Approve Plan" }),
  };
}

test("the edited blueprint is applied in order, once, and goes to the agent", async () => {
  const { chat, host, screen, approve } = await showBlueprint();
  // The host answers with another name than the one asked for, which forces the name to be written
  // back into the blueprint before the template is applied.
  host.answer(appContracts.renameApp, () => ({ name: "Hot Room 2", path: "hot-room-2" }));
  const warning = "Changes in notes.md were replaced";
  host.answer(applyAppTemplate, () => ({ applied: true, needsRestart: false, warning }));
  await screen.getByRole("button", { name: /^Edit app name/ }).click();
  await screen.getByRole("textbox", { name: "App Name" }).fill(" Hot Room ");
  await userEvent.keyboard("{Enter}");
  // The first colour has six hex digits and is saved. The second has five, so it must not lead to
  // an edit.
  for (const color of ["#12ab9F", "#12ab9"]) {
    await screen.getByLabelText("Primary Color Hex Code").fill(color);
    await userEvent.keyboard("{Enter}");
  }
  // The spaces around " Hot Room " are trimmed. Taking these two edits also keeps them out of the
  // order check below, where `editField` should appear once, for the host's name.
  expect(host.take(blueprints.editField)).toMatchObject([
    { value: "Hot Room" },
    { value: "#12ab9F" },
  ]);

  // Two direct clicks with no await between them arrive before any asynchronous step can finish,
  // so they show that a double click approves only once.
  const button = approve.element() as HTMLElement;
  button.click();
  button.click();
  await expect.poll(() => document.body.textContent).toContain(warning);
  await expect.element(screen.getByText("Plan approved", { exact: true })).toBeVisible();
  const steps = [
    appContracts.renameApp,
    blueprints.editField,
    applyAppTemplate,
    setAppTheme,
    blueprints.approve,
  ].map(({ channel }): string => channel);
  // Comparing the filtered list for equality proves both the order of the steps and that none ran
  // twice.
  expect(host.requests.map(([channel]) => channel).filter((one) => steps.includes(one))).toEqual(
    steps,
  );
  // The prompt carries the host's "Hot Room 2" and not the typed name, and the last valid colour.
  await expect
    .poll(() => chat.submitted().map(({ prompt }) => prompt))
    .toEqual([
      `The app blueprint has been approved. Please build the app based on the following approved blueprint:

App Name: Hot Room 2
Template: react
Theme: custom:1
Primary Color: #12ab9F
Design Direction: ${sampleBlueprint.designDirection}

Visual Assets:
- logo: A flame over waves
  Prompt: Flat logo, two colours

Original Prompt: ${sampleBlueprint.userPrompt}`,
    ]);
  // The folder has moved, with the packages in it.
  const restart = { type: "RESTART", options: { removeNodeModules: false } };
  // The template asked for no restart, so this one comes from the new folder path alone. The empty
  // object matches whatever was dispatched second, so just the count is checked for it.
  expect(chat.machines.dispatched).toMatchObject([{ encodedEvent: restart }, {}]);
});

// Neither the design direction nor the visual is confirmed before the click, so the approval
// itself has to collect the open edits.
test("the approval takes what still stands in the fields", async () => {
  const { chat, host, screen, approve } = await showBlueprint();
  host.answer(blueprints.addVisual, () => ({ visualId: "visual_host" }));
  await screen.getByRole("button", { name: "Edit design direction" }).click();
  await screen.getByRole("textbox", { name: "design direction" }).fill("Quiet and blue");
  await screen.getByRole("button", { name: "Add visual" }).click();
  await screen.getByLabelText("Visual description").fill("A rowing boat");
  await approve.click();
  await expect.poll(() => chat.submitted()[0]?.prompt).toContain("Direction: Quiet and blue\n");
  // No image prompt was typed, so the description stands in for it.
  expect(chat.submitted()[0]?.prompt).toContain("A rowing boat\n  Prompt: A rowing boat");
});

test("an app without a theme gets the default one where the user chooses it", async () => {
  // An empty theme id means no theme, which differs from the theme whose id is "default". Picking
  // the latter must therefore reach the host.
  const { host, screen, approve } = await showBlueprint({ themeId: "" });
  const theme = screen.getByRole("combobox", { name: "Theme" });
  await expect.element(theme).toHaveTextContent("No Theme");
  await theme.click();
  await screen.getByRole("option", { name: "Default Theme" }).click();
  await approve.click();
  await expect.poll(() => host.take(setAppTheme)).toMatchObject([{ themeId: "default" }]);
});

test("only the user's own words mention other apps", () => {
  // One mention sits in a generated field and one in the user's prompt, so the single match shows
  // which part was stripped.
  const [designDirection, userPrompt] = ["Like @app:Payroll", "Like @app:Shop"];
  const prompt = approvalPrompt({ ...sampleBlueprint, designDirection, userPrompt });
  expect(prompt.match(/@app:\w+/g)).toEqual(["@app:Shop"]);
});

// The last column tells whether the approval stands. A failed rename, template or approval call
// takes it back, while a failed theme is only reported.
test.each([
  [
    appContracts.renameApp,
    "Please choose a different name and try again:\n- Could not rename the app. (No luck)",
    false,
  ],
  [applyAppTemplate, "Please review the plan and try again", false],
  [blueprints.approve, "Failed to approve the app blueprint.", false],
  [
    setAppTheme,
    "some changes could not be applied:\n- Could not apply the selected theme. (No luck)",
    true,
  ],
])("a failure of $channel", async (contract, report, isApproved) => {
  const { chat, screen, fail, approve } = await showBlueprint();
  fail(contract);
  await approve.click();
  await expect.poll(() => document.body.textContent).toContain(report);
  // After a failure that takes the approval back, the approve button has to be there again, and no
  // prompt may have gone to the agent.
  await expect
    .element(isApproved ? screen.getByText("Plan approved with issues") : approve)
    .toBeVisible();
  await expect.poll(() => chat.submitted()).toHaveLength(isApproved ? 1 : 0);
});

test("an approval that the chat refuses can be sent from the composer", async () => {
  const { chat, screen, approve } = await showBlueprint();
  await approve.click();
  await expect.poll(() => chat.submitted()).toHaveLength(1);
  // The rejection must carry the intent id of the submitted prompt, so that it is matched to this
  // approval.
  const { intentId = "", prompt } = chat.submitted()[0] ?? {};
  chat.publishStream({ lastAcceptance: { intentId, acceptance: "rejected", error: "No room" } });
  // The refused prompt lands in the chat's draft, where the user can send it by hand.
  await expect.poll(() => readDraft(chat.store, chat.chatId).text).toBe(prompt);
  await expect.element(screen.getByText("Plan approved with issues")).toBeVisible();
});

test("a name that is taken is replaced by a free one", async () => {
  const { chat, host, screen, fail, approve } = await showBlueprint();
  // A conflict makes `applyBlueprint` return "name-conflict", which opens the dialog instead of
  // reporting a failure.
  fail(appContracts.renameApp, ErrorKind.Conflict);
  host.answer(appContracts.checkAppName, ({ appName }) => ({ exists: appName === "Taken" }));
  await approve.click();
  const name = screen.getByRole("dialog").getByRole("textbox");
  await name.fill("Taken");
  await expect.element(screen.getByText(/That name is also already in use/)).toBeVisible();

  // The failing answer has to be replaced before the new name is submitted, or the second attempt
  // would meet the same conflict.
  host.answer(appContracts.renameApp, ({ appName, appPath }) => ({ name: appName, path: appPath }));
  await name.fill("Free");
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => chat.submitted()[0]?.prompt).toContain("App Name: Free\n");
});

test("a visual takes the host's id, and comes back when it could not be removed", async () => {
  const { host, screen, fail } = await showBlueprint();
  host.answer(blueprints.addVisual, () => ({ visualId: "visual_host" }));
  await screen.getByRole("button", { name: "Add visual" }).click();
  await screen.getByLabelText("Visual description").fill("The boat");
  await screen.getByLabelText("Image generation prompt").fill("A rowing boat");
  // Control and Enter save the visual from within its text field.
  await userEvent.keyboard("{Control>}{Enter}{/Control}");

  fail(blueprints.removeVisual);
  // Without a real mouse, since the button asks for three seconds only.
  const press = (name: string) =>
    vi.waitFor(() => {
      // The sample's visual has such a button too, so the last match belongs to the visual just
      // added. While there is no match the click throws, and `waitFor` tries again.
      const [button] = screen.getByRole("button", { name }).elements().slice(-1);
      (button as HTMLElement).click();
    });
  await press("Remove visual");
  // Removal takes two presses. The second must come while the button still asks for confirmation.
  await press("Confirm remove visual");
  await expect.poll(() => document.body.textContent).toContain("Could not remove visual.");
  // The request must name the id that the host gave when the visual was added.
  expect(host.take(blueprints.removeVisual)).toMatchObject([{ visualId: "visual_host" }]);
  await expect.element(screen.getByText("The boat")).toBeVisible();
});

test("a card keeps what its own answer proposed when a later answer proposes something else", async () => {
  const { chat, screen } = await showBlueprint();
  // The two answers differ in the app name and in the request id, which is how a card finds its
  // own blueprint.
  const former = sampleTags.blueprint.replace("Slipway Sauna", "Former Name");
  const { requestId } = sampleBlueprint;
  const later = { content: sampleTags.blueprint, requestId };
  chat.setMessages("Build it", { content: former, requestId: "former" }, "Another name", later);
  await expect.element(screen.getByText("Former Name")).toBeVisible();
  await expect.element(screen.getByText("Slipway Sauna")).toBeVisible();
  // The earlier card is replaced and therefore final, so only the later one offers approval.
  expect(screen.getByRole("button", { name: "Approve Plan" }).elements()).toHaveLength(1);
});

test("what another window has approved meanwhile is not approved again", async () => {
  const { chat, host, screen, approve } = await showBlueprint();
  // Stands for the other window: it holds the chat's lock until `other` resolves, so the approval
  // started here has to wait.
  const other = Promise.withResolvers<void>();
  void navigator.locks.request(`blueprint-${chat.chatId}`, () => other.promise);
  await approve.click();
  await expect.element(screen.getByText("Applying plan...")).toBeVisible();
  // The blueprint must be gone before the lock is released, because the waiting approval continues
  // as soon as it gets the lock.
  host.answer(blueprints.getOpen, () => null);
  other.resolve();
  await expect.element(screen.getByText("Applying plan...")).not.toBeInTheDocument();
  expect(chat.submitted()).toEqual([]);
});

test("a window that opens later sees the approval in the chat", async () => {
  const chat = new TestChat();
  // The blank line inside the direction checks that `readApproval` reads past it to the end of the
  // field.
  const approved = { ...sampleBlueprint, designDirection: "Changed before\n\nFonts: two" };
  chat.setMessages("Build it", sampleTags.blueprint, approvalPrompt(approved));
  const { screen } = await renderChat(chat);
  await expect.element(screen.getByText("Plan approved", { exact: true })).toBeVisible();
  await expect.element(screen.getByText("Changed before", { exact: true })).toBeVisible();
  // In the card as well as in the prompt.
  expect(screen.getByText("Fonts: two", { exact: true }).elements()).toHaveLength(2);
});

test("a blueprint that the host has forgotten offers nothing", async () => {
  const chat = new TestChat();
  chat.setMessages("Build it", sampleTags.blueprint);
  // With no blueprint at the host and no approval in the chat, the card can only show what was
  // proposed, without a way to approve it.
  chat.host.answer(blueprints.getOpen, () => null);
  const { screen } = await renderChat(chat);
  await expect.element(screen.getByText(/^Blueprint data is unavailable/)).toBeVisible();
  await expect
    .element(screen.getByRole("button", { name: "Approve Plan" }))
    .not.toBeInTheDocument();
});
