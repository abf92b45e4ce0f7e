import { RESPONSE_TAG_PREFIX } from "#bridge/shared/response-tags/vocabulary.ts";

const opener = `<${RESPONSE_TAG_PREFIX}`;

/** An opening tag whose end has not arrived yet. */
interface OpenTag {
  start: number;
  text: string;
  /** "protected": the value began to quote markup, so a ">" in it does not end the tag. */
  value: "none" | "plain" | "protected";
}

/** From `offset` on, the text reads `content`. */
export interface TextChange {
  offset: number;
  content: string;
}

/**
 * Gives the angle brackets in the attribute values of response tags their fullwidth forms, because
 * every parser ends a tag at its first ">". Reads each character of a growing text once.
 */
export class AttributeBracketEscaper {
  #length: number;
  /** The end of the text so far, while it may become the start of a tag. */
  #undecided = "";
  #tag: OpenTag | undefined;

  /** `length` is that of a text before the first piece, which stays as it is. */
  constructor(length = 0) {
    this.#length = length;
  }

  /** For an edit before any open tag that made the text longer or shorter. */
  shift(by: number): void {
    this.#length += by;
    if (this.#tag) this.#tag.start += by;
  }

  /** Appends a piece. The change reaches back when the piece completes a tag with brackets. */
  push(piece: string): TextChange {
    const change = { offset: this.#length, content: piece };
    const text = this.#undecided + piece;
    const base = this.#length - this.#undecided.length;
    this.#length += piece.length;
    this.#undecided = "";

    let position = 0;
    while (position < text.length) {
      if (!this.#tag) {
        const start = text.indexOf(opener, position);
        if (start < 0) {
          this.#undecided = text.slice(Math.max(position, text.length - opener.length + 1));
          break;
        }
        this.#tag = { start: base + start, text: opener, value: "none" };
        position = start + opener.length;
      }
      position = this.#readTag(this.#tag, text, position, change);
    }
    return change;
  }

  /** Reads up to the end of the tag or of the text, and returns where it stopped. */
  #readTag(tag: OpenTag, text: string, from: number, change: TextChange): number {
    for (let index = from; index < text.length; index++) {
      const character = text[index];
      if (character === '"') tag.value = tag.value === "none" ? "plain" : "none";
      else if (character === "<" && tag.value !== "none") tag.value = "protected";
      else if (character === "<") {
        // That was no tag, but another one may begin here.
        this.#tag = undefined;
        return index;
      } else if (character === ">" && tag.value !== "protected") {
        this.#tag = undefined;
        rewrite(change, tag.start, tag.text + text.slice(from, index));
        return index + 1;
      }
    }
    tag.text += text.slice(from);
    return text.length;
  }
}

function rewrite(change: TextChange, tagStart: number, tagText: string): void {
  const escaped = tagText.replace(/="[^"]*"/g, (value) =>
    value.replaceAll("<", "＜").replaceAll(">", "＞"),
  );
  if (escaped === tagText) return;
  let same = 0;
  while (escaped[same] === tagText[same]) same++;
  const start = tagStart + same;
  const before = change.content.slice(0, Math.max(0, start - change.offset));
  const after = change.content.slice(tagStart + escaped.length - change.offset);
  change.offset = Math.min(start, change.offset);
  change.content = before + escaped.slice(same) + after;
}

export function escapeTagAttributeBrackets(text: string): string {
  return new AttributeBracketEscaper().push(text).content;
}
