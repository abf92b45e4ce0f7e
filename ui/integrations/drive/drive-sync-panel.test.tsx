/*
 * Renders the Drive panel against a TestHost that answers its calls, and checks what the user
 * sees. Each test sets its answers before opening the panel, since the panel asks for its status
 * as it loads.
 */
import "#ui/styles/base.css";
import { expect, test } from "vitest";
import { googleDriveContracts as drive } from "#bridge/contracts/google-drive.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { GoogleDriveSyncPanel } from "./drive-sync-panel.tsx";

const host = new TestHost();
const status = { enabled: false, folderId: null, folderName: null, lastSyncedAt: null };
const openPanel = () => renderWithToasts(() => <GoogleDriveSyncPanel appId={1} />);

test("names the missing setting instead of offering a sign-in", async () => {
  host.answer(drive.getProjectSyncStatus, () => status);
  host.answer(drive.getAccountStatus, () => ({
    connected: false,
    email: null,
    missingSetting: "CLIENT_ID",
  }));
  const { screen } = await openPanel();
  await expect.element(screen.getByText("CLIENT_ID")).toBeVisible();
  await expect.element(screen.getByRole("button")).not.toBeInTheDocument();
});

test("offers to sync again after a failed first sync, and counts the files that failed", async () => {
  // The status answer reads this variable on every call, so a later read sees the change made by
  // the enable call.
  let enabled = false;
  host.answer(drive.getAccountStatus, () => ({ connected: true, email: "ann@example.com" }));
  host.answer(drive.getProjectSyncStatus, () => ({ ...status, enabled }));
  host.answer(drive.enableProjectSync, () => {
    // Set before the throw: the sync is on although the call fails, and that is what makes the
    // Sync now button and the Not yet synced text appear.
    enabled = true;
    throw new Error("Drive is full");
  });
  // The text expected below names just the counts above zero: uploaded 2, deletedRemote 1 and
  // failed 3.
  host.answer(drive.syncProjectNow, () => ({
    uploaded: 2,
    downloaded: 0,
    deletedLocal: 0,
    deletedRemote: 1,
    conflicts: 0,
    failed: 3,
  }));
  const { screen } = await openPanel();
  await screen.getByRole("switch").click();
  await expect
    .element(screen.getByText("Failed to update Drive sync: Drive is full"))
    .toBeVisible();
  await expect
    .element(screen.getByText("Connected as ann@example.com · Not yet synced"))
    .toBeVisible();
  await screen.getByRole("button", { name: "Sync now" }).click();
  await expect
    .element(screen.getByText("2 uploaded, 1 removed on Drive, 3 could not be synced"))
    .toBeVisible();
});
