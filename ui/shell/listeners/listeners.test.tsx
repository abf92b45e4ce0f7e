/*
 * Mounts one listener hook at a time in a test window and sends it events as the host would. The
 * outcome is read from the jotai store, from the page, or from the calls that the test host has
 * taken. Most steps come in pairs: the same event is sent while a text field has the focus and
 * again after it has lost it, or a mark is set so that the next event can be seen to clear it.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { type AppBlueprint, appBlueprintEvents } from "#bridge/contracts/app-blueprint.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { miscContracts, miscEvents } from "#bridge/contracts/misc.ts";
import { planEvents } from "#bridge/contracts/plan.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { userInputEvents } from "#bridge/contracts/user-input.ts";
import { defaultUserSettings, type ZoomLevel } from "#bridge/shared/settings-record.ts";
import { Toaster } from "#ui/kit/toast.tsx";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { openChatTabsAtom } from "#ui/base/state/chat-tabs.ts";
import { integrationProviderChoiceAtom } from "#ui/base/state/integrations.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { planAcceptInNewChatAtom, planStateAtom } from "#ui/base/state/plans.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useAppBlueprintEvents } from "./use-app-blueprint-events.ts";
import { usePlanEvents } from "./use-plan-events.ts";
import { useSettledIntegrations } from "./use-settled-integrations.ts";
import { useWaitingNotices } from "./use-waiting-notices.tsx";
import { useZoomShortcuts } from "./use-zoom-shortcuts.ts";

const host = new TestHost();
host.answer(miscContracts.getEnvVars, () => ({}));

/**
 * The text field gives a test something to focus, so that it can act as a user who is writing
 * outside the chat.
 */
const renderHookInWindow = (useListener: () => void) =>
  renderInWindow(function Listener() {
    useListener();
    return <input aria-label="Text" />;
  });

test("a plan shows when it is written, and its chat when it is carried out", async () => {
  const { store, router } = await renderHookInWindow(usePlanEvents);
  // Puts back the choice for chat 5, so that a later event can be seen to remove it.
  const choose = () => store.set(planAcceptInNewChatAtom, new Map([[5, true]]));
  choose();
  store.set(selectedChatIdAtom, 5);
  // Chat 4 is not the selected one: its plan is stored, but the panel must not turn to it.
  host.send(planEvents.update, { chatId: 4, title: "Bus", plan: "# Bus" });
  const shop = { chatId: 5, title: "Shop", plan: "# Shop" };
  // With the focus in this field the user counts as typing beside the chat, so even the plan of
  // the selected chat leaves the panel at "preview".
  await page.getByRole("textbox").click();
  host.send(planEvents.update, shop);
  expect(store.get(previewModeAtom)).toBe("preview");
  // The same event once more, now with the focus given up, turns the panel to the plan.
  (document.activeElement as HTMLElement).blur();
  host.send(planEvents.update, shop);
  expect(store.get(planStateAtom).plansByChatId.get(5)).toMatchObject({ content: "# Shop" });
  expect([store.get(previewModeAtom), store.get(planAcceptInNewChatAtom).size]).toEqual([
    "plan",
    0,
  ]);
  // The updates have emptied the map already, so the choice is set again to show that an exit
  // removes it too.
  choose();
  host.send(planEvents.exit, { chatId: 5, appId: 1, commentIds: [] });
  expect(store.get(planAcceptInNewChatAtom).size).toBe(0);
  // An exit keeps the plans themselves: those of chats 4 and 5 are both still there.
  expect(store.get(planStateAtom).plansByChatId.size).toBe(2);
  const handoff = { handoffId: "h", sourceChatId: 5, targetChatId: 6, appId: 1 };
  // Not while the user is writing elsewhere.
  await page.getByRole("textbox").click();
  host.send(planEvents.handoffPresentation, handoff);
  // Chat 6 gets a tab, but chat 5 stays selected.
  expect([store.get(openChatTabsAtom), store.get(selectedChatIdAtom)]).toEqual([[6], 5]);
  (document.activeElement as HTMLElement).blur();
  host.send(planEvents.handoffPresentation, handoff);
  expect([store.get(previewModeAtom), store.get(selectedChatIdAtom)]).toEqual(["preview", 6]);
  // The store changes at once, while the router needs some time to arrive, hence the wait.
  await vi.waitFor(() => expect(router.state.location.href).toBe("/chat?id=6&appId=1"));
});

test("what an app waits for is shown until it goes on", async () => {
  await renderInWindow(function Listener() {
    useWaitingNotices();
    return <Toaster />;
  });
  const message = "Shop is waiting for the installation of packages to end.";
  host.send(miscEvents.appWaiting, { appId: 1, message, endsWithServer: true });
  await expect.element(page.getByText(message)).toBeVisible();
  // The host must be ready to accept the call before the click makes it.
  host.accept(appContracts.stopApp);
  await page.getByRole("button", { name: "Stop the app" }).click();
  expect(host.take(appContracts.stopApp)).toEqual([{ appId: 1 }]);
  // No message for the same app means that it has gone on, which takes the notice away.
  host.send(miscEvents.appWaiting, { appId: 1, message: null });
  await expect.element(page.getByText(message)).not.toBeInTheDocument();
});

test("a blueprint starts anew with every update", async () => {
  const { store } = await renderHookInWindow(useAppBlueprintEvents);
  const data: AppBlueprint = {
    requestId: "blueprint",
    appName: "shop",
    userPrompt: "",
    attachments: [],
    templateId: "react",
    themeId: "default",
    designDirection: "",
    primaryColor: "",
    visuals: [],
  };
  const visuals = [{ id: "v", type: "logo" as const, description: "", prompt: "" }];
  // Gives the number of visuals in the blueprint of chat 5, then the names of the sets that
  // contain the chat, as in [1, "approvedChatIds", "timedOutChatIds"].
  const state = () => {
    const { plansByChatId, ...sets } = store.get(appBlueprintStateAtom);
    const marks = Object.entries(sets).filter(([, chatIds]) => chatIds.has(5));
    return [plansByChatId.get(5)?.visuals.length, ...marks.map(([name]) => name)];
  };
  // No blueprint is there yet to hold the visuals, so the count is undefined, but the chat is
  // marked as ready all the same.
  host.send(appBlueprintEvents.visualsUpdate, { chatId: 5, visuals, complete: true });
  expect(state()).toEqual([undefined, "visualsReadyChatIds"]);
  // The update brings a blueprint with no visuals and clears the mark that was set before it,
  // which leaves [0].
  host.send(appBlueprintEvents.update, { chatId: 5, data });
  expect(state()).toEqual([0]);
  // An incomplete list is stored as well, so the count becomes 1, but it does not mark the chat as
  // ready.
  host.send(appBlueprintEvents.visualsUpdate, { chatId: 5, visuals, complete: false });
  host.send(appBlueprintEvents.approved, { chatId: 5 });
  host.send(appBlueprintEvents.timeout, { chatId: 5 });
  expect(state()).toEqual([1, "approvedChatIds", "timedOutChatIds"]);
});

test("the provider that was chosen for a request is forgotten with it", async () => {
  const { store } = await renderHookInWindow(useSettledIntegrations);
  store.set(integrationProviderChoiceAtom, new Map([["r", "neon"]]));
  host.send(userInputEvents.settled, { requestId: "r", outcome: "human" });
  expect(store.get(integrationProviderChoiceAtom).size).toBe(0);
});

// Each row holds the level at the start, the key and the level that is asked for. A row without
// the last one expects no change: 150 has no level above it and 90 none below. A missing level
// counts as 100, so "=" leads from it to 110.
test.each<[ZoomLevel | undefined, string, ZoomLevel?]>([
  ["100", "=", "110"],
  ["125", "+", "150"],
  ["150", "=", undefined],
  ["100", "-", "90"],
  ["90", "-", undefined],
  ["150", "0", "100"],
  [undefined, "=", "110"],
])("at %s the command with %s leads to %s", async (zoomLevel, key, expected) => {
  const settings = { ...defaultUserSettings(""), zoomLevel };
  host.answer(settingsContracts.getUserSettings, () => settings);
  // The answer keeps the old level, so both presses start from the same place: from 100 they ask
  // for 110 twice.
  host.answer(settingsContracts.setUserSettings, () => settings);
  const { screen, queryClient } = await renderHookInWindow(useZoomShortcuts);
  // Until the settings have loaded the hook would count from 100, whatever the row says.
  await vi.waitFor(() => expect(queryClient.getQueryData(queryKeys.settings.user)).toBe(settings));
  // The second press comes without Control and must change nothing. One change is thus due from
  // this line and one from the press in the text field.
  await userEvent.keyboard(`{Control>}${key}{/Control}${key}`);
  await userEvent.click(screen.getByLabelText("Text"));
  await userEvent.keyboard(`{Control>}${key}{/Control}`);
  // Also while one writes, which the composer is there for.
  const changes = expected ? [{ zoomLevel: expected }, { zoomLevel: expected }] : [];
  expect(host.take(settingsContracts.setUserSettings)).toEqual(changes);
});
