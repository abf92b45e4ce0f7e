/** The kind of a failure; it crosses the bridge and decides whether the failure is reported. */
export const ErrorKind = {
  Validation: "validation",
  NotFound: "not_found",
  Auth: "auth",
  Precondition: "precondition",
  Conflict: "conflict",
  UserCancelled: "user_cancelled",
  RateLimited: "rate_limited",
  External: "external",
  Internal: "internal",
  Unknown: "unknown",
} as const;
export type ErrorKind = (typeof ErrorKind)[keyof typeof ErrorKind];

const errorKinds: ReadonlySet<unknown> = new Set(Object.values(ErrorKind));
const reportedKinds: ReadonlySet<ErrorKind> = new Set([
  ErrorKind.External,
  ErrorKind.Internal,
  ErrorKind.Unknown,
]);

export function isErrorKind(value: unknown): value is ErrorKind {
  return errorKinds.has(value);
}

/** True for failures that users and the outside world cause in the normal course of work. */
export function isExpectedErrorKind(kind: ErrorKind): boolean {
  return !reportedKinds.has(kind);
}

/** The system's error: every subsystem throws it, or a subclass of it. */
export class VelkrinStudioError extends Error {
  readonly kind: ErrorKind;
  code?: string;

  constructor(message: string, kind: ErrorKind, options?: { cause?: unknown }) {
    super(message, options);
    this.name = "VelkrinStudioError";
    this.kind = kind;
  }
}

const errorOfKind = (kind: ErrorKind) => (message: string, cause?: unknown) =>
  new VelkrinStudioError(message, kind, cause === undefined ? undefined : { cause });

export const authError = errorOfKind(ErrorKind.Auth);
export const conflictError = errorOfKind(ErrorKind.Conflict);
export const externalError = errorOfKind(ErrorKind.External);
export const notFoundError = errorOfKind(ErrorKind.NotFound);
export const preconditionError = errorOfKind(ErrorKind.Precondition);
export const validationError = errorOfKind(ErrorKind.Validation);

export function isVelkrinStudioError(value: unknown): value is VelkrinStudioError {
  return value instanceof VelkrinStudioError;
}

export const isConflict = (value: unknown): boolean =>
  isVelkrinStudioError(value) && value.kind === ErrorKind.Conflict;

/** What people read of any thrown value. */
export function errorMessage(thrown: unknown): string {
  return thrown instanceof Error ? thrown.message : String(thrown);
}
