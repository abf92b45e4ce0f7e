/*
 * Drives a `UserInputRequestStore` against a fake host and checks what its snapshot holds.
 * `startStore` leaves the first reload open, so a test can send events before the pending list
 * arrives, let another reload overtake it, or never resolve it. The tests cover the merge of
 * events with that list, answers that fail, requests that the host no longer knows, and the
 * removal of settled entries.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  type PendingUserInputRequest,
  userInputContracts,
  userInputEvents,
  type UserInputRequest,
} from "#bridge/contracts/user-input.ts";
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { UserInputRequestStore } from "./request-store.ts";
import { selectChatConsents } from "./use-user-input.ts";

const base = { chatId: 1, deadlineAt: 5, classifier: "none" } as const;
const consent = (requestId: string): UserInputRequest => ({
  ...base,
  kind: "agent-consent",
  requestId,
  toolName: "run",
});
const integration = (requestId: string): UserInputRequest => ({
  ...base,
  kind: "integration",
  requestId,
  followUpPrompt: "",
});
const awaiting = (descriptor: UserInputRequest): PendingUserInputRequest => ({
  status: "awaiting",
  descriptor,
  deadlineAt: 5,
});
/**
 * Accepted by the fake host unless a test replaces the handler of `respond`.
 */
const allow = { kind: "agent-consent", decision: "accept-once" } as const;

/** A started store whose first reload is still under way. */
function startStore() {
  const host = new TestHost();
  // Resolved by the test itself, which thereby decides when the first reload ends.
  const pending = Promise.withResolvers<PendingUserInputRequest[]>();
  host.answer(userInputContracts.getPending, () => pending.promise);
  host.accept(userInputContracts.respond);
  const showErrorToast = vi.fn<(error: unknown) => void>();
  const store = new UserInputRequestStore({ showErrorToast });
  const stop = store.start();
  const entries = () => Object.fromEntries(store.getSnapshot().requests);
  const offered = () => selectChatConsents(store.getSnapshot(), 1).map((one) => one.requestId);
  return { host, store, stop, pending, showErrorToast, entries, offered };
}

afterEach(() => {
  vi.useRealTimers();
});

test("events that arrive during a reload win over the list that it returns", async () => {
  const { host, pending, entries } = startStore();
  host.send(userInputEvents.requested, consent("new"));
  // No entry exists yet, so the store keeps a settled one without a descriptor; the list supplies
  // the descriptor later.
  host.send(userInputEvents.settled, { requestId: "settled", outcome: "timed-out" });
  host.send(userInputEvents.classified, { requestId: "flagged", reason: "Risky" });
  // Two updates for one request are replayed in order over the listed item: first armed with
  // `Soon`, then due with `Now`.
  host.send(userInputEvents.armed, { requestId: "due", followUpPrompt: "Soon" });
  host.send(userInputEvents.followUpDue, { requestId: "due", chatId: 1, prompt: "Now" });
  pending.resolve(
    [consent("old"), consent("settled"), consent("flagged"), integration("due")].map(awaiting),
  );

  await expect.poll(entries).toMatchObject({
    new: { status: "awaiting" },
    old: { status: "awaiting" },
    settled: { status: "settled", descriptor: { toolName: "run" } },
    flagged: { status: "awaiting", classifier: "review", classifierReason: "Risky" },
    due: { status: "due", followUpPrompt: "Now" },
  });
});

test("an answered consent is not offered again unless the answer fails", async () => {
  const { host, store, offered, showErrorToast } = startStore();
  host.send(userInputEvents.requested, consent("a"));
  host.send(userInputEvents.requested, consent("b"));
  // The host accepts but sends no settled event, so `a` still counts as responding and stays out
  // of the offered ones below.
  expect(await store.respond("a", allow)).toBe(true);

  host.answer(userInputContracts.respond, () => Promise.reject(new Error("Lost")));
  // Not awaited: the store marks `b` as responding before its first `await`, so the next line
  // already sees it gone.
  const answer = store.respond("b", allow);
  expect(offered()).toEqual([]);
  expect(await answer).toBe(false);
  expect(offered()).toEqual(["b"]);
  expect(showErrorToast).toHaveBeenCalledOnce();
});

test("an expired request is dropped, and the list of an overtaken reload with it", async () => {
  const { host, store, pending, entries, showErrorToast } = startStore();
  host.send(userInputEvents.requested, consent("expired"));
  host.send(userInputEvents.requested, consent("forgotten"));
  // The first reload already waits for `pending`; this answer serves the second one, which the
  // expired request sets off.
  host.answer(userInputContracts.getPending, () => [awaiting(consent("current"))]);
  host.answer(userInputContracts.respond, () => {
    throw new VelkrinStudioError("No pending user-input request", "not_found");
  });

  expect(await store.respond("expired", allow)).toBe(false);
  // The list of the first reload comes last and must change nothing. `forgotten` is dropped too,
  // as the second list lacks it and no event named it during that reload.
  pending.resolve([awaiting(consent("stale"))]);
  // A timer runs after the promise callbacks, so the overtaken reload has finished by then.
  await new Promise((resolve) => setTimeout(resolve));
  expect(Object.keys(entries())).toEqual(["current"]);
  expect(showErrorToast.mock.calls).toEqual([["request expired"]]);
});

test("a submitted questionnaire is kept for two seconds, other settled requests up to 1000", async () => {
  // Also fakes `Date.now`, from which the store works out the remaining time.
  vi.useFakeTimers();
  const { host, store, entries, stop } = startStore();
  const settle = (requestId: string) =>
    host.send(userInputEvents.settled, { requestId, outcome: "human" });
  await store.respond("submitted", { kind: "questionnaire", answers: {} });
  // Null answers mean that the questionnaire was dismissed, so it gets no confirmation and no time
  // limit.
  await store.respond("dismissed", { kind: "questionnaire", answers: null });
  settle("submitted");
  settle("dismissed");
  vi.advanceTimersByTime(1999);
  expect(entries().submitted).toMatchObject({ questionnaireSubmitted: true });
  vi.advanceTimersByTime(1);
  expect(Object.keys(entries())).toEqual(["dismissed"]);

  // With `dismissed` these make 1001 settled entries, one above the limit, so the oldest,
  // `dismissed`, goes and `other 0` comes first.
  for (let number = 0; number < 1000; number++) settle(`other ${number}`);
  stop();
  // Would push out `other 0` if the store still listened.
  settle("after the stop");
  expect(Object.keys(entries())).toHaveLength(1000);
  expect(Object.keys(entries())[0]).toBe("other 0");
});
