/*
 * Tests the preview panel in a browser, with one test host for contracts and events and another
 * for the runs of apps. Both are built anew before each test, together with the Node.js status and
 * the settings that the host answers with, which a test can change. renderPanel mounts the panel
 * for app 1, started waits for its START, and showPage goes on until the app's frame is visible.
 * From there the tests feed in output, run states or window messages, and check the screen and the
 * recorded intents.
 */
import { atom, createStore, useAtomValue } from "jotai";
import { useEffect } from "react";
import { beforeEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { type AppOutputEvent, miscContracts, miscEvents } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { type NodejsStatus, systemContracts, systemEvents } from "#bridge/contracts/system.ts";
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestRunHost } from "#ui/shared/app-run/test-support/test-run-host.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { VersionPreviewProvider } from "#ui/shared/versions/provider.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { isPreviewOpenAtom, previewModeAtom } from "#ui/base/state/panels.ts";
import { previewedAppIdAtom, selectedAppIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { PreviewPanel } from "./preview-panel.tsx";
import { usePreviewServices } from "./use-preview-services.ts";

let host: TestHost;
let runs: TestRunHost;
/**
 * The host's answers read these two variables on each call, so a change counts from the next
 * question on, even with the panel open.
 */
let node: NodejsStatus;
let settings: Partial<UserSettings>;

beforeEach(() => {
  host = new TestHost();
  runs = new TestRunHost();
  // Each intent succeeds at once and leaves nothing pending. What the run looks like afterwards is
  // for the test to say with setRun.
  runs.answer = () => {
    runs.settle("succeeded");
    return { kind: "applied" };
  };
  settings = { enablePnpmMinimumReleaseAgeWarning: true };
  // Node.js is present and pnpm is not, which is the state in which the installation of pnpm can
  // be offered.
  node = {
    nodeVersion: "v22.13.0",
    pnpmVersion: null,
    nodeDownloadUrl: "https://example.com/node",
    source: null,
    nodePath: null,
    managedNodeInstalled: false,
    managedNodeVersion: null,
    systemNodeTooOld: false,
    managedNodeSupported: true,
  };
  host.answer(systemContracts.getNodejsStatus, () => ({ ...node }));
  host.answer(settingsContracts.getUserSettings, () => settings as UserSettings);
  // Keeps the changes, so that the tests can read from settings what the panel has stored.
  host.answer(settingsContracts.setUserSettings, (changes) => {
    settings = { ...settings, ...changes };
    return settings as UserSettings;
  });
  // Calls whose arguments no test here looks at. They only have to be answered.
  host.accept(
    appContracts.selectAppForPreview,
    systemContracts.reloadEnvPath,
    systemContracts.interruptStuckFrames,
  );
});

/**
 * Short texts are enough to see which mode is on screen. The header also offers Problems, which
 * isn't passed in here.
 */
const modes = { code: () => "Files", publish: () => "Deploys", tests: () => "Test runs" };

/**
 * An atom, so that a test can hide and show the panel from outside the render.
 */
const isShownAtom = atom(true);

/**
 * Filled by an effect of Panel, so it can be called only after renderPanel.
 */
let sendToVersions: ReturnType<typeof useVersionPreview>["send"];

function Panel() {
  // Called beside the panel and not inside it, so the services stay mounted while isShown is
  // false.
  usePreviewServices();
  const { send } = useVersionPreview(1);
  useEffect(() => {
    sendToVersions = send;
  }, [send]);
  return <PreviewPanel modes={modes} isShown={useAtomValue(isShownAtom)} />;
}

async function renderPanel(width = 700) {
  // Set on every call, so the narrow window of one test doesn't reach the next.
  await page.viewport(width, 700);
  const store = createStore();
  store.set(selectedAppIdAtom, 1);
  store.set(previewedAppIdAtom, 1);
  await renderWithToasts(
    () => (
      <RemoteMachineProvider connection={runs}>
        <ChatStreamProvider>
          <PackageManagerWarningProvider>
            <PreviewProviders>
              <VersionPreviewProvider>
                <div className="h-screen bg-paper">
                  <Panel />
                </div>
              </VersionPreviewProvider>
            </PreviewProviders>
          </PackageManagerWarningProvider>
        </ChatStreamProvider>
      </RemoteMachineProvider>
    ),
    { store },
  );
  return store;
}

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const intentTypes = () => runs.intents().map(({ type }) => type);
/**
 * Compares the whole list, so a second intent beside the START would not pass.
 */
const started = () => expect.poll(intentTypes).toEqual(["START"]);
/** Waits until the app has started and its page is on screen. */
async function showPage() {
  await started();
  const appUrl = "http://localhost:1/";
  // Nothing has to answer at this address: the tests look at the frame itself and send the
  // messages of its page on their own.
  runs.setRun({ phase: "ready", url: { appUrl, originalUrl: appUrl, mode: "host" } });
  const frame = page.getByTestId("preview-iframe-element");
  await expect.element(frame).toBeVisible();
  return { appUrl, frame };
}
/**
 * All events of one call go out as a single batch. Each is a stdout line of app 1 unless it says
 * otherwise.
 */
const output = (...events: Partial<AppOutputEvent>[]) =>
  host.send(
    miscEvents.appOutputBatch,
    events.map((event) => ({ type: "stdout" as const, appId: 1, message: "", ...event })),
  );

test("without Node.js it installs one by itself, stops that for good, and starts the app later", async () => {
  node.nodeVersion = null;
  // Stays open until the cancellation, so the progress can be observed for as long as the test
  // needs.
  const install = Promise.withResolvers<never>();
  host.answer(systemContracts.installManagedNode, () => install.promise);
  // The cancellation shows in the installation, which rejects with UserCancelled. The panel must
  // not present that as an error, hence the check for "Cancelled" below.
  host.answer(systemContracts.cancelManagedNodeInstall, () =>
    install.reject(new VelkrinStudioError("Cancelled", ErrorKind.UserCancelled)),
  );
  await renderPanel();
  await expect.element(page.getByText("starting 0%")).toBeVisible();
  host.send(systemEvents.managedNodeInstallProgress, { phase: "downloading", percent: 42 });
  await expect.element(page.getByText("downloading 42%")).toBeVisible();
  await button("Cancel").click();
  await expect.element(button("Install Node.js for me (~30 MB)")).toBeVisible();
  // The cancellation is also written to the settings, so no later start installs by itself again.
  await expect.poll(() => settings.disablePreviewNodeAutoInstall).toBe(true);
  expect(page.getByText("Cancelled").query()).toBeNull();
  // As long as Node.js is missing, the app isn't started.
  expect(intentTypes()).toEqual([]);

  // Choosing the folder changes the status as well, so that the next question about Node.js finds
  // a version.
  host.answer(systemContracts.selectNodeFolder, () => {
    node.nodeVersion = "v24.0.0";
    return { path: "/opt/node/bin", selectedPath: "/opt/node", canceled: false };
  });
  await button("I already have Node.js").click();
  await started();
  // The path that the host returns is stored, and not the folder that the user has picked.
  expect(settings.customNodePath).toBe("/opt/node/bin");
  // The single call is the one from the beginning. Neither the cancellation nor the chosen folder
  // led to another.
  expect(host.take(systemContracts.installManagedNode)).toHaveLength(1);
});

test("an app that has stopped out of sight starts again when it is shown", async () => {
  const store = await renderPanel();
  await started();
  store.set(previewModeAtom, "code");
  const body = page.getByText("Files");
  // Hides the panel, changes the run in the meantime and shows the panel again. The waiting for
  // the text in between makes sure that each step was rendered.
  const lookAway = async (canStart: boolean) => {
    await expect.element(body).toBeVisible();
    store.set(isShownAtom, false);
    await expect.element(body).not.toBeInTheDocument();
    const other = { canRestart: false, canRebuild: false, canStop: false, canReload: false };
    runs.setRun({ phase: canStart ? "stopped" : "ready", capabilities: { canStart, ...other } });
    store.set(isShownAtom, true);
  };
  // Coming back to a running app must not start it. Only the second time, when the run is stopped
  // and can start, is another START due.
  await lookAway(false);
  await lookAway(true);
  await expect.poll(intentTypes).toEqual(["START", "START"]);
});

test("a migration that failed is offered again, and then restarts the app", async () => {
  await renderPanel();
  await started();
  output({ type: "package-manager-warning", warningKind: "pnpm-migration", message: "Old pnpm" });
  // The first attempt fails, and its message is shown while "Migrate" remains available.
  host.answer(upgradeContracts.executeAppUpgrade, () => Promise.reject(new Error("No lock file")));
  await button("Migrate").click();
  // The full stop comes from the panel, as the error itself has none.
  await expect.element(page.getByText("No lock file.")).toBeVisible();

  host.accept(upgradeContracts.executeAppUpgrade);
  await button("Migrate").click();
  // The failed attempt has left no intent behind: a RESTART follows only the one that worked.
  await expect.poll(intentTypes).toEqual(["START", "RESTART"]);
  await expect.element(button("Migrate")).not.toBeInTheDocument();
});

// In semantic versioning a release candidate ranks below its release, so 22.13.0-rc.1 is older
// than 22.13.0. With it the warning leads to a download of Node.js, not to an installation of
// pnpm.
test.each([
  ["v22.13.0", "Install"],
  ["v22.13.0-rc.1", "Download Node.js"],
])("a release-age warning on Node.js %s offers: %s", async (nodeVersion, action) => {
  node.nodeVersion = nodeVersion;
  host.answer(systemContracts.installPnpm, () => ({ pnpmVersion: "11.0.0" }));
  host.accept(systemContracts.openExternalUrl);
  await renderPanel();
  await started();
  output({ type: "package-manager-warning", message: "Install pnpm 11" });
  await button(action).click();
  // The download only opens a page, so there is no rebuild and no changed setting to wait for.
  if (action !== "Install") {
    expect(host.take(systemContracts.openExternalUrl)).toEqual([node.nodeDownloadUrl]);
    return;
  }
  await expect.element(page.getByText("pnpm installed. Rebuilding preview...")).toBeVisible();
  expect(runs.intents().at(-1)).toMatchObject({ operation: "rebuild" });
  // After the installation the warning is also switched off in the settings.
  await expect.poll(() => settings.hidePnpmMinimumReleaseAgeWarning).toBe(true);
});

test("the console starts anew with a restart, filters, follows a flood and is cleared", async () => {
  await renderPanel();
  // A pattern, because the button's name goes on after these words.
  await button(/^System Messages/).click();
  // Only two of these five are counted. The line from before the restart and the one of app 2 are
  // among those left out.
  output(
    { message: "Before" },
    { message: "Restarting app..." },
    { type: "stderr", message: "Broken" },
    { type: "app-exit", message: "Exited" },
    { message: "Another app's", appId: 2 },
  );
  await expect.element(page.getByText("2 logs")).toBeVisible();
  await page.getByRole("combobox", { name: "Level" }).click();
  await page.getByRole("option", { name: "Error" }).click();
  await expect.element(page.getByText("1 log")).toBeVisible();
  await button("Clear Filters").click();

  // The list expects the next lines to be as high as these.
  output({ message: `Tall${"\n.".repeat(30)}` });
  await expect.element(page.getByText("Tall")).toBeVisible();
  // Thirty batches of a hundred lines, with a pause after each in which the list can render and
  // has to keep up with its end.
  for (let n = 0; n < 3000; n += 100) {
    output(...Array.from({ length: 100 }, (_, m) => ({ message: `Line ${n + m}` })));
    await new Promise((resolve) => setTimeout(resolve));
  }
  const last = page.getByTestId("console-entry").getByText("Line 2999");
  await expect.element(last).toBeInViewport();
  // Of the thousands of entries only those near the visible part may have rows in the document.
  expect(page.getByTestId("console-entry").all().length).toBeLessThan(100);
  // The oldest entry goes, and a press that has begun on a row still hits the same one.
  // The list renders its end anew once it has measured it.
  let row: Element | null = null;
  await expect
    .poll(() => {
      // Holds on to the element itself, since the locator would look for a matching row anew each
      // time.
      row = last.query();
      return row;
    })
    .not.toBeNull();
  output({ message: "One more" });
  await expect.element(page.getByTestId("console-entry").getByText("One more")).toBeVisible();
  // The same element must still show the same line, so rows may not be reused by position when the
  // oldest entry goes.
  expect(row).toHaveTextContent("Line 2999");
  // From here until the release the rows must stay where they are, although 500 more lines arrive.
  row!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  output(...Array.from({ length: 500 }, (_, n) => ({ message: `Later ${n}` })));
  // Long enough for the rows to go, did they not wait for the release.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await expect.element(row).toBeInViewport();
  // Sent to the window and not to the row, as a pointer can be released anywhere. After that the
  // list follows its end again.
  dispatchEvent(new PointerEvent("pointerup"));
  await expect.element(page.getByTestId("console-entry").getByText("Later 499")).toBeInViewport();

  host.accept(miscContracts.clearLogs);
  await button("Clear logs").click();
  await expect.element(page.getByText("0 logs", { exact: true })).toBeVisible();
});

test("a question of the app is answered, and a sync error shows until sync recovers", async () => {
  host.accept(appContracts.respondToAppInput);
  const store = await renderPanel();
  await started();
  // The question of app 2 comes first in the batch, so an answer to the wrong app would show in
  // the appId below.
  output(
    { type: "input-requested", message: "Other?", appId: 2 },
    { type: "input-requested", message: "Go on?" },
  );
  await button("Yes").click();
  expect(host.take(appContracts.respondToAppInput)).toEqual([{ appId: 1, response: "y" }]);
  output({ type: "input-requested", message: "Really?" });
  await expect.element(page.getByText("Really?")).toBeVisible();
  // An app that has exited can't take an answer, so its question goes too.
  output({ type: "app-exit", message: "" });
  await expect.element(page.getByText("Really?")).not.toBeInTheDocument();

  // The same error twice in one batch must lead to one toast only.
  output({ type: "sync-error", message: "Offline" }, { type: "sync-error", message: "Offline" });
  const banner = page.getByTestId("preview-error-banner");
  await expect.element(banner.getByText("Cloud sync issue")).toBeVisible();
  // Toasts that are already on their way out stay in the document for a moment, so they are not
  // counted.
  await expect
    .poll(() => document.querySelectorAll("[data-sonner-toast]:not([data-removed=true])").length)
    .toBe(1);
  // Or a press would miss the button when the message changes before the release.
  const close = banner.getByRole("button", { name: "Close" });
  const pressed = close.element();
  output({ type: "sync-error", message: "Still offline" });
  await expect.element(banner.getByText("Still offline")).toBeVisible();
  expect(close.element()).toBe(pressed);
  output({ type: "sync-recovered" });
  await expect.element(banner).not.toBeInTheDocument();

  // The host asks again when the user is back.
  output({ type: "input-requested", message: "Drop all?" });
  await expect.element(page.getByText("Drop all?")).toBeVisible();
  // Choosing another app removes the question, although app 1 has not been answered.
  store.set(selectedAppIdAtom, 2);
  await expect.element(page.getByText("Drop all?")).not.toBeInTheDocument();
});

test("problems are checked only on request, and a changed report selects all of them anew", async () => {
  const problem = { file: "a.ts", column: 1, message: "Wrong", code: 2322, snippet: "" };
  // The host reads this list on each check, so changing it changes the next report.
  let lines = [1, 2];
  host.answer(miscContracts.checkProblems, () => ({
    problems: lines.map((line) => ({ ...problem, line })),
  }));
  await renderPanel();
  await button("Problems").click();
  // Opening the pane must not start a check by itself.
  expect(host.take(miscContracts.checkProblems)).toEqual([]);
  await button("Run checks").click();
  // All problems are selected at first, so this click takes one of two away and leaves 1.
  await page.getByRole("checkbox", { name: "Select problem", exact: true }).first().click();
  await expect.element(button("Fix 1 problem(s)")).toBeEnabled();
  // The changed report drops that choice: all three are selected, the one taken away before
  // included.
  lines = [1, 2, 3];
  await button("Run checks").click();
  await expect.element(button("Fix 3 problem(s)")).toBeEnabled();
  // The name and the count are separate pieces without a space between them, hence "Problems3".
  await expect.element(button("Problems")).toHaveTextContent("Problems3");

  lines = Array.from({ length: 1000 }, (_, index) => index + 1);
  await button("Run checks").click();
  await expect.element(button("Fix 1000 problem(s)")).toBeEnabled();
  // All 1000 are selected, but only a part of them has rows in the document.
  expect(page.getByTestId("problem-row").elements().length).toBeLessThan(200);

  host.answer(miscContracts.checkProblems, () => Promise.reject(new Error("No TypeScript")));
  await button("Run checks").click();
  await expect.element(page.getByTestId("problems-pane").getByText("No TypeScript")).toBeVisible();
});

test("only the app's own page writes to its console", async () => {
  host.accept(miscContracts.addLog);
  await renderPanel();
  const { frame } = await showPage();
  const other = document.body.appendChild(document.createElement("iframe"));
  // The foreign frame goes first. When "real" is on screen, "forged" has already had its turn, so
  // the count of one log proves that it was refused.
  for (const { contentWindow: source } of [other, frame.element() as HTMLIFrameElement]) {
    const data = {
      type: "console-log",
      args: [source === other.contentWindow ? "forged" : "real"],
    };
    // A made-up event can name any window as its source, and only the source differs in kind
    // between the two messages.
    dispatchEvent(new MessageEvent("message", { source, data }));
  }
  other.remove();
  await button(/^System Messages/).click();
  await expect.element(page.getByText("[LOG] real")).toBeVisible();
  await expect.element(page.getByText("1 log")).toBeVisible();
});

test("the error of a former page is not the last message of the next one", async () => {
  host.accept(miscContracts.addLog);
  await renderPanel();
  const { appUrl, frame } = await showPage();
  const { contentWindow: source } = frame.element() as HTMLIFrameElement;
  const report = (data: object) => dispatchEvent(new MessageEvent("message", { source, data }));
  report({ type: "console-log", level: "error", args: ["broken"] });
  await expect.element(page.getByText("[ERROR] broken")).toBeVisible();
  // The page announces itself under the same address with "replace", as it does after a reload.
  report({
    type: "velkrin-studio-document-loaded",
    payload: { newUrl: appUrl, historyEffect: "replace" },
  });
  // The console stays closed here, so this text stands where the error was the last message
  // before.
  await expect.element(page.getByText("The page has been loaded again.")).toBeVisible();
});

test("an app at another address than usual says why the user's entries are missing", async () => {
  await renderPanel();
  const { appUrl } = await showPage();
  const notice = page.getByText(/your earlier entries are missing/);
  expect(notice.query()).toBeNull();
  // The address is the same as before and only isMoved is new, so the notice can come from nothing
  // else.
  runs.setRun({
    phase: "ready",
    url: { appUrl, originalUrl: appUrl, mode: "host", isMoved: true },
  });
  await expect.element(notice).toBeVisible();
});

test("a reload replaces the frame and keeps what the user is typing above it", async () => {
  await renderPanel();
  await started();
  const appUrl = "http://localhost:1/";
  runs.setRun({ phase: "ready", url: { appUrl, originalUrl: appUrl, mode: "host" } });
  const frame = page.getByTestId("preview-iframe-element");
  const address = page.getByRole("textbox", { name: "Preview path" });
  // Typed but not confirmed, so the text exists only in the box and would be lost if the toolbar
  // were built anew.
  await address.fill("/pri");
  const first = frame.element();

  runs.setRun({ previewReloadEpoch: 1 });
  // Compares elements and not addresses, because the new frame loads the same page.
  await expect.poll(() => frame.element()).not.toBe(first);
  await expect.element(address).toHaveValue("/pri");
  await expect.element(address).toHaveFocus();

  const second = frame.element();
  // A hot update replaces the frame as well, just like a raised reload epoch.
  runs.setRun({ hotUpdates: 1 });
  await expect.poll(() => frame.element()).not.toBe(second);
});

test("the app's page stays the same one while the panel shows another mode", async () => {
  const store = await renderPanel();
  const { frame } = await showPage();
  const first = frame.element();
  store.set(previewModeAtom, "code");
  await expect.element(page.getByText("Files")).toBeVisible();
  // Hidden but still in the document: a frame that is taken out loads its page again when it
  // returns, and the state of the page would be lost.
  await expect.element(frame).not.toBeVisible();
  store.set(previewModeAtom, "preview");
  await expect.element(frame).toBeVisible();
  expect(frame.element()).toBe(first);
});

test("a running app does not wait for another one that still starts", async () => {
  const store = await renderPanel();
  const { frame } = await showPage();
  store.set(previewedAppIdAtom, 2);
  // The second START is for app 2, whose run is never set to ready in this test.
  await expect.poll(intentTypes).toEqual(["START", "START"]);
  await expect.element(frame).not.toBeInTheDocument();
  store.set(previewedAppIdAtom, 1);
  // App 1 shows at once, although the start of app 2 has not led to a page.
  await expect.element(frame).toBeVisible();
});

test("without the component tagger, the tools lead to the upgrade that adds it", async () => {
  const upgrade = { id: "component-tagger", description: "", manualUpgradeUrl: "", isNeeded: true };
  host.answer(upgradeContracts.getAppUpgrades, () => [{ ...upgrade, title: "Enable it" }]);
  await renderPanel();
  await started();
  const appUrl = "http://localhost:1/";
  runs.setRun({ phase: "ready", url: { appUrl, originalUrl: appUrl, mode: "host" } });
  await expect.element(button("Select component")).toBeEnabled();
  await button("Select component").hover();
  // The button stays enabled, and its hint names the title of the missing upgrade.
  await expect.element(page.getByText("This app needs an upgrade first: Enable it")).toBeVisible();
});

test("a narrow toolbar leaves the address box room for a path", async () => {
  await renderPanel(290);
  const address = page.getByRole("textbox", { name: "Preview path" });
  // At a width of 290 the buttons must not take so much that the box shrinks to 100 pixels or
  // less.
  await expect.poll(() => address.element().clientWidth).toBeGreaterThan(100);
});

test("the header offers the modes that it was given, in a menu where they don't fit", async () => {
  const store = await renderPanel(290);
  await page.getByTestId("preview-mode-overflow-button").click();
  // The text of the menu has no separators, so this one string checks which modes have moved there
  // and in what order. Preview and Code are not among them.
  await expect
    .poll(() => page.getByRole("menu").element().textContent)
    .toBe("PublishProblemsTests");
  await page.getByRole("menuitem", { name: "Tests" }).click();
  await expect.element(page.getByText("Test runs")).toBeVisible();
  // The second click of a double click falls on the mode that is active by then, and must not
  // close the panel that the first has just opened.
  await button("Preview").dblClick();
  expect([store.get(previewModeAtom), store.get(isPreviewOpenAtom)]).toEqual(["preview", true]);
  store.set(previewModeAtom, "tests");
  // A single click on the active mode does close the panel, and the mode is kept.
  await button("Tests").click();
  expect([store.get(previewModeAtom), store.get(isPreviewOpenAtom)]).toEqual(["tests", false]);
});

test("a version whose diff was shown is not named above the page of a newer one", async () => {
  host.answer(versionContracts.listVersions, () => []);
  const store = await renderPanel();
  sendToVersions({ type: "VIEW_VERSION_DIFF", appId: 1, versionId: "abcd", file: null });
  // The version is named above the code, where its diff belongs, but must not be carried into the
  // preview.
  store.set(previewModeAtom, "code");
  await expect.element(page.getByText("Viewing Version abcd")).toBeVisible();
  await button("Preview").click();
  await expect.element(button("Publish")).toBeVisible();
  // The visible "Publish" shows that the header has changed, so a single look is enough here.
  expect(page.getByText(/^Viewing/).query()).toBeNull();
});
