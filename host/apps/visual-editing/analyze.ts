import type { JSXElement, Node } from "oxc-parser";
import type { ComponentAnalysis } from "#bridge/contracts/visual-editing.ts";
import {
  findAttribute,
  markOf,
  type SourceFile,
  staticText,
  tagName,
  unwrap,
} from "./source-file.ts";

/** What of an element can be edited without losing something that the code computes. */
export function analyzeElement(file: SourceFile, element: JSXElement): ComponentAnalysis {
  const image = findImage(file, element);
  const source = image && unwrap(findAttribute(image, "src")?.value);
  const imageSrc = staticText(source);
  // A picture among the source files is imported, and stays the same as well.
  const isFixed = source?.type === "Identifier" && file.imported.has(source.name);
  const isText = hasStaticText(file, element);
  return {
    mark: markOf(file, element, isText ? element.end : element.openingElement.end),
    isDynamic: isStyledDynamically(element),
    hasStaticText: isText,
    hasImage: image !== undefined,
    ...(image && { imageSrc, isDynamicImage: imageSrc === undefined && !isFixed }),
  };
}

/** A fixed style would override the looks between which such an element switches. */
export function isStyledDynamically(element: JSXElement): boolean {
  const style = findAttribute(element, "style");
  const className = unwrap(findAttribute(element, "className")?.value);
  return (style !== undefined && !isPlainStyle(unwrap(style.value))) || hasCondition(className);
}

function isPlainStyle(node: Node | undefined): boolean {
  return (
    node?.type === "ObjectExpression" &&
    node.properties.every(
      (property) =>
        property.type === "Property" &&
        !property.computed &&
        (property.value.type === "Literal" ||
          (property.value.type === "UnaryExpression" &&
            property.value.argument.type === "Literal") ||
          staticText(property.value) !== undefined),
    )
  );
}

function hasCondition(node: Node | undefined): boolean {
  const holdsOne = (parts: readonly Node[]) => parts.some((part) => hasCondition(unwrap(part)));
  switch (node?.type) {
    case "ConditionalExpression":
    case "LogicalExpression":
    case "ArrowFunctionExpression":
    // As in cn({ active: isActive }).
    case "ObjectExpression":
      return true;
    case "CallExpression":
      return holdsOne(node.arguments);
    case "TemplateLiteral":
      return holdsOne(node.expressions);
    case "BinaryExpression":
      return holdsOne([node.left, node.right]);
    default:
      return false;
  }
}

/** Only text and line breaks: a new text replaces all children. */
export function hasStaticText(file: SourceFile, { children }: JSXElement): boolean {
  const texts = children.map((child) => {
    if (child.type === "JSXText") return child.value;
    return child.type === "JSXElement" && tagName(file, child) === "br" ? "" : staticText(child);
  });
  return !texts.includes(undefined) && texts.join("").trim() !== "";
}

/**
 * The element if it is an image, or the one that its content begins with. An image further down
 * need not be the first in the page, which is the one that the page swaps.
 */
export function findImage(file: SourceFile, element: JSXElement): JSXElement | undefined {
  const isImage = /(?:^|\.)img$|Image$/.test(tagName(file, element));
  if (isImage && findAttribute(element, "src")) return element;
  const first = element.children.find(
    (child) => child.type !== "JSXText" && unwrap(child)?.type !== "JSXEmptyExpression",
  );
  return first?.type === "JSXElement" ? findImage(file, first) : undefined;
}
