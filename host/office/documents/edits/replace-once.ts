import { isTableLine, isTableRule } from "../builders/markdown.ts";
import { withHiddenTexts } from "../model/side-notes.ts";
import { looseMatcher } from "./find-text.ts";
import { type ChangeParagraphs, replaceInParagraphs, type TextChange } from "./replace-text.ts";
import {
  isEmphasised,
  type Quote,
  readQuote,
  readReplacement,
  readWords,
  type Surroundings,
  textOf,
  type WrittenLine,
} from "./written-text.ts";

export interface Replacement {
  find: string;
  replace: string;
  all?: boolean;
}

/**
 * Replaces a text that a model quotes from a file, of which it has read the Markdown. `change` goes
 * through its texts, and returns the tree itself when nothing was changed. Throws, with what to do about
 * it, when the text stands nowhere, or in several places that were not all meant.
 */
export function replaceOnce<Tree>(
  tree: Tree,
  { all, ...given }: Replacement,
  change: (tree: Tree, paragraphs: ChangeParagraphs) => Tree,
): Tree {
  const texts = withHiddenTexts(given.find, given.replace);
  // The end of a line that a quote begins or ends with is not meant to go.
  const hasOuterBreaks = texts[0].search(outerBreaks) >= 0;
  const [find, replace] = texts.map((text) =>
    hasOuterBreaks ? text.replaceAll(outerBreaks, "") : text,
  ) as [string, string];
  if (find.trim() === "") throw new Error('"find" is empty: quote the text to change.');
  const rows = changesOfTable(find, replace);
  if (rows.length > 0)
    return joinChanges(
      tree,
      rows.map((row) => replaceOnce(tree, { ...row, all }, change)),
    );
  const inCells = [find, replace].map((text) => text.replaceAll(betweenLines, "\n")) as [
    string,
    string,
  ];
  const attempts = [
    ...listAttempts(find, replace, all),
    ...(inCells[0] === find ? [] : listAttempts(...inCells, all)),
  ];
  for (const attempt of attempts) {
    const changed = change(tree, attempt.change);
    if (attempt.count > 1 && !all)
      throw new Error(
        `${JSON.stringify(find)} stands in ${attempt.count} places: quote more around it, as "Rent | monthly | 50 €" in a table, or pass "all": true.`,
      );
    if (changed === tree && (attempt.count > 0 || find === replace))
      throw new Error(`To replace ${JSON.stringify(find)} by that changes nothing.`);
    if (attempt.count > 0) return changed;
  }
  const advice = find.split("\n").some(isTableLine)
    ? "Change a table apart from the texts around it."
    : "Quote a text as it stands there, numbers as a whole, and paragraphs one by one where the page layout changes.";
  throw new Error(`${JSON.stringify(find)} is not in the file. ${advice}`);
}

/** The rows of a table that is quoted in Markdown; none of any other text. */
function tableRows(text: string): string[] {
  const lines = text.trim().split("\n");
  return lines.every(isTableLine) ? lines.filter((line) => !isTableRule(line)) : [];
}

/** The changed rows, where several are quoted: each is looked for by itself. */
function changesOfTable(find: string, replace: string): Replacement[] {
  const [old, written] = [tableRows(find), tableRows(replace)];
  const isOneRow = old.length === 1 && written.length < 2 && replace.trim() !== "";
  if (old.length === 0 || isOneRow) return [];
  if (old.length !== written.length)
    throw new Error(
      'To replace a text adds no rows to a table and takes none away: "after_row" and "delete_row" do, in documents.',
    );
  return old.flatMap((row, at) => {
    const text = written[at] ?? row;
    return text === row ? [] : [{ find: row, replace: text }];
  });
}

/** Each row is looked for in the old table: in a sorted one, its text stands elsewhere as well. */
function joinChanges<Part>(old: Part, versions: Part[]): Part {
  const changed = versions.filter((each) => each !== old);
  if (changed.length < 2) return changed[0] ?? old;
  const join = (key: string) =>
    joinChanges(
      (old as Record<string, unknown>)[key],
      changed.map((each) => (each as Record<string, unknown>)[key]),
    );
  return (
    Array.isArray(old)
      ? old.map((_, index) => join(String(index)))
      : Object.fromEntries(Object.keys(old as object).map((key) => [key, join(key)]))
  ) as Part;
}

/** So the paragraphs of a cell are shown. */
const betweenLines = " / ";
const outerBreaks = /^\s*\n|\n\s*$/g;

/** A change, with how many places it has found. */
interface Attempt {
  count: number;
  change: ChangeParagraphs;
}

function listAttempts(find: string, replace: string, all = false): Attempt[] {
  const words = textOf(readWords(find));
  const lines = readQuote(find);
  const text = linesOf(lines);
  const typedText = linesOf(readQuote(find, ["list"]));
  const hasHeading = typedText !== text && lines.some((line) => line.heading);
  const hasLineMark = withoutSpace(text) !== withoutSpace(words);
  const heading = lines.length === 1 ? lines[0]?.heading : undefined;
  const typed = hasLineMark ? { lineMark: "typed" as const } : {};
  const room = missingRoom(replace);
  const inTexts = (
    quoted: string,
    looks: Omit<Quote, "isMarked">,
    isLine?: TextChange["isLine"],
  ): Attempt => {
    const isTyped = looks.lineMark === "typed";
    const quote = {
      ...looks,
      ...(isTyped && { typedText: quoted }),
      ...readSigns(find, quoted),
    };
    const attempt: Attempt = {
      count: 0,
      change(texts, place) {
        const isCell = place === "cell";
        const counted = hasLineMark || !goesOnCounting(texts, replace) ? {} : typedNumbers;
        const hasLines = isCell && texts.length > 1 && !find.includes(betweenLines);
        const write = (where: Surroundings) => {
          const isInLine = where.isInLine || isCell;
          const written = looks.source === undefined || isInLine ? replace : room + replace;
          return readReplacement(
            hasLines ? written.replaceAll(betweenLines, "\n") : written,
            isCell
              ? { lineMark: "typed", ...quote, typedText: undefined }
              : { ...quote, ...counted },
            { ...where, isInLine },
          );
        };
        const result =
          quoted.trim() && !(isLine && isCell)
            ? replaceInParagraphs(texts, {
                find: quoted,
                heading,
                isLine,
                hasSign: hasLineMark,
                place,
                write,
              })
            : null;
        attempt.count += result?.count ?? 0;
        return result?.paragraphs;
      },
    };
    return attempt;
  };
  const inRows: Attempt = {
    count: 0,
    change: Object.assign(() => undefined, {
      inRow(cells: readonly string[]) {
        const changes = changesOfRow(cells, find, replace);
        if (changes) inRows.count++;
        return changes;
      },
    }),
  };
  const sign = {
    lineMark: "sign" as const,
    source: room + find,
  };
  // "- Delivery" is rather that item than the end of "Offer - Delivery".
  const isItem = /^\s*[-*+]\s/.test(find);
  return [
    ...(isItem ? [inTexts(find, typed, true), inTexts(text, sign, true)] : []),
    inTexts(find, typed),
    inTexts(words, typed),
    ...(hasHeading ? [inTexts(typedText, { lineMark: "typed", hasHeading })] : []),
    // "# Term" and "3. Term" are rather that title than a word of the contents or of a sentence.
    ...(lines.length === 1 && hasLineMark && !all ? [inTexts(text, sign, "whole")] : []),
    inTexts(text, sign),
    inRows,
  ];
}

/** A quote may begin at the number of an item, behind its room: in "2. Pets" above "    3. Cars", both stand side by side. */
function missingRoom(written: string): string {
  const [first, ...others] = written.matchAll(/^( *)(\d+)[.)] /gm);
  const [outer] = others.toSorted(([, a = ""], [, b = ""]) => a.length - b.length);
  const isFirst = first?.index === 0 && first[1] === "";
  return isFirst && Number(outer?.[2]) === Number(first[2]) + 1 ? (outer?.[1] ?? "") : "";
}

const typedNumbers = { lineMark: "typed", typedText: "1. " } as const;

/** Whether the new text begins with "6." somewhere below a line where somebody has typed "5.". */
function goesOnCounting(texts: readonly string[], written: string): boolean {
  const [, number, sign] = /^(\d+)([.)]) /m.exec(written) ?? [];
  const before = `${Number(number) - 1}${sign} `;
  return texts.some((text) => text.startsWith(before));
}

/** Signs in the text of the file say nothing of its looks, and nor does a single one that is new beside a plain quote. */
function readSigns(quote: string, text: string): Pick<Quote, "isMarked" | "hasNotes"> {
  const hasNotes = text.includes("**") || !quote.includes("**");
  return { isMarked: readWords(quote, hasNotes).some(isEmphasised), hasNotes };
}

const linesOf = (lines: readonly WrittenLine[]) => lines.map(({ runs }) => textOf(runs)).join("\n");

const withoutSpace = (text: string) => text.replaceAll(/\s/g, "");

/** The cells of a row that is quoted as "Rent | monthly | 50 €". */
export const readCells = (row: string): string[] =>
  row
    .replaceAll(/^\s*\||\|\s*$/g, "")
    .split("|")
    .map((cell) => cell.trim());

/** For each cell its change, when the row is the one that is quoted. */
function changesOfRow(
  cells: readonly string[],
  find: string,
  replace: string,
): ChangeParagraphs[] | undefined {
  const [old, written] = [readCells(find), readCells(replace)];
  const isRow = old.length > 1 || find.trim().startsWith("|");
  if (!isRow || old.length !== written.length) return undefined;
  const quotes = old.map((cell) => textOf(readWords(cell)));
  const holds = (cell: string | undefined, text: string) =>
    text === "" ? cell === "" : cell !== undefined && looseMatcher(text)(cell).length > 0;
  const start = cells.findIndex((_, index) =>
    quotes.every((text, offset) => holds(cells[index + offset], text)),
  );
  if (start < 0) return undefined;
  return cells.map((_, index) => (texts) => {
    const [cell, text] = [old[index - start], written[index - start]];
    if (cell === undefined || text === undefined || cell === text) return undefined;
    const quoted = holds(cells[index], cell) ? cell : (quotes[index - start] ?? "");
    const quote = readSigns(cell, quoted);
    const write = () => readReplacement(text, quote, { isInLine: true });
    return replaceInParagraphs(texts, { find: quoted, write })?.paragraphs;
  });
}
