// How a model reads the pictures, charts, equations and text boxes of a document: as ![Roof](picture-48213). In the tree,
// each is a character of the text.
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import { objectName } from "#bridge/shared/office/object-names.ts";

type Marks = DocumentTree["objects"];

/** Private characters. Those that a document itself holds stand for nothing. */
export const objectSigns = /[\ue000-\uefff]/g;

export const writeMarks = (text: string, marks: Marks = {}): string =>
  text.replaceAll(objectSigns, (sign) => marks[sign] ?? sign);

const anyPicture = /!\[((?:(?!\]\()[^\n])*)\]\(([a-z]+-\d+)\)/g;

const replaceMarks = (
  text: string,
  replace: (mark: string, label: string, name: string) => string,
): string =>
  text.replaceAll(anyPicture, (written: string, label: string, name: string) =>
    objectName.test(name) ? replace(written, label, name) : written,
  );

export const withoutMarks = (text: string): string => replaceMarks(text, () => "");

const lettersOf = (text: string) => text.replaceAll(/[\s\\|∣]/g, "");

/** What a model has written, with the characters of the tree. */
export function readMarks(text: string, marks: Marks = {}): string {
  const byName = new Map(
    Object.entries(marks).map(([sign, mark]) => [/[^(]*(?=\)$)/.exec(mark)?.[0], { sign, mark }]),
  );
  return replaceMarks(text, (written, label, name) => {
    const { sign, mark } = byName.get(name) ?? {};
    if (!sign || !mark)
      throw new Error(
        `Nothing was changed: ${written} is not in this document now. Read it again, and copy such marks from there.`,
      );
    // Who translates a text also translates the descriptions of its pictures.
    if (label && name.startsWith("equation") && lettersOf(written) !== lettersOf(mark))
      throw new Error(
        `Nothing was changed: ${mark} can be moved, copied or deleted, but what it says can't be changed here. Write a new equation as text in its place.`,
      );
    return sign;
  });
}
