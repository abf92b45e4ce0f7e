import { canonicalSerialize } from "./canonical-serialize.ts";
import type { RemoteDispatchEnvelope } from "./records.ts";

/** Gives 64 lowercase hexadecimal digits; passed in, since only the host has one that answers at once. */
export type Sha256 = (bytes: Uint8Array) => string;

/** Names one actor for people and for stores: the machine's id and the text form of the key. */
export function domainAddress(machineId: string, keyText: string): string {
  return `${machineId}\u0000${keyText}`;
}

/**
 * Tells a repeated dispatch from another one that reuses its message id. Key and intent are given
 * as the machine's codecs understood them, so that spelling makes no difference.
 */
export function dispatchFingerprint(
  sha256: Sha256,
  envelope: RemoteDispatchEnvelope,
  encodedKey: unknown,
  intent: unknown,
): string {
  return sha256(
    canonicalSerialize([
      envelope.protocolVersion,
      envelope.machineId,
      encodedKey,
      intent,
      envelope.expectedActorInstanceId,
      envelope.expectedRevision,
      envelope.correlationId,
      envelope.causationId,
    ]),
  );
}
