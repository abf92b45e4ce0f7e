/*
 * Keeps track of the requests that one window session still waits for and refuses a request id
 * that is already in use. `prepareRequestIdentity` makes a frozen identity tied to a session, and
 * `register` takes it only in the scope of that same session. Disposing the scope lets go of what
 * is left and closes it for good.
 */
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type { RequestIdentity } from "#bridge/shared/machines/window-machine.ts";

class PreparedRequestIdentityConflictError extends Error {
  override readonly name = "PreparedRequestIdentityConflictError";

  constructor(requestId: string) {
    super(`RequestId ${requestId} was reused with conflicting identity`);
  }
}

interface ActiveRequest {
  identity: RequestIdentity;
  fingerprint: string;
  dispose(): void;
}

/** The requests that one owner is waiting for; they are let go together with it. */
export class PreparedRequestScope {
  /** Stands for the owner, for as long as it lives. */
  readonly windowSessionId: string;
  readonly #active = new Map<string, ActiveRequest>();
  #disposed = false;

  constructor(windowSessionId: string) {
    if (windowSessionId === "")
      throw new Error("PreparedRequestScope requires a window-session identity");
    this.windowSessionId = windowSessionId;
  }

  /** The returned function takes the request out; `dispose` lets go of it when the scope ends. */
  register(identity: RequestIdentity, fingerprint: string, dispose: () => void): () => void {
    const { requestId } = identity;
    if (identity.windowSessionId !== this.windowSessionId)
      throw new Error("Prepared request does not belong to this window-session lifetime");
    // A late request is let go at once, since no later `dispose` would find it, and the caller
    // gets a function that does nothing.
    if (this.#disposed) {
      dispose();
      return () => {};
    }
    const active = this.#active.get(requestId);
    if (active) {
      if (isSameRequest(active, { identity, fingerprint }))
        throw new Error(`RequestId ${requestId} is already active`);
      throw new PreparedRequestIdentityConflictError(requestId);
    }
    const request = { identity, fingerprint, dispose };
    this.#active.set(requestId, request);
    return () => {
      // Compares the entry itself: once the id has been freed and registered anew, an old function
      // called again must not take out the newer request.
      if (this.#active.get(requestId) === request) this.#active.delete(requestId);
    };
  }

  dispose(): void {
    // Set before the loop, so that a request registered by one of the callbacks is let go directly
    // instead of joining the map.
    this.#disposed = true;
    for (const request of this.#active.values()) request.dispose();
    this.#active.clear();
  }

  inspectActiveCount(): number {
    return this.#active.size;
  }
}

/**
 * Leaves out the request id and the window session, which already agree when `register` gets here.
 */
function isSameRequest(
  one: Omit<ActiveRequest, "dispose">,
  other: Omit<ActiveRequest, "dispose">,
): boolean {
  return (
    one.fingerprint === other.fingerprint &&
    one.identity.messageId === other.identity.messageId &&
    one.identity.idempotencyKey === other.identity.idempotencyKey
  );
}

export function prepareRequestIdentity(ids: IdSource, windowSessionId: string): RequestIdentity {
  if (windowSessionId === "")
    throw new Error("A request requires a stable window-session identity");
  return Object.freeze({
    requestId: ids.next("request"),
    messageId: ids.next("request-message"),
    idempotencyKey: ids.next("request-idempotency"),
    windowSessionId,
  });
}
