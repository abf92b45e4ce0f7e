import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import { TimeLimitError } from "#host/base/time-limit.ts";

type Status =
  | "idle"
  | "superseding"
  | "binding"
  | "awaitingCallback"
  | "exchanging"
  | "connected"
  | "failed"
  | "timedOut";

type Step =
  | "CONNECT"
  | "SOCKETS_CLOSED"
  | "BINDS_SETTLED"
  | "AUTHORIZED_SILENTLY"
  | "CALLBACK"
  | "TIMEOUT"
  | "EXCHANGE_OK"
  | "EXCHANGE_FAILED";

const observer = createTransitionTraceObserver<Status, Step, never>("mcp_oauth");

/** Writes the steps of one sign-in to the transition trace, beside those of the state machines. */
export class SignInTrace {
  #status: Status;

  /** `superseded` is the sign-in from which this one takes the callback port. */
  constructor(superseded?: SignInTrace) {
    this.#status = superseded?.status ?? "idle";
    this.step("CONNECT", superseded ? "superseding" : "binding");
  }

  get status(): Status {
    return this.#status;
  }

  step(event: Step, state: Status): void {
    observer.onTransitionApplied?.({ previous: this.#status, event, state, commands: [] });
    this.#status = state;
  }

  fail(error: unknown): void {
    if (error instanceof TimeLimitError) this.step("TIMEOUT", "timedOut");
    else if (this.#status === "binding") this.step("BINDS_SETTLED", "failed");
    else if (this.#status !== "failed") this.step("EXCHANGE_FAILED", "failed");
  }

  ignore(event: Step, reason: string): void {
    observer.onEventIgnored?.({ state: this.#status, event, reason });
  }
}
