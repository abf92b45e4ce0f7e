/*
 * Collects the channel names from the exported tables and checks that none is used twice, apart
 * from two known pairs.
 */
import { expect, test } from "vitest";
import {
  eventTables,
  requestTables,
  sendTables,
  streamContracts,
  unkeyedEventTables,
  unkeyedRequestTables,
} from "./index.ts";

const channelsOf = (tables: Record<string, Record<string, { channel: string }>>): string[] =>
  Object.values(tables).flatMap((table) => Object.values(table).map(({ channel }) => channel));
/**
 * Keeps the second and later appearances: a, b, a gives a.
 */
const repeated = (channels: string[]): string[] =>
  channels.filter((channel, index) => channels.indexOf(channel) !== index);

/**
 * The spread merges by namespace, so a key found in both tables would hide the first one's
 * channels.
 */
const requests = channelsOf({ ...requestTables, ...unkeyedRequestTables });
const sends = channelsOf(sendTables);
const streams = Object.values(streamContracts);
const events = [
  ...Object.values(eventTables),
  ...Object.values(unkeyedEventTables),
  ...streams.map((stream) => stream.events),
].flatMap((table) => Object.values(table).map(({ channel }) => channel));

test("every channel has one direction and one table", () => {
  const streamed = streams.map(({ channel }) => channel);
  // The set folds the permitted doubles among requests and streams; any repeat left crosses
  // directions or lies within sends or events.
  expect(repeated([...new Set([...requests, ...streamed]), ...sends, ...events])).toEqual([]);
  // Two requests are offered in two namespaces, each with one handler.
  expect(repeated([...requests, ...streamed])).toEqual(["check-app-name", "help:chat:start"]);
});
