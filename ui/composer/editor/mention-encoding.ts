import { findQuotes } from "#bridge/shared/outside-text.ts";
import { escapeRegExp } from "#bridge/shared/escaping.ts";

/** Something that a prompt can mention. The editor shows "@" and its value. */
export interface MentionTarget {
  type: "media" | "app" | "prompt" | "file";
  value: string;
  /** The id of a mentioned prompt. */
  id?: number;
}

/** The form in which the host reads a mention. */
export function encodingOf({ type, value, id }: MentionTarget): string {
  if (type === "prompt") return `@prompt:${id}`;
  return `@${type}:${type === "media" ? encodeURIComponent(value) : value}`;
}

const standingEncoding = /@(?:app|prompt|file|media):\S/y;

const nameEnd = /(?![\w-])/y;
/** "@shop." mentions the app; "@shop.js" and "@shop/cart" name something else. */
const appNameEnd = /(?![\w:/\\-]|\.+[\w/\\-])/y;

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index;
  return pattern.exec(text);
}

/**
 * Encodes the mentions that were typed or pasted as plain text. Where several targets fit, the
 * longest name wins, and among equal names the earlier target.
 */
export function encodeMentions(text: string, targets: readonly MentionTarget[]): string {
  const isQuoted = findQuotes(text);
  let encoded = "";
  let copied = 0;
  for (let at = text.indexOf("@"); at >= 0; at = text.indexOf("@", Math.max(copied, at + 1))) {
    // An address such as "hans@web.de" names no prompt "web".
    const isInAddress = /[\p{Ll}\p{Lu}\p{N}_.+-]/u.test(text.charAt(at - 1));
    if (isInAddress || isQuoted(at) || matchAt(standingEncoding, text, at)) continue;
    const target = longestTargetAt(text, at + 1, targets);
    if (!target) continue;
    encoded += text.slice(copied, at) + encodingOf(target);
    copied = at + 1 + target.value.length;
  }
  return encoded + text.slice(copied);
}

function longestTargetAt(text: string, index: number, targets: readonly MentionTarget[]) {
  let longest: MentionTarget | undefined;
  for (const target of targets) {
    const { type, value } = target;
    if (value.length <= (longest?.value.length ?? 0) || !text.startsWith(value, index)) continue;
    if (matchAt(type === "app" ? appNameEnd : nameEnd, text, index + value.length))
      longest = target;
  }
  return longest;
}

/** A mention that is being typed. */
export interface MentionQuery {
  trigger: "@" | "/";
  text: string;
}

/** Chinese, as others, has no blank before it. After a Latin letter "@" belongs to an address. */
const queryAtEnd =
  /(?:(?:^|[\s(])(?<trigger>[@/])|[\p{Lo}\p{Ps}\p{Pi}、。，：？！]@)(?<text>[^\s@]*)$/u;

/** The mention at the end of a text. */
export function findMentionQuery(text: string): MentionQuery | null {
  const found = queryAtEnd.exec(text)?.groups;
  return found ? { trigger: found.trigger === "/" ? "/" : "@", text: found.text ?? "" } : null;
}

/** A run of the editor's content; with an encoding it is a chip. */
export interface TextPiece {
  text: string;
  encoding?: string;
}

/** What the encodings of a text are read back with. */
export interface MentionNames {
  promptTitles: ReadonlyMap<number, string>;
  /** A name may hold blanks and any other character, so only these tell where it ends. */
  appNames: readonly string[];
}

/** To its ending: what follows without a blank, as in Chinese, are words of the user, who edits them. */
const fileName = /(?:\S+?\.\w+(?![\w/\\-]|\.+\w)|\S+)/.source;

export function decodeMentions(text: string, { promptTitles, appNames }: MentionNames) {
  const apps = appNames
    .toSorted((a, b) => b.length - a.length)
    .map((name) => escapeRegExp(name) + appNameEnd.source);
  // Dots at the end of an unknown app's name belong to the sentence.
  const anyApp = [...apps, /[\w.-]*[\w-]/.source].join("|");
  const others = `@prompt:(?<prompt>\\d+)|@file:(?<file>${fileName})|@media:(?<media>${fileName})`;

  const isQuoted = findQuotes(text);
  const pieces: TextPiece[] = [];
  let copied = 0;
  for (const match of text.matchAll(new RegExp(`@app:(?<app>${anyApp})|${others}`, "g"))) {
    if (isQuoted(match.index)) continue;
    const { app, prompt, file, media = "" } = match.groups ?? {};
    const title = prompt && (promptTitles.get(Number(prompt)) ?? `prompt:${prompt}`);
    pieces.push(
      { text: text.slice(copied, match.index) },
      { text: `@${app ?? title ?? file ?? percentDecoded(media)}`, encoding: match[0] },
    );
    copied = match.index + match[0].length;
  }
  pieces.push({ text: text.slice(copied) });
  return pieces.filter((piece) => piece.text !== "");
}

function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Whether the text holds the encoding of that app, in any letter case. */
export function mentionsApp(text: string, name: string): boolean {
  const [lower, encoding] = [text.toLowerCase(), `@app:${name.toLowerCase()}`];
  for (let at = lower.indexOf(encoding); at >= 0; at = lower.indexOf(encoding, at + 1))
    if (matchAt(appNameEnd, lower, at + encoding.length)) return true;
  return false;
}
