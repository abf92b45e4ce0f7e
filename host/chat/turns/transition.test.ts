/*
 * Checks single steps of the chat's transition function on hand-made states, without an actor or a
 * host. Both tests start from a failed turn and ask what becomes of the prompts waiting behind it.
 */
import { expect, test } from "vitest";
import { idleChatStreamState } from "#bridge/shared/chat-turns/chat-stream.ts";
import { chatStreamTransition } from "./transition.ts";

// Both rows send the same event with paused false. What differs is the state before: only going
// from paused to not paused starts the next prompt.
test.each([
  ["an edit starts nothing", false, []],
  ["a resumption starts the next prompt", true, [{ type: "dispatch-next" }]],
])("after a failure, %s", (_what, queuePaused, commands) => {
  const persistence = "main-session" as const;
  const next = { itemId: "a", intentId: "a", prompt: "Next", editable: true, removable: true };
  const entries = [{ ...next, persistence }];
  const failed = { ...idleChatStreamState, phase: "errored" as const, queuePaused, queue: entries };
  const change = { mutationId: "m", queueRevision: 1, paused: false, entries };
  const changed = chatStreamTransition(
    { ...failed, pendingQueueMutationId: "m" },
    { type: "QUEUE_MUTATED", ...change },
  );
  expect(changed).toMatchObject({ kind: "applied", commands });
});

test("prompts that wait because of an error keep it when its turn is undone", () => {
  const persistence = "main-session" as const;
  const next = { itemId: "a", intentId: "a", prompt: "Next", editable: true, removable: true };
  const failed = { ...idleChatStreamState, phase: "errored" as const, error: "No luck" };
  const errorAfterUndo = (state: typeof failed) => {
    const result = chatStreamTransition(state, { type: "TURN_UNDONE" });
    // Gives false if the event is not applied, which matches neither expectation below.
    return result.kind === "applied" && result.state.error;
  };
  expect(errorAfterUndo(failed)).toBe(null);
  // The waiting prompt still needs the reason why it stands still, so the error stays.
  expect(errorAfterUndo({ ...failed, queue: [{ ...next, persistence }] })).toBe("No luck");
});
