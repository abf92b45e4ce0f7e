import { scrollbackLines } from "#bridge/shared/terminal-scrollback.ts";
import { isUtf8Continuation } from "#host/base/tail-output-buffer.ts";

const maxBytes = 2 * 1024 * 1024;

/** The switches of a terminal that are on at the start: wrapping, and a visible cursor. */
const modesOnAtStart = new Set(["7", "25"]);

/** The end of a terminal's output, for a window that attaches later. */
export class Scrollback {
  #text = "";
  /** Switched in the output that was dropped, as by a program that has taken the whole screen. */
  readonly #modes = new Map<string, "h" | "l">();

  append(piece: string): void {
    this.#text += piece;
    // Trimming reads the whole text, so it waits until there is much to drop.
    if (this.#text.length > 2 * maxBytes) this.#trim();
  }

  toString(): string {
    this.#trim();
    const modes = Array.from(this.#modes, ([mode, state]) => `\u001B[?${mode}${state}`);
    return modes.join("") + this.#text;
  }

  #trim(): void {
    const kept = trimScrollback(this.#text);
    const dropped = this.#text.slice(0, this.#text.length - kept.length);
    this.#text = kept;
    // oxlint-disable-next-line no-control-regex
    for (const [, modes = "", state] of dropped.matchAll(/\u001B\[\?([\d;]+)([hl])/g)) {
      for (const mode of modes.split(";")) {
        this.#modes.delete(mode);
        if ((state === "h") !== modesOnAtStart.has(mode)) this.#modes.set(mode, state as "h" | "l");
      }
    }
  }
}

function trimScrollback(text: string): string {
  const lines = lastLines(text, scrollbackLines).slice(-maxBytes - 1);
  if (Buffer.byteLength(lines) <= maxBytes) return lines;
  const bytes = Buffer.from(lines).subarray(-maxBytes);
  const firstCharacter = bytes.findIndex((byte) => !isUtf8Continuation(byte));
  return bytes.toString("utf8", firstCharacter);
}

/** The end of a text with at most `count` lines; what follows the last line break is one too. */
function lastLines(text: string, count: number): string {
  let lineEnd = text.length;
  for (let lines = 0; lines < count; lines++) {
    lineEnd = lineEnd > 0 ? text.lastIndexOf("\n", lineEnd - 1) : -1;
    if (lineEnd < 0) return text;
  }
  return text.slice(lineEnd + 1);
}
