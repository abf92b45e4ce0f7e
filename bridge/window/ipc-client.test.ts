/*
 * Runs the assembled client against a host window in the same process, so that requests, a pushed
 * event and a stream pass through the bridge that `connectPage` installs. Each test gets a new
 * window, while `ipcClient` is one object for the whole module. Requests and event subscriptions
 * find the new window because they look the bridge up when called. A stream client subscribes only
 * once, so a second test of `helpStream` here would still be listening to the window of the first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { eventTables, requestTables } from "#bridge/contracts/index.ts";
import { ipcClient } from "./ipc-client.ts";
import { connectPage } from "./test-support/test-doubles.ts";

let host: TestWindow;
beforeEach(() => {
  host = connectPage(new TestWindow());
});
afterEach(() => {
  globalThis.hostBridge = undefined;
});

test("requests are grouped as in the index of contracts", async () => {
  // One handler answers both namespaces below, which holds only while their contracts name the
  // same channel.
  registerContractHandler(requestTables.app.checkAppName, (_event, { appName }) => ({
    exists: appName === "shop",
  }));
  expect(await ipcClient.app.checkAppName({ appName: "shop" })).toEqual({ exists: true });
  expect(await ipcClient.import.checkAppName({ appName: "garden" })).toEqual({ exists: false });
  expect(Object.keys(ipcClient.events)).toEqual(Object.keys(eventTables));
});

test("an event's method is named after its key, whatever its channel", () => {
  const heard = vi.fn<(tab: object) => void>();
  ipcClient.events.windowInfrastructure.onRemoveTransferredChatTab(heard);
  const transferId = "11111111-1111-4111-8111-111111111111";
  const tab = { transferId, tabInstanceId: transferId, chatId: 1 };
  host.send("window:chat-tab-transfer-remove-source", tab);
  expect(heard.mock.calls).toEqual([[tab]]);
});

test("the help chat follows its answer by its session", () => {
  const heard: string[] = [];
  ipcClient.helpStream.start(
    { sessionId: "a", message: "How?" },
    {
      onChunk: ({ delta }) => void heard.push(delta),
      onEnd: () => void heard.push("end"),
      onError: ({ error }) => void heard.push(error),
    },
  );
  // Session "b" was never started, so its chunk finds no claim. The request itself settles in a
  // later microtask, after these synchronous checks.
  host.send("help:chat:response:chunk", { sessionId: "b", delta: "else" });
  host.send("help:chat:response:chunk", { sessionId: "a", delta: "So." });
  host.send("help:chat:response:end", { sessionId: "a" });
  expect(heard).toEqual(["So.", "end"]);
});
