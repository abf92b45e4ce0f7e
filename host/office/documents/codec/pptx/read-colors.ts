import type { Fill } from "#bridge/shared/office/presentation-tree.ts";
import { themeColor } from "../theme-colors.ts";
import { hexColor, tintColor } from "../values.ts";
import { child, toNumber, type XmlElement } from "../xml-reader.ts";

/** Returns the colour inside an element such as `solidFill`. */
export type ColorReader = (holder: XmlElement | undefined) => string | undefined;

export function createColorReader(
  master: XmlElement | undefined,
  theme: XmlElement | undefined,
): ColorReader {
  const mapping = child(master, "clrMap")?.attributes ?? {};
  return (holder) => {
    const element = holder?.children[0];
    const { val = "", lastClr } = element?.attributes ?? {};
    const color =
      element?.name === "schemeClr"
        ? themeColor(theme, mapping[val] ?? val)
        : hexColor(lastClr ?? val);
    const share = (name: string) => {
      const value = toNumber(child(element, name)?.attributes.val);
      return value === undefined ? undefined : value / 100_000;
    };
    // "40% lighter" is stored as an offset, "25% darker" as a factor alone.
    return color && tintColor(color, share("lumOff") ?? Math.min(0, (share("lumMod") ?? 1) - 1));
  };
}

export const fillOf = (color: string | undefined): Fill | undefined =>
  color ? { type: "solid", color } : undefined;

/** Undefined where the properties leave the fill to be inherited. A gradient gives its first colour. */
export function readFill(
  properties: XmlElement | undefined,
  readColor: ColorReader,
): Fill | undefined {
  if (child(properties, "noFill")) return { type: "none" };
  return fillOf(
    readColor(child(properties, "solidFill") ?? child(properties, "gradFill", "gsLst", "gs")),
  );
}
