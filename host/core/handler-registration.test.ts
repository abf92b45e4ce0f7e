import { beforeAll, expect, test } from "vitest";
import { channelLists } from "#bridge/bridge-script/channel-lists.ts";
import * as contracts from "#bridge/contracts/index.ts";
import { handledChannels } from "#bridge/host/handlers.ts";
import { registerAllIpcHandlers } from "./handler-registration.ts";
import { SystemSpeech } from "./speech.ts";

// A second handler of one channel would throw here.
beforeAll(() => {
  registerAllIpcHandlers({
    speech: new SystemSpeech(),
    shell: () => {
      throw new Error("No window can ask yet.");
    },
  });
});

test("windows can reach every handler", () => {
  const { invokeChannels } = channelLists({
    ...contracts,
    requestTables: { ...contracts.requestTables, ...contracts.unkeyedRequestTables },
  });
  expect(handledChannels().filter((channel) => !invokeChannels.includes(channel))).toEqual([]);
});

test.each([
  "appBlueprint",
  "appCollection",
  "capacitor",
  "chat",
  "chatProject",
  "distributedMachine",
  "fileManager",
  "import",
  "prompt",
  "symlink",
  "upgrade",
  "windowInfrastructure",
] as const)("every request of %s is answered, but those that later versions bring", (namespace) => {
  const later = new Set([
    "chat:count-tokens",
    "chat:cancel",
    "chat:response:ack",
    "chat:classify-mode",
  ]);
  const channels = Object.values(contracts.requestTables[namespace]).map(({ channel }) => channel);
  const missing = channels.filter((channel) => !handledChannels().includes(channel));
  expect(missing.filter((channel) => !later.has(channel))).toEqual([]);
});
