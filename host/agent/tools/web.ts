/*
 * Gives a model three ways to the web: a search, a page as served, and a page reduced to its
 * words. All of them go through fetchText, which bounds time and length and checks where a page
 * leads. The two page tools share readPage, which passes a gate or asks before it fetches
 * anything. Addresses from search results and from pages, save the app's own preview, are noted
 * for the chat. Page text comes back marked as outside text, in parts that an offset continues.
 */
import { z } from "zod";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { markOutsideText, outsideMarkLength } from "#bridge/shared/outside-text.ts";
import { defineTool, type ToolCall } from "../tool-set/tool.ts";
import {
  askBeforeOpening,
  mayLeadTo,
  noteNamedAddresses,
  pressesByAddress,
} from "./composed-texts.ts";
import { findSubmissionGate } from "../missions/gate.ts";
import { assertNoServedSecret, isPreviewOf } from "./own-preview.ts";
import { readPrintedMask } from "#host/apps/env-file.ts";
import { wordsOfPage } from "#host/apps/files/page-words.ts";
import { getPublicPage } from "./public-page.ts";

const defaultSearchAddress = "https://html.duckduckgo.com";
const timeoutMs = 30_000;
const maxResults = 8;
/** In characters. A page is read further than is returned, since most of it is markup. */
const limits = { fetched: 1_000_000, page: 2_000_000 };

/**
 * Group 1 is the address, group 2 the title with its markup. The class must come before the href,
 * and a title may span lines because of the s flag.
 */
const resultAnchor =
  /<a\s[^<>]*?class="[^"]*result__a[^"]*"[^<>]*?href="([^"]*)"[^<>]*>(.*?)<\/a>/gis;
const tag = /<[^<>]*>/g;

export const webSearchTool = defineTool({
  name: "web_search",
  effect: "reads",
  summary: "Search the web for information.",
  description: "Search the web for documentation, API references, or current information.",
  input: z.object({ query: z.string() }),
  failure: ({ query = "" }) => `Error searching the web for "${query}"`,
  async run({ query }, call) {
    const service = serviceAddress("webSearch") ?? defaultSearchAddress;
    const url = `${service}/html/?q=${encodeURIComponent(query)}`;
    const headers = { "user-agent": "Mozilla/5.0 (compatible; VelkrinStudio/1.0)" };
    // Lets isTrusted in fetchText answer true for pages of the search service itself, wherever
    // that is configured to be.
    const ownOrigin = new URL(service).origin;
    const { status, text } = await fetchText(url, limits.page, call, { headers, ownOrigin });
    const results = Array.from(text.matchAll(resultAnchor), ([, href = "", markup = ""]) => ({
      href: href.replaceAll("&amp;", "&"),
      title: markup.replace(tag, "").trim(),
    }));
    const lines = results
      .filter(({ href, title }) => href && title)
      .map(({ href, title }) => `- ${title}: ${href}`);
    // Search engines turn programs away, and the model would take that for an answer.
    if (results.length === 0 && status !== 200)
      throw new Error(`The search engine has refused to search (HTTP ${status}).`);
    // Notes every result, not just the eight that are shown, and puts each into an href as it
    // would stand in a page, since readPage hands over whole pages here.
    noteNamedAddresses(call.chatId, service, results.map(({ href }) => `href="${href}"`).join(" "));
    return lines.length > 0
      ? markOutsideText(lines.slice(0, maxResults).join("\n"), "a web search")
      : `No search results found for "${query}".`;
  },
});

const searchFirst =
  "The user is asked about an address that neither he, a search nor a page has named.";

const pageInput = z.object({
  url: z.string(),
  offset: z.number().min(0).describe("Read on from this character.").optional(),
});

export const webFetchTool = defineTool({
  name: "web_fetch",
  effect: "reads",
  beginsItself: true,
  mayAsk: true,
  summary: "Fetch the contents of a URL.",
  description: `Fetch the contents of a URL as they are, such as an API's JSON. ${searchFirst}`,
  input: pageInput,
  failure: ({ url = "URL" }) => `Error fetching ${url}`,
  async run({ url, offset }, call) {
    const { source, text } = await readPage(url, limits.fetched, call);
    // The mark is added after cutting, so its length is taken off beforehand.
    return markOutsideText(partOf(text, call.maxLength - outsideMarkLength, offset), source);
  },
});

export const webCrawlTool = defineTool({
  name: "web_crawl",
  effect: "reads",
  beginsItself: true,
  mayAsk: true,
  summary: "Crawl a website starting from a URL and collect page contents.",
  description: `Read the text of a web page, without its markup. ${searchFirst}`,
  input: pageInput,
  failure: ({ url = "URL" }) => `Error crawling ${url}`,
  async run({ url, offset }, call) {
    const { source, text } = await readPage(url, limits.page, call);
    // The offset counts characters of the extracted words, so one from this tool does not fit the
    // raw text of web_fetch.
    return markOutsideText(
      partOf(wordsOfPage(text), call.maxLength - outsideMarkLength, offset),
      source,
    );
  },
});

async function readPage(address: string, maxLength: number, call: ToolCall): Promise<Page> {
  // Search engines list addresses without the protocol. No server is sent what follows the sign.
  const [url = ""] = address.replace(/^\/\//, "https://").split("#");
  // Without a press or without a gate this is falsy, and the ordinary question is asked instead.
  const beforeSubmission = pressesByAddress(url, call) && findSubmissionGate(call);
  await (beforeSubmission ? beforeSubmission({ url }) : askBeforeOpening(url, call));
  // Both page tools set beginsItself, so the start is reported here, after the wait above. If that
  // rejects, nothing is begun or fetched.
  call.begin();
  const page = await fetchText(url, maxLength, call);
  if (isPreviewOf(call.appId, new URL(url))) {
    // Its server writes variables of the app into the code that it sends.
    const mask = await call.inFolder(readPrintedMask);
    return { ...page, text: mask(page.text) };
  }
  noteNamedAddresses(call.chatId, url, page.text, page.source);
  return page;
}

interface Page {
  /** Where redirects have led. */
  source: string;
  status: number | undefined;
  text: string;
}

/** Whatever the status. Stops reading beyond `maxLength`: an answer may never end. */
async function fetchText(
  url: string,
  maxLength: number,
  { appId, chatId, abortSignal }: ToolCall,
  { headers, ownOrigin }: { headers?: Record<string, string>; ownOrigin?: string } = {},
): Promise<Page> {
  // The clock starts after any question to the user, so the time spent on an answer does not
  // count.
  const timeout = AbortSignal.timeout(timeoutMs);
  const signal = abortSignal ? AbortSignal.any([abortSignal, timeout]) : timeout;
  // Throws for an address that may not be led to or a preview that fails the secret check.
  // Otherwise it tells whether the page is the search service's or the app's own preview; without
  // ownOrigin, only the preview counts.
  const isTrusted = async (page: URL) => {
    if (!mayLeadTo(page, { page: url, chatId }))
      throw new Error(`The page has moved to ${page.href}. Request that address.`);
    if (isPreviewOf(appId, page)) await assertNoServedSecret(page);
    return page.origin === ownOrigin || isPreviewOf(appId, page);
  };
  const page = await getPublicPage(url, { headers, signal, isTrusted });
  let text = "";
  for await (const piece of page.text) {
    text += piece;
    // The text may exceed the limit by part of the last piece. Leaving the loop also ends the
    // iterator, so no more is read.
    if (text.length > maxLength) break;
  }
  return { ...page, text };
}

/**
 * Keeps 100 characters free for the note. With 25,000 characters and a maxLength of 10,000, the
 * first call returns 0 to 9,900 and names offset 9,900; the next ends at 19,800, and the third
 * returns the rest without a note. An offset beyond the end gives an empty string.
 */
function partOf(text: string, maxLength: number, offset = 0): string {
  const end = offset + maxLength - 100;
  if (text.length <= end) return text.slice(offset);
  const note = `[Characters ${offset} to ${end} of ${text.length}. Read on with offset ${end}.]`;
  return `${text.slice(offset, end)}\n${note}`;
}
