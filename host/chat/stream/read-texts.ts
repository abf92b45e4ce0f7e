import type { SqlVerdict } from "#host/cloud/sql/judge-sql.ts";

/** A name and what a text may write for the bracket before it, in order not to be taken for a tag. */
const quotedTag = /(?:＜|&lt;|&#x?0*(?:60|3c);|\\u003c)\/?velkrin-studio-([a-z-]+)/gi;
const namedTag = /velkrin-studio-([a-z-]+)/gi;
const changingTag =
  /<velkrin-studio-(write|search-replace|rename|delete|copy|add-dependency|execute-sql)(?=[\s/>])/gi;

/**
 * What the model of a turn has read in files, pages, logs and results. What it writes because that
 * says so is nothing that the user has asked for.
 */
export class ReadTexts {
  readonly #tags = new Set<string>();
  #letters = "";
  /** A web page, a log or an MCP server may have asked for what the model writes. */
  hasOutsideText = false;

  /** Our own prompts name tags too, so only quoted ones count, and what is marked. */
  addPrompt(prompt: unknown): void {
    const text = textOf(prompt);
    this.#addTags(text, quotedTag);
    for (const [marked] of text.matchAll(/<outside-text .*?<\/outside-text>/g))
      this.addToolResult(marked);
  }

  addToolResult(result: unknown): void {
    const text = textOf(result);
    this.#addTags(text, namedTag);
    this.#letters += `${lettersOf(text)}\n`;
    this.hasOutsideText ||= text.includes("<outside-text ");
  }

  /** Whether the answer changes something by a tag, or by SQL, that stands in these texts. */
  suggest(answer: string, queries: SqlVerdict[]): boolean {
    const tags = kindsIn(answer, changingTag);
    if (tags.some((kind) => this.#tags.has(kind))) return true;
    return queries
      .flatMap(({ effect, statements }) => (effect === "reads" ? [] : statements))
      .some((sql) => this.#letters.includes(lettersOf(sql)));
  }

  #addTags(text: string, pattern: RegExp): void {
    for (const kind of kindsIn(text, pattern)) this.#tags.add(kind);
  }
}

const kindsIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, kind = ""]) => kind.toLowerCase());

const textOf = (value: unknown) =>
  JSON.stringify(value, (key, part: unknown) => (key === "data" ? "" : part)) ?? "";

/** Line breaks, quotes and spaces make no other SQL. The text may be one of a JSON file. */
const lettersOf = (text: string) =>
  text.replaceAll(/\\+["nrt]?|[^\p{L}\p{N}]+/gu, "").toLowerCase();
