/*
 * Sends the requests on mobile projects through a test window to handlers whose toolchain records
 * commands instead of running them. The tests compare that record, so neither npm nor a mobile
 * tool is needed. Only the check of the Node.js version starts a real process, and that is a
 * script the test writes itself.
 */
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { recordingToolchain } from "../upgrades/test-support/test-toolchain.ts";
import { registerCapacitorHandlers } from "./capacitor.ts";

const projects = temporaryProjects();
const recorder = recordingToolchain();
registerCapacitorHandlers(recorder.toolchain);
const window = new TestWindow();
const { isCapacitor, syncCapacitor, openIos, openAndroid } = capacitorContracts;

test("mobile projects are built and opened", async () => {
  // An empty config file is enough for the app to count as one with mobile projects.
  const appId = projects.add("shop", { "capacitor.config.ts": "" }).id;
  await window.request(syncCapacitor, { appId, platform: "android" });
  await window.request(openAndroid, { appId });
  // A test build opens no programs.
  expect(recorder.commands).toEqual(["npm run build", "npx cap sync android"]);
  // The same request now gets past the test mode and reaches the toolchain.
  vi.stubEnv("NODE_ENV", "production");
  await window.request(openAndroid, { appId });
  expect(recorder.commands.at(-1)).toBe("npx cap open android");
});

test.runIf(process.platform !== "darwin")("only a Mac can open the project of iOS", async () => {
  const appId = projects.add("shop", { "capacitor.config.ts": "" }).id;
  vi.stubEnv("NODE_ENV", "production");
  await expect(window.request(openIos, { appId })).rejects.toThrow("Xcode runs only on macOS");
  // The refusal has to come before any command, so nothing may be recorded.
  expect(recorder.commands).toEqual([]);
});

test.each([syncCapacitor, openIos, openAndroid])(
  "$channel needs mobile projects",
  async (contract) => {
    const appId = projects.add("shop").id;
    await expect(window.request(contract, { appId })).rejects.toMatchObject({
      message: "Capacitor is not installed in this app",
      kind: "precondition",
    });
  },
);

test("an old Node.js can't build for phones", async () => {
  const appId = projects.add("shop", { "capacitor.config.ts": "" }).id;
  const ask = () => window.request(isCapacitor, { appId });
  const useNode = (version: string) => {
    const programs = projects.folder(version, { node: `#!/bin/sh\necho ${version}\n` });
    chmodSync(join(programs, "node"), 0o755);
    // This folder becomes the whole PATH, so "node" can only resolve to the script. The script
    // still runs because it names its shell by an absolute path.
    vi.stubEnv("PATH", programs);
  };
  // Major 20 is the lowest that is accepted, so this is the boundary, and 18 lies below it.
  useNode("v20.1.0");
  expect(await ask()).toBe(true);
  useNode("v18.2.0");
  await expect(ask()).rejects.toThrow("but you are using v18.2.0");
});
