/*
 * Drives the registrar through a window double: a request passes input checking, the installed
 * handler and the reply envelope, which the double unwraps into a value or a thrown error. Each
 * test gets a fresh window, which also collects telemetry, while installed handlers stay in place
 * for the whole run. Tests therefore change what a handler does through a shared variable instead
 * of registering again, and new registrations need a channel name of their own.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { z } from "zod";
import { defineContract, defineSend } from "#bridge/shared/contract.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { connectTelemetry } from "./telemetry.ts";
import type { PageEndpoint } from "#host/desktop/types.ts";
import { queryInvalidationBus } from "./invalidation-bus.ts";
import {
  createLoggedIpcHandle,
  registerContractHandler,
  registerSendListener,
} from "./registrar.ts";
import { TestWindow } from "./test-support/test-doubles.ts";
import { windowRegistry } from "./window-registry.ts";

let window: TestWindow;
beforeEach(() => {
  window = new TestWindow();
  // Failure reports go to the first window of this list, so they end up in the same record that
  // `reported` reads.
  connectTelemetry(() => [{ page: window as unknown as PageEndpoint }]);
});
afterEach(() => {
  window.destroy();
  vi.unstubAllEnvs();
});
/**
 * A function rather than a value, because `window` is replaced before each test.
 */
const reported = () => window.received("telemetry:event");

describe("a contract's handler", () => {
  const renameFile = defineContract({
    channel: "rename-file",
    input: z.object({
      appId: z.number().int().positive(),
      names: z.array(z.string().min(1)).default([]),
    }),
    output: z.object({ renamed: z.number() }),
    // With nothing renamed the list is empty, and the registrar then publishes nothing.
    invalidates: ({ appId }, { renamed }) =>
      renamed > 0 ? [{ family: "versions", appId }, { family: "apps" }] : [],
    originHandles: () => [{ family: "apps" }],
  });
  let answer: (names: string[]) => { renamed: number };
  // The arrow looks up `answer` at call time. Passing `answer` itself would hand over undefined,
  // as no test has assigned it yet.
  registerContractHandler(renameFile, (_event, { names }) => answer(names));

  test("receives checked input and returns the window", async () => {
    answer = (names) => ({ renamed: names.length });
    // The request omits `names`, so the schema's default `[]` reaches the handler and its length
    // gives 0.
    expect(await window.request(renameFile, { appId: 1 })).toEqual({ renamed: 0 });
  });

  test("never sees malformed input", async () => {
    answer = vi.fn<typeof answer>();
    // Two faults at once: 0 is not positive, and the empty string sits at index 1. The message
    // must list both, the second under the path `names.1`.
    const request = window.request(renameFile, { appId: 0, names: ["a", ""] });
    await expect(request).rejects.toMatchObject({
      kind: "validation",
      message: expect.stringMatching(/^\[rename-file\] Invalid input: appId: .+; names\.1: .+$/),
    });
    expect(answer).not.toHaveBeenCalled();
    expect(reported()).toEqual([]);
  });

  test("tells the windows what changed, and the caller what it handles itself", async () => {
    const other = new TestWindow();
    const [session] = [window, other].map((each) => windowRegistry.ensureRegistered(each));
    answer = (names) => ({ renamed: names.length });
    await window.request(renameFile, { appId: 7, names: ["a"] });
    // Renames 0 files, so it adds no second entry to the invalidations expected below.
    await window.request(renameFile, { appId: 7 });
    // Hands out what was published, so the expectation can follow without waiting.
    queryInvalidationBus.flush();
    expect(other.received("window:query-invalidations")).toEqual([
      {
        invalidations: [
          {
            epoch: 1,
            scopes: [{ family: "versions", appId: 7 }, { family: "apps" }],
            originWindowSessionId: session,
            originHandledScopes: [{ family: "apps" }],
          },
        ],
        recoveryScopes: [{ family: "versions" }, { family: "apps" }],
      },
    ]);
  });

  test("fails the request with its error, and reports what nobody expected", async () => {
    answer = () => {
      throw new VelkrinStudioError("taken", ErrorKind.Conflict);
    };
    const request = () => window.request(renameFile, { appId: 1 });
    await expect(request()).rejects.toMatchObject({ kind: "conflict", message: "taken" });
    // A conflict counts as an expected kind, so the window gets the error but telemetry stays
    // silent.
    expect(reported()).toEqual([]);
    answer = () => {
      throw new TypeError("broken");
    };
    await expect(request()).rejects.toMatchObject({ name: "TypeError", message: "broken" });
    expect(reported()).toMatchObject([
      {
        eventName: "$exception",
        properties: { exception_message: "broken", ipc_channel: "rename-file" },
      },
    ]);
  });

  test("gives back its result unchanged, also when a development build finds it wrong", async () => {
    vi.stubEnv("NODE_ENV", "development");
    // The cast gets a string past the compiler where the schema wants a number. `"many" > 0` is
    // false, so no invalidation is published either.
    answer = () => ({ renamed: "many" }) as never;
    expect(await window.request(renameFile, { appId: 1 })).toEqual({ renamed: "many" });
  });

  test("is the only one of its channel", () => {
    expect(() => registerContractHandler(renameFile, () => ({ renamed: 0 }))).toThrow(
      'A handler for "rename-file" is already registered.',
    );
  });
});

test("a handler without a contract keeps kinds and marks plain errors with its channel", async () => {
  let thrown: unknown;
  createLoggedIpcHandle("test")("raw", (_event, ...args) => {
    if (thrown !== undefined) throw thrown;
    return args;
  });
  // The bigint matters: plain JSON.stringify throws on one, and the arguments are logged before
  // the handler runs.
  expect(await window.invoke("raw", 1, { big: 2n })).toMatchObject({
    ok: true,
    value: [1, { big: 2n }],
  });
  thrown = new VelkrinStudioError("gone", ErrorKind.NotFound);
  expect(await window.invoke("raw")).toMatchObject({
    error: { kind: "not_found", message: "gone" },
  });
  // A plain error is replaced by a new one whose message is the channel plus its text, so extra
  // fields such as `code` do not reach the window.
  thrown = Object.assign(new Error("no"), { code: "ENOENT" });
  const reply = await window.invoke("raw");
  expect(reply).toMatchObject({ error: { message: "[raw] Error: no" } });
  expect(reply).not.toHaveProperty("error.code");
});

test("a listener receives well-formed messages only", () => {
  const listener = vi.fn<(event: unknown, input: { id: string }) => void>();
  const contract = defineSend({ channel: "note", input: z.object({ id: z.string() }) });
  registerSendListener(contract, listener);
  // Nothing is awaited here, since the registrar parses the message and calls the listener before
  // its first await.
  window.post("note", { id: 5 });
  window.post("note", { id: "a" });
  expect(listener.mock.calls.map(([, input]) => input)).toEqual([{ id: "a" }]);
});
