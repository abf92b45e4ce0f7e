/*
 * Pins the exact text of the keys, and that an empty operation identity is refused both when a
 * reference is made and when one is checked.
 */
import { expect, test } from "vitest";
import {
  createInvocationRef,
  invocationEntityKey,
  invocationRefKey,
  isInvocationRef,
  isSameInvocationRef,
} from "./invocation-ref.ts";

test("keys are unambiguous whatever the fields hold", () => {
  // The second length counts the type as well: `number:7` has 8 characters.
  expect(invocationEntityKey("app-run", 7)).toBe("7:app-run8:number:7");
  expect(invocationEntityKey("a:b", "c")).toBe("3:a:b8:string:c");
  expect(invocationEntityKey("a", "b:c")).toBe("1:a10:string:b:c");
  const ref = { kind: "app-run", entityKey: 7, operationId: "x" };
  expect(invocationRefKey(ref)).toBe("7:app-run8:number:71:x");
  // The type keeps 7 and "7" apart.
  expect(isSameInvocationRef(ref, { ...ref, entityKey: "7" })).toBe(false);
});

test("an operation always has an identity", () => {
  expect(() => createInvocationRef("k", 1, { next: () => "" })).toThrow(
    "IdSource returned an empty operation identity",
  );
  expect(isInvocationRef({ kind: "k", entityKey: 1, operationId: "" })).toBe(false);
});
