/*
 * Turns scored symbols into the files and source excerpts of a search result. assembleFiles groups
 * the symbols by file, ranks the files with compareFiles, and reads from disk only those it keeps.
 * In each, the strongest symbols become line windows, which mergeSourceWindows widens and joins
 * and fitWindows cuts to size. One Room object is shared by the files and shrinks in rank order,
 * so a better file takes its lines and characters first.
 */
import { readFileSync } from "node:fs";
import { join, posix } from "node:path";
import { maskSecrets } from "#host/base/secret-files.ts";
import type { ExploredFile } from "../protocol.ts";
import { queryTerms } from "./query-terms.ts";
import type { GraphNode } from "./symbol-graph.ts";

const limits = {
  symbolsPerFile: 12,
  windowsPerFile: 3,
  linesPerFile: 120,
  lines: 450,
  characters: 40_000,
};
const contextLines = 4;
/** A symbol's source is shown if its score is at least this share of the best one's. */
const shownShare = 0.7;
/** Windows this close to each other become one. */
const mergeDistance = 12;

interface LineSpan {
  startLine: number;
  endLine: number;
}

/** What is left for the rest of a report. */
interface Room {
  lines: number;
  characters: number;
  wasExceeded: boolean;
}

/** Stock controls match nearly every question about a screen. */
const stockControl = /(^|\/)components\/ui\//;

interface Ranked {
  path: string;
  nodes: GraphNode[];
  total: number;
  /** How many words of the question are in the file's name. */
  named: number;
}

/** The files that fit best and the source around their symbols, cut to fit a prompt. */
export function assembleFiles(
  appPath: string,
  scores: Map<GraphNode, number>,
  { maxFiles, terms }: { maxFiles: number; terms: string[] },
) {
  const scoreOf = (node: GraphNode) => scores.get(node) ?? 0;
  // File nodes take part in spreading scores, but are neither listed as symbols nor counted in a
  // file's total.
  const symbols = [...scores.keys()].filter(({ kind }) => kind !== "file");
  const ranked = Array.from(
    Map.groupBy(symbols, ({ filePath }) => filePath),
    ([path, nodes]): Ranked => ({
      path,
      nodes,
      total: nodes.reduce((sum, node) => sum + scoreOf(node), 0),
      named: countNamedTerms(path, terms),
    }),
  ).toSorted(compareFiles);

  const room: Room = { lines: limits.lines, characters: limits.characters, wasExceeded: false };
  const files = ranked.slice(0, maxFiles).map(({ path, nodes }): ExploredFile => {
    const sorted = nodes.toSorted((a, b) => a.startLine - b.startLine);
    const best = Math.max(...nodes.map(scoreOf));
    // With a best score of 100 in this file, symbols from 70 up get their source shown; weaker
    // ones can still appear in the symbol list.
    const shown = sorted.filter((node) => scoreOf(node) >= best * shownShare);
    const lines = maskSecrets(readFileSync(join(appPath, path), "utf8"), path).split(/\r?\n/);
    return {
      path,
      symbols: sorted
        .slice(0, limits.symbolsPerFile)
        .map(({ name, qualifiedName, kind, startLine }) => ({
          name: qualifiedName || name,
          kind,
          line: startLine,
        })),
      windows: fitWindows(mergeSourceWindows(shown, lines.length), lines, room),
    };
  });

  const notes: string[] = [];
  if (files.length < ranked.length)
    notes.push(`Truncated to ${files.length} of ${ranked.length} matching files.`);
  const truncated = notes.length > 0 || room.wasExceeded;
  if (truncated) notes.push("Output truncated by file, line, or character caps.");
  return { totalFiles: ranked.length, files, truncated, notes };
}

/**
 * The first difference decides. A stock control whose name matches three terms comes after another
 * file that matches one, yet before a file that matches none.
 */
function compareFiles(a: Ranked, b: Ranked): number {
  return (
    Number(b.named > 0) - Number(a.named > 0) ||
    Number(stockControl.test(a.path)) - Number(stockControl.test(b.path)) ||
    b.named - a.named ||
    b.total - a.total ||
    a.path.localeCompare(b.path)
  );
}

function countNamedTerms(path: string, terms: string[]): number {
  // The name is split like the question, so whole words are compared: savedFilters.ts counts for
  // the term save.
  const words = queryTerms(posix.basename(path, posix.extname(path)));
  return terms.filter((term) => words.includes(term)).length;
}

/**
 * Needs spans sorted by start line, since each is compared only with the last window. Symbols at
 * 10-20 and 35-40 widen to 6-24 and 31-44; 31 is within 24 + 12, so they join as 6-44.
 */
function mergeSourceWindows(sorted: LineSpan[], lineCount: number): LineSpan[] {
  const windows: LineSpan[] = [];
  for (const symbol of sorted) {
    const startLine = Math.max(1, symbol.startLine - contextLines);
    const endLine = Math.min(lineCount, symbol.endLine + contextLines);
    const last = windows.at(-1);
    if (last && startLine <= last.endLine + mergeDistance)
      last.endLine = Math.max(last.endLine, endLine);
    else windows.push({ startLine, endLine });
  }
  return windows;
}

function fitWindows(spans: LineSpan[], source: string[], room: Room): ExploredFile["windows"] {
  const windows: ExploredFile["windows"] = [];
  let linesOfFile = limits.linesPerFile;
  for (const { startLine, endLine } of spans.slice(0, limits.windowsPerFile)) {
    const wanted = endLine - startLine + 1;
    // With 120 lines for a file, windows of 80 and 60 lines get 80 and 40, and a third gets none.
    const count = Math.min(wanted, linesOfFile, room.lines);
    const lines = source
      .slice(startLine - 1, startLine - 1 + count)
      .map((text, index) => `${startLine + index} ${text}`);
    const characters = lines.join("\n").length;
    // The count is also zero or less for a window that starts past the end of the file. Leaving
    // the loop skips later windows too, which the length check below records as a cut.
    if (count <= 0 || characters > room.characters) break;
    windows.push({ startLine, endLine: startLine + count - 1, lines });
    linesOfFile -= count;
    room.lines -= count;
    room.characters -= characters;
    if (count < wanted) room.wasExceeded = true;
  }
  if (windows.length < spans.length) room.wasExceeded = true;
  return windows;
}
