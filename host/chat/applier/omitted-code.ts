import { join, parse } from "node:path";
import { diffArrays } from "diff";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { isAsCreated } from "../known-files/unseen-text.ts";
import { isPartAlone } from "./lone-part.ts";
import { describeOtherKind } from "./other-kinds.ts";

const comment = /(?:^|[\s{};,)>])(?:\/\/|\/\*+|#|--|<!--)\s*(.*?)\s*(?:\*\/.*|-->.*)?$/;
/** In prose, the other signs begin headings and examples. */
const commentOfProse = /<!--\s*(.*?)\s*(?:-->.*)?$/;
const prose = /\.(?:mdx?|txt)$/i;

const leftOut = "rest of|existing|remaining|other|previous|same|unchanged";
/** `...rest` and `...props` are code. */
const withDots = new RegExp(`^[[(]?(?:\\.{3,}|…)(?:$|[\\s\\])*]|(?:${leftOut})\\b)`, "i");
const endings = "unchanged|the same|as before|as is|omitted|code|here|for brevity";
const withoutDots = new RegExp(
  `^[[(]?(?:(?:(?:the|all|your|keep|and) )*(?:rest|${leftOut})\\b.{0,60}\\b(?:${endings})|unchanged|no changes?)[ .…)\\]]*$`,
  "i",
);
/** The space tells it from code that spreads a value. */
const withoutComment = new RegExp(`^[[({]?\\s*(?:\\.{3,}|…)\\s+[[(]?(?:${leftOut})\\b`, "i");

/** In prose nothing else marks a line that stands for others. */
const bracketedLine = /^[[(][^\])]*\p{L}[^\])]*[\])]\W*$/u;
const listSign = /^(?:[-*+>_]+|\d+\.)\s*/;

const wholeComment = /^(?:\{\s*)?(?:\/\/|\/\*|#\s|--\s|<!--)/;
const wholeCommentOfProse = /^<!--/;
const dots = /^[[({]?(?:\.{3,}|…)(?![\w(])/;
/** A longer comment explains something. */
const longestNote = 60;

/**
 * Says why a text must not replace that of a file: models write "... rest of the code unchanged" in
 * place of what they do not repeat, and it would be gone. Undefined when it has no such line, or had it.
 */
export function describeOmission(path: string, before: string, after: string): string | undefined {
  const omission =
    findOmissionMark(path, before, after) ??
    findNoteInPlaceOfCode(path, before, after, { isLast: true });
  if (omission === undefined) return undefined;
  return `"${omission.trim().slice(0, 200).toWellFormed()}" stands in place of code, which would be lost. Write that code, too, or replace only the lines that change. Only if the user wants it gone, leave out this line as well.`;
}

const manyLines = 20;

/**
 * Says what a text that replaces all of a file may lack: weak models write only the first rows of a list,
 * and tell the user that all are there. This is no reason to refuse it, as the user may want just that.
 */
export const describeMissingRows = (path: string, before: string, after: string) =>
  describeLostLines(path, before, after) ?? describeGap(path, before, after);

/**
 * As `describeMissingRows`, without a word of it in the text. The answer deletes or moves the files of `leaving`, and
 * `elsewhere` is what it writes into others.
 */
export function describeLostLines(
  path: string,
  before: string,
  after: string,
  leaving: readonly string[] = [],
  elsewhere = "",
): string | undefined {
  // Nobody empties a file by mistake.
  if (after.trim() === "") return undefined;
  const moved = listLines(elsewhere);
  const [all, present] = [before, after].map((text) => text.trimEnd().split("\n"));
  const old = all!.filter((line) => !moved.has(line.trim()));
  if (textOfUser.test(path) && isSelection(old, present!)) return undefined;
  const known = new Set(old);
  const isShort = old.length - present!.length >= manyLines && present!.length < old.length / 2;
  const written = present!.filter((line) => !known.has(line));
  return isPartOfText(path, old.join("\n"), after) ||
    (isShort && written.length < present!.length / 4)
    ? `It had ${all!.length} lines, and now has ${present!.length}. ${writeAll}`
    : (describeLostPages(before, `${after}\n${elsewhere}`, leaving) ??
        describeLostRows(path, old, present!));
}

const textOfUser = /\.(?:[ct]sv|mdx?|txt|\w*ignore)$/i;

/** Whether single lines were taken away. Who leaves some out by mistake writes the first ones. */
function isSelection(old: string[], present: string[]): boolean {
  const [all, left] = [old, present].map((lines) => lines.flatMap((line) => line.trim() || []));
  const known = new Set(all);
  return left!.every((line) => known.has(line)) && all!.indexOf(left!.at(-1)!) >= left!.length;
}

/** As `isPartAlone`, for a text of the user and no code. What a merge conflict holds was never all to stay. */
export const isPartOfText = (path: string, before: string, after: string): boolean =>
  textOfUser.test(path) &&
  !/^<{7} /m.test(before) &&
  isPartAlone(before.split("\n"), after.split("\n"), path);

const writeAll = "If you have left out any that the user needs, write all of it again.";

const leadsToPages = /<Route\b|\bcreate\w*Router\b|\buseRoutes\b/;
const startOfRoute = /\bpath(?:=\{?|:\s*)["'`](?=[^"'`])/;

/** Each address with the component that it shows. */
const listRoutes = (text: string) =>
  text
    .split(startOfRoute)
    .slice(1)
    .map((route) => ({
      path: route.split(/["'`]/, 1)[0]!,
      page: Array.from(route.split("<Route", 1)[0]!.matchAll(/<([A-Z]\w*)/g)).at(-1)?.[1],
    }));

/** Who adds a page from memory leaves out the others, and nobody sees that before he looks for one. */
function describeLostPages(
  before: string,
  after: string,
  leaving: readonly string[],
): string | undefined {
  if (!leadsToPages.test(before)) return undefined;
  const [old, present] = [listRoutes(before), listRoutes(after)];
  const countOf = (routes: typeof old, page: string) =>
    routes.filter((route) => route.page === page).length;
  /** The page has got another address or a tab, or goes with its file. */
  const isMeant = (page: string) =>
    countOf(present, page) >= countOf(old, page) ||
    (present.length === 0 && new RegExp(`\\bimport\\b.*\\b${page}\\b`).test(after)) ||
    leaving.some((file) => parse(file).name === page);
  // An app without routes is itself what stands at "/".
  const isThere = (path: string) =>
    path === "*" ||
    (path === "/" && present.length === 0) ||
    present.some((route) => route.path === path);
  const lost = old.filter(({ path, page }) => !isThere(path) && !(page && isMeant(page)));
  if (lost.length === 0) return undefined;
  const paths = [...new Set(lost.map(({ path }) => path))].join(", ");
  return `It no longer leads to ${paths.slice(0, 200).toWellFormed()}. ${writeAll}`;
}

/** Weak models write the new row alone, or the changed function, as if it were added to the others. */
function describeLostRows(path: string, old: string[], present: string[]): string | undefined {
  const [rows, rest] = [old, present].map((lines) =>
    Map.groupBy(lines, (line) => kindOfRow(path, line.trim())),
  );
  for (const [kind, { length, 0: row = "" }] of rows!) {
    const left = rest!.get(kind)?.length ?? 0;
    // One that is gone as a whole has made room for something else.
    if (!kind || left === 0 || length < 3 || left >= length * 0.6) continue;
    if (length - left >= 5 || left < length / 2)
      return `It had ${length} lines such as "${row.trim().slice(0, 80).toWellFormed()}", and now has ${left}. ${writeAll}`;
  }
  return undefined;
}

/** What a line is one of: the rows of a list, the rules of a style sheet, or what a module exports. */
function kindOfRow(path: string, line: string): string | undefined {
  if (/\.[ct]sv$/i.test(path)) return "row";
  if (/\.s?css$/i.test(path)) return line.endsWith("{") ? "rule" : undefined;
  if (prose.test(path) && /^#+ /.test(line)) return "heading";
  // In a component, one in a loop takes the place of all, and `{name}` is no row.
  const startOfRow = /\.html?$/i.test(path) ? /^<(?:li|tr|option)\b/ : /^(?:export\b|[-|] )/;
  const start = startOfRow.exec(line)?.[0];
  if (start || !/^(?:[[("'`\d]|\{\W)/.test(line)) return start;
  return line.replaceAll(/(["'`]).*?\1|[\d.]+|,$/g, "").slice(0, 8) || undefined;
}

/** Rows of a table or a list have no comments: "... 48 more". */
const missingRows = /^\W*(?:\.{3,}|…)\s*\(?(?:\p{L}+ )?\p{Nd}+(?:[.,]\p{Nd}{3})*(?:\s|\p{L}|\W*$)/u;
/** "| ... | ... |", or a cell of such a row. Dots that have a look of their own stand between the numbers of pages. */
const dottedRow =
  /^\W*(?:\.{3,}|…)(?:["\s]*[|,;]["\s]*(?:\.{3,}|…))+\W*$|^<(?:td|li)>(?:\.{3,}|…)<\//;

/** `{ id: 9, name: "...", phone: "..." }`, also in several lines. A single text may be all that a page shows. */
function isDottedRecord(line: string, next = ""): boolean {
  const isWhole = /^[[{(]/.test(line);
  const record = isWhole ? line : `${line} ${next}`;
  if (!/^(?:[[{(]|["']?\w+["']?:\s)/.test(line) || record.includes("=")) return false;
  const texts = record.replaceAll(/(["']?)\w+\1:/g, "").match(/(["'`]).*?\1/g) ?? [];
  return texts.length > (isWhole ? 0 : 1) && texts.every((text) => /^.(?:\.{3,}|…).$/.test(text));
}
const endOfList = /^(?:\]|<\/(?:tbody|table|[uod]l|select|datalist)>)/;
const tellsOfOthers =
  /^(?:etc\b|and so on\b)|\b(?:rest of|existing|remain\w*|omitted|truncated|more|others?)\b/i;
const code = /["'`{}[\]=;]/;

const listLines = (text: string) => new Set(text.split("\n").flatMap((line) => line.trim() || []));

/**
 * As `describeMissingRows`, for a change of a part: a new line that says that others are left out. `elsewhere` is what
 * the answer writes into other files.
 */
export function describeGap(
  path: string,
  before: string,
  after: string,
  elsewhere = "",
): string | undefined {
  const isProse = prose.test(path);
  const isComment = (line = "") => (isProse ? wholeCommentOfProse : wholeComment).test(line);
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const lines = after.split("\n").flatMap((line) => line.trim() || []);
  const gap = lines.find((line, index) => {
    if (known.has(line)) return false;
    const [former = "", next = ""] = [lines[index - 1], lines[index + 1]];
    if (missingRows.test(line) || dottedRow.test(line) || isDottedRecord(line, next)) return true;
    // Beside code, or below another comment, it tells more of these.
    if (!isComment(line) || isComment(former)) return false;
    if (findOmissionMark(path, "", line) !== undefined) return true;
    // A list ends with a row, and not with "48 more" or "the other orders". An object may end with a hint.
    const text = comment.exec(line)?.[1] ?? "";
    const isEnd =
      endOfList.test(next) ||
      (former.endsWith(",") && next.startsWith("}") && tellsOfOthers.test(text));
    return isEnd && !code.test(text);
  });
  const mark = gap ?? findNoteInPlaceOfCode(path, before, after, { moved: listLines(elsewhere) });
  return mark === undefined
    ? undefined
    : `"${mark.slice(0, 200).toWellFormed()}" stands in place of other lines, which the file lacks. If the user needs them, replace that line by all of them now.`;
}

/** A line that says by itself that something is left out. */
function findOmissionMark(path: string, before: string, after: string): string | undefined {
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const pattern = prose.test(path) ? commentOfProse : comment;
  return after.split("\n").find((line) => {
    if (known.has(line.trim())) return false;
    const text = pattern.exec(line)?.[1] ?? "";
    return withDots.test(text) || withoutDots.test(text) || withoutComment.test(line.trim());
  });
}

/**
 * In whichever words and language: a short comment where more lines of code have been. One that explains something
 * stands before new code.
 */
function findNoteInPlaceOfCode(
  path: string,
  before: string,
  after: string,
  { isLast = false, moved = new Set<string>() },
): string | undefined {
  const isProse = prose.test(path);
  const startOfNote = isProse ? wholeCommentOfProse : wholeComment;
  const isMark = (line: string) => {
    const text = isProse ? line.replace(listSign, "") : line;
    return dots.test(text) || (isProse && (bracketedLine.test(text) || withoutDots.test(text)));
  };
  const isNote = (line: string) =>
    line.length <= longestNote && ((startOfNote.test(line) && /\p{L}/u.test(line)) || isMark(line));
  const isCode = (line: string) =>
    !startOfNote.test(line) && (isProse ? /\p{L}/u.test(line) : !/^\*|^\W*$/.test(line));
  const [old = [], present = []] = [before, after].map((text) =>
    text.split("\n").flatMap((line) => line.trim() || []),
  );
  if (!present.some(isNote)) return undefined;
  // Two texts that have little in common would take long, and nothing of the one is left out in the other.
  const parts = diffArrays(old, present, { timeout: 500 }) ?? [];
  let replaced: string[] = [];
  for (const { added, removed, value } of parts) {
    const lost = added ? replaced.filter((line) => isCode(line) && !moved.has(line)) : [];
    replaced = removed ? value : [];
    if (lost.length < value.filter(isCode).length + 2) continue;
    const isCommentedOut = (note: string) => lost.some((line) => note.includes(line));
    const notes = isLast ? value.slice(-1) : value;
    const note = notes.find((line) => isNote(line) && !isCommentedOut(line));
    if (note) return note;
  }
  return undefined;
}

const exports = /^(?:export\b|module\.exports\b)/m;

/** Models write the function that changes in place of its whole file. */
function describeLostExports(path: string, before: string, after: string): string | undefined {
  const isModule = /\.[cm]?[jt]sx?$/.test(path) && exports.test(before);
  return isModule && after.trim() !== "" && !exports.test(after)
    ? "The new text exports nothing, as if it were only a part of the file. Write all of the file, or replace only the lines that change."
    : undefined;
}

const entryOfApp = /<script\b[^>]*\ssrc="\/(src\/[^"]+)"/i;

/** Models write a page of their own into "index.html", in place of what loads all the others. */
async function describeLostEntry(
  folder: string,
  before: string,
  after: string,
  leaving: readonly string[],
): Promise<string | undefined> {
  const entry = entryOfApp.exec(before)?.[1];
  // The page may load the app from another file by now.
  if (!entry || after.includes(entry) || entryOfApp.test(after)) return undefined;
  const isLeaving = leaving.some((path) => `${entry}/`.startsWith(path.replace(/\/?$/, "/")));
  if (isLeaving || !findEntrySync(join(folder, entry))) return undefined;
  // Before there are pages, nothing is lost.
  if (await isAsCreated(folder, ["src/App.tsx", "src/pages/Index.tsx"])) return undefined;
  return `The new text does not load ${entry}, so all pages of the app would be gone. Make new pages as the others are made. If these are to go, delete ${entry} first.`;
}

const scriptEndings = ["ts", "mts", "cts", "tsx", "js", "mjs", "cjs", "jsx"];
const kindOfScript = (path: string) => /\.[cm]?([jt]sx?)$/.exec(path)?.[1];

/**
 * From memory, models write an "App.jsx" or a "vite.config.js" beside the file of another ending. The app would use
 * only one of the two, and often another one once it starts again.
 */
function describeTwin(folder: string, path: string, leaving: readonly string[]) {
  const kind = kindOfScript(path);
  if (!kind || findEntrySync(join(folder, path))) return undefined;
  const twin = scriptEndings
    .map((ending) => path.replace(/(?<=\.)\w+$/, ending))
    .find(
      (other) =>
        kindOfScript(other) !== kind &&
        !leaving.includes(other) &&
        findEntrySync(join(folder, other)),
    );
  return (
    twin &&
    `${twin} is there, and the app would use only one of the two. Change that one. If it is to have another ending, rename it first.`
  );
}

export interface WrittenText {
  path: string;
  written: string;
  present?: string;
  /** What the answer deletes or moves before. */
  leaving?: readonly string[];
}

/** Says why a text must not become that of a file, with what the file holds now, or will by then. */
export async function findObjection(
  folder: string,
  { path, written, present, leaving = [] }: WrittenText,
): Promise<{ problem: string; fileText?: string } | undefined> {
  const problemOfKind = describeOtherKind(path, written);
  if (problemOfKind) return { problem: problemOfKind };
  // An answer may write thousands of new files, and to fail to open each would take long.
  const isNew = present === undefined && !findEntrySync(join(folder, path));
  const fileText = isNew ? "" : (present ?? (await findTextForPrompt(folder, path)));
  if (!fileText) {
    const problemOfTwin = describeTwin(folder, path, leaving);
    return problemOfTwin ? { problem: problemOfTwin } : undefined;
  }
  const problem =
    describeLostExports(path, fileText, written) ??
    (await describeLostEntry(folder, fileText, written, leaving)) ??
    describeOmission(path, fileText, written);
  return problem ? { problem, fileText } : undefined;
}
