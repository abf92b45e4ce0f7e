/*
 * Decides, without side effects, how one user-input request reacts to an event: the result is
 * either the next state with a list of commands, or the unchanged state with a reason for ignoring
 * the event. A request goes from idle to awaiting and usually straight to settled; a completed
 * integration passes through armed and due first, so that its follow-up prompt waits for the end
 * of the turn. The caller has to store the state and run the commands in the order given, since
 * some of them depend on it.
 */
import type {
  UserInputRequest,
  UserInputResponse,
  UserInputSettledOutcome,
} from "#bridge/contracts/user-input.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

/** What the code that asked receives; null when there was no answer. */
export type UserInputValue =
  | UserInputResponse
  | { kind: "classifier-approved"; reason?: string }
  | null;

/**
 * `classifier` is "racing" while a verdict can still settle the request, and "review" once the
 * classifier has left the decision to the user, with its reason in `classifierReason`.
 */
export type OpenUserInputState =
  | {
      status: "awaiting";
      descriptor: UserInputRequest;
      classifier: "none" | "racing" | "review";
      classifierReason?: string;
    }
  /** Answered; the follow-up prompt waits for the end of the turn, and is then due. */
  | { status: "armed" | "due"; descriptor: UserInputRequest; followUpPrompt: string };

export type UserInputRequestState =
  | { status: "idle" }
  | OpenUserInputState
  | { status: "settled"; outcome: UserInputSettledOutcome };

export type UserInputEvent =
  | { type: "requested"; descriptor: UserInputRequest; deadlineMs: number }
  | { type: "human-decided"; response: UserInputResponse }
  | { type: "classifier-decided"; approved: boolean; reason?: string }
  | { type: "timed-out" }
  | { type: "chat-swept" }
  | { type: "stream-finished" }
  | { type: "follow-up-dispatched" }
  | { type: "follow-up-rejected" };

/**
 * Plain data that names an effect; nothing here carries it out.
 */
export type UserInputCommand =
  | { type: "broadcast-requested"; descriptor: UserInputRequest }
  | { type: "broadcast-armed"; followUpPrompt: string }
  | { type: "broadcast-classified"; reason?: string }
  | { type: "broadcast-settled"; outcome: UserInputSettledOutcome }
  | { type: "broadcast-follow-up-due"; chatId: number; prompt: string }
  | { type: "persist-always"; descriptor: UserInputRequest }
  | { type: "resolve-park"; value: UserInputValue }
  | { type: "schedule-deadline"; ms: number }
  | { type: "cancel-deadline" };

type Result = TransitionResult<UserInputRequestState, UserInputCommand>;

/**
 * Armed and due requests are open too, although the user has already answered them.
 */
export function isOpenUserInput(state: UserInputRequestState): state is OpenUserInputState {
  return state.status !== "idle" && state.status !== "settled";
}

export function integrationFollowUpPrompt(provider: string): string {
  return `Continue. I have completed the ${provider} integration.`;
}

/** The states of one request. */
export function userInputTransition(state: UserInputRequestState, event: UserInputEvent): Result {
  // Accepted in every state, so a settled id can be opened again. For an open one, the settling
  // commands come first; otherwise `cancel-deadline` would remove the new request's timer and
  // `resolve-park` could end the new wait.
  if (event.type === "requested") {
    const { descriptor, deadlineMs } = event;
    return apply({ status: "awaiting", descriptor, classifier: descriptor.classifier }, [
      ...(isOpenUserInput(state) ? settlingCommands("superseded", null) : []),
      { type: "broadcast-requested", descriptor },
      { type: "schedule-deadline", ms: deadlineMs },
    ]);
  }
  if (state.status === "idle") return ignoredTransition(state, "unknown-request");
  if (state.status === "settled") return ignoredTransition(state, "already-settled");

  switch (event.type) {
    case "human-decided":
      return takeAnswer(state, event.response);
    case "classifier-decided": {
      // Once in "review", a second verdict is ignored.
      if (state.status !== "awaiting" || state.classifier !== "racing")
        return ignoredTransition(state, "classifier-not-racing");
      const { approved, reason } = event;
      if (approved) return settle("classifier-approved", { kind: "classifier-approved", reason });
      return apply({ ...state, classifier: "review", classifierReason: reason }, [
        { type: "broadcast-classified", reason },
      ]);
    }
    case "timed-out":
      return settle("timed-out");
    case "chat-swept":
      return settle("swept");
    case "stream-finished": {
      if (state.status === "awaiting") return ignoredTransition(state, "follow-up-not-armed");
      if (state.status === "due") return ignoredTransition(state, "already-due");
      const { descriptor, followUpPrompt: prompt } = state;
      return apply({ ...state, status: "due" }, [
        { type: "broadcast-follow-up-due", chatId: descriptor.chatId, prompt },
      ]);
    }
    // Both follow-up events end up here. A new event type without a case of its own would as well,
    // and would settle a due request as "rejected".
    default:
      if (state.status !== "due") return ignoredTransition(state, "follow-up-not-due");
      return settle(event.type === "follow-up-dispatched" ? "dispatched" : "rejected");
  }
}

function takeAnswer(state: OpenUserInputState, response: UserInputResponse): Result {
  const { status, descriptor } = state;
  if (status !== "awaiting") return ignoredTransition(state, "invalid-in-current-state");
  // The request stays open after a mismatched answer, so a fitting one can still follow.
  if (response.kind !== descriptor.kind) return ignoredTransition(state, "response-kind-mismatch");

  // An integration that was not completed, or names no provider, has nothing to continue with and
  // settles below like other answers.
  if (response.kind === "integration" && response.completed && response.provider) {
    const followUpPrompt = integrationFollowUpPrompt(response.provider);
    return apply(
      { status: "armed", descriptor: { ...descriptor, followUpPrompt }, followUpPrompt },
      [
        { type: "cancel-deadline" },
        { type: "broadcast-armed", followUpPrompt },
        { type: "resolve-park", value: response },
      ],
    );
  }
  const isAlways = "decision" in response && response.decision === "accept-always";
  return settle("human", response, isAlways ? [{ type: "persist-always", descriptor }] : []);
}

/**
 * Commands in `first` run ahead of the usual ones. Consent is persisted there, so its failure is
 * known before the park is resolved.
 */
function settle(
  outcome: UserInputSettledOutcome,
  value: UserInputValue = null,
  first: UserInputCommand[] = [],
): Result {
  return apply({ status: "settled", outcome }, [...first, ...settlingCommands(outcome, value)]);
}

function settlingCommands(
  outcome: UserInputSettledOutcome,
  value: UserInputValue,
): UserInputCommand[] {
  // `resolve-park` stays last, because the service replaces its value with null if an earlier
  // command failed.
  return [
    { type: "cancel-deadline" },
    { type: "broadcast-settled", outcome },
    { type: "resolve-park", value },
  ];
}

const apply = appliedTransition<UserInputRequestState, UserInputCommand>;
