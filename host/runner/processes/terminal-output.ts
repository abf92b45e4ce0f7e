/* oxlint-disable no-control-regex -- control characters are what this file is about */

const escape = "\x1b";
const controlSequenceIntroducer = "\x9b";

/** An operating-system command that never ends must not swallow all later output. */
const maxCommandLength = 8_192;

type State = "text" | "escape" | "control-sequence" | "command" | "command-escape";

/** Removes escape sequences from a stream, also those that are split between two pieces. */
export class AnsiEscapeStripper {
  #state: State = "text";
  #commandLength = 0;

  write(piece: string): string {
    if (this.#state === "text" && !/[\x1b\x9b]/.test(piece)) return piece;
    let text = "";
    for (const character of piece) if (this.#isKept(character)) text += character;
    return text;
  }

  #isKept(character: string): boolean {
    switch (this.#state) {
      case "text":
        if (character === escape) this.#state = "escape";
        if (character === controlSequenceIntroducer) this.#state = "control-sequence";
        return this.#state === "text";
      case "escape":
        this.#commandLength = 0;
        // Some are longer, as the choice of a character set.
        if (character === escape || /[ -/]/.test(character)) return false;
        if (character === "[") this.#state = "control-sequence";
        else this.#state = /[\]PX^_]/.test(character) ? "command" : "text";
        return !/[0-~]/.test(character);
      case "control-sequence":
        if (character >= "@" && character <= "~") this.#state = "text";
        return false;
      default: {
        const terminator = this.#state === "command" ? "\x07" : "\\";
        const isTooLong = ++this.#commandLength >= maxCommandLength;
        if (character === terminator || character === "\n" || isTooLong) this.#state = "text";
        else this.#state = character === escape ? "command-escape" : "command";
        return false;
      }
    }
  }
}

export const stripAnsiSequences = (text: string): string => new AnsiEscapeStripper().write(text);

/** The plain lines that a terminal would show. Of a redrawn line, by default, the last frame. */
export function cleanTerminalOutput(
  text: string,
  { preserveCarriageReturnFrames = false } = {},
): string {
  const lines: string[] = [];
  let line: string[] = [];
  // A terminal adds a carriage return, also to the one that a program has printed.
  for (const character of stripAnsiSequences(text).replace(/\r+\n/g, "\n")) {
    if (character === "\n" || character === "\r") {
      if (character === "\n" || (preserveCarriageReturnFrames && line.length > 0))
        lines.push(line.join(""));
      line = [];
    } else if (character === "\b") {
      line.pop();
    } else if (!/[\x00-\x08\x0a-\x1f\x7f-\x9f]/.test(character)) {
      line.push(character);
    }
  }
  if (line.length > 0) lines.push(line.join(""));
  return lines.join("\n");
}
