/*
 * Turns an edited document tree into the bytes of a docx package. With a source file, the tree is
 * written over the parsed original, so that untouched parts and properties stay as they were;
 * without one, a minimal package is built first. The body is written section by section and set as
 * the main part, then headers, notes and text boxes follow, and then passes over the finished
 * markup settle note references, fields and bookmarks. The archive and the parsed document are
 * shared by these steps and changed in place, so their order matters.
 */
import type {
  DocumentSection,
  DocumentTree,
  HeaderOrFooter,
  MarginText,
} from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { isMostlyRightToLeft } from "#bridge/shared/office/direction.ts";
import { namespaces, officeContentType, OfficePackage } from "../office-package.ts";
import { isSameData } from "../values.ts";
import { innerXml, outerXml, replaceInside, rewrite } from "../xml-writer.ts";
import { keepEditedFields, noteFields } from "./bound-fields.ts";
import { dropDeletedNotes, dropSignsOfEmptied, findReferences } from "./deleted-notes.ts";
import { findBookmarks, keepLostReferences, settleFields } from "./lost-references.ts";
import { w } from "./markup.ts";
import { recogniseMoved } from "./moved-paragraphs.ts";
import { orderNotes } from "./note-order.ts";
import { hideObjects, showObjects } from "./object-signs.ts";
import { placeSigns } from "./place-note-signs.ts";
import { ParsedDocument } from "./read-document.ts";
import { keepFieldsApart } from "./spanning-fields.ts";
import { writeSplitParagraphs } from "./split-paragraphs.ts";
import { writeBlocks, writeClosedBlocks, writeParagraph } from "./write-blocks.ts";
import { writeNoteSigns } from "./write-note-signs.ts";
import { pageProperties, writeProperties } from "./write-properties.ts";

const prefixes = { "xmlns:w": namespaces.word, "xmlns:r": namespaces.relationships };
const contentType = (name: string) => officeContentType(`wordprocessingml.${name}+xml`);

const blocksOf = (sections: DocumentSection[]) =>
  sections.flatMap(({ children }) => children ?? []);

export function writeDocument(tree: DocumentTree): Uint8Array {
  // An explicit `isSealed` wins. Otherwise it is true for a document made from nothing and false
  // for one with a source.
  const { title, source, isSealed = !source } = tree;
  if (!Array.isArray(tree.sections)) throw new Error("It has no list of sections");
  const archive = source ? OfficePackage.open(source) : emptyDocument();
  // Must come before the parsing below, which reads the archive as it stands here. The counterpart
  // `showObjects` runs under the same condition, after the last change of markup.
  if (tree.objects) hideObjects(archive);
  const document = new ParsedDocument(archive);
  if (!source) document.definitions.supplyAll();

  const identified = { ...tree, sections: recogniseMoved(tree.sections, document) };
  keepFieldsApart(blocksOf(document.sections), blocksOf(identified.sections), document);
  // A tree that already carries note signs is taken as it is; for others they are placed here,
  // before the text is measured and written.
  const { sections, margins = [] } = tree.hasNoteSigns
    ? identified
    : placeSigns(identified, document);
  // One direction is decided from the text of all sections together. Like `splitParagraphs`, it is
  // set on the shared `document` before the sections are written with it.
  document.isRightToLeft = isMostlyRightToLeft(officeTextLines(sections).join("\n"));
  document.splitParagraphs = writeSplitParagraphs(sections, document);
  const content = sections.map((section, index) =>
    writeSection(section, index === sections.length - 1, archive, document),
  );
  const { path, body } = document;
  // Taken before `setContent` below replaces the part, for `keepEditedFields` to use at the end.
  const fields = noteFields(archive, path);
  // A tree with an empty list of sections still gets one empty paragraph.
  const newBody = rewrite(body, {}, content.length > 0 ? content : w("p"));
  // This stays the tree of the part as it was before the edit. The later steps use it to find
  // former note references and bookmarks, while `archive.xml(path)` then gives the new markup.
  const root = archive.xml(path);
  const references = findReferences(root.source);
  // The root's own attributes are spread last, so a declaration that the file already has wins
  // over the one in `prefixes`.
  archive.setContent(path, replaceInside(root, [[body, newBody]]), {
    ...prefixes,
    ...root.attributes,
  });
  // Has to follow the setting of the body: a changed text box is found by its old markup in what
  // has just been written.
  writeMargins(margins, archive, document);
  writeNoteSigns(archive, path, root);
  dropSignsOfEmptied(margins, archive, document);
  dropDeletedNotes(archive, path, references);
  orderNotes(archive, path, references);
  settleFields(archive, path);
  keepLostReferences(archive, path, findBookmarks(root.source));
  archive.title = title;
  keepEditedFields(archive, path, fields);
  if (tree.objects) showObjects(archive);
  return archive.toBytes({ isSealed });
}

/**
 * Writes back only texts that have an origin in the file and differ from it. Those of one part are
 * replaced together, as their elements belong to the same parsed root; text boxes follow one by
 * one.
 */
function writeMargins(
  margins: MarginText[],
  archive: OfficePackage,
  document: ParsedDocument,
): void {
  const changed = margins.flatMap((margin) => {
    const origin = document.takeOrigin(margin);
    // The part's path is what stands before the first space of the id: "word/footnotes.xml 2"
    // gives "word/footnotes.xml".
    const path = margin.sourceId?.split(" ")[0] ?? "";
    return origin && !isSameData(margin, origin.node) ? { margin, path, ...origin } : [];
  });
  const isBox = ({ margin }: (typeof changed)[number]) => margin.kind === "textBox";
  const withoutBoxes = changed.filter((each) => !isBox(each));
  for (const [path, texts] of Map.groupBy(withoutBoxes, (each) => each.path)) {
    document.writtenPart = path;
    const root = archive.xml(path);
    const written = texts.map(
      ({ margin, element }) => [element, writeClosedBlocks(margin.children, document)] as const,
    );
    // Where the text is the whole part, its blocks become the content. Where it is one element
    // among others, only the changed elements are swapped and the rest of the root stays.
    const content =
      written[0]?.[0] === root
        ? written[0][1]
        : replaceInside(
            root,
            written.map(([element, blocks]) => [element, rewrite(element, {}, blocks)]),
          );
    archive.setContent(path, content);
  }
  // Whatever was written around a box has copied it as it was.
  for (const { path, element, margin } of changed.filter(isBox)) {
    document.writtenPart = path;
    const box = rewrite(element, {}, writeClosedBlocks(margin.children, document));
    const copies = [element, document.boxesForOldPrograms.get(element) ?? element];
    // The part is read anew for each box, so a second box in it builds on the first. The
    // replacement is a function because a "$&" in the user's text would otherwise be taken as a
    // pattern.
    const content = copies.reduce(
      (markup, copy) => markup.replaceAll(outerXml(copy), () => box),
      innerXml(archive.xml(path)),
    );
    archive.setContent(path, content);
  }
  document.writtenPart = document.path;
}

function emptyDocument(): OfficePackage {
  const archive = OfficePackage.empty();
  const path = "word/document.xml";
  archive.addMainPart(path, contentType("document.main"), w("document", prefixes, w("body")));
  // Without it, word processors open the file in a compatibility mode for old versions.
  const mode = w("compatSetting", {
    name: "compatibilityMode",
    uri: "http://schemas.microsoft.com/office/word",
    val: 15,
  });
  const settings = w("settings", prefixes, w("compat", {}, mode));
  archive.add("word/settings.xml", contentType("settings"), settings);
  archive.relate(path, "settings", "word/settings.xml");
  return archive;
}

/**
 * Returns the blocks of a section with its `sectPr`. In WordprocessingML the last section's stands
 * directly in the body, and that of an earlier one within the section's last paragraph.
 */
function writeSection(
  section: DocumentSection,
  isLast: boolean,
  archive: OfficePackage,
  document: ParsedDocument,
): string {
  function addMarginPart(kind: "header" | "footer", content: HeaderOrFooter | undefined): string {
    if (!content) return "";
    // Numbered here and not by `partNames`: several sections may ask for the same name.
    const path = archive.freePath(`word/${kind}#.xml`);
    // Switched only while these blocks are written, and set back before the section's own blocks
    // follow.
    document.writtenPart = path;
    const blocks = writeClosedBlocks(content.default, document);
    document.writtenPart = document.path;
    archive.add(path, contentType(kind), w(kind === "header" ? "hdr" : "ftr", prefixes, blocks));
    const id = archive.relate(document.path, kind, path);
    return w(`${kind}Reference`, { type: "default", "r:id": id });
  }

  const origin = document.takeOrigin(section);
  const markup = {
    headerReference: addMarginPart("header", section.headers),
    footerReference: addMarginPart("footer", section.footers),
    ...pageProperties({ ...section.properties, ...section }),
  };
  // `asRead` holds no header or footer references. A section without `headers` therefore yields ""
  // on both sides, and an old reference stays; one with `headers` counts as changed and points to
  // the new part.
  const old = origin && { element: origin.element, asRead: pageProperties(origin.node) };
  const properties = writeProperties("sectPr", markup, old);

  const blocks = section.children ?? [];
  if (isLast) return writeBlocks(blocks, document) + properties;
  const last = blocks.at(-1);
  // Even an empty `sectPr` is needed here, as without one this section would run into the next.
  const sectionBreak = properties || w("sectPr");
  // A section that ends in a table, or has no blocks, gets an empty paragraph to carry the break.
  return last && "paragraph" in last
    ? writeBlocks(blocks.slice(0, -1), document) +
        writeParagraph(last.paragraph, document, sectionBreak)
    : writeBlocks(blocks, document) + writeParagraph({}, document, sectionBreak);
}
