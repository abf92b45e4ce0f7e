/*
 * Turns prepared requests into React state, with delivery and result kept apart. `mutate` makes a
 * request, follows it through admission and settlement, and returns the settlement to its caller.
 * One ref marks the latest request, and only that one may write to the state; a set holds all open
 * ones so that unmounting can detach them. `retry` dispatches the marked request again while the
 * original `mutate` call goes on waiting for its end.
 */
import { useEffect, useRef, useState } from "react";
import type {
  AdmissionResult,
  Admitted,
  PreparedRequest,
  RequestSettlement,
} from "./prepared-request/prepared-request.ts";

export type AdmissionState<Admission, Refusal> =
  | { kind: "idle" | "preparing" }
  | Admitted<Admission>
  | { kind: "refused"; reason: Refusal | "disconnected" | "disposed"; retryable: boolean };

export type ExecutionState<Result> =
  | { kind: "idle" | "running" }
  | { kind: "failed"; error: unknown }
  | Result;

interface MutationOptions<Input, Admission, Refusal, Outcome, Result> {
  request(input: Input): PreparedRequest<Admission, Refusal, Outcome>;
  classifyOutcome(outcome: Outcome): Result;
  /** "supersede" stops following the previous request when a new one is made. */
  requestOwnership?: "parallel" | "supersede";
  onUnexpectedError?(error: unknown): void;
}

/**
 * Sends requests to an actor of the host. `admission` and `execution` describe the latest one.
 * Requests that are still open when the view unmounts are detached.
 */
export function useRemoteActorMutation<Input, Admission, Refusal, Outcome, Result>({
  request,
  classifyOutcome,
  requestOwnership = "parallel",
  onUnexpectedError,
}: MutationOptions<Input, Admission, Refusal, Outcome, Result>) {
  type Request = PreparedRequest<Admission, Refusal, Outcome>;
  const [admission, setAdmission] = useState<AdmissionState<Admission, Refusal>>({ kind: "idle" });
  const [execution, setExecution] = useState<ExecutionState<Result>>({ kind: "idle" });
  // State is used only to keep one set for the life of the view; changing it causes no render.
  const [open] = useState(() => new Set<Request>());
  const current = useRef<Request | null>(null);
  const isUnmounted = useRef(false);

  useEffect(() => {
    // Strict mode runs the cleanup and then the effect again on the same refs. Without this reset,
    // `mutate` would answer "disposed" from then on.
    isUnmounted.current = false;
    return () => {
      isUnmounted.current = true;
      // Cleared before detaching, so the settlements that follow no longer count as current and
      // set no state.
      current.current = null;
      for (const prepared of open) prepared.detach();
      open.clear();
    };
  }, [open]);

  const showAdmission = (result: AdmissionResult<Admission, Refusal>) => {
    setAdmission(toAdmissionState(result));
    // A refusal leaves `execution` alone, which `mutate` has already set to idle.
    if (result.kind === "admitted") setExecution({ kind: "running" });
  };
  const showFailure = (error: unknown) => {
    // Ends a pending "preparing", but keeps an admission that was already reached, since the
    // failure may have come after it.
    setAdmission((shown) => (shown.kind === "preparing" ? { kind: "idle" } : shown));
    setExecution({ kind: "failed", error });
    onUnexpectedError?.(error);
  };

  async function mutate(input: Input): Promise<RequestSettlement<Refusal, Outcome>> {
    if (isUnmounted.current) return { kind: "not-admitted", reason: "disposed" };
    // With "parallel", the earlier request goes on and still settles for its caller; it only stops
    // being shown.
    if (requestOwnership === "supersede") current.current?.detach();
    // Needed for when `request` throws: `prepared` is then still null, equals this null, and so
    // the failure is shown.
    current.current = null;
    setAdmission({ kind: "preparing" });
    setExecution({ kind: "idle" });
    let prepared: Request | null = null;
    const isCurrent = () => current.current === prepared;
    try {
      prepared = request(input);
      open.add(prepared);
      current.current = prepared;
      const result = await prepared.admission;
      if (isCurrent()) showAdmission(result);
      // Awaited after a refusal or disconnect too, which keeps the request current and open for
      // `retry`.
      const settlement = await prepared.settled;
      if (isCurrent())
        setExecution(
          settlement.kind === "completed" ? classifyOutcome(settlement.outcome) : { kind: "idle" },
        );
      return settlement;
    } catch (error) {
      if (isCurrent()) showFailure(error);
      throw error;
    } finally {
      if (prepared) open.delete(prepared);
      // Only the latest request clears the mark; an older one that ends later must not take it
      // from its successor.
      if (isCurrent()) current.current = null;
    }
  }

  /** Sends the current request again after a lost connection, if its policy allows that. */
  async function retry(): Promise<AdmissionResult<Admission, Refusal> | undefined> {
    const prepared = current.current;
    // Nothing is sent if no request is open or its retry is not enabled.
    if (prepared?.retry.kind !== "enabled") return undefined;
    setAdmission({ kind: "preparing" });
    try {
      const result = await prepared.retry.dispatch();
      if (current.current === prepared) showAdmission(result);
      return result;
    } catch (error) {
      if (current.current === prepared) {
        // Puts back the admission from the render that this `retry` belongs to, because
        // `showFailure` would turn "preparing" into idle. A shown refusal thus stays visible next
        // to the failed execution.
        setAdmission(admission);
        showFailure(error);
      }
      throw error;
    }
  }

  return { admission, execution, mutate, retry };
}

function toAdmissionState<Admission, Refusal>(
  result: AdmissionResult<Admission, Refusal>,
): AdmissionState<Admission, Refusal> {
  if (result.kind === "admitted") return result;
  // Folds the other results into one refusal. A disconnect with `retryable` true gives reason
  // "disconnected" and stays retryable; a refusal keeps its own reason and is never retryable.
  return {
    kind: "refused",
    reason: result.kind === "refused" ? result.reason : result.kind,
    retryable: result.kind === "disconnected" && result.retryable,
  };
}
