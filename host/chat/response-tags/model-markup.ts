import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { escapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { MODEL_TAGS } from "#bridge/shared/response-tags/model-tags.ts";
import type { ResponseTagKind } from "#bridge/shared/response-tags/vocabulary.ts";
import { continuationStart, joinContinuation, joinProse } from "./continuation.ts";
import { MarkdownCode } from "./markdown-code.ts";
import { type OpeningTag, readOpeningTag } from "./opening-tag.ts";

interface Target {
  append(text: string): void;
  /** Puts a text in place of the last `length` code units. */
  replaceEnd(length: number, text: string): void;
}

interface MarkupOptions {
  readOnly?: string;
  isReview?: boolean;
}

/** A tag that can't be carried out, as the model wrote it. */
export interface UnreadTag {
  text: string;
  problem: string;
}

/** An element whose closing tag has not arrived. */
interface OpenElement {
  name: string;
  /** The text of the element is code, which quotes no tags of ours as they are. */
  isCode: boolean;
  /** Its rest stands in a code block, whose end is also its own. */
  isFenced?: boolean;
  /** All of it that has been written. */
  written: string;
}

const finding = "<velkrin-studio-security-finding";
const landmark = /<\/?(?:think(?:ing)?>|velkrin-studio-)/i;
const endOfThought = /<\/think(?:ing)?>/i;
const orphanedEnd = /^<\/velkrin-studio-[a-z-]*\s*>/i;
const slippedEnd =
  /<\/velkrin-studio(?:-[a-z-]*)?\s*>|<velkrin-studio-(?:write|search-replace)\s/gi;
const slippedEndInFence = new RegExp(`${slippedEnd.source}|\`{3}(?=[^\\S\\n]*\\n)`, "gi");
/** What may become a tag when more arrives. */
const undecidedEnd = /<\/?[a-z-]*\s*$/i;
const undecidedEndInFence = /(?:<\/?[a-z-]*|`{1,3})\s*$/i;
/** A longer one has no end. */
const maxTagLength = 20_000;

/** Models imitate these from their history. They report what happened, so nothing is lost. */
const imitatedReports = new Set([
  "mcp-tool-result",
  "output",
  "compaction",
  "step-limit",
  "test-assertions",
]);

/**
 * Brings the text of a model into the form in which answers are stored. Models write tags in many
 * ways, think aloud in tags, quote tags in code and imitate those of the host; behind this class
 * every tag has one form and means what it says. Pieces may end anywhere.
 */
export class ModelMarkup {
  /** To be asked for again. */
  unread: UnreadTag[] = [];
  readonly #target: Target;
  readonly #readOnly: string | undefined;
  readonly #isReview: boolean;
  /** What has arrived and is not written yet, because more may decide what it is. */
  #held = "";
  /** Goes to the target at once: each piece costs every window a message. */
  #unsent = "";
  #element: OpenElement | undefined;
  #isCutInTag = false;
  #isResumed = false;
  #isThought = false;
  #code = new MarkdownCode();
  /** Since the last interruption. */
  #written = "";
  /** What was written before the last pause, for a continuation. */
  #cut: { written: string; code: MarkdownCode } | undefined;

  /**
   * `readOnly` says what keeps the answer from changing the app, such as "this mode". In a security review,
   * findings in a code block are no examples.
   */
  constructor(target: Target, { readOnly, isReview = false }: MarkupOptions = {}) {
    this.#target = target;
    this.#readOnly = readOnly;
    this.#isReview = isReview;
  }

  /** The text ends inside a tag or an element, and would have to go on. */
  get isCut(): boolean {
    return this.#element !== undefined || this.#isCutInTag;
  }

  write(piece: string): void {
    this.#isCutInTag = false;
    this.#held += piece;
    this.#read(false);
    this.#send();
  }

  /** The text ends here for now. An element may stay open, for a continuation. */
  pause(): void {
    this.#read(true);
    if (this.#isThought) this.#put("</think>");
    this.#isThought = false;
    if (this.#written !== "") this.#cut = { written: this.#written, code: this.#code };
    this.#code = new MarkdownCode();
    this.#written = "";
    this.#send();
  }

  /** Something else follows, which must not land inside an element. */
  interrupt(): void {
    this.pause();
    this.#cut = undefined;
    if (!this.#element) return;
    const { name, written } = this.#element;
    this.#element = undefined;
    this.#replaceEnd(written.length, this.#report(written, `${name} was never closed`));
    this.#send();
  }

  /** What is written next was asked for as the rest of what was written last. */
  resume(): void {
    this.#isResumed = true;
    this.#held = "";
  }

  #read(isWhole: boolean): void {
    const start = continuationStart[this.#element ? "ofElement" : "ofProse"];
    if (this.#isResumed && !isWhole && this.#held.length < start) return;
    // The model may think first.
    if (this.#isResumed && this.#held !== "") this.#join();
    const readNext = () => {
      if (this.#element) return this.#readElement(this.#element, isWhole);
      return this.#isThought ? this.#readThought() : this.#readProse(isWhole);
    };
    while (this.#held !== "" && readNext());
    if (isWhole && !this.#element) this.#take(this.#held.length, escapeVelkrinTags);
  }

  #join(): void {
    this.#isResumed = false;
    if (!this.#element) {
      if (!this.#cut) return;
      const { written, code } = this.#cut;
      this.#code = code;
      this.#held = joinProse(written, this.#held, code.isOpen);
      return;
    }
    const { written } = this.#element;
    const { kept, text, isFenced } = joinContinuation(written, this.#held);
    this.#held = text;
    this.#element.isFenced = isFenced;
    if (kept === written.length) return;
    this.#replaceEnd(written.length - kept, "");
    this.#element.written = written.slice(0, kept);
    if (kept === 0) this.#element = undefined;
  }

  // Each of these returns whether it can go on with what is held.

  #readProse(isWhole: boolean): boolean {
    const mark = landmark.exec(this.#held);
    this.#take(mark?.index ?? startOfUndecided(this.#held));
    if (!mark) {
      this.#isCutInTag =
        isWhole &&
        // By itself, "<" is the sign.
        this.#held.length > 1 &&
        !this.#code.isOpen &&
        "<velkrin-studio-".startsWith(this.#held);
      return this.#isCutInTag && this.#skip(this.#held.length);
    }
    if (this.#code.isOpen) {
      const isFinding = this.#isReview && finding.startsWith(this.#held.slice(0, finding.length));
      if (!isFinding) return this.#take(mark[0].length, escapeVelkrinTags);
      if (this.#held.length < finding.length && !isWhole) return false;
    }
    if (endOfThought.test(mark[0])) return this.#readLateEndOfThought(mark[0], isWhole);
    if (mark[0].startsWith("</")) return this.#skip(orphanedEnd.exec(this.#held)?.[0].length ?? 0);
    if (mark[0].endsWith("-")) return this.#readTag(isWhole);
    this.#skip(mark[0].length);
    this.#put("<think>");
    this.#isThought = true;
    return true;
  }

  /** Some servers leave out the beginning of the thoughts that an answer starts with. */
  #readLateEndOfThought(mark: string, isWhole: boolean): boolean {
    const next = this.#held[mark.length];
    if (next === undefined && !isWhole) return false;
    const isAlone = /(^|\n)\s*$/.test(this.#written) || next === undefined || next === "\n";
    if (!isAlone) return this.#take(mark.length, escapeVelkrinTags);
    this.#skip(mark.length);
    const thought = this.#written;
    this.#written = "";
    if (thought.trim() !== "")
      this.#replaceEnd(thought.length, `<think>${escapeVelkrinTags(thought)}</think>`);
    return true;
  }

  #readThought(): boolean {
    const end = endOfThought.exec(this.#held);
    this.#take(end?.index ?? startOfUndecided(this.#held), escapeVelkrinTags);
    if (!end) return false;
    this.#skip(end[0].length);
    this.#put("</think>");
    this.#isThought = false;
    return true;
  }

  #readElement(element: OpenElement, isWhole: boolean): boolean {
    const own = new RegExp(`</${element.name}\\s*>`, "i").exec(this.#held);
    const slip = element.isCode ? this.#findSlip(element, isWhole) : undefined;
    const end = slip && slip.index < (own?.index ?? Infinity) ? slip : own;
    const undecided = element.isFenced ? undecidedEndInFence : undecidedEnd;
    this.#take(end?.index ?? startOfUndecided(this.#held, undecided));
    if (!end) return false;
    // The opening tag of the next element stays.
    if (!/^<\w/.test(end[0])) this.#skip(end[0].length);
    this.#put(`</${element.name}>`);
    this.#element = undefined;
    return true;
  }

  /** Models close a file with the name of another tag, or forget to before they begin the next. */
  #findSlip({ written, isFenced }: OpenElement, isWhole: boolean): RegExpExecArray | undefined {
    // Most answers end without a line break.
    const text = isWhole ? `${this.#held}\n` : this.#held;
    for (const slip of text.matchAll(isFenced ? slippedEndInFence : slippedEnd)) {
      const before = written.slice(-200) + this.#held.slice(0, slip.index);
      if (/(^|\n)[ \t]*$/.test(before)) return slip;
    }
    return undefined;
  }

  #readTag(isWhole: boolean): boolean {
    const tag = readOpeningTag(this.#held, 0, isWhole);
    if (!tag && !isWhole && this.#held.length < maxTagLength) return false;
    if (!tag && isWhole && !this.#held.includes("\n")) {
      this.#isCutInTag = true;
      return this.#skip(this.#held.length);
    }
    if (!tag) return this.#mention();
    const problem = this.#problemOf(tag);
    if (problem !== undefined) return this.#readUnreadable(tag, problem, isWhole);

    const name = `velkrin-studio-${tag.kind}`;
    this.#skip(tag.end);
    if (MODEL_TAGS[tag.kind as ResponseTagKind]?.body === "none")
      return this.#put(`<${name}${formatAttributes(tag)}></${name}>`);
    this.#element = { name, isCode: isCodeFile(tag), written: "" };
    return this.#put(`<${name}${formatAttributes(tag)}>`);
  }

  /** Without a closing tag of its own it is no element: the prose speaks of a tag. */
  #readUnreadable(tag: OpeningTag, problem: string, isWhole: boolean): boolean {
    let { end } = tag;
    if (!tag.closesItself) {
      const next = new RegExp(`<(/?)velkrin-studio-${tag.kind}(?=[\\s/>])[^>]*>`, "i");
      const found = next.exec(this.#held.slice(end));
      if (!found && !isWhole) return false;
      if (!found?.[1]) return this.#mention();
      end += found.index + found[0].length;
    }
    const text = this.#held.slice(0, end);
    this.#skip(end);
    return imitatedReports.has(tag.kind) || this.#put(this.#report(text, problem));
  }

  #problemOf({ kind, attributes, closesItself }: OpeningTag): string | undefined {
    if (kind === "mcp-tool-call") return "a tool call was written as text";
    const known = MODEL_TAGS[kind as ResponseTagKind];
    if (!known) return `there is no tag velkrin-studio-${kind}`;
    if (known.changesApp && this.#readOnly) return `${this.#readOnly} changes nothing`;
    const missing = known.needs.find((name) => !attributes[name]);
    if (missing) return `velkrin-studio-${kind} has no ${missing}`;
    return closesItself && known.body !== "none" ? `velkrin-studio-${kind} has no text` : undefined;
  }

  #mention(): boolean {
    return this.#take("<velkrin-studio".length, escapeVelkrinTags);
  }

  #report(text: string, problem: string): string {
    this.unread.push({ text, problem });
    const message = `A part of the answer was not carried out: ${problem}`;
    return formatResponseTag("output", { type: "warning", message }, text);
  }

  #take(length: number, change = (text: string) => text): boolean {
    const text = this.#held.slice(0, length);
    if (!this.#element && !this.#isThought) this.#code.read(text);
    this.#skip(length);
    return this.#put(change(text));
  }

  #skip(length: number): boolean {
    this.#held = this.#held.slice(length);
    return length > 0;
  }

  #put(text: string): boolean {
    this.#unsent += text;
    this.#written += text;
    if (this.#element) this.#element.written += text;
    return true;
  }

  #replaceEnd(length: number, text: string): void {
    const sent = length - this.#unsent.length;
    if (sent > 0) this.#target.replaceEnd(sent, text);
    this.#unsent = sent > 0 ? "" : this.#unsent.slice(0, -sent) + text;
  }

  #send(): void {
    if (this.#unsent !== "") this.#target.append(this.#unsent);
    this.#unsent = "";
  }
}

const startOfUndecided = (text: string, undecided = undecidedEnd) =>
  undecided.exec(text)?.index ?? text.length;

const isCodeFile = ({ attributes: { path = "" } }: OpeningTag) =>
  /\.(?!mdx?$|txt$)\w+$/i.test(path);

function formatAttributes({ attributes }: OpeningTag): string {
  const format = ([name, value]: [string, string]) => {
    // Only shown; the values of the others are used, such as the version in "react@>=18".
    const shown =
      name === "description" ? value.replaceAll("<", "＜").replaceAll(">", "＞") : value;
    return ` ${name}="${escapeXmlAttribute(shown)}"`;
  };
  return Object.entries(attributes).map(format).join("");
}

/** A whole text at once. */
export function readModelText(text: string): string {
  let result = "";
  const markup = new ModelMarkup({
    append: (piece) => void (result += piece),
    replaceEnd: (length, end) => void (result = result.slice(0, result.length - length) + end),
  });
  markup.write(text);
  markup.pause();
  return result;
}
