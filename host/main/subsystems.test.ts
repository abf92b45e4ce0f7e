import { readFileSync } from "node:fs";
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

test("every request has a handler, except those listed as not built", () => {
  const notBuilt = readFileSync(new URL("not-built-channels.txt", import.meta.url), "utf8");
  const unhandled = Object.values(requestTables)
    .flatMap((table) => Object.values<{ channel: string }>(table).map(({ channel }) => channel))
    .filter((channel) => !handledChannels().includes(channel));
  expect(unhandled.toSorted()).toEqual(
    notBuilt
      .split("\n")
      .filter((line) => /^\w/.test(line))
      .toSorted(),
  );
});
