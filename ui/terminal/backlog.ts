interface Limits {
  lines: number;
  length: number;
}

function countLines(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at !== -1; at = text.indexOf("\n", at + 1)) count++;
  return count;
}

/**
 * Output that waits to be shown. The oldest is skipped once the rest reaches a limit. It stays in
 * the chunks in which it came: one string of megabytes would be copied for every piece.
 */
export class Backlog {
  readonly #limits: Limits;
  #chunks: { text: string; lines: number }[] = [];
  #lines = 0;
  #length = 0;

  constructor(limits: Limits) {
    this.#limits = limits;
  }

  add(text: string): void {
    const lines = countLines(text);
    this.#chunks.push({ text, lines });
    this.#lines += lines;
    this.#length += text.length;
    for (let oldest = this.#chunks[0]; oldest; oldest = this.#chunks[0]) {
      const isNeeded =
        this.#lines - oldest.lines < this.#limits.lines &&
        this.#length - oldest.text.length < this.#limits.length;
      if (isNeeded) return;
      this.#chunks.shift();
      this.#lines -= oldest.lines;
      this.#length -= oldest.text.length;
    }
  }

  /** Removes and returns the oldest output, `length` characters at most. */
  take(length: number): string {
    let piece = "";
    for (let oldest = this.#chunks[0]; oldest && piece.length < length; oldest = this.#chunks[0]) {
      const part = oldest.text.slice(0, length - piece.length);
      const lines = countLines(part);
      piece += part;
      oldest.text = oldest.text.slice(part.length);
      oldest.lines -= lines;
      this.#lines -= lines;
      if (oldest.text === "") this.#chunks.shift();
    }
    this.#length -= piece.length;
    return piece;
  }

  clear(): void {
    this.take(Infinity);
  }
}
