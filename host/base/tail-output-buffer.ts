/*
 * Holds the end of a long output in limited memory and turns it into text. Pieces go round a ring,
 * and a running total of bytes tells whether some were lost. Reading puts the ring in order, drops
 * a character cut at its start, and decodes lines that are no UTF-8 through decodeText.
 */
import { decodeText } from "./text-encoding.ts";

const defaultMaxOutputBytes = 256_000;

const truncationMarker = "[... earlier output truncated ...]";

/** Keeps the last `maxBytes` bytes of a stream in a ring. */
export class TailOutputBuffer {
  readonly #maxBytes: number;
  #ring: Buffer | null = null;
  #position = 0;
  #appendedBytes = 0;

  constructor(maxBytes = defaultMaxOutputBytes) {
    if (!Number.isInteger(maxBytes) || maxBytes < 0)
      throw new RangeError("maxBytes must be a non-negative integer");
    this.#maxBytes = maxBytes;
  }

  get byteLength(): number {
    return Math.min(this.#appendedBytes, this.#maxBytes);
  }

  get wasTruncated(): boolean {
    return this.#appendedBytes > this.#maxBytes;
  }

  append(piece: string | Uint8Array): void {
    const bytes = typeof piece === "string" ? Buffer.from(piece) : piece;
    this.#appendedBytes += bytes.length;
    const kept = bytes.subarray(Math.max(0, bytes.length - this.#maxBytes));
    // With a limit of 0 nothing is kept, so this also prevents the remainder by zero below, which
    // would make the position NaN.
    if (kept.length === 0) return;
    this.#ring ??= Buffer.allocUnsafe(this.#maxBytes);
    const untilEnd = this.#maxBytes - this.#position;
    // With a limit of 5, a position of 3 and 4 bytes, two go to places 3 and 4, two to 0 and 1,
    // and the position becomes 2.
    this.#ring.set(kept.subarray(0, untilEnd), this.#position);
    this.#ring.set(kept.subarray(untilEnd), 0);
    this.#position = (this.#position + kept.length) % this.#maxBytes;
  }

  clear(): void {
    this.#ring = null;
    this.#position = 0;
    this.#appendedBytes = 0;
  }

  toString(): string {
    if (!this.#ring) return this.wasTruncated ? truncationMarker : "";
    // Until the ring is full, the position equals the length, so this part is empty and the unset
    // memory behind it is never read.
    const older = this.#ring.subarray(this.#position, this.byteLength);
    const bytes = Buffer.concat([older, this.#ring.subarray(0, this.#position)]);
    if (!this.wasTruncated) return decodeOutput(bytes);
    const firstCharacter = bytes.findIndex((byte) => !isUtf8Continuation(byte));
    return `${truncationMarker}\n${firstCharacter < 0 ? "" : decodeOutput(bytes.subarray(firstCharacter))}`;
  }
}

/** Programs such as "grep" pass on the lines of files in an old encoding, among their own ones. */
function decodeOutput(bytes: Buffer): string {
  const text = bytes.toString();
  if (!text.includes("\ufffd")) return text;
  const lines = text.split("\n");
  // A few bytes of Japanese may be a letter in UTF-8, too. A line with more letters was only cut within one.
  const isOld = (line: string) => {
    const unread = line.split("\ufffd").length - 1;
    return unread > line.replaceAll(/[\p{ASCII}\ufffd]/gu, "").length;
  };
  // In latin1 each byte is one character, so the lines keep their bytes and have the same indexes
  // as those in UTF-8.
  const oldLines = bytes
    .toString("latin1")
    .split("\n")
    .filter((_, index) => isOld(lines[index]!));
  // The old lines are decoded together, so that one guess of the encoding rests on all of them.
  const decoded = decodeText(Buffer.from(oldLines.join("\n"), "latin1"))?.text ?? "";
  const next = decoded.split("\n").values();
  return lines.map((line) => (isOld(line) && next.next().value) || line).join("\n");
}

export function isUtf8Continuation(byte: number): boolean {
  return (byte & 0b1100_0000) === 0b1000_0000;
}
