import type { ComponentStyles } from "./messages.ts";

/**
 * The inline style properties that a change sets. The live page and the source both get exactly
 * these, so that a saved change looks as it did while editing.
 */
export function toStyleProperties({
  margin,
  padding,
  dimensions,
  border,
  backgroundColor,
  text,
}: ComponentStyles & { dimensions?: { width?: string; height?: string } }): Record<string, string> {
  const properties = {
    marginTop: margin?.top,
    marginRight: margin?.right,
    marginBottom: margin?.bottom,
    marginLeft: margin?.left,
    paddingTop: padding?.top,
    paddingRight: padding?.right,
    paddingBottom: padding?.bottom,
    paddingLeft: padding?.left,
    ...dimensions,
    borderWidth: border?.width,
    borderStyle: border?.width && "solid",
    borderRadius: border?.radius,
    borderColor: border?.color,
    backgroundColor,
    ...text,
  };
  return Object.fromEntries(
    Object.entries(properties).flatMap(([name, value]) => (value ? [[name, value]] : [])),
  );
}
