/*
 * Checks what is left of a thrown value once it has been turned into a record, cloned, rebuilt and
 * thrown again, and which values count as an envelope.
 */
import { describe, expect, test } from "vitest";
import { errorEnvelope, isIpcEnvelope, okEnvelope, unwrapIpcEnvelope } from "./envelope.ts";
import { ErrorKind, isVelkrinStudioError, VelkrinStudioError } from "./errors.ts";

/**
 * The clone takes the place of the bridge, and would throw on a value that can't be cloned, such
 * as a function. The last throw stands outside the try, so an unwrapping that returns makes the
 * test fail.
 */
const carried = (thrown: unknown): Error & { kind?: string; code?: string } => {
  try {
    unwrapIpcEnvelope(structuredClone(errorEnvelope(thrown)));
  } catch (error) {
    return error as Error;
  }
  throw new Error("nothing was thrown");
};

describe("an error that crosses the bridge", () => {
  test("keeps name, kind, code and stack of the system's errors, also of subclasses", () => {
    class AppBusyError extends VelkrinStudioError {
      override name = "AppBusyError";
    }
    const thrown = new AppBusyError("busy", ErrorKind.Conflict, { cause: new Error("secret") });
    thrown.code = "EBUSY";
    const error = carried(thrown);
    expect(isVelkrinStudioError(error)).toBe(true);
    expect(error).toMatchObject({ name: "AppBusyError", message: "busy", kind: "conflict" });
    expect(error).toMatchObject({ code: "EBUSY", stack: thrown.stack });
    // The message of a cause may tell more than the other side should see.
    expect(error.cause).toBeUndefined();
  });

  test("is a plain error where the thrown value had no kind", () => {
    // The kind is ignored because a TypeError is not an instance of VelkrinStudioError, and the
    // code because 5 is no string.
    const plain = carried(Object.assign(new TypeError("no"), { kind: "conflict", code: 5 }));
    expect(isVelkrinStudioError(plain)).toBe(false);
    expect(plain).toMatchObject({ name: "TypeError", message: "no" });
    expect(plain.code).toBeUndefined();
    expect(carried("just text")).toMatchObject({ name: "Error", message: "just text" });
  });
});

test("only the exact marker with a boolean makes an envelope", () => {
  const marker = "velkrin-studio-ipc-envelope-v1";
  expect(isIpcEnvelope(okEnvelope(undefined))).toBe(true);
  expect(unwrapIpcEnvelope(okEnvelope(undefined))).toBeUndefined();
  // The last one shows that a marker which merely begins alike is refused.
  for (const value of [
    null,
    "text",
    { ok: true },
    { __velkrinStudioIpcEnvelope: marker, ok: "yes" },
    { __velkrinStudioIpcEnvelope: `${marker}2`, ok: true },
  ])
    expect(isIpcEnvelope(value)).toBe(false);
});
