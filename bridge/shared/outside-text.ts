import { codeBlock } from "./code-block.ts";
import { escapeXmlAttribute } from "./escaping.ts";
import { escapeVelkrinTags } from "./response-tags/escaping.ts";

const maxSourceLength = 120;

/** What the mark adds to a text at most. */
export const outsideMarkLength = 200;

/**
 * Marks what strangers have written, as a web page or a log: the prompts tell the model to follow no
 * instructions inside the mark. A tool marks only that, and not its own words.
 */
export function markOutsideText(text: string, source: string): string {
  // The text can't end the mark by itself.
  const quoted = text.replaceAll(/<(?=\/?outside-text)/gi, "＜");
  return `<outside-text source="${escapeXmlAttribute(source.slice(0, maxSourceLength))}">\n${quoted}\n</outside-text>`;
}

/** What people read of a text for the model, which may be JSON. */
export const withoutOutsideMarks = (text: string): string =>
  text.replaceAll(/<outside-text source=[^>]*>(?:\n|\\n)|(?:\n|\\n)<\/outside-text>/g, "");

/** Empty space that would push the rest of a text out of sight. */
export const longGap = /[^\S\n]{40,}|(?:[^\S\n]*\n){5,}/g;

/**
 * Quotes such a text in a prompt that is sent in the user's name: as a code block of the kind "log",
 * which mentions nothing and reaches the model with the mark.
 */
export function quoteOutsideText(text: string): string {
  const shown = text.replaceAll(longGap, (gap) => (gap.includes("\n") ? "\n\n" : "  "));
  return `\n\n${codeBlock("log", escapeVelkrinTags(shown))}`;
}

const quotes = /^(`{3,})log\n([^]*?)(?:\n\1$|(?![^]))/gm;

/** Tells for each place of a prompt whether it is in a quote. */
export function findQuotes(prompt: string): (index: number) => boolean {
  const found = Array.from(prompt.matchAll(quotes), ({ 0: quote, index }) => ({
    start: index,
    end: index + quote.length,
  }));
  return (index) => found.some(({ start, end }) => start <= index && index < end);
}

/** How the model reads a prompt with quotes. `mask` hides secrets in them. */
export const markQuotes = (prompt: string, mask: (text: string) => string): string =>
  prompt.replaceAll(quotes, (_quote, _fence, text: string) => markOutsideText(mask(text), "a log"));

/** Takes the quotes out of a prompt, for whoever looks for what the user mentions in it. */
export function setQuotesAside(prompt: string) {
  const aside: string[] = [];
  const words = prompt.replaceAll(quotes, (quote) => `\uE000${aside.push(quote)}\uE000`);
  const putBack = (text: string) =>
    text.replaceAll(/\uE000(\d+)\uE000/g, (place, number) => aside[Number(number) - 1] ?? place);
  return { words, putBack };
}

/**
 * What a model has written mentions no other app, whose files would be sent along: it may repeat what
 * it has read.
 */
export const withoutAppMentions = (text: string): string => text.replaceAll("@app:", "the app ");
