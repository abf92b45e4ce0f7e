/** Names one operation of one entity, so that later events find the call that caused them. */
export interface InvocationRef {
  kind: string;
  entityKey: string | number;
  operationId: string;
}

/** Makes fresh identities; the argument tells what they are for. */
export interface IdSource {
  next(kind: string): string;
}

export const defaultIdSource: IdSource = {
  next: (kind) => `${kind}:${globalThis.crypto.randomUUID()}`,
};

export function createInvocationRef<Kind extends string, Key extends string | number>(
  kind: Kind,
  entityKey: Key,
  ids: IdSource,
): InvocationRef & { kind: Kind; entityKey: Key } {
  const operationId = ids.next(kind);
  if (operationId === "") throw new Error("IdSource returned an empty operation identity");
  return { kind, entityKey, operationId };
}

export function isSameInvocationRef(a: InvocationRef, b: InvocationRef): boolean {
  return a.kind === b.kind && a.entityKey === b.entityKey && a.operationId === b.operationId;
}

export function isInvocationRef(value: unknown): value is InvocationRef {
  if (typeof value !== "object" || value === null) return false;
  const { kind, entityKey, operationId } = value as Record<string, unknown>;
  return (
    typeof kind === "string" &&
    (typeof entityKey === "string" || typeof entityKey === "number") &&
    typeof operationId === "string" &&
    operationId !== ""
  );
}

// Length prefixes keep the keys unambiguous whatever characters the fields hold.
const prefixed = (text: string): string => `${text.length}:${text}`;

export function invocationEntityKey(kind: string, entityKey: string | number): string {
  return prefixed(kind) + prefixed(`${typeof entityKey}:${entityKey}`);
}

export function invocationRefKey(ref: InvocationRef): string {
  return invocationEntityKey(ref.kind, ref.entityKey) + prefixed(ref.operationId);
}
