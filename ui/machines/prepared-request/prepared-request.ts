/*
 * Sends a request under one fixed identity and keeps two promises for it: the answer to the first
 * delivery and the final settlement. Each delivery ends in an admission, a refusal, a disposal or
 * a classified failure. A few flags shared by the closures record whether the host may have the
 * request and whether it may be sent again. They decide between "not-admitted", which is a firm
 * statement, and "detached", which leaves the host's side open. The request is registered in its
 * scope before the first delivery and taken out when it settles.
 */
import type { RequestIdentity } from "#bridge/shared/machines/window-machine.ts";
import type { PreparedRequestScope } from "./scope.ts";

export interface Admitted<Admission> {
  kind: "admitted";
  admission: Admission;
  /** Whether the host had the request already, in its own words. */
  disposition: string;
}

export interface Refused<Refusal> {
  kind: "refused";
  reason: Refusal;
}

/** What became of one delivery of a request. */
export type DispatchAnswer<Admission, Refusal, Outcome> =
  | (Admitted<Admission> & { settled: Promise<Outcome> })
  | Refused<Refusal>
  | { kind: "disposed" };

export type AdmissionResult<Admission, Refusal> =
  | Admitted<Admission>
  | Refused<Refusal>
  | { kind: "disconnected"; retryable: boolean; error: unknown }
  | { kind: "disposed" };

export type RequestSettlement<Refusal, Outcome> =
  | { kind: "completed"; outcome: Outcome }
  | { kind: "not-admitted"; reason: "refused"; refusal: Refusal }
  | { kind: "not-admitted"; reason: "disconnected" | "disposed" }
  /** This window no longer follows what the host may still carry out. */
  | { kind: "detached"; authoritativeOperationMayContinue: true };

export type FailureClass =
  | { kind: "unexpected" }
  | {
      kind: "disconnect";
      retryable: boolean;
      /** Present when the host may have taken the request. */
      admission?: "unknown";
    };

export interface RequestPolicy {
  scope: PreparedRequestScope;
  /** "stable-id": the host recognises a request that is sent again. */
  retry: { kind: "none" | "stable-id" };
  /**
   * Decides whether a failed delivery ends the request. If it throws itself, the failure counts as
   * unexpected.
   */
  classifyFailure(error: unknown): FailureClass;
  /** Is notified of failures that come too late for anybody who waits. */
  reportError?(error: unknown): void;
}

export interface PreparedRequestOptions<Admission, Refusal, Outcome> extends RequestPolicy {
  identity: RequestIdentity;
  /** Stands for the content of the request. */
  fingerprint: string;
  dispatch(
    identity: RequestIdentity,
    signal: AbortSignal,
  ): Promise<DispatchAnswer<Admission, Refusal, Outcome>>;
}

export interface PreparedRequest<Admission, Refusal, Outcome> {
  readonly identity: RequestIdentity;
  readonly requestId: string;
  /** Of the first delivery. */
  readonly admission: Promise<AdmissionResult<Admission, Refusal>>;
  /**
   * Stays pending after a retryable disconnect, until a retry brings an end or the request is
   * detached.
   */
  readonly settled: Promise<RequestSettlement<Refusal, Outcome>>;
  readonly retry:
    | { kind: "disabled" }
    | { kind: "enabled"; dispatch(): Promise<AdmissionResult<Admission, Refusal>> };
  /** Stops following the request. */
  detach(): void;
}

const detached = { kind: "detached", authoritativeOperationMayContinue: true } as const;

/** Sends a request whose identity is fixed, and follows it to its end. */
export function createPreparedRequest<Admission, Refusal, Outcome>(
  options: PreparedRequestOptions<Admission, Refusal, Outcome>,
): PreparedRequest<Admission, Refusal, Outcome> {
  type Result = AdmissionResult<Admission, Refusal>;
  const { classifyFailure, dispatch, fingerprint, reportError, retry, scope } = options;
  // Every delivery gets this same frozen object, so a dispatcher can use it as a key for what it
  // has prepared.
  const identity = Object.freeze({ ...options.identity });
  const { requestId } = identity;
  const abort = new AbortController();
  const admission = Promise.withResolvers<Result>();
  const settled = Promise.withResolvers<RequestSettlement<Refusal, Outcome>>();
  // Not everybody waits for both.
  for (const { promise } of [admission, settled]) promise.catch(() => {});
  // `detach` is handed to the scope before `register` has returned, so there has to be something
  // to call until then.
  let unregister = () => {};
  let isSettled = false;
  let isDispatching = false;
  // Never goes back to false: a later delivery can't undo that an earlier one may have arrived.
  let mayHostHaveIt = false;
  let isRetryable = false;
  let running: { isRetry: boolean; result: Promise<Result> } | null = null;

  const settle = (settlement: RequestSettlement<Refusal, Outcome>) => {
    isSettled = true;
    unregister();
    settled.resolve(settlement);
  };
  const fail = (error: unknown) => {
    // After `detach` the request has its settlement, and errors that come from aborting it are
    // dropped.
    if (abort.signal.aborted) return;
    if (isSettled) reportError?.(error);
    isSettled = true;
    unregister();
    settled.reject(error);
  };
  const detach = () => {
    // Aborting comes first, so that a dispatch failing because of it is answered as disposed and
    // not classified.
    abort.abort();
    admission.resolve({ kind: "disposed" });
    settle(
      isDispatching || mayHostHaveIt ? detached : { kind: "not-admitted", reason: "disposed" },
    );
  };

  const answerFailure = (error: unknown): Result => {
    if (abort.signal.aborted) return { kind: "disposed" };
    const failure = classifySafely(classifyFailure, error);
    if (failure.kind === "unexpected") {
      fail(error);
      throw error;
    }
    if (failure.admission === "unknown") mayHostHaveIt = true;
    isRetryable = failure.retryable && retry.kind === "stable-id";
    // A retryable failure settles nothing and keeps the request registered, so that it can be sent
    // again.
    if (!isRetryable)
      settle(mayHostHaveIt ? detached : { kind: "not-admitted", reason: "disconnected" });
    return { kind: "disconnected", retryable: failure.retryable, error };
  };
  const deliver = async (): Promise<Result> => {
    // The caller has the request before anything is sent.
    await Promise.resolve();
    // A request detached in the same turn as it was made ends here, before dispatch is called.
    if (isSettled) return { kind: "disposed" };
    isDispatching = true;
    try {
      const answer = await dispatch(identity, abort.signal);
      if (answer.kind === "refused") {
        const { reason: refusal } = answer;
        // Suppose the first delivery was lost with `admission: "unknown"` and the retry is
        // refused. The refusal speaks only for the retry, so the request settles as detached.
        settle(mayHostHaveIt ? detached : { kind: "not-admitted", reason: "refused", refusal });
      }
      if (answer.kind !== "admitted") return answer;
      mayHostHaveIt = true;
      const { settled: end, ...admitted } = answer;
      // Not awaited: the admission is answered at once, and the settlement follows when the
      // operation ends.
      end.then((outcome) => settle({ kind: "completed", outcome }), fail);
      return admitted;
    } catch (error) {
      return answerFailure(error);
    } finally {
      isDispatching = false;
    }
  };
  const start = (isRetry: boolean): Promise<Result> => {
    // Clears the running delivery before its result reaches the caller, who may therefore retry as
    // soon as the admission is known.
    const result = deliver().finally(() => {
      running = null;
    });
    running = { isRetry, result };
    return result;
  };
  const deliverAgain = async (): Promise<Result> => {
    if (isSettled) throw new Error("Prepared request is already settled");
    if (running?.isRetry) return running.result;
    if (running || !isRetryable) throw new Error("Prepared request is not eligible for retry");
    // Each retryable failure allows one more delivery; only another such failure sets this again.
    isRetryable = false;
    return start(true);
  };

  // Registering throws for an identity that is already active, and then nothing is sent.
  unregister = scope.register(identity, fingerprint, detach);
  start(false).then(admission.resolve, admission.reject);
  return {
    identity,
    requestId,
    admission: admission.promise,
    settled: settled.promise,
    retry:
      retry.kind === "stable-id"
        ? { kind: "enabled", dispatch: deliverAgain }
        : { kind: "disabled" },
    detach,
  };
}

function classifySafely(classify: RequestPolicy["classifyFailure"], error: unknown): FailureClass {
  try {
    return classify(error);
  } catch {
    // The caller still gets the error of the delivery, not the one from the classifier.
    return { kind: "unexpected" };
  }
}

export interface PreparedRequestClientOptions<
  Input,
  Admission,
  Refusal,
  Outcome,
> extends RequestPolicy {
  prepareIdentity(input: Input): RequestIdentity;
  fingerprint(identity: RequestIdentity, input: Input): string;
  dispatchRequest(
    identity: RequestIdentity,
    input: Input,
    signal: AbortSignal,
  ): Promise<DispatchAnswer<Admission, Refusal, Outcome>>;
}

/** Makes requests of one sort. What the caller does to its input afterwards does not reach them. */
export function createPreparedRequestClient<Input, Admission, Refusal, Outcome>({
  prepareIdentity,
  fingerprint,
  dispatchRequest,
  ...policy
}: PreparedRequestClientOptions<Input, Admission, Refusal, Outcome>) {
  return {
    request(given: Input): PreparedRequest<Admission, Refusal, Outcome> {
      // The copy also serves every retry, so content and fingerprint stay in step. Input that
      // can't be cloned, such as a function, throws here before a request exists.
      const input = structuredClone(given);
      const identity = prepareIdentity(input);
      return createPreparedRequest({
        ...policy,
        identity,
        fingerprint: fingerprint(identity, input),
        dispatch: (sent, signal) => dispatchRequest(sent, input, signal),
      });
    },
  };
}
