/*
 * Runs two start-up dialogs in a browser against a fake host that answers calls and records their
 * input. Answers are registered before rendering, because the release notes dialog asks for its
 * data as soon as it mounts. The host is shared by both tests, and so is the module state of the
 * components, so what one test leaves behind is visible to the next.
 */
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import "#ui/styles/base.css";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { forceCloseBus } from "#ui/base/services/shell-events.ts";
import { ThemeProvider } from "#ui/base/services/theme.tsx";
import { helpDialogAtom } from "./state.ts";
import { ForceCloseDialog } from "./force-close-dialog.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { ReleaseNotesDialog } from "./release-notes-dialog.tsx";

const host = new TestHost();
host.accept(systemContracts.openExternalUrl);

test("the notes of a new version show once, and open in the browser as they are", async () => {
  const url = "https://docs.test/docs/releases/2.0.0";
  // An older version, not a missing one: without it the dialog would take this for a new
  // installation, remember the version and show nothing.
  const stored = { ...defaultUserSettings("me"), lastShownReleaseNotesVersion: "1.0.0" };
  host.answer(settingsContracts.getUserSettings, () => stored);
  // Answers with the merged settings but leaves `stored` alone, so a later read still says 1.0.0.
  host.answer(settingsContracts.setUserSettings, (changes) => ({ ...stored, ...changes }));
  host.answer(miscContracts.getEnvVars, () => ({}));
  host.answer(systemContracts.getAppVersion, () => ({ version: "2.0.0" }));
  host.answer(systemContracts.doesReleaseNoteExist, () => ({ exists: true, url }));
  const View = () => (
    <ThemeProvider>
      <ReleaseNotesDialog />
    </ThemeProvider>
  );
  const { screen } = await renderInWindow(View);
  const notes = screen.getByTitle("Release notes of version 2.0.0");
  await expect.element(notes).toHaveAttribute("src", `${url}?hideHeader=true&theme=system`);
  expect(host.take(settingsContracts.setUserSettings)).toEqual([
    { lastShownReleaseNotesVersion: "2.0.0" },
  ]);
  await userEvent.click(screen.getByRole("button", { name: "Open in browser" }));
  // The browser gets the plain address, without the query that the frame adds for its header and
  // theme.
  expect(host.take(systemContracts.openExternalUrl)).toEqual([url]);

  await screen.unmount();
  // Empties the record of the first lookup, so that the check below sees only calls of the second
  // mount.
  host.take(systemContracts.doesReleaseNoteExist);
  // The stored version is still the old one, so it is the flag of the module that prevents a
  // second lookup. For the same reason no later test in this page can expect the notes to show.
  await renderInWindow(View);
  expect(host.take(systemContracts.doesReleaseNoteExist)).toEqual([]);
});

test("after a forced close the last figures show, and the chat of then can be uploaded", async () => {
  helpServices.logUpload = "https://logs.test";
  // The host may be faster than the page.
  forceCloseBus.emit({
    activeChatId: 5,
    performanceData: { timestamp: 0, memoryUsageMB: 812, systemMemoryUsageMB: 9000 },
  });
  const { screen, store } = await renderInWindow(ForceCloseDialog);
  await expect.element(screen.getByText("812 MB")).toBeVisible();
  await expect.element(screen.getByText("System")).toBeVisible();
  expect(screen.getByText("Memory:").elements()).toHaveLength(1);

  await userEvent.click(screen.getByRole("button", { name: "Upload Chat Session" }));
  // The 5 is the `activeChatId` of the event, handed on through the shared atom to the help
  // dialog.
  expect(store.get(helpDialogAtom)).toEqual({ open: true, uploadChatId: 5 });
});
