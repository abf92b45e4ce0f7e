import { join, parse } from "node:path";
import { diffArrays } from "diff";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { isAsCreated } from "../known-files/unseen-text.ts";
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
const onlyDots = /^(?:\.{3,}|…)$/;
const endOfBlock = /^(?:<\/|[)}\]])/;
/** A longer comment explains something. */
const longestNote = 60;
const hint =
  /\b(?:rest of|existing|remain\w*|previous|original|unchanged|omitted|truncated|brevity|snip|continue[sd]?|(?:the|stays?) same|(?:as|same) (?:before|above|is)|no changes?|\d+ (?:more|others?))\b/i;
/** By language, the signs of an unchanged, remaining, existing or former part. */
const hintsInOtherLanguages = [
  "unverändert|wie (?:bisher|vorher|gehabt|oben)|bleib|restlich|bisherig|bestehend",
  "inchangé|identique|reste (?:d[ue]|sans)|sans changement|existant|comme avant",
  "sin cambios|no cambian?\\b|resto igual|sin modificar|igual que antes|resto de|existente",
  "inalterad|sem altera|resto (?:d[ao]|continua)|continuam? igua|como antes",
  "invariat|resto (?:del|rimane)|non cambia|esistent|rimanent|come prima",
  "ongewijzigd|blijft hetzelfde|bestaande|rest van",
  "oförändra|befintlig|uændre|uendre|eksisterende|resten av|resten af",
  "muuttumat|ei muutoksia|ennallaan|nykyise|loput",
  "bez zmian|istniejąc|pozostał|reszta",
  "beze změn|bez zmien|bez zmeny|stávající|zbytek|zvyšok",
  "ostatak koda|nepromijenj|nepromenj|nespremenj|bez promj?ena|brez sprememb|postojeć",
  "nepakeist|be pakeitim|likęs kodas|nemainīg|bez izmaiņ|pārējais kods",
  "muutmata|muudatusteta|ülejäänud kood|óbreytt|sense canvis|resta del codi",
  "változatlan|meglévő|többi",
  "neschimbat|restul",
  "без изменений|остальн|существующ|без змін|решта|наявн(?!іст|ост)|існуюч|непроменен|непромењен|без промен|без промян|останал|остатак",
  "αμετάβλητ|χωρίς αλλαγ|υπόλοιπ|όπως πριν|υπάρχο(?!υν)",
  "değişme|aynen|mevcut|aynı kal|geri kalan",
  "giữ nguyên|không (?:thay )?đổi|còn lại|hiện có|như (?:trước|trên)|\\scũ(?:\\W*$|\\sở)|\\bv\\.v\\b",
  "tidak berubah|tidak ada perubahan|sisa kode|tetap sama|sisanya|seperti (?:semula|sebelumnya)|yang sudah ada",
  "เหมือนเดิม|คงเดิม|โค้ดเดิม|ไม่เปลี่ยน|ที่เหลือ|ที่มีอยู่|อื่น ?ๆ",
  "पहले जैस|बदलाव नहीं|अपरिवर्तित|मौजूदा|बाकी|আগের মতো|অপরিবর্তিত|বাকি",
  "كما هو|كما هي|دون تغيير|بدون تغيير|بقية|باقي|بدون تغییر|بقیه|مانند قبل",
  "ללא שינוי|כמו קודם|שאר ה|הקיי",
  "დანარჩენ|უცვლელ|არსებულ|იგივე|մնացած|անփոփոխ|նույն|նախկին|qalan|dəyişməz|қалған|өзгеріссіз|qolgan|үлдсэн|mbetur|pa ndryshim",
  "மீதமுள்ள|మిగిలిన|మిగతా|ಉಳಿದ|ബാക്കി|उर्वरित|बाँकी|બાકી|ਬਾਕੀ|باقی|ඉතිරි|ကျန်|នៅសល់|ທີ່ເຫຼືອ",
  "የቀሩ|ቀሪ|li[yz]?obaki|bila mabadiliko|natitira|walang pagbabago|oorblywend|onveranderd",
  "不变|同上|原有代码|后续代码|以下同様|以降は同じ|이하 동일|변경 없음|不變|其余|其餘|省略|现有|現有|既存|変更なし|そのまま|残り|기존|나머지|그대로|생략",
];
const hintInOtherLanguages = new RegExp(hintsInOtherLanguages.join("|"), "i");
const others = [
  "others?|übrigen|anderen|autres|demás|demais|outr[oa]s|altr[ie]|overige|andere|övriga|øvrige|muut",
  "ostatní|ostatn[éý]|inne|ostal[aei]|остал[аеи]|celelalte|прочие|другие|інші|другите|diğer|άλλ(?:α|οι|ες)",
  "մյուս(?:ներ)?ը?|այլ|სხვა|басқа|boshqa|digər|बाकी|अन्य|दूसरे|इतर|অন্য(?:ান্য)?|અન્ય|ਹੋਰ|மற்ற|ఇతర|ಇತರ|മറ്റ്|ሌሎች",
].join("|");
const othersAfterNoun = "khác|lain|lainnya|(?:ال)?أخرى|دیگر|האחר(?:ים|ות)|[nwz]\\w?ngine";
const word = "[\\p{L}\\p{M}]+";
const noWord = "[^\\p{L}\\p{M}]";
/** As a whole note, such as "the other dishes". More words tell something about them. */
const otherThings = new RegExp(
  [
    `^${noWord}*(?:(?:keep|all|the|die|alle|les|los|las|os|as|gli) )*(?:(?:${others})(?!${word})|其他|其它|その他の|他の|다른)${noWord}*(?:${word}${noWord}*){0,2}$`,
    `^${noWord}*(?:${word}${noWord}+){1,3}(?:${othersAfterNoun})${noWord}*$`,
  ].join("|"),
  "iu",
);

const andSoOn =
  /^\P{L}*(?:etc|and (?:so on|more)|usw|enz|osv|itd|atd|stb|vb|dll|[иі] т\. ?[дн]|и така нататък|и так далее|և այլն|და ა\. ?შ|वगैरह|ইত্যাদি|إلخ|等等?|など)\P{L}*$/iu;

const tellsOfOthers = (line: string) =>
  [hint, hintInOtherLanguages, otherThings, andSoOn].some((pattern) => pattern.test(line));

/**
 * Says why a text must not replace that of a file: models write "... rest of the code unchanged" in
 * place of what they do not repeat, and it would be gone. Undefined when it has no such line, or had it.
 */
export function describeOmission(path: string, before: string, after: string): string | undefined {
  const omission =
    findOmissionMark(path, before, after) ?? findNoteInPlaceOfCode(path, before, after);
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
  const moved = new Set(elsewhere.split("\n").flatMap((line) => line.trim() || []));
  const [all, present] = [before, after].map((text) => text.trimEnd().split("\n"));
  const old = all!.filter((line) => !moved.has(line.trim()));
  const known = new Set(old);
  const isShort = old.length - present!.length >= manyLines && present!.length < old.length / 2;
  const written = present!.filter((line) => !known.has(line));
  return isShort && written.length < present!.length / 4
    ? `It had ${all!.length} lines, and now has ${present!.length}. ${writeAll}`
    : (describeLostPages(before, `${after}\n${elsewhere}`, leaving) ??
        describeLostRows(path, old, present!));
}

const writeAll = "If you have left out any that the user needs, write the whole file again.";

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
  const lost = old.filter(
    ({ path, page }) =>
      path !== "*" && !present.some((route) => route.path === path) && !(page && isMeant(page)),
  );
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
const code = /["'`{}[\]=;]/;

/** As `describeMissingRows`, for a change of a part: a new line that says that rows are left out. */
export function describeGap(path: string, before: string, after: string): string | undefined {
  const isProse = prose.test(path);
  const isComment = (line = "") => (isProse ? wholeCommentOfProse : wholeComment).test(line);
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const lines = after.split("\n").flatMap((line) => line.trim() || []);
  const mark = lines.find((line, index) => {
    if (known.has(line)) return false;
    const [former = "", next = ""] = [lines[index - 1], lines[index + 1]];
    if (missingRows.test(line) || dottedRow.test(line) || isDottedRecord(line, next)) return true;
    // Beside code, or below another comment, it tells more of these.
    if (!isComment(line) || isComment(former)) return false;
    if (findOmissionMark(path, "", line) !== undefined) return true;
    // A list ends with a row, and not with "48 more" or "the other orders". So does an object.
    const text = comment.exec(line)?.[1] ?? "";
    const isInList = endOfList.test(next);
    const isInObject = former.endsWith(",") && next.startsWith("}");
    const tells = tellsOfOthers(text) || (isInList && /\p{Nd}/u.test(text));
    return (isInList || isInObject) && tells && !code.test(text);
  });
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

/** In whichever words and language: a short comment where several lines of code have been. */
function findNoteInPlaceOfCode(path: string, before: string, after: string): string | undefined {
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
  let position = 0;
  let replaced: string[] = [];
  for (const { added, removed, value } of parts) {
    if (!removed) position += value.length;
    const start = position - value.length;
    const lost = added ? replaced.filter(isCode).length : 0;
    replaced = removed ? value : [];
    const written = value.filter(isCode).length;
    if (lost < written + 2) continue;
    const tells = (line: string) =>
      tellsOfOthers(line) || (isProse ? isMark(line) : onlyDots.test(line));
    // Others may be the heading of what follows them.
    const isAlone = (index: number) =>
      lost >= value.length + 2 &&
      (written === 0 || endOfBlock.test(present[start + index + 1] ?? "}"));
    const note = value.find((line, index) => isNote(line) && (tells(line) || isAlone(index)));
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
  if (!fileText) return undefined;
  const problem =
    describeLostExports(path, fileText, written) ??
    (await describeLostEntry(folder, fileText, written, leaving)) ??
    describeOmission(path, fileText, written);
  return problem ? { problem, fileText } : undefined;
}
