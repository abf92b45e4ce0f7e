import type { JSXElement, ObjectExpression, Span } from "oxc-parser";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { toStyleProperties } from "#bridge/shared/preview-page/style-properties.ts";
import { findImage, hasStaticText, isStyledDynamically } from "./analyze.ts";
import { findAttribute, type SourceFile, staticText, tagName, unwrap } from "./source-file.ts";

/** Replaces a range of a file; an empty range is an insertion. */
export interface TextEdit {
  start: number;
  end: number;
  text: string;
}

/** The edits that put a change into the source. Throws for a change that has no place there. */
export function editElement(
  file: SourceFile,
  element: JSXElement,
  { styles, textContent, imageSrc, lineNumber }: VisualEditingChange,
): TextEdit[] {
  const refuse = (reason: string) =>
    preconditionError(
      `<${tagName(file, element)}> at ${file.relativePath}:${lineNumber} ${reason}.`,
    );
  const edits: TextEdit[] = [];
  const properties = toStyleProperties(styles);
  if (Object.keys(properties).length > 0) {
    if (isStyledDynamically(element)) throw refuse("is styled dynamically");
    edits.push(...editStyle(file, element, properties));
  }
  if (textContent !== undefined) {
    if (!hasStaticText(file, element)) throw refuse("has no plain text to replace");
    edits.push(editText(file, element, textContent));
  }
  if (imageSrc !== undefined) {
    const image = findImage(file, element);
    if (!image) throw refuse("has no image");
    edits.push(...editImage(file, image, imageSrc));
  }
  return edits;
}

/** All text outside the edits stays as it is. Of two edits of one range, the later one counts. */
export function applyEdits(code: string, edits: readonly TextEdit[]): string {
  const byRange = new Map(edits.map((edit) => [`${edit.start}-${edit.end}`, edit]));
  return [...byRange.values()]
    .toSorted((a, b) => b.start - a.start || b.end - a.end)
    .reduce(
      (result, { start, end, text }) => result.slice(0, start) + text + result.slice(end),
      code,
    );
}

/** Inline styles, as in the live page: they win over every class, whatever CSS the app uses. */
function editStyle(
  file: SourceFile,
  element: JSXElement,
  properties: Record<string, string>,
): TextEdit[] {
  const style = unwrap(findAttribute(element, "style")?.value);
  if (style?.type === "ObjectExpression" && style.properties.length > 0)
    return editStyleObject(file, style, properties);
  const object = `{ ${Object.entries(properties).map(writeProperty).join(", ")} }`;
  if (style) return [replace(style, object)];
  const { attributes, typeArguments, name } = element.openingElement;
  const last = attributes.at(-1);
  const space = last ? spaceBefore(file, last) : " ";
  return [insertAfter(last ?? typeArguments ?? name, `${space}style={${object}}`)];
}

function editStyleObject(
  file: SourceFile,
  { properties: existing }: ObjectExpression,
  properties: Record<string, string>,
): TextEdit[] {
  const added = new Map(Object.entries(properties));
  const edits = existing.flatMap((property) => {
    if (property.type !== "Property") return [];
    const { key } = property;
    const name = (key.type === "Identifier" ? key.name : staticText(key)) ?? "";
    const value = added.get(name);
    added.delete(name);
    return value === undefined ? [] : replace(property.value, JSON.stringify(value));
  });
  const last = existing.at(-1);
  if (!last) return edits;
  const separator = `,${spaceBefore(file, last)}`;
  const text = [...added].map((entry) => separator + writeProperty(entry)).join("");
  return [...edits, insertAfter(last, text)];
}

function editText({ code }: SourceFile, element: JSXElement, text: string): TextEdit {
  const start = element.openingElement.end;
  const children = code.slice(start, element.closingElement?.start);
  // Whitespace with a line break in it is indentation, which the page does not show.
  const [before = ""] = /^\s*\n\s*/.exec(children) ?? [];
  const trailing = children.slice(children.trimEnd().length);
  const after = trailing.includes("\n") ? trailing : "";
  const lines = text.replace(/\n+$/, "").split("\n");
  return {
    start: start + before.length,
    end: start + children.length - after.length,
    text: lines.map(writeLine).join("<br />"),
  };
}

function editImage(file: SourceFile, image: JSXElement, src: string): TextEdit[] {
  const [source, sourceSet] = [findAttribute(image, "src"), findAttribute(image, "srcSet")];
  const value = /["&\n\r]/.test(src) ? `{${JSON.stringify(src)}}` : `"${src}"`;
  const edits = source ? [replace(source, `src=${value}`)] : [];
  if (!sourceSet) return edits;
  // The browser would go on showing one of these.
  const start = file.code.slice(0, sourceSet.start).trimEnd().length;
  return [...edits, { start, end: sourceSet.end, text: "" }];
}

const writeProperty = ([name, value]: [string, string]): string =>
  `${name}: ${JSON.stringify(value)}`;

/** As a string wherever JSX would read the text as markup or drop its spaces. */
const writeLine = (line: string): string =>
  /[{}<>\r]|&[#\w]+;|^\s|\s$/.test(line) ? `{${JSON.stringify(line)}}` : line;

const replace = ({ start, end }: Span, text: string): TextEdit => ({ start, end, text });
const insertAfter = ({ end }: Span, text: string): TextEdit => ({ start: end, end, text });

/** What sets a new neighbour apart in the same way: the line break and indentation, or a space. */
function spaceBefore({ code }: SourceFile, { start }: Span): string {
  const space = code.slice(code.slice(0, start).trimEnd().length, start);
  return /\r?\n[\t ]*$/.exec(space)?.[0] ?? " ";
}
