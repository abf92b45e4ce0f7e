import { addExtension, Packr } from "msgpackr";

// Structured data, as the page knows it from its own messages: dates stay dates, bytes stay bytes,
// and an absent value differs from null.
const packr = new Packr({ structuredClone: true });

/** The bytes of one value, for the other side of the bridge. */
export function encodeValue(value: unknown): Uint8Array {
  const bytes = packr.pack(value);
  return hasByteOrderMark(bytes) ? packr.pack(protectMarks(value, new Map())) : bytes;
}

export function decodeValue(bytes: Uint8Array): unknown {
  return packr.unpack(bytes);
}

/** A text that begins with a byte-order mark, which the library's own text decoder would drop. */
class MarkedText {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

addExtension({
  Class: MarkedText,
  type: 1,
  write: ({ text }: MarkedText) => ` ${text}`,
  read: (text: string) => text.slice(1),
});

function hasByteOrderMark(bytes: Uint8Array): boolean {
  for (let at = bytes.indexOf(0xef); at !== -1; at = bytes.indexOf(0xef, at + 1))
    if (bytes[at + 1] === 0xbb && bytes[at + 2] === 0xbf) return true;
  return false;
}

function protectMarks(value: unknown, copies: Map<object, object>): unknown {
  if (typeof value === "string") return value.startsWith("\uFEFF") ? new MarkedText(value) : value;
  if (typeof value !== "object" || value === null) return value;
  if (!Array.isArray(value) && Object.getPrototypeOf(value) !== Object.prototype) return value;
  const known = copies.get(value);
  if (known) return known;
  const copy = Array.isArray(value) ? [...value] : { ...value };
  copies.set(value, copy);
  for (const [key, item] of Object.entries(value))
    Reflect.set(copy, key, protectMarks(item, copies));
  return copy;
}
