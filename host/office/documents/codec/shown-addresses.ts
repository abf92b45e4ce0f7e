// Many links show the address to which they lead, as office programs make one of each that is typed. Where an edit
// puts another there, as in a letter to the next customer, the link has to lead to that one.
import { fieldsIn, runsOfField } from "./docx/fields.ts";
import type { OfficePackage } from "./office-package.ts";
import { textIn } from "./remarks/places.ts";
import { child, descendants, prefixedAttribute, type XmlElement } from "./xml-reader.ts";
import { escapeXml, replaceInside, type Replacement, rewrite } from "./xml-writer.ts";

/** What an address may have around the part that is shown. */
const hiddenParts = /^(?:mailto:|https?:\/\/)?(?:www\.)?\0\/?(?:\?.*)?$/i;
const anyAddress = /^(?:https?:\/\/)?(?:[^\s@/]+@)?[^\s@/]+\.\p{L}{2,}(?:[/?#:]\S*)?$/iu;

/** As files hold it. What is encoded already stays. */
const encode = (address: string) => encodeURI(address.toWellFormed()).replaceAll("%25", "%");

/** The address of a link whose text was another one before; undefined where it stays. */
function followedAddress(address: string, before: string, now: string): string | undefined {
  const isShown = (text: string) =>
    hiddenParts.test(address.toLowerCase().replace(text.toLowerCase(), "\0"));
  if (!before || before === now || !anyAddress.test(now)) return undefined;
  if (!isShown(before) && !isShown(encode(before))) return undefined;
  const [scheme = "https://"] = /^https?:\/\//i.exec(address) ?? [];
  const start = now.includes("@") ? "mailto:" : /^https?:/i.test(now) ? "" : scheme;
  return start + encode(now);
}

/** What replaces the element of such a link. */
export function followText(
  archive: OfficePackage,
  path: string,
  { element, before, now }: { element: XmlElement; before: string; now: string },
): Replacement[] {
  const { attributes } = element;
  const idName = Object.keys(attributes).find((name) => name.endsWith(":id")) ?? "";
  const address = archive.addressOf(path, attributes[idName]) ?? "";
  const followed = followedAddress(address, before, now);
  if (followed === undefined) return [];
  // Some repeat their text, for programs that read it aloud.
  const repeated = Object.keys(attributes).filter((name) => attributes[name] === before);
  const changes = Object.fromEntries(repeated.map((name) => [name, now]));
  const id = archive.relateToAddress(path, followed);
  return [[element, rewrite(element, { ...changes, [idName]: id })]];
}

/** Documents that were once in the binary format have their links as fields. */
const linkField = /^\s*HYPERLINK\s+"([^"]+)"/i;
const anyLink = /<\w+:(?:hyperlink|hlinkClick)\s|>\s*HYPERLINK\s/i;

function followField(element: XmlElement, before: string, now: string): Replacement[] {
  const [, address = ""] = linkField.exec(element.text) ?? [];
  const followed = followedAddress(address, before, now);
  if (followed === undefined) return [];
  const instruction = element.text.replace(address, () => followed);
  return [[element, rewrite(element, {}, escapeXml(instruction))]];
}

/** For documents and presentations, whose links stand around or in their words. */
export function followTexts(archive: OfficePackage, opened: OfficePackage): void {
  const paths = new Set(archive.paths);
  for (const path of opened.paths) {
    const markup = path.endsWith(".xml") ? opened.text(path) : "";
    if (!anyLink.test(markup)) continue;
    if (!paths.has(path) || archive.text(path) === markup) continue;
    const former = Map.groupBy(linksIn(opened.xml(path)), ({ id }) => id);
    const changes = linksIn(archive.xml(path)).flatMap(({ element, id, text: now }) => {
      const texts = (former.get(id) ?? []).map(({ text }) => text);
      const follow = (before: string) =>
        element.name === "instrText"
          ? followField(element, before, now)
          : followText(archive, path, { element, before, now });
      return texts.includes(now) ? [] : texts.flatMap(follow).slice(0, 1);
    });
    if (changes.length > 0) archive.setContent(path, replaceInside(archive.xml(path), changes));
  }
}

function linksIn(root: XmlElement) {
  const ofWords = descendants(root, "r").map((run) => ({
    element: child(run, "rPr", "hlinkClick"),
    text: textIn(run),
  }));
  const around = descendants(root, "hyperlink").map((element) => ({
    element,
    text: textIn(element),
  }));
  const fields = descendants(root, "p")
    .flatMap(fieldsIn)
    .filter(({ instruction }) => linkField.test(instruction))
    .map((field) => ({
      element: field.parts.flatMap((part) => child(part, "instrText") ?? [])[0],
      text: runsOfField(field).map(textIn).join(""),
    }));
  return [...ofWords, ...around, ...fields].flatMap(({ element, text }) =>
    element ? { element, text, id: prefixedAttribute(element, "id") ?? element.text } : [],
  );
}
