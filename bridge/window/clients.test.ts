/*
 * Drives the window's request, send and event clients against host handlers registered in the same
 * process. Before each test a fresh `TestWindow` is connected as the page, and `page.send` plays
 * the host's part for events. The clients are created once for all tests, while the bridge is
 * replaced or removed between and within them, so they have to look it up at each call.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { z } from "zod";
import { registerContractHandler, registerSendListener } from "#bridge/host/registrar.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { defineContract, defineEvent, defineSend } from "#bridge/shared/contract.ts";
import { ErrorKind, isVelkrinStudioError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createContractClient, createEventClient, createSendClient } from "./clients.ts";
import { connectPage } from "./test-support/test-doubles.ts";

/**
 * A date without a time is midnight UTC, so adding 86,400,000 ms gives exactly the next date in
 * any time zone.
 */
const day = new Date("2026-03-01");
const client = createContractClient({
  nextDay: defineContract({ channel: "next-day", input: z.date(), output: z.date() }),
  fail: defineContract({ channel: "fail", input: z.void(), output: z.void() }),
});
const sends = createSendClient({
  note: defineSend({ channel: "note", input: z.object({ text: z.string() }) }),
});
const events = createEventClient({
  ticked: defineEvent({
    channel: "clock:tick",
    payload: z.object({ second: z.number(), zone: z.string().default("UTC") }),
  }),
});

let page: TestWindow;
beforeEach(() => {
  page = connectPage(new TestWindow());
});
afterEach(() => {
  // The bridge is global and would otherwise outlive the test that connected it.
  globalThis.hostBridge = undefined;
  vi.restoreAllMocks();
});

test("a request brings back the host's value or its error", async () => {
  registerContractHandler(
    { channel: "next-day", input: z.date(), output: z.date() },
    (_event, date) => new Date(date.getTime() + 86_400_000),
  );
  registerContractHandler({ channel: "fail", input: z.void(), output: z.void() }, () => {
    throw new VelkrinStudioError("not yet", ErrorKind.Precondition);
  });
  expect(await client.nextDay(day)).toEqual(new Date("2026-03-02"));
  // Turns the rejection into a value to inspect; had the request succeeded, this would be
  // undefined and the checks below would fail.
  const error = await client.fail().catch((thrown: unknown) => thrown);
  expect(isVelkrinStudioError(error)).toBe(true);
  expect(error).toMatchObject({ kind: "precondition", message: "not yet" });
});

test("a bridge that unwraps by itself serves as well", async () => {
  const { hostBridge } = globalThis;
  if (hostBridge) {
    // Without `invokeEnvelope` the client has to fall back to `invoke`, whose answer is the bare
    // value rather than an envelope. Getting `day` itself back shows that the fallback was used,
    // as the registered handler would add a day.
    hostBridge.ipc.invokeEnvelope = undefined;
    hostBridge.ipc.invoke = async () => day;
  }
  expect(await client.nextDay(day)).toBe(day);
});

test("a message goes one way", () => {
  const heard = vi.fn<(event: unknown, input: { text: string }) => void>();
  registerSendListener({ channel: "note", input: z.object({ text: z.string() }) }, heard);
  sends.note({ text: "hello" });
  // Nothing is awaited: with these doubles the message arrives before `note` returns. The first
  // argument is the event, the second the input.
  expect(heard.mock.calls[0]?.[1]).toEqual({ text: "hello" });
});

test("listeners receive checked payloads only, each until it stops", () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const [first, second] = [vi.fn<(tick: object) => void>(), vi.fn<(tick: object) => void>()];
  const stop = events.onTicked(first);
  events.onTicked(second);
  page.send("clock:tick", { second: 1, surplus: true });
  // The text "2" is no number, so neither listener is called. Both still listen at this point and
  // each checks for itself, hence two errors below.
  page.send("clock:tick", { second: "2" });
  stop();
  page.send("clock:tick", { second: 3, zone: "CET" });
  // The surplus field is gone and the zone has its default, so listeners get the parsed payload,
  // not the one sent.
  expect(first.mock.calls).toEqual([[{ second: 1, zone: "UTC" }]]);
  expect(second.mock.calls).toEqual([...first.mock.calls, [{ second: 3, zone: "CET" }]]);
  expect(errors.mock.calls.map(([text]) => text)).toEqual(
    Array(2).fill("[clock:tick] Invalid payload:"),
  );
});

test("without a bridge requests fail and listeners receive nothing", async () => {
  globalThis.hostBridge = undefined;
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const hint = "not available. Make sure this is called from the renderer process.";
  await expect(client.fail()).rejects.toThrow(`[fail] IPC renderer ${hint}`);
  // A request rejects its promise, but a send has none and throws at once.
  expect(() => sends.note({ text: "" })).toThrow(`[note] IPC renderer send ${hint}`);
  // Subscribing only logs the problem and still returns a stop function that can be called.
  events.onTicked(() => {})();
  expect(errors).toHaveBeenCalledWith(`[clock:tick] IPC renderer ${hint}`);
});
