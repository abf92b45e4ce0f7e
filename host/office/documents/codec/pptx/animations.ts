import type { XmlElement } from "../xml-reader.ts";
import { outerXml, rewrite } from "../xml-writer.ts";

/** Such as of the words that appear with a click. A file that animates a shape it lacks counts as damaged. */
export function withoutLostShapes(timing: XmlElement, slide: string): string {
  const ids = new Set(
    Array.from(slide.matchAll(/<\w+:cNvPr\b[^>]*?\sid="(\d+)"/g), ([, id]) => id),
  );
  /** "" for what is nothing without the lost shape: its effect, the click for that, an empty list. */
  const follow = (element: XmlElement): string => {
    const { name, attributes, children } = element;
    if (attributes.spid !== undefined && !ids.has(attributes.spid)) return "";
    const parts = children.map(follow);
    const left = parts.filter(Boolean);
    if (left.length === parts.length)
      return parts.every((part, index) => part === outerXml(children[index]!))
        ? outerXml(element)
        : rewrite(element, {}, parts);
    const isKept = name === "timing" ? parts[0] !== "" : name.endsWith("Lst") && left.length > 0;
    return isKept ? rewrite(element, {}, left) : "";
  };
  return follow(timing);
}
