/*
 * Tests the panel of a mission's artifacts with a single file and a host that answers the calls
 * for reading and opening it. The first test goes through the buttons and takes the calls that
 * reached the host; the second changes only the content and checks what the viewer says.
 */
import "#ui/styles/base.css";
import { expect, test } from "vitest";
import { missionContracts, type MissionView } from "#bridge/contracts/mission.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { ArtifactsPanel } from "./artifacts-panel.tsx";

const fullPath = "/shop/.morvint/missions/leads/artifacts/report.md";
const file = { name: "report.md", fullPath, extension: ".md", size: 5 };
const updatedAt = new Date(0).toISOString();
/**
 * The cast allows a mission with just a few of its fields.
 */
const mission = {
  projectId: null,
  slug: "leads",
  artifacts: [{ ...file, relativePath: file.name, updatedAt, isReport: true }],
} as MissionView;

test("an artifact opens in the system's editor, or shows in its folder when the host refuses", async () => {
  const host = new TestHost();
  host.answer(missionContracts.readArtifact, () => ({ ...file, content: "Three" }));
  host.answer(systemContracts.openFilePath, () => {});
  host.answer(systemContracts.showItemInFolder, () => {});
  const { screen } = await renderWithToasts(() => <ArtifactsPanel mission={mission} />);
  const click = (name: string) => screen.getByRole("button", { name, exact: true }).click();

  await click("Open");
  await click("View");
  await expect.element(screen.getByText("Three")).toBeVisible();
  expect(host.take(systemContracts.openFilePath)).toEqual([fullPath]);
  // The editor took the file, so the folder must not have been asked for.
  expect(host.take(systemContracts.showItemInFolder)).toEqual([]);

  host.answer(systemContracts.openFilePath, () => Promise.reject(new Error("No application")));
  await click("Open in Editor");
  // Polled, because the folder is asked for only after the refusal has come back.
  await expect.poll(() => host.take(systemContracts.showItemInFolder)).toEqual([fullPath]);
});

test.each([
  ["", "(Empty file)"],
  [null, "This file can't be shown"],
])("an artifact with the content %j says %s", async (content, text) => {
  const host = new TestHost();
  // The two contents must stay apart: an empty string is a file that was read, null is one without
  // text to show.
  host.answer(missionContracts.readArtifact, () => ({ ...file, content }));
  const { screen } = await renderWithToasts(() => <ArtifactsPanel mission={mission} />);
  await screen.getByRole("button", { name: "View", exact: true }).click();
  await expect.element(screen.getByText(text)).toBeVisible();
});
