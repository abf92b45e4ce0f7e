/*
 * Checks the receipt ledger with a clock moved by hand and work that counts its own runs. `setUp`
 * builds a ledger with small limits and a `claim` helper with defaults, so a test names just what
 * differs. The receipt number shows whether work ran again or an earlier receipt was found.
 */
import { expect, test } from "vitest";
import { PendingReceiptLedger, type PendingReceiptLedgerOptions } from "./receipt-ledger.ts";

function setUp(options: Partial<PendingReceiptLedgerOptions<string>> = {}) {
  let now = 0;
  let started = 0;
  const ledger = new PendingReceiptLedger<string>({
    clock: { now: () => now },
    maxPendingEntries: 9,
    maxSettledEntries: 2,
    settledRetentionMs: 100,
    disposal: { kind: "resolve", value: ({ messageId }) => `${messageId} disposed` },
    ...options,
  });
  const claim = (messageId: string, change: Partial<Parameters<typeof ledger.claim>[0]> = {}) =>
    ledger.claim({
      scope: "window",
      messageId,
      fingerprint: "content",
      start: () => `receipt ${++started}`,
      ...change,
    });
  // Time stands still at 0 until `pass` is called, so nothing expires by accident.
  return { ledger, claim, pass: (ms: number) => (now += ms) };
}

/**
 * Gives the promise when there is one, otherwise the kind, so that a refused claim shows up by
 * name in a failed expectation.
 */
const receiptOf = (claim: ReturnType<PendingReceiptLedger<string>["claim"]>) =>
  "receipt" in claim ? claim.receipt : claim.kind;

test("a request is done once, for as long as its receipt is kept", async () => {
  const { claim, pass } = setUp();
  const first = claim("a");
  expect([first.kind, claim("a").kind]).toEqual(["fresh", "duplicate"]);
  expect(await receiptOf(first)).toBe("receipt 1");
  expect(claim("a")).toMatchObject({ kind: "duplicate", state: "settled" });
  expect(claim("a", { fingerprint: "other" }).kind).toBe("conflict");
  expect(claim("a", { scope: "other" }).kind).toBe("fresh");
  pass(100);
  // The receipt settled at 0 and is exactly 100 old, which already counts as expired. The other
  // scope took number 2, hence 3 here, and the changed fingerprint no longer conflicts.
  expect(await receiptOf(claim("a", { fingerprint: "other" }))).toBe("receipt 3");
});

test("a failure is kept like any receipt, unless the claim says otherwise", async () => {
  const { claim } = setUp();
  const start = () => {
    throw new Error("broken");
  };
  await expect(receiptOf(claim("a", { start }))).rejects.toThrow("broken");
  // This claim brings work that would succeed, yet it meets the stored failure.
  await expect(receiptOf(claim("a"))).rejects.toThrow("broken");
  const retention = ({ status }: { status: string }) =>
    status === "rejected" ? "remove" : "retain";
  await expect(receiptOf(claim("b", { start, retention }))).rejects.toThrow("broken");
  expect(claim("b").kind).toBe("fresh");
});

test("the oldest receipt goes first, and running work has a limit of its own", async () => {
  const { claim } = setUp({ maxPendingEntries: 1 });
  for (const messageId of ["a", "b", "c"]) {
    await receiptOf(claim(messageId));
  }
  expect(["b", "c"].map((id) => claim(id).kind)).toEqual(["duplicate", "duplicate"]);
  // Two receipts are kept, so the end of "c" pushed out "a".
  const again = claim("a");
  expect(again.kind).toBe("fresh");
  await receiptOf(again);
  // Work that never ends holds the single pending place. "e" is refused, while a repetition of "d"
  // needs no place.
  claim("d", { start: () => new Promise(() => {}) });
  expect(claim("e").kind).toBe("capacity-rejected");
  expect(claim("d").kind).toBe("duplicate");
});

test("a disposal ends what still runs, whatever comes of it later", async () => {
  const { ledger, claim } = setUp();
  const work = Promise.withResolvers<string>();
  const running = receiptOf(claim("a", { start: () => work.promise }));
  ledger.dispose();
  // The entry has left the pending map by now, so this value is dropped.
  work.resolve("late");
  expect(await running).toBe("a disposed");
  expect(claim("a").kind).toBe("disposed");
});
