/*
 * Carries bold, italic, underline and strike from old words over to the words that replace them.
 * New text is split into characters, each gets the look of its old owner unless its run says
 * otherwise, and equal neighbours are joined again, so that two versions can also be compared
 * whatever their division into runs.
 */
import type { Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { findOwners } from "../codec/text-owners.ts";
import { textOf, type WrittenRun } from "./written-text.ts";

export const runsOf = ({ text, children = [] }: Paragraph): Run[] =>
  text === undefined
    ? children.map((run) => (typeof run === "string" ? { text: run } : run))
    : [{ text }];

/**
 * Blank runs don't count against bold, so a paragraph without any text is bold too.
 */
export const isBold = (runs: readonly WrittenRun[]) =>
  runs.every(({ text, bold }) => bold || !text.trim());

type Words = Pick<Run, "text" | "bold" | "italic" | "underline" | "strike">;

const emphasisOf = ({ bold, italic, underline, strike }: Partial<Words> = {}) => ({
  bold: bold ?? false,
  italic: italic ?? false,
  underline: underline ?? false,
  strike: strike ?? false,
});

/** The words as a change has written them. What it leaves open is as in the words that they replace. */
export function emphasise(old: readonly Words[], runs: readonly WrittenRun[]): Words[] {
  const owners = findOwners(
    old.map(({ text }) => text),
    textOf(runs),
  );
  // Runs on across all runs, since the owners are looked up by position in their joined text.
  // Without an owner, a character looks like the first old word, or plain if there is none.
  let at = 0;
  return joinAlike(
    runs.flatMap(({ text, ...said }) =>
      Array.from({ length: text.length }, (_, index) => ({
        ...emphasisOf(old[owners[at++] ?? 0]),
        ...said,
        text: text.charAt(index),
      })),
    ),
  );
}

function joinAlike(runs: readonly Words[]): Words[] {
  const joined: Words[] = [];
  const signsOf = (run: Words) => Object.values(emphasisOf(run)).join();
  // Empty runs would part equal neighbours: bold "a", plain "", bold "b" becomes one bold "ab".
  // What is pushed is a new object, so appending to it leaves the caller's runs as they were.
  for (const run of runs.filter(({ text }) => text)) {
    const last = joined.at(-1);
    if (last && signsOf(last) === signsOf(run)) last.text += run.text;
    else joined.push({ ...emphasisOf(run), text: run.text });
  }
  return joined;
}

/** Whether the old words are the new ones, and look like them. */
export const saysNothingNew = (old: readonly Words[], runs: readonly WrittenRun[]): boolean =>
  textOf(old) === textOf(runs) &&
  JSON.stringify(joinAlike(old)) === JSON.stringify(joinAlike(emphasise(old, runs)));
