import { beforeAll, expect, test } from "vitest";
import { channelLists } from "#bridge/bridge-script/channel-lists.ts";
import * as contracts from "#bridge/contracts/index.ts";
import { handledChannels } from "#bridge/host/handlers.ts";
import { createSubsystems } from "./subsystems.ts";

const requestTables = { ...contracts.requestTables, ...contracts.unkeyedRequestTables };

// A second handler of one channel would throw here.
beforeAll(() => {
  // With the requests that only that build handles.
  process.env.E2E_TEST_BUILD = "true";
  createSubsystems(() => expect.unreachable()).registerHandlers();
});

test("windows can reach every handler", () => {
  const { invokeChannels } = channelLists({ ...contracts, requestTables });
  expect(handledChannels().filter((channel) => !invokeChannels.includes(channel))).toEqual([]);
});

test("every request has a handler", () => {
  const unhandled = Object.values(requestTables)
    .flatMap((table) => Object.values<{ channel: string }>(table).map(({ channel }) => channel))
    .filter((channel) => !handledChannels().includes(channel));
  // This one is reserved, and no window sends it.
  expect(unhandled).toEqual(["browser:import-session"]);
});
