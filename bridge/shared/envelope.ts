/*
 * Carries the outcome of a request across the bridge as plain data. One side wraps a value with
 * okEnvelope, or a thrown value with errorEnvelope, which reduces it to a record. The other side
 * calls unwrapIpcEnvelope, which returns the value or throws an error rebuilt from that record. A
 * marker tells envelopes from other objects.
 */
import { type ErrorKind, isErrorKind, isVelkrinStudioError, VelkrinStudioError } from "./errors.ts";

const envelopeMarker = "velkrin-studio-ipc-envelope-v1";

/** The form an error takes while it crosses the bridge. */
export interface IpcErrorRecord {
  name?: string;
  message: string;
  kind?: ErrorKind;
  code?: string;
  stack?: string;
}

/** The result of every request. */
export type IpcEnvelope<T = unknown> =
  | { __velkrinStudioIpcEnvelope: typeof envelopeMarker; ok: true; value?: T }
  | { __velkrinStudioIpcEnvelope: typeof envelopeMarker; ok: false; error: IpcErrorRecord };

export function okEnvelope<T>(value: T): IpcEnvelope<T> {
  return { __velkrinStudioIpcEnvelope: envelopeMarker, ok: true, value };
}

export function errorEnvelope(thrown: unknown): IpcEnvelope<never> {
  return {
    __velkrinStudioIpcEnvelope: envelopeMarker,
    ok: false,
    error: toIpcErrorRecord(thrown),
  };
}

/**
 * Looks at the marker and the type of ok alone; whether value or error fits is not checked.
 */
export function isIpcEnvelope(value: unknown): value is IpcEnvelope {
  if (typeof value !== "object" || value === null) return false;
  const candidate = value as Partial<IpcEnvelope>;
  return (
    candidate.__velkrinStudioIpcEnvelope === envelopeMarker && typeof candidate.ok === "boolean"
  );
}

export function toIpcErrorRecord(thrown: unknown): IpcErrorRecord {
  const code = textCodeOf(thrown);
  if (!(thrown instanceof Error)) return { message: String(thrown), ...code };
  const { name, message, stack } = thrown;
  // A cause is not copied, so it stays on this side.
  return {
    name,
    message,
    ...(isVelkrinStudioError(thrown) && { kind: thrown.kind }),
    ...code,
    ...(stack !== undefined && { stack }),
  };
}

function textCodeOf(thrown: unknown): { code?: string } {
  if (typeof thrown !== "object" || thrown === null) return {};
  const { code } = thrown as { code?: unknown };
  // A numeric code is dropped, since the record holds only text.
  return typeof code === "string" ? { code } : {};
}

/** The error that a record describes: with its kind where it has one, else a plain error. */
export function rebuildIpcError(record: IpcErrorRecord): Error {
  const error: Error & { code?: string } = isErrorKind(record.kind)
    ? new VelkrinStudioError(record.message, record.kind)
    : new Error(record.message);
  // Overrides the name that the constructor has set, so an error of a subclass comes back as the
  // base class under its own name.
  if (record.name !== undefined) error.name = record.name;
  if (record.code !== undefined) error.code = record.code;
  // Points to where the error was first thrown, not to this function; undefined if the record has
  // no stack.
  error.stack = record.stack;
  return error;
}

export function unwrapIpcEnvelope<T>(envelope: IpcEnvelope<T>): T {
  if (envelope.ok) return envelope.value as T;
  throw rebuildIpcError(envelope.error);
}
