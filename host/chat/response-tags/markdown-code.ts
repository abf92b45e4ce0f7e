/** Marks of code and line ends. The last one of a piece may go on in the next. */
const signs = /`+|~{3,}|\n/g;
const unfinishedMark = /(?:`+|~+)$/;
/** Quotes and the marks of a list may stand before a code block. */
const blockPrefix = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)*$/;
const closingLine = /^[\s>]*(`{3,}|~{3,})\s*$/;
/** Enough to tell those; some lines are long. */
const lineStartLength = 200;

interface Code {
  mark: string;
  isBlock: boolean;
  /** Still on the line of the mark: the same mark again makes it inline code. */
  isOpeningLine: boolean;
}

/**
 * Tells whether a text that is still growing stands inside Markdown code. Inline code ends with its
 * line, since a single mark is more often a slip than the begin of code over several lines.
 */
export class MarkdownCode {
  #unfinished = "";
  /** The beginning of the current line. */
  #line = "";
  #code: Code | undefined;

  read(text: string): void {
    const all = this.#unfinished + text;
    this.#unfinished = unfinishedMark.exec(all)?.[0] ?? "";
    this.#readWhole(all, all.length - this.#unfinished.length);
  }

  /** Whether what comes next is code; that must not be one more mark. */
  get isOpen(): boolean {
    const { length } = this.#unfinished;
    this.#readWhole(`${this.#unfinished}<`, length);
    this.#unfinished = "";
    return this.#code !== undefined;
  }

  #readWhole(text: string, end: number): void {
    let position = 0;
    for (const { 0: sign, index } of text.slice(0, end).matchAll(signs)) {
      this.#extendLine(text.slice(position, index));
      position = index + sign.length;
      if (sign === "\n") this.#endLine();
      else {
        this.#readMark(sign, text[position]);
        this.#extendLine(sign);
      }
    }
    this.#extendLine(text.slice(position, end));
  }

  #readMark(mark: string, next = ""): void {
    if (this.#code) {
      if (this.#code.isOpeningLine && mark === this.#code.mark) this.#code = undefined;
    } else if (mark.length >= 3 && blockPrefix.test(this.#line)) {
      this.#code = { mark, isBlock: true, isOpeningLine: true };
    } else if (mark.startsWith("`") && !/\w$/.test(this.#line) && /\S/.test(next)) {
      this.#code = { mark, isBlock: false, isOpeningLine: true };
    }
  }

  #endLine(): void {
    if (this.#code) {
      const closing = closingLine.exec(this.#line)?.[1];
      const isClosed = !this.#code.isOpeningLine && closing?.startsWith(this.#code.mark);
      if (!this.#code.isBlock || isClosed) this.#code = undefined;
      else this.#code.isOpeningLine = false;
    }
    this.#line = "";
  }

  #extendLine(text: string): void {
    this.#line += text;
    if (this.#line.length > lineStartLength) this.#line = `x${this.#line.slice(-1)}`;
  }
}
