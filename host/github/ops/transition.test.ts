/*
 * Checks the state machine of the GitHub operations through transitionGitHubOps, so the checks on
 * invocations and claims run together with the reducer. Each case feeds one event to a hand-made
 * state by way of step, which also validates the result. One table holds events that have to be
 * ignored, with their reasons, and the other those that lead to a new state; two longer tests
 * follow for what the tables can't express.
 */
import { expect, test } from "vitest";
import {
  type GitHubOp,
  type GitHubOpsState,
  gitHubOpsStateSchema,
} from "#bridge/shared/machines/github-ops.ts";
import { validateTransitionResult } from "#bridge/shared/state/transition.ts";
import type { EventOf, GitHubOpsEvent, StateOf } from "./state.ts";
import { transitionGitHubOps } from "./transition.ts";

/**
 * The entityKey equals the appId that step passes in.
 */
const invocationRef = { kind: "github-operation", entityKey: 1, operationId: "o" } as const;
const push = (mode: "normal" | "force" | "lease"): GitHubOp => ({ type: "push", mode });
/**
 * The id "n" differs from the "o" of the running invocation, as a request brings an id of its own.
 */
const request = (op: GitHubOp): GitHubOpsEvent => ({ type: "OP_REQUESTED", op, operationId: "n" });
const error = { kind: "error", message: "Failed" } as const;
const paused: GitHubOpsState = { type: "rebase-paused", banner: error };
const running = (op: GitHubOp): StateOf<"running"> => ({ type: "running", op, banner: null });
const conflicted = (fields: Partial<StateOf<"conflicted">> = {}): GitHubOpsState => ({
  type: "conflicted",
  files: ["a"],
  origin: { type: "rebase" },
  banner: null,
  ...fields,
});
/**
 * Only a probe that carries attempt 2 belongs to this check.
 */
const checking = conflicted({
  resolution: "checking",
  verificationAttempt: 2,
  resolutionChatId: 5,
});
/**
 * The switch began amid the conflicts of a pull, which is where a dismissal would lead as long as
 * no probe has said otherwise.
 */
const blocked = (blockingOp: "merge" | "rebase"): GitHubOpsState => ({
  type: "switch-blocked",
  target: "b",
  blockingOp,
  hasConflicts: true,
  banner: error,
  resume: { type: "conflicted", files: ["a"], origin: { type: "pull" } },
});
/**
 * Has no verificationAttempt, so it is the result of an ordinary probe and not of a check after a
 * chat.
 */
const noConflicts: EventOf<"CONFLICTS"> = {
  type: "CONFLICTS",
  files: [],
  mergeInProgress: false,
  rebaseInProgress: false,
};
/**
 * No files are left, yet the state is still conflicted: the merge itself waits to be concluded by
 * a push or cancelled.
 */
const readyToSync = conflicted({ files: [], origin: push("normal"), resolution: "ready-to-sync" });
const gitState = (rebaseInProgress: boolean, verificationAttempt?: number): GitHubOpsEvent => ({
  type: "GIT_STATE",
  rebaseInProgress,
  verificationAttempt,
});

/**
 * Runs one event against a new actor without a claim. The validation and the schema apply to
 * ignored results too, so the states written by hand above have to fit the schema as well.
 */
function step(state: GitHubOpsState, event: GitHubOpsEvent) {
  // An idle state has no invocation, just as nextInvocationRef leaves it. An event with an
  // invocationRef would therefore be stale there.
  const activeInvocationRef = state.type === "idle" ? null : invocationRef;
  const actor = { state, activeInvocationRef, conflictResolutionClaimId: null };
  const result = transitionGitHubOps(actor, event, { appId: 1 });
  validateTransitionResult(actor, event, result);
  gitHubOpsStateSchema.parse(result.state.state);
  return result;
}

// The two similar reasons come from different layers: "stale-operation" from the check on
// invocation and claim before the reducer, "stale-op" from the reducer. The first row fails on the
// id "x" though its operation matches; the second has the right id but another push mode.
test.each<[string, GitHubOpsState, GitHubOpsEvent, string]>([
  [
    "the result of another invocation",
    running(push("normal")),
    {
      type: "OP_SUCCEEDED",
      op: push("normal"),
      rebaseInProgress: false,
      invocationRef: { ...invocationRef, operationId: "x" },
    },
    "stale-operation",
  ],
  [
    "the result of another operation",
    running(push("normal")),
    { type: "OP_SUCCEEDED", op: push("force"), rebaseInProgress: false, invocationRef },
    "stale-op",
  ],
  ["a plain push during a rebase", paused, request(push("normal")), "invalid-in-current-state"],
  ["an abort during the check", checking, request({ type: "rebase-abort" }), "op-in-flight"],
  ["a probe without the check's attempt", checking, noConflicts, "stale-op"],
  ["a probe of an earlier check", checking, gitState(true, 1), "stale-op"],
  [
    "a chat under an expired claim",
    conflicted(),
    { type: "CONFLICT_RESOLUTION_STARTED", claimId: "c", chatId: 5 },
    "stale-operation",
  ],
  [
    "the end of another chat",
    conflicted({ resolution: "resolving", resolutionChatId: 5 }),
    { type: "CONFLICT_RESOLUTION_FINISHED", chatId: 6 },
    "stale-op",
  ],
  [
    "no conflicts while the chat still works",
    conflicted({ resolution: "resolving" }),
    noConflicts,
    "no-change",
  ],
])("ignores %s", (_, state, event, reason) => {
  // An ignored event has to give the exact reason, or a row could pass because some other check
  // refused it.
  expect(step(state, event)).toMatchObject({ kind: "ignored", reason });
});

// The last column lists just the fields that matter to the case; toMatchObject lets the state have
// more.
test.each<[string, GitHubOpsState, GitHubOpsEvent, object]>([
  [
    "a fetch keeps the banner",
    { type: "idle", banner: error },
    request({ type: "fetch" }),
    { banner: error },
  ],
  [
    "a paused rebase allows a push with lease",
    paused,
    request(push("lease")),
    { type: "running", banner: null },
  ],
  [
    "a push with lease leaves the rebase paused",
    running(push("lease")),
    { type: "OP_SUCCEEDED", op: push("lease"), rebaseInProgress: true, invocationRef },
    { type: "rebase-paused", banner: { kind: "success" } },
  ],
  [
    "a rebase that someone else began is found",
    { type: "idle", banner: null },
    gitState(true),
    { type: "rebase-paused", banner: { code: "REBASE_IN_PROGRESS" } },
  ],
  [
    "a rebase whose conflicts were resolved in a terminal can be continued",
    conflicted(),
    { ...noConflicts, rebaseInProgress: true },
    { type: "rebase-paused", banner: { code: "REBASE_IN_PROGRESS" } },
  ],
  [
    "a merge whose conflicts the user has resolved can be synced or cancelled",
    conflicted({ origin: { type: "reconcile" } }),
    { ...noConflicts, mergeInProgress: true },
    readyToSync,
  ],
  ["a merge that someone else ended is left", readyToSync, noConflicts, { type: "idle" }],
  [
    "a rebase that someone else ended is left, and what went wrong in it is forgotten",
    paused,
    gitState(false),
    { type: "idle", banner: null },
  ],
  [
    "a rebase that the chat finished goes on with a push",
    checking,
    gitState(false, 2),
    { origin: push("normal") },
  ],
  [
    "a failure without conflicts ends",
    { ...running({ type: "pull" }), awaitingConflicts: true, banner: error },
    noConflicts,
    { type: "idle", banner: error },
  ],
  [
    "a blocking rebase without conflicts resumes as paused",
    blocked("rebase"),
    noConflicts,
    { hasConflicts: false, resume: { type: "rebase-paused" } },
  ],
])("%s", (_, state, event, next) => {
  expect(step(state, event)).toMatchObject({ kind: "applied", state: { state: next } });
});

// Takes two steps, since the first has to do away with the resume target that the blocked state
// starts with. Otherwise the dismissal would bring back the conflicts of the pull.
test("dismissing a switch that a merge without conflicts blocked leads to idle", () => {
  const { state } = step(blocked("merge"), noConflicts).state;
  // step gives the blocked state an invocation, so the null here shows that reaching idle has
  // cleared it.
  expect(step(state, { type: "BLOCKED_DISMISSED" }).state).toMatchObject({
    state: { type: "idle" },
    activeInvocationRef: null,
  });
});

// Starts from idle, where no invocation is active, so the one in the result can only come from the
// probe's recoveryInvocationRef.
test("conflicts that a probe finds get its invocation, which an abort has to name", () => {
  const found: GitHubOpsEvent = {
    ...noConflicts,
    files: ["a"],
    recoveryInvocationRef: invocationRef,
  };
  expect(step({ type: "idle", banner: null }, found).state).toMatchObject({
    state: { origin: { type: "reconcile" } },
    activeInvocationRef: invocationRef,
  });
});
