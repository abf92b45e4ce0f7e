import { hexColor } from "./values.ts";
import { child, type XmlElement } from "./xml-reader.ts";

/** The colour that a theme part gives a name such as "accent1". */
export function themeColor(theme: XmlElement | undefined, name: string): string | undefined {
  const color = child(theme, "themeElements", "clrScheme", name)?.children[0];
  return hexColor(color?.attributes.lastClr ?? color?.attributes.val);
}
