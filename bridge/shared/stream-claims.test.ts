/*
 * Takes one registry through register, replace, claim and delete in a fixed order, where each
 * expectation builds on the calls before it.
 */
import { expect, test } from "vitest";
import type { InvocationRef } from "./invocation-ref.ts";
import { StreamClaimRegistry } from "./stream-claims.ts";

/**
 * Kind and entity stay the same, so all refs compete for one key and differ by operation only.
 */
const ref = (operationId: string): InvocationRef => ({ kind: "run", entityKey: 1, operationId });

test("one operation holds an entity, until it is replaced or ends itself", () => {
  const claims = new StreamClaimRegistry<string>();
  expect(claims.claim(ref("a"))).toEqual({ kind: "unsolicited" });
  expect(claims.register(ref("a"), "A")).toBeUndefined();
  expect(claims.register(ref("b"), "B")).toBe("A");
  expect(claims.claim(ref("a"))).toEqual({ kind: "stale", expected: ref("b") });
  // A replaced operation that ends late must not remove its successor.
  expect(claims.delete(ref("a"))).toBe(false);
  const claimed = { kind: "claimed", ref: ref("b"), value: "B" };
  expect(claims.claim(ref("b"))).toEqual(claimed);
  expect(claims.claimStructurally("run", 1, { structuralSafety: "a test" })).toEqual(claimed);
  // The reason is trimmed first, so a blank one counts as missing.
  expect(() => claims.claimStructurally("run", 1, { structuralSafety: " " })).toThrow(
    "A structural-safety explanation is required",
  );
  expect(claims.delete(ref("b"))).toBe(true);
  expect(claims.claim(ref("b"))).toEqual({ kind: "unsolicited" });
});
