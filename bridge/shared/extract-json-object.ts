import { parseJson } from "./json.ts";

/** Keeps the search linear in a text with many objects that never close. */
const charactersWalkedPerCharacter = 8;

/**
 * The first JSON object in a model's text. When none parses, it returns what stands between the
 * outermost braces, so callers parse the result themselves.
 */
export function extractJsonObject(text: string): string | null {
  const first = text.indexOf("{");
  const last = text.lastIndexOf("}");
  if (first === -1 || last < first) return null;
  const outer = text.slice(first, last + 1);
  if (parseJson(outer) !== undefined) return outer;

  let budget = text.length * charactersWalkedPerCharacter;
  for (const { index } of text.matchAll(/\{(?=[ \t\n\r]*["}])/g)) {
    if (budget <= 0) break;
    const candidate = untilBracesClose(text.slice(index, index + budget));
    budget -= candidate.length;
    if (parseJson(candidate) !== undefined) return candidate;
  }
  return outer;
}

/** The whole text if its first brace never closes. */
function untilBracesClose(text: string): string {
  let depth = 0;
  let isInString = false;
  for (let index = 0; index < text.length; index++) {
    const character = text[index];
    if (character === '"') isInString = !isInString;
    else if (isInString) index += character === "\\" ? 1 : 0;
    else if (character === "{") depth++;
    else if (character === "}" && --depth === 0) return text.slice(0, index + 1);
  }
  return text;
}
