import { expect, test } from "vitest";
import { InvocationRefLru } from "./invocation-ref-lru.ts";
import type { InvocationRef } from "./invocation-ref.ts";
import { StreamClaimRegistry } from "./stream-claims.ts";

const ref = (operationId: string): InvocationRef => ({ kind: "run", entityKey: 1, operationId });

test("one operation holds an entity, until it is replaced or ends itself", () => {
  const claims = new StreamClaimRegistry<string>();
  expect(claims.claim(ref("a"))).toEqual({ kind: "unsolicited" });
  expect(claims.register(ref("a"), "A")).toBeUndefined();
  expect(claims.register(ref("b"), "B")).toBe("A");
  expect(claims.claim(ref("a"))).toEqual({ kind: "stale", expected: ref("b") });
  expect(claims.delete(ref("a"))).toBe(false);
  const claimed = { kind: "claimed", ref: ref("b"), value: "B" };
  expect(claims.claim(ref("b"))).toEqual(claimed);
  expect(claims.claimStructurally("run", 1, { structuralSafety: "a test" })).toEqual(claimed);
  expect(() => claims.claimStructurally("run", 1, { structuralSafety: " " })).toThrow(
    "A structural-safety explanation is required",
  );
  expect(claims.delete(ref("b"))).toBe(true);
  expect(claims.claim(ref("b"))).toEqual({ kind: "unsolicited" });
});

test("a full set of references forgets the oldest", () => {
  const refs = new InvocationRefLru(2);
  for (const id of ["a", "b", "a", "c"]) refs.add(ref(id));
  expect(["a", "b", "c"].filter((id) => refs.has(ref(id)))).toEqual(["a", "c"]);
  expect([refs.delete(ref("a")), refs.delete(ref("a")), refs.size]).toEqual([true, false, 1]);
  for (const capacity of [0, 1.5])
    expect(() => new InvocationRefLru(capacity)).toThrow(
      "Invocation ref capacity must be a positive integer",
    );
});
