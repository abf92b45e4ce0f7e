/*
 * Asks for an app's upgrades and carries one out, with a recording toolchain and a mock in place
 * of the message to the running app. The tests check which upgrades count as needed, what the
 * toolchain was asked to do, and how a bad request is refused. Recorder and mock are shared by the
 * file.
 */
import { expect, test, vi } from "vitest";
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { TellRunningApp } from "../services.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { recordingToolchain } from "../upgrades/test-support/test-toolchain.ts";
import { registerAppUpgradeHandlers } from "./upgrades.ts";

const projects = temporaryProjects();
const recorder = recordingToolchain();
const tellRunningApp = vi.fn<TellRunningApp>();
registerAppUpgradeHandlers({
  toolchain: recorder.toolchain,
  returnToBranch: async () => {},
  tellRunningApp,
});
const window = new TestWindow();
const { getAppUpgrades, executeAppUpgrade } = upgradeContracts;

test("an app is told what it lacks, and gets it", async () => {
  // The expected manual address below is built on this value.
  vi.stubEnv("MORVINT_DOCS_URL", "https://docs.example/");
  const { id: appId, folder } = projects.add("shop", { "vite.config.ts": "" });
  const upgrades = await window.request(getAppUpgrades, { appId });
  // The order counts too, since the third entry is looked at by index next.
  expect(upgrades.map(({ id, isNeeded }) => [id, isNeeded])).toEqual([
    ["component-tagger", false],
    ["capacitor", true],
    ["pnpm-version-migration", true],
  ]);
  expect(upgrades[2]).toMatchObject({
    title: "Migrate to pnpm 11",
    manualUpgradeUrl: "https://docs.example/docs/upgrades/pnpm-migration",
  });
  await window.request(executeAppUpgrade, { appId, upgradeId: "pnpm-version-migration" });
  // One entry in all, and it names the project's own folder.
  expect(recorder.commands).toEqual([`in ${folder}`]);
  expect(tellRunningApp).toHaveBeenCalledWith({ appId, fullSync: true });
});

test.each([
  [{ upgradeId: "" }, "upgradeId is required"],
  [{ upgradeId: "wings" }, "Unknown upgrade id: wings"],
  [{ appId: 99 }, "App with id 99 not found"],
])("%j is refused", async (flaw, message) => {
  // `flaw` is spread last, so each case spoils one field of a request that is otherwise complete.
  // An app is added in each case, even where its id is then replaced by 99.
  const request = { appId: projects.add("shop").id, upgradeId: "capacitor", ...flaw };
  await expect(window.request(executeAppUpgrade, request)).rejects.toThrow(message);
});
