/*
 * Gives `channelLists` one record of each kind and checks which list each channel lands on.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { defineContract, defineEvent, defineSend, defineStream } from "../shared/contract.ts";
import { channelLists } from "./channel-lists.ts";

/**
 * The payload's type does not matter here, as the lists are made from channel names only.
 */
const event = (channel: string) => defineEvent({ channel, payload: z.string() });

test("every record of every table is on the list of its direction", () => {
  const lists = channelLists({
    requestTables: {
      app: { get: defineContract({ channel: "get-app", input: z.string(), output: z.string() }) },
    },
    eventTables: { app: { output: event("app:output") } },
    sendTables: { firstPrompt: { commit: defineSend({ channel: "commit", input: z.string() }) } },
    streamContracts: {
      chat: defineStream({
        channel: "chat:stream",
        input: z.object({ chatId: z.number() }),
        keyField: "chatId",
        events: { chunk: event("chunk"), end: event("end"), error: event("error") },
      }),
    },
  });
  // Order counts in this comparison. The stream appears twice: its own channel among the invoked
  // ones, its three events among the received ones, ahead of those from the event tables. The test
  // channels come last though no table names them.
  expect(lists).toEqual({
    invokeChannels: [
      "get-app",
      "chat:stream",
      "test:set-node-mock",
      "test:set-needs-app-blueprint",
      "test:set-neon-auth-fixture",
    ],
    sendChannels: ["commit"],
    receiveChannels: ["chunk", "end", "error", "app:output"],
  });
});
