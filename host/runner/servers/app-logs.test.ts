/*
 * Checks that an edge function's entry repeated with the same time and message is stored once,
 * while another message at that time stays.
 */
import { expect, test } from "vitest";
import { appendAppLog, getAppLogs } from "./app-logs.ts";

test("what two windows have read of an edge function is there once", () => {
  const entry = { appId: 1, type: "edge-function", level: "error", timestamp: 5 } as const;
  for (const message of ["No address", "Sent", "No address"]) appendAppLog({ ...entry, message });
  expect(getAppLogs(1).map(({ message }) => message)).toEqual(["No address", "Sent"]);
});
