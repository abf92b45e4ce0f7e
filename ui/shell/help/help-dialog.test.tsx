/*
 * Runs the whole help dialog in a browser window, with TestHost answering the bridge calls and
 * fetch replaced where a test uploads. The tests open the dialog through helpDialogAtom and then
 * click as a user would. They cover the upload of a session with a failure and a second try, a
 * session that arrives too late, and a bug report without a screenshot. What left the window is
 * read from the requests that the host took.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { helpDialogAtom } from "./state.ts";
import "#ui/styles/base.css";
import { HelpDialog } from "./help-dialog.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { bundle, debugInfo } from "./test-support/test-records.ts";

const host = new TestHost();
const newIssueUrl = "https://issues.test/new";

// buildSettings and helpServices are shared objects, so they are set anew before each test.
// Without newIssueUrl the options would not offer the bug report at all.
beforeEach(() => {
  buildSettings.newIssueUrl = newIssueUrl;
  helpServices.documentation = "https://docs.test";
  helpServices.logUpload = "https://logs.test";
  host.answer(settingsContracts.getUserSettings, () => defaultUserSettings("me"));
  host.answer(miscContracts.getEnvVars, () => ({}));
  host.answer(languageModelContracts.getModelsByProviders, () => ({}));
  host.answer(systemContracts.getSystemDebugInfo, () => debugInfo);
  host.answer(miscContracts.getSessionDebugBundle, () => bundle);
  host.accept(systemContracts.openExternalUrl, systemContracts.uploadToSignedUrl);
});
afterEach(() => vi.restoreAllMocks());

/** The fields that the last opened issue form was filled with. */
async function openedIssue(): Promise<URLSearchParams> {
  // The report is put together asynchronously, so this polls until the host has received an
  // address to open.
  const opened = await vi.waitUntil(() => host.take(systemContracts.openExternalUrl).at(-1));
  expect(opened).toContain(`${newIssueUrl}?`);
  return new URL(opened as string).searchParams;
}

const click = (screen: Awaited<ReturnType<typeof renderInWindow>>["screen"], name: string) =>
  userEvent.click(screen.getByRole("button", { name }));

test("a session goes out only after its review, and its report names it", async () => {
  // Handed out in order: the first request for an upload address fails with 503, the second
  // succeeds.
  const answers = [
    new Response(null, { status: 503, statusText: "Busy" }),
    Response.json({ uploadUrl: "https://store.test/put", filename: "abc.json" }),
  ];
  const service = vi.spyOn(globalThis, "fetch").mockImplementation(async () => answers.shift()!);
  const { screen, store } = await renderInWindow(HelpDialog);
  store.set(helpDialogAtom, { open: true, uploadChatId: 5 });
  await expect.element(screen.getByText("OK to upload chat session?")).toBeVisible();
  // Loading the bundle for review makes no request to the upload service; the first comes with the
  // click on Upload.
  expect(service).not.toHaveBeenCalled();

  await click(screen, "Upload");
  const alert = screen.getByText("Failed to upload chat logs. Please try again.");
  await expect.element(alert).toBeVisible();
  await click(screen, "OK");
  await expect.element(alert).not.toBeInTheDocument();

  // The failure left the review in place, so the same bundle can be sent again.
  await click(screen, "Upload");
  // The id on screen is v2: followed by the file name abc.json without its ending.
  await expect.element(screen.getByText("v2:abc")).toBeVisible();
  expect(service.mock.lastCall).toEqual([
    "https://logs.test/generate-upload-url",
    expect.objectContaining({
      method: "POST",
      body: '{"extension":"json","contentType":"application/json"}',
    }),
  ]);
  // The bundle itself travels through the host and not through fetch, to the address that the
  // service gave.
  expect(host.take(systemContracts.uploadToSignedUrl)).toEqual([
    { url: "https://store.test/put", contentType: "application/json", data: bundle },
  ]);

  await click(screen, "Create GitHub Issue");
  expect((await openedIssue()).get("body")).toContain("Session ID: v2:abc");
  expect(store.get(helpDialogAtom)).toEqual({ open: false });
});

test("a session that comes after the dialog was closed stays unseen", async () => {
  // Settled by hand, so that Cancel can be clicked while the bundle is still on its way.
  const loading = Promise.withResolvers<typeof bundle>();
  host.answer(miscContracts.getSessionDebugBundle, () => loading.promise);
  const { screen, store } = await renderInWindow(HelpDialog);
  store.set(helpDialogAtom, { open: true, uploadChatId: 5 });
  await click(screen, "Cancel");
  loading.resolve(bundle);
  await loading.promise;
  // Had the late bundle been accepted, review would have set open to true again.
  expect(store.get(helpDialogAtom)).toEqual({ open: false });

  // Opened without a chat's id, the dialog shows its options and nothing of the earlier load.
  store.set(helpDialogAtom, { open: true });
  await expect.element(screen.getByText("Need help with Morvint Studio?")).toBeVisible();
  await expect.element(screen.getByRole("button", { name: "Open Docs" })).toBeVisible();
});

test("a bug report offers a screenshot, says when there is none, and goes without", async () => {
  host.answer(systemContracts.takeScreenshot, () => Promise.reject(new Error("No window")));
  const { screen, store } = await renderInWindow(HelpDialog);
  store.set(helpDialogAtom, { open: true });
  await click(screen, "Report a Bug");
  await click(screen, "Take a screenshot (recommended)");
  await expect.element(screen.getByText("Failed to take screenshot: No window")).toBeVisible();

  await click(screen, "File bug report without screenshot");
  const issue = await openedIssue();
  expect([issue.get("title"), issue.get("labels")]).toEqual(["[bug] <WRITE TITLE HERE>", "bug"]);
  expect(issue.get("body")).toContain("- Selected Model: auto:auto\n");
});
