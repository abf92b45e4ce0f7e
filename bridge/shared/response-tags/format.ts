import { escapeXmlAttribute, escapeXmlText } from "../escaping.ts";
import { RESPONSE_TAG_PREFIX, type PromptTagKind, type ResponseTagKind } from "./vocabulary.ts";

/** A whole element with its attributes and body escaped. Undefined attributes are left out. */
export function formatResponseTag(
  kind: ResponseTagKind | PromptTagKind,
  attributes: Record<string, string | number | undefined> = {},
  body = "",
): string {
  const name = RESPONSE_TAG_PREFIX + kind;
  const pairs = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escapeXmlAttribute(String(value))}"`);
  return `<${name}${pairs.join("")}>${escapeXmlText(body)}</${name}>`;
}
