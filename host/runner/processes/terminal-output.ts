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
        if (character === "[") this.#state = "control-sequence";
        else this.#state = character === "]" ? "command" : "text";
        return character < "@" || character > "_";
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

export function stripAnsiSequences(text: string): string {
  return text
    .replace(/\x1b\][^\x07]*(?:\x07|\x1b\\)/g, "")
    .replace(/(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]/g, "")
    .replace(/\x1b[@-Z\\-_]/g, "");
}

/** The plain lines that a terminal would show. Of a redrawn line, by default, the last frame. */
export function cleanTerminalOutput(
  text: string,
  { preserveCarriageReturnFrames = false } = {},
): string {
  const lines: string[] = [];
  let line: string[] = [];
  for (const character of stripAnsiSequences(text).replaceAll("\r\n", "\n")) {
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
