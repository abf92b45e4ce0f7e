import type { JSXAttribute, JSXElement, Node } from "oxc-parser";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import {
  ErrorKind,
  isVelkrinStudioError,
  preconditionError,
  validationError,
} from "#bridge/shared/errors.ts";
import {
  type ComponentLocation,
  parseComponentId,
} from "#bridge/shared/preview-page/component-id.ts";
import type { ElementMark } from "#bridge/shared/preview-page/element-mark.ts";
import { readFileToOpen } from "../files/bounded-reader.ts";
import { locateEntry } from "#host/base/project-folder.ts";

/** A component file of an app, with its elements by the offsets at which they start. */
export interface SourceFile {
  relativePath: string;
  code: string;
  elements: ReadonlyMap<number, JSXElement>;
  /** The names that its imports give to what they bring. */
  imported: ReadonlySet<string>;
}

/** The id comes from the previewed page, which may name any path. */
export function locateComponent(componentId: string): ComponentLocation {
  const location = parseComponentId(componentId);
  if (location && /\.[jt]sx$/.test(location.relativePath)) return location;
  throw validationError(`Invalid component id: ${componentId}`);
}

/** A file that is gone has no elements. */
export async function readSourceFile(folder: string, path: string): Promise<SourceFile> {
  const { relativePath, fullPath } = await locateEntry(folder, path);
  const file = { rootPath: folder, filePath: fullPath, displayPath: path };
  const code = await readFileToOpen(file).catch((error: unknown) => {
    if (isVelkrinStudioError(error) && error.kind === ErrorKind.NotFound) return "";
    throw error;
  });
  const { parseSync, Visitor } = await import("oxc-parser");
  const { program, errors, module } = parseSync(path, code);
  if (errors[0]) throw preconditionError(`${path} has a syntax error: ${errors[0].message}`);
  const elements = new Map<number, JSXElement>();
  new Visitor({ JSXElement: (element) => void elements.set(element.start, element) }).visit(
    program,
  );
  const imports = module.staticImports.flatMap(({ entries }) => entries);
  const imported = new Set(imports.map(({ localName }) => localName.value));
  return { relativePath, code, elements, imported };
}

const beginningWith = ({ code, elements }: SourceFile, text: string): JSXElement[] =>
  [...elements.values()].filter(({ start }) => code.startsWith(text, start));

/** Identifies an element by its code up to `end`. */
export function markOf(file: SourceFile, element: JSXElement, end: number): ElementMark {
  const code = file.code.slice(element.start, end);
  const twins = beginningWith(file, code);
  return { code, index: twins.indexOf(element), count: twins.length };
}

/**
 * Undefined when it has changed or gone. A picked element is found by its code: since then, the agent may
 * have written lines above it, and another one stands in its place.
 */
export function findElement(
  file: SourceFile,
  { lineNumber, columnNumber }: ComponentLocation,
  { componentName: name, mark }: Partial<VisualEditingChange> = {},
): JSXElement | undefined {
  // Lines end where the parser of the component tagger ends them.
  const lineEnds = file.code.matchAll(/\r\n|[\n\r\u2028\u2029]/g);
  const lineStarts = [0, ...Array.from(lineEnds, (end) => end.index + end[0].length)];
  const inPlace = file.elements.get((lineStarts[lineNumber - 1] ?? Number.NaN) + columnNumber);
  const twins = mark ? beginningWith(file, mark.code) : [];
  const marked = twins.length === mark?.count ? twins[mark.index] : undefined;
  const element = mark ? marked : inPlace;
  return element && (!name || name === tagName(file, element)) ? element : undefined;
}

export function tagName({ code }: SourceFile, { openingElement: { name } }: JSXElement): string {
  return code.slice(name.start, name.end);
}

export function findAttribute(element: JSXElement, name: string): JSXAttribute | undefined {
  return element.openingElement.attributes.findLast(
    (attribute): attribute is JSXAttribute =>
      attribute.type === "JSXAttribute" && attribute.name.name === name,
  );
}

/** What stands in the braces of an attribute or a child; anything else as it is. */
export function unwrap(node: Node | null | undefined): Node | undefined {
  const isWrapper =
    node?.type === "JSXExpressionContainer" ||
    node?.type === "ParenthesizedExpression" ||
    node?.type === "TSAsExpression" ||
    node?.type === "TSSatisfiesExpression";
  return isWrapper ? unwrap(node.expression) : (node ?? undefined);
}

/** The text of a string that involves no computation. */
export function staticText(node: Node | null | undefined): string | undefined {
  const value = unwrap(node);
  if (value?.type === "Literal" && typeof value.value === "string") return value.value;
  if (value?.type !== "TemplateLiteral" || value.expressions.length > 0) return undefined;
  return value.quasis[0]?.value.cooked ?? undefined;
}
