/*
 * Tests UserInputService through its public methods, under fake timers. Requests are opened with
 * request, answered by respond or a classifier, and collected with park; the outcomes come from
 * what the service broadcasts. The last test follows an integration from its answer through the
 * end of the turn to a due follow-up.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { UserInputService } from "./service.ts";

const consent = { kind: "agent-consent", chatId: 1, toolName: "run", classifier: "none" } as const;
const integration = {
  kind: "integration",
  chatId: 1,
  classifier: "none",
  followUpPrompt: "",
} as const;
const accept = { kind: "agent-consent", decision: "accept-always" } as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function startService(persistAlways = () => {}) {
  const outcomes: unknown[] = [];
  const service = new UserInputService({
    clock: defaultClock,
    idSource: defaultIdSource,
    // Object() turns a missing payload into an empty object, so reading outcome cannot throw.
    // Payloads without an outcome add nothing to the list.
    broadcast: (_, payload) => outcomes.push(...[Object(payload).outcome].filter(Boolean)),
    persistAlways,
    onCommandError: () => {},
  });
  return { service, outcomes };
}

test.each<[string, (service: UserInputService, id: string, asker: AbortController) => unknown]>([
  ["timed-out", () => vi.advanceTimersByTime(300_000)],
  ["swept", (_service, _id, asker) => asker.abort()],
  ["swept", (service) => service.sweepChat(1)],
  ["superseded", (service, id) => service.request(consent, id)],
])("a request that is %s gives its caller no answer", async (outcome, end) => {
  const { service, outcomes } = startService();
  const asker = new AbortController();
  const id = service.request(consent);
  const answer = service.park(id, asker.signal);
  // Nothing may have ended after 299,999 ms. The timed-out row then adds 300,000, so its deadline
  // must fall within 599,999 ms of the request.
  vi.advanceTimersByTime(299_999);
  expect(outcomes).toEqual([]);
  end(service, id, asker);
  expect([await answer, outcomes]).toEqual([null, [outcome]]);
  // In the superseded row a new request is still open here, so dispose has to clear its timer too.
  service.dispose();
  expect(vi.getTimerCount()).toBe(0);
});

test("only the first answer of the right kind is taken, and handed out once", async () => {
  const { service } = startService();
  const id = service.request(consent);
  const refusal = `No pending user-input request: ${id}`;
  expect(() => service.respond(id, { kind: "questionnaire", answers: {} })).toThrow(refusal);
  service.respond(id, accept);
  expect(() => service.respond(id, accept)).toThrow(refusal);
  // The answer came before anyone parked, so it is kept for the first park; the second finds
  // nothing.
  expect([await service.park(id), await service.park(id)]).toEqual([accept, null]);
});

test("a consent that cannot be stored counts as none", async () => {
  const { service } = startService(() => {
    throw new Error("Disk full");
  });
  const id = service.request(consent);
  // The storage error reaches the one who responds, while the asker just gets null.
  expect(() => service.respond(id, accept)).toThrow("Disk full");
  expect(await service.park(id)).toBeNull();
});

test("a classifier approves a racing consent, or leaves it to the user for good", async () => {
  const { service } = startService();
  const mcp = {
    ...consent,
    kind: "mcp-consent",
    serverId: 1,
    serverName: "m",
    classifier: "racing",
  } as const;
  const [safe, risky] = [service.request(mcp), service.request(mcp)];
  service.classifierDecided(safe, true, "Reads");
  service.classifierDecided(risky, false, "Writes");
  expect(await service.park(safe)).toEqual({ kind: "classifier-approved", reason: "Reads" });
  // A refusal has already moved the request to review, so a later approval comes too late and the
  // user still has to decide.
  expect(service.classifierDecided(risky, true)).toBe(false);
  expect(service.getPending()).toMatchObject([
    { classifier: "review", classifierReason: "Writes" },
  ]);
});

test("a follow-up outlasts a failed turn, becomes due once, and then has no deadline", () => {
  const { service } = startService();
  const onDue = vi.fn();
  service.onFollowUpDue(onDue);
  const requestId = service.request(integration);
  // The request is not answered yet, so neither the sweep nor the end of the stream may remove it
  // or make it due.
  service.sweepChat(1);
  service.streamFinished(1);
  service.respond(requestId, { kind: "integration", provider: "neon", completed: true });
  expect(onDue).not.toHaveBeenCalled();
  service.sweepChat(1);
  service.streamFinished(1);
  // The second end of a stream must not announce the follow-up again: one call is expected in all.
  service.streamFinished(1);
  const prompt = "Continue. I have completed the neon integration.";
  expect(onDue.mock.calls).toEqual([[{ requestId, chatId: 1, prompt }]]);

  vi.runAllTimers();
  expect(service.getPending()).toMatchObject([{ status: "due" }]);
  service.settleChat(1);
  expect(service.getPending()).toEqual([]);
});
