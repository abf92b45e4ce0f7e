/** How a text file stores its characters. No text begins with a byte-order mark: the file keeps it. */
export type TextEncoding = "utf-8" | "utf-16le" | "utf-16be" | "windows-1252";

const byteOrderMark = "\uFEFF";
// oxlint-disable-next-line no-control-regex
const controlCharacter = /[\0-\x08\x0e-\x1a\x1c-\x1f]/;
/** Places that Windows-1252 leaves empty. */
const unassigned = /[\x81\x8d\x8f\x90\x9d]/;

/** The encodings that a text may be in, by its first bytes. Only UTF-16 has to say what it is. */
export function possibleEncodings([first, second]: Uint8Array): TextEncoding[] {
  if (first === 0xff && second === 0xfe) return ["utf-16le"];
  return first === 0xfe && second === 0xff ? ["utf-16be"] : ["utf-8", "windows-1252"];
}

/** Decodes a text piece by piece, and throws for what is none in this encoding. */
export class StrictDecoder {
  readonly #encoding: TextEncoding;
  readonly #decoder: TextDecoder;

  constructor(encoding: TextEncoding) {
    this.#encoding = encoding;
    this.#decoder = new TextDecoder(encoding, { fatal: true });
  }

  decode(bytes: Uint8Array): string {
    const text = this.#decoder.decode(bytes, { stream: true });
    // Any bytes are characters of Windows-1252, also those of a picture.
    const isBinary =
      text.includes("\0") ||
      (this.#encoding === "windows-1252" && (controlCharacter.test(text) || unassigned.test(text)));
    if (isBinary) throw new TypeError("The data is no text");
    return text;
  }

  /** Throws for a text that ends within a character. */
  end(): string {
    return this.#decoder.decode();
  }
}

/**
 * Returns null for what is no text. What is not in UTF-8 is mostly from a program that saves in
 * Windows-1252, as Excel and many banks do with CSV.
 */
export function decodeText(bytes: Uint8Array): { text: string; encoding: TextEncoding } | null {
  for (const encoding of possibleEncodings(bytes))
    try {
      const decoder = new StrictDecoder(encoding);
      return { text: decoder.decode(bytes) + decoder.end(), encoding };
    } catch {
      // The next one may fit.
    }
  return null;
}

/** The bytes of Windows-1252 that are not those of the character's own code. */
const windowsBytes = new Map(
  Array.from({ length: 32 }, (_, index) => 0x80 + index).map((byte) => [
    new TextDecoder("windows-1252").decode(Uint8Array.of(byte)),
    byte,
  ]),
);

function toWindowsBytes(text: string): Buffer | null {
  const bytes = Buffer.alloc(text.length);
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    const byte =
      code < 0x80 || (code > 0x9f && code < 0x100) ? code : windowsBytes.get(text[index]!);
    if (byte === undefined) return null;
    bytes[index] = byte;
  }
  return bytes;
}

const hasMark = (bytes: Uint8Array) => Buffer.from(byteOrderMark).equals(bytes.subarray(0, 3));

/** Encodes a text as the file that it replaces, so that the programs that read that go on doing so. */
export function encodeLike(previous: Uint8Array, text: string): Uint8Array {
  const encoding = decodeText(previous)?.encoding ?? "utf-8";
  const marked = text.startsWith(byteOrderMark) ? text : byteOrderMark + text;
  if (encoding === "utf-8") return Buffer.from(hasMark(previous) ? marked : text);
  // A program that expects the old encoding sees by the mark that it is another one now.
  if (encoding === "windows-1252") return toWindowsBytes(text) ?? Buffer.from(marked);
  const bytes = Buffer.from(marked, "utf16le");
  return encoding === "utf-16be" ? bytes.swap16() : bytes;
}
