import { OfficePackage } from "../office-package.ts";
import { child, descendants } from "../xml-reader.ts";
import { escapeXml, outerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import { type Field, fieldsIn, runsOfField } from "./fields.ts";
import { w } from "./markup.ts";

const partOfMerge = /^word\/(?:document|header\d*|footer\d*|settings)\.xml$/;
const fieldName = /^\s*MERGEFIELD\s+(?:"([^"]+)"|(\S+))/i;
/** Such as \# "#,##0.00" and \@ "dd.MM.yyyy". */
const fieldFormat = /\\[#@]\s*(?:"([^"]+)"|(\S+))/;

export interface MergeTexts {
  bytes: Uint8Array;
  /** How a field shows its value, by the text in its place. Empty where it shows it as it is. */
  formats: ReadonlyMap<string, string>;
}

/**
 * Writes the merge fields of a document as the texts {{Name}}: «Name», which they show, may also be a name in
 * quotes. Filled as fields, they would lose their texts again as soon as a word processor updates them.
 */
export function writeMergeFieldsAsTexts(source: Uint8Array): MergeTexts {
  const archive = OfficePackage.open(source);
  const formats = new Map<string, string>();
  for (const path of archive.paths.filter((each) => partOfMerge.test(each))) {
    const root = archive.xml(path);
    const texts = descendants(root, "p")
      .flatMap(fieldsIn)
      .flatMap((field) => writeAsText(field, formats));
    // Whoever gets a letter would be asked for the list of all recipients, and told where it is.
    const links = descendants(root, "mailMerge").map((merge): Replacement => [merge, ""]);
    const replacements = [...texts, ...links];
    if (replacements.length > 0) archive.setContent(path, replaceInside(root, replacements));
  }
  return { bytes: archive.toBytes(), formats };
}

function writeAsText(field: Field, formats: Map<string, string>): Replacement[] {
  const { instruction, parts } = field;
  const [, quoted, plain] = fieldName.exec(instruction) ?? [];
  const name = quoted ?? plain;
  if (!name) return [];
  const look = child(
    runsOfField(field).find((run) => child(run, "t")),
    "rPr",
  );
  const [, quotedFormat = "", format = quotedFormat] = fieldFormat.exec(instruction) ?? [];
  const placeholder = placeholderFor(name, format, formats);
  const text = w("t", { "xml:space": "preserve" }, escapeXml(placeholder));
  const [first, ...others] = parts;
  return [
    [first, w("r", {}, look && outerXml(look), text)],
    ...others.map((part): Replacement => [part, ""]),
  ];
}

/** One value may be shown as a date here and as a year there. Spaces at its end change no name. */
function placeholderFor(name: string, format: string, formats: Map<string, string>): string {
  let placeholder = `{{${name}}}`;
  while ((formats.get(placeholder) ?? format) !== format)
    placeholder = placeholder.replace(/\}\}$/, " }}");
  formats.set(placeholder, format);
  return placeholder;
}
