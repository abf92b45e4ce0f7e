import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { InvocationRef } from "#bridge/shared/invocation-ref.ts";
import type { ActorMetadata } from "./definition.ts";

/** Whose operation it is: the window that asked, and the actor as it was then. */
export interface OperationOwner {
  hostId: string;
  machineId: string;
  /** The text of the actor's key. */
  keyId: string;
  actorInstanceId: string;
  actorRevision: number;
  windowSessionId: string;
}

/** An operation as it is asked for, before it has an invocation. */
export interface OperationRequest {
  /** Chosen by whoever asks; the same for every delivery of one request. */
  requestId: string;
  /** Stands for the content of the request. */
  fingerprint: string;
  owner: OperationOwner;
}

export interface OperationIdentity extends OperationRequest {
  invocationRef: InvocationRef;
}

export interface OperationReceipt {
  actor: ActorMetadata;
  acknowledgedAt: number;
}

export interface OperationSettlement<Outcome = unknown> {
  requestId: string;
  invocationRef: InvocationRef;
  outcome: Outcome;
  receipt: OperationReceipt;
}

export interface OperationTicket<Outcome = unknown> {
  readonly requestId: string;
  readonly invocationRef: InvocationRef;
  readonly settled: Promise<OperationSettlement<Outcome>>;
  /** Is notified of the end while it is being published, before whoever awaits `settled`. */
  subscribe(listener: (settlement: OperationSettlement<Outcome>) => void): () => void;
}

/** "coalesced" joins an operation that runs, "replayed" repeats how an earlier one ended. */
export interface OperationAdmission<Outcome = unknown> {
  kind: "fresh" | "coalesced" | "replayed";
  operation: OperationTicket<Outcome>;
}

export type DisposalScope = "actor" | "key" | "machine" | "host" | "window-session";

export class OperationIdentityConflictError extends VelkrinStudioError {
  override readonly name = "OperationIdentityConflictError";
  readonly requestId: string;

  constructor(requestId: string) {
    super(`RequestId ${requestId} was reused with conflicting identity`, ErrorKind.Conflict);
    this.requestId = requestId;
  }
}

export class OperationCapacityError extends VelkrinStudioError {
  override readonly name = "OperationCapacityError";

  constructor() {
    super("Authoritative operation capacity is exhausted", ErrorKind.RateLimited);
  }
}
