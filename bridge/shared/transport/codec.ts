import { Packr } from "msgpackr";

// Structured data, as the page knows it from its own messages: dates stay dates, bytes stay bytes,
// and an absent value differs from null.
const packr = new Packr({ structuredClone: true });

/** The bytes of one value, for the other side of the bridge. */
export function encodeValue(value: unknown): Uint8Array {
  return packr.pack(value);
}

export function decodeValue(bytes: Uint8Array): unknown {
  return packr.unpack(bytes);
}
