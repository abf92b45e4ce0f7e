// One reader for the host, which carries tags out, and the window, which shows them.
import { decodeXmlAttribute, decodeXmlText } from "../escaping.ts";
import { unescapeVelkrinTags } from "./escaping.ts";
import { readFileText } from "./file-text.ts";
import { MODEL_TAGS } from "./model-tags.ts";
import { RESPONSE_TAG_NAMES, RESPONSE_TAG_PREFIX, type ResponseTagName } from "./vocabulary.ts";

interface MarkdownBlock {
  readonly kind: "markdown";
  readonly id: number;
  readonly content: string;
  /** True once a tag has followed it. */
  readonly complete: boolean;
}

export type TagAttributes = Readonly<Partial<Record<string, string>>>;

export interface CustomTagBlock {
  readonly kind: "custom-tag";
  readonly id: number;
  readonly tag: ResponseTagName;
  readonly attributes: TagAttributes;
  /** With its entities decoded, and with quoted tags as they were. */
  readonly content: string;
  /** True once its closing tag has been read. */
  readonly complete: boolean;
}

/** The id is the block's position in its message. A block that grows is replaced, never changed. */
export type MessageBlock = MarkdownBlock | CustomTagBlock;

/** A parse that can go on when the text grows. It is never changed, so a render may be repeated. */
export interface StreamParseState {
  /** The finished blocks; the list keeps its identity until another block finishes. */
  readonly blocks: readonly MessageBlock[];
  readonly openBlock: MessageBlock | null;
  /** How much of the text is in the blocks. */
  readonly cursor: number;
  /** The text after the cursor, which may yet become a tag, a closing tag or an entity. */
  readonly pending: string;
}

const createStreamParseState = (): StreamParseState => ({
  blocks: [],
  openBlock: null,
  cursor: 0,
  pending: "",
});

const openingTag = new RegExp(`<(${RESPONSE_TAG_NAMES.join("|")})(?=[ \\t\\r\\n>])`, "g");
const longestTag = Math.max(...RESPONSE_TAG_NAMES.map((name) => `</${name}>`.length));
const tagsWithBody = (...bodies: string[]): ReadonlySet<string> =>
  new Set(
    Object.entries(MODEL_TAGS).flatMap(([kind, { body }]) =>
      bodies.includes(body) ? RESPONSE_TAG_PREFIX + kind : [],
    ),
  );
/** Tags that are also written as `<name ... />`. In any other tag a final slash means nothing. */
export const selfClosingTags = tagsWithBody("none");
const fileTags = tagsWithBody("file");
/** The host stores their texts without escaping entities, which belong to the code in them. */
const rawTags: ReadonlySet<string> = new Set(["think", "velkrin-studio-mcp-tool-call"]);

/** Goes on from the state's cursor. `text` is the whole text so far, not only its new part. */
function parseStreamingText(previous: StreamParseState, text: string): StreamParseState {
  const state =
    text.length < previous.cursor + previous.pending.length ? createStreamParseState() : previous;
  const finished: MessageBlock[] = [];
  let { openBlock, cursor } = state;
  const nextId = () => state.blocks.length + finished.length;

  const take = (end: number) => {
    if (end > cursor) openBlock = extend(openBlock, text.slice(cursor, end), nextId());
    cursor = end;
  };
  const finish = (resumeAt: number) => {
    if (openBlock) finished.push(complete(openBlock));
    openBlock = null;
    cursor = resumeAt;
  };

  for (;;) {
    // Tags don't nest: only its own closing tag ends a tag.
    if (openBlock?.kind === "custom-tag") {
      const closingTag = `</${openBlock.tag}>`;
      const end = text.indexOf(closingTag, cursor);
      take(end < 0 ? startOfUndecidedEnd(text, cursor) : end);
      if (end < 0) break;
      finish(end + closingTag.length);
    }

    openingTag.lastIndex = cursor;
    const match = openingTag.exec(text);
    take(match?.index ?? startOfUndecidedEnd(text, cursor));
    const end = match ? text.indexOf(">", match.index) : -1;
    if (!match || end < 0) break;

    const tag = match[1] as ResponseTagName;
    const attributeText = text.slice(match.index + match[0].length, end);
    finish(end + 1);
    const attributes = parseTagAttributes(attributeText);
    openBlock = { kind: "custom-tag", id: nextId(), tag, attributes, content: "", complete: false };
    if (selfClosingTags.has(tag) && attributeText.endsWith("/")) finish(cursor);
  }

  const blocks = finished.length > 0 ? [...state.blocks, ...finished] : state.blocks;
  return { blocks, openBlock, cursor, pending: text.slice(cursor) };
}

/** Where the beginning of a tag's name or of an entity stands at the end of the text. */
function startOfUndecidedEnd(text: string, cursor: number): number {
  const from = Math.max(cursor, text.length - longestTag);
  const at = text.slice(from).search(/(?:[<＜]\/?[a-z-]*|&[a-z]*)$/i);
  return at < 0 ? text.length : from + at;
}

function extend(block: MessageBlock | null, text: string, id: number): MessageBlock {
  if (!block) return { kind: "markdown", id, content: text, complete: false };
  const isRaw = block.kind === "markdown" || fileTags.has(block.tag);
  return { ...block, content: block.content + (isRaw ? text : readText(block.tag, text)) };
}

function complete(block: MessageBlock): MessageBlock {
  if (block.kind === "markdown" || !fileTags.has(block.tag)) return { ...block, complete: true };
  const content = readFileText(block.content, block.attributes.path);
  return { ...block, content, complete: true };
}

const readText = (tag: string, raw: string) =>
  unescapeVelkrinTags(rawTags.has(tag) ? raw : decodeXmlText(raw));

/** What the raw text between the tags of an element says. */
export function readTagContent(tag: string, raw: string, { path }: TagAttributes): string {
  return fileTags.has(tag) ? readFileText(raw, path) : readText(tag, raw);
}

/** Only pairs of a name and a value in double quotes count; the last of a name holds. */
export function parseTagAttributes(text: string): TagAttributes {
  const pairs = text.matchAll(/(?<![\w-])([\w-]+)="([^"]*)"/g);
  return Object.fromEntries(
    Array.from(pairs, ([, name = "", value = ""]) => [name, decodeXmlAttribute(value)]),
  );
}

/** The package specs of an `add-dependency` tag. Models write them as a list in several ways. */
export function readPackages({ packages = "" }: TagAttributes): string[] {
  return packages.match(/[^\s,'"[\]]+/g) ?? [];
}

/** The unfinished end of the text, with every character that has arrived. */
export function openBlockPreview({ openBlock, pending, blocks }: StreamParseState) {
  return pending ? extend(openBlock, pending, blocks.length) : openBlock;
}

export function blocksWithOpenPreview(state: StreamParseState): readonly MessageBlock[] {
  const open = openBlockPreview(state);
  return open ? [...state.blocks, open] : state.blocks;
}

/** Parses a whole text. */
export function parseMessageBlocks(text: string): readonly MessageBlock[] {
  return blocksWithOpenPreview(parseStreamingText(createStreamParseState(), text));
}

/** Returns a parser for one message, which reads only what is new while the text just grows. */
export function createMessageParser(): (text: string) => StreamParseState {
  let lastText = "";
  let state = createStreamParseState();
  return (text) => {
    const hasGrown = text.slice(0, lastText.length) === lastText;
    state = parseStreamingText(hasGrown ? state : createStreamParseState(), text);
    lastText = text;
    return state;
  };
}
