import { jsonText } from "../json.ts";

/** What a pure transition answers to an event. */
export type TransitionResult<State, Command = never, Outcome = never> =
  | AppliedTransition<State, Command, Outcome>
  | IgnoredTransition<State>;

export interface AppliedTransition<State, Command, Outcome> {
  kind: "applied";
  /** The very same object as before when nothing changed. */
  state: State;
  /** Started after the commit. */
  commands: readonly Command[];
  /** Published synchronously at the commit. */
  outcomes?: readonly Outcome[];
}

export interface IgnoredTransition<State> {
  kind: "ignored";
  state: State;
  reason: string;
}

export function ignoredTransition<State>(state: State, reason: string): IgnoredTransition<State> {
  return { kind: "ignored", state, reason };
}

export function appliedTransition<State, Command = never, Outcome = never>(
  state: State,
  commands: readonly Command[] = [],
  outcomes: readonly Outcome[] = [],
): AppliedTransition<State, Command, Outcome> {
  return { kind: "applied", state, commands, ...(outcomes.length > 0 && { outcomes }) };
}

/** Sets fields of the state; ignores the event with `reason` when they have these values already. */
export function changeOrIgnore<State extends object>(
  reason: string,
  state: State,
  fields: NoInfer<Partial<State>>,
): TransitionResult<State> {
  const next = { ...state, ...fields };
  return deepEqual(next, state) ? ignoredTransition(state, reason) : appliedTransition(next);
}

/**
 * Throws when a result breaks the contract of transitions. `path` holds the steps that led to the
 * state, for tools that explore a machine.
 */
export function validateTransitionResult(
  previous: unknown,
  event: unknown,
  result: unknown,
  path: readonly unknown[] = [],
): void {
  const fault = transitionFault(previous, result);
  if (fault === null) return;
  throw new Error(
    [
      fault,
      `Source state: ${jsonText(previous)}`,
      `Event: ${jsonText(event)}`,
      `Result: ${jsonText(result)}`,
      `Explored path: ${jsonText(path)}`,
    ].join("\n"),
  );
}

function transitionFault(previous: unknown, result: unknown): string | null {
  if (typeof result !== "object" || result === null)
    return "Transition did not return a valid result";
  if (!("state" in result)) return "Transition result must include a state";
  const { kind, state, reason, commands, outcomes } = result as Record<string, unknown>;
  if (kind === "ignored") {
    if (state !== previous) return "Ignored transitions must retain the exact state reference";
    if (typeof reason !== "string") return "Ignored transitions must include a reason";
    if ("commands" in result || "outcomes" in result)
      return "Ignored transitions must not emit commands or outcomes";
    return null;
  }
  if (kind !== "applied" || !Array.isArray(commands))
    return "Transition did not return a valid result";
  if (outcomes !== undefined && !Array.isArray(outcomes))
    return "Transition outcomes must be an array";
  if (state !== previous && deepEqual(previous, state))
    return "Applied value-equal states must reuse the previous reference";
  return null;
}

/** Structural equality of plain data; the order of fields does not matter. */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b))
    return (
      Array.isArray(a) &&
      Array.isArray(b) &&
      a.length === b.length &&
      a.every((item, index) => deepEqual(item, b[index]))
    );
  const fields = Object.keys(a);
  return (
    fields.length === Object.keys(b).length &&
    fields.every(
      (field) =>
        Object.hasOwn(b, field) &&
        deepEqual((a as Record<string, unknown>)[field], (b as Record<string, unknown>)[field]),
    )
  );
}
