/*
 * Plays the host against the page's half of the IPC. Packets that the page posts are read back,
 * judged by a gate that lists one channel for each operation, and recorded in `sent` if they may
 * leave, `listen` packets excepted; answers and events are written as packets and handed to
 * `page.receive`. `sent` and `page` are made anew before each test, and a request has to come
 * before its `answer`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { errorEnvelope, okEnvelope } from "../shared/envelope.ts";
import { ErrorKind, VelkrinStudioError } from "../shared/errors.ts";
import { decodeValue, encodeValue } from "../shared/transport/codec.ts";
import { type PacketKind, readPacket, writePacket } from "../shared/transport/packet.ts";
import { createGate } from "./gate.ts";
import { createPageIpc } from "./page-ipc.ts";

const gate = createGate({
  invokeChannels: ["get-user-settings"],
  sendChannels: ["first-prompt:commit-creation"],
  receiveChannels: ["chat:response:chunk"],
});

let sent: { kind: PacketKind; id: number; channel: string; args: unknown }[];
let page: ReturnType<typeof createPageIpc>;

beforeEach(() => {
  sent = [];
  page = createPageIpc((packet) => {
    const { kind, id, channel, body } = readPacket(packet);
    const mayLeave = gate.mayLeave({ kind, id, channel });
    // A `listen` packet has an empty body and the id 0: the gate judges it, but it is not decoded
    // and never becomes the last entry, from which `answer` takes its id.
    if (mayLeave && kind !== "listen") sent.push({ kind, id, channel, args: decodeValue(body) });
    return mayLeave;
  });
});

const push = (channel: string, ...args: unknown[]) =>
  page.receive(writePacket({ kind: "event", id: 0, channel }, encodeValue(args)));
const answer = (kind: "reply" | "failure", value: unknown) =>
  page.receive(writePacket({ kind, id: sent.at(-1)?.id ?? 0, channel: "" }, encodeValue(value)));

test("a request unwraps the host's envelope, or leaves it to its caller", async () => {
  const settings = page.ipc.invoke("get-user-settings", { fresh: true }, 2);
  // The request is posted within the call itself, so it is recorded before anything is awaited.
  expect(sent[0]).toMatchObject({ kind: "request", args: [{ fresh: true }, 2] });
  answer("reply", okEnvelope({ theme: "dark" }));
  expect(await settings).toEqual({ theme: "dark" });

  const envelope = page.ipc.invokeEnvelope("get-user-settings");
  answer("reply", okEnvelope(1));
  expect(await envelope).toEqual(okEnvelope(1));
});

// The second value differs from a real envelope only in its `ok`: having the right keys is not
// enough to be unwrapped.
test.each([{ ok: "yes" }, { ...okEnvelope(1), ok: "yes" }, null, "text"])(
  "an answer that is no envelope comes through: %j",
  async (value) => {
    const result = page.ipc.invoke("get-user-settings");
    answer("reply", value);
    expect(await result).toEqual(value);
  },
);

test("failures keep what the host knew of them", async () => {
  const missing = page.ipc.invoke("get-user-settings");
  answer("reply", errorEnvelope(new VelkrinStudioError("No such app", ErrorKind.NotFound)));
  await expect(missing).rejects.toMatchObject({ message: "No such app", kind: "not_found" });

  // A `failure` packet rejects even here, whereas an error envelope in a `reply` would be handed
  // over as it is.
  const unheard = page.ipc.invokeEnvelope("get-user-settings");
  answer("failure", { name: "Error", message: "No handler" });
  await expect(unheard).rejects.toThrow("No handler");
});

test("each operation refuses the channels of the others during the call", () => {
  const { invoke, invokeEnvelope, send, on } = page.ipc;
  const listener = () => {};
  // The refusal is thrown by the call and not carried by a rejected promise, so these expectations
  // need no await.
  expect(() => invoke("chat:response:chunk")).toThrow("Invalid channel: chat:response:chunk");
  expect(() => invokeEnvelope("terminal:data:1")).toThrow("Invalid channel: terminal:data:1");
  expect(() => send("get-user-settings")).toThrow("Invalid channel: get-user-settings");
  expect(() => on("get-user-settings", listener)).toThrow("Invalid channel: get-user-settings");
  expect(() => on("terminal:data", listener)).toThrow("Invalid channel: terminal:data");
  expect(sent).toEqual([]);
  // No list of the gate names this channel, yet it may be listened to with its number; without one
  // it was refused above.
  on("terminal:data:1", listener);
  send("first-prompt:commit-creation", { operationId: "x" });
  expect(sent).toHaveLength(1);
});

test("each subscription ends on its own", () => {
  const channel = "chat:response:chunk";
  const listener = vi.fn<(payload: unknown) => void>();
  const { on, removeListener, removeAllListeners } = page.ipc;
  const end = on(channel, listener);
  on(channel, listener);
  end();
  // The second call finds its registration gone and must not take the other one, though both hold
  // the same function.
  end();
  push(channel, { text: "one" });
  expect(listener.mock.calls).toEqual([[{ text: "one" }]]);

  removeListener(channel, listener);
  push(channel, "two");
  on(channel, listener);
  // This channel is not one to listen to, so the call does nothing and "three" still arrives.
  removeAllListeners("get-user-settings");
  push(channel, "three");
  removeAllListeners(channel);
  push(channel, "four");
  expect(listener.mock.calls).toEqual([[{ text: "one" }], ["three"]]);
});

test("the host's messages reach the page on known channels only", () => {
  const mayEnter = (kind: PacketKind, channel: string) => gate.mayEnter({ kind, id: 0, channel });
  expect(mayEnter("event", "chat:response:chunk")).toBe(true);
  expect(mayEnter("event", "terminal:exit:7")).toBe(true);
  expect(mayEnter("event", "telemetry:event")).toBe(false);
  expect(mayEnter("request", "get-user-settings")).toBe(false);
});
