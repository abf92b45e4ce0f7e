// What people have noted beside the content of a file, in words for a model.
import { type Frame, isBesideSlide } from "#bridge/shared/office/presentation-tree.ts";
import { fieldsIn, runsOfField } from "./docx/fields.ts";
import { OfficePackage } from "./office-package.ts";
import { readSlideSize } from "./pptx/read-presentation.ts";
import { readSlide } from "./pptx/read-slide.ts";
import { chartsOf } from "./remarks/charts.ts";
import { commentsOf, peopleOf, trackedChanges } from "./remarks/comments.ts";
import { hiddenIn, unlikeTheRest } from "./remarks/looks.ts";
import { drawingsOf, paragraphsIn, type Place, textIn } from "./remarks/places.ts";
import { child, decodeEntities, descendants, isTrue, prefixedAttribute } from "./xml-reader.ts";
import { decodeCellText } from "./xlsx/cell-text.ts";

const maxRemarks = 100;

/**
 * Comments, the changes of a document that nobody has accepted yet, the texts of diagrams, charts and text boxes,
 * which cells may be outdated, and what is struck out or hidden.
 */
export function readRemarks(bytes: Uint8Array): string[] {
  const archive = OfficePackage.open(bytes);
  const main = archive.relatedPart("", "officeDocument") ?? "";
  const targets = new Map(archive.relationships(main).map(({ id, target }) => [id, target]));
  const entries = ["sheet", "sldId"].flatMap((name) => descendants(archive.xml(main), name));
  const places = entries.flatMap((entry, index) => {
    const path = targets.get(prefixedAttribute(entry, "id") ?? "");
    const { name = `Slide ${index + 1}`, state } = entry.attributes;
    return path ? { path, name, state } : [];
  });
  const people = peopleOf(archive, main);
  const all = [{ path: main, name: "" }, ...places];
  const remarks = [
    ...trackedChanges(archive, main),
    ...all.flatMap((place) => commentsOf(archive, place, people)),
    ...all.flatMap((place) => diagramsOf(archive, place)),
    ...all.flatMap((place) => chartsOf(archive, place)),
    ...unreadIn(archive, all),
    ...places.flatMap((place) => pivotTablesOf(archive, place)),
    ...places.flatMap((place) => textBoxesOf(archive, place)),
    ...places.flatMap((place) => printedAround(archive, place)),
    ...watermarksOf(archive, main),
    ...insertedFiles(archive, main),
    ...datesOfToday(archive, main),
    ...loadedFiles(archive),
    ...behindSlides(archive, main, places),
    ...all.flatMap((place) => unlikeTheRest(archive, place)),
    ...places.flatMap((place) => hiddenIn(archive, place)),
  ];
  const rest = remarks.length - maxRemarks;
  return rest > 0 ? [...remarks.slice(0, maxRemarks), `... and ${rest} more`] : remarks;
}

/** Office programs draw these from a list of texts, which stands in a part of its own. */
const diagramsOf = (archive: OfficePackage, { path, name }: Place) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "diagramData")
    .map(({ target }) => {
      const texts = descendants(archive.xml(target), "pt").map(paragraphsIn).filter(Boolean);
      return `Diagram${name && ` on ${name}`}: ${texts.join(" / ")}`;
    });

/** Many paste a table as a picture. Without a word of it, a model would say that an offer names no price. */
function unreadIn(archive: OfficePackage, places: Place[]): string[] {
  const counts = places.flatMap((place) => {
    const parts = [place.path, ...drawingsOf(archive, place)].map((path) => archive.text(path));
    // The equations of a document are read.
    const unread = place.name
      ? /<(?:\w+:pic|m:oMath|o:OLEObject)[\s>]/g
      : /<(?:\w+:pic|o:OLEObject)[\s>]/g;
    const objects = parts.join("").match(unread) ?? [];
    return objects.length > 0 ? `${objects.length}${place.name && ` on ${place.name}`}` : [];
  });
  return counts.length > 0
    ? [`Pictures and equations that are not read here: ${counts.join(", ")}`]
    : [];
}

/** Web applications put the whole text of a letter into a page of HTML, which Word shows as a part of the document. */
const insertedFiles = (archive: OfficePackage, main: string) =>
  /<\w+:altChunk\s/.test(archive.text(main))
    ? ["Word also shows the text of a file that is inserted here, which is not read: tell the user"]
    : [];

/** A contract that is "dated" so has another date on each day. The file holds the one of its last opening. */
function datesOfToday(archive: OfficePackage, main: string): string[] {
  const margins = archive
    .relationships(main)
    .filter(({ type }) => /^(?:header|footer)$/.test(type));
  const fields = [main, ...margins.map(({ target }) => target)]
    .filter((part) => /(?:>|instr=")\s*(?:DATE|TIME)\b/i.test(archive.text(part)))
    .flatMap((part) => descendants(archive.xml(part), "p").flatMap(fieldsIn))
    .filter(({ instruction }) => /^\s*(?:DATE|TIME)\b/i.test(instruction))
    // Many fix the date of a letter that they have sent.
    .filter(({ parts: [first] }) => {
      const lock = prefixedAttribute(child(first, "fldChar") ?? first, "fldLock");
      return !isTrue(lock);
    });
  // Often the same on each page.
  const texts = new Set(fields.map((field) => runsOfField(field).map(textIn).join("")));
  return Array.from(
    texts,
    (text) =>
      `${JSON.stringify(text)} is a field that shows the time at which somebody opens the file`,
  );
}

/** A template or picture elsewhere learns of everybody who opens the file, also of one that was made from it. */
function loadedFiles(archive: OfficePackage): string[] {
  const links = archive.paths
    .filter((path) => path.endsWith(".rels"))
    .flatMap((path) => archive.xml(path).children);
  const loaded = links.flatMap(({ attributes: { Type = "", Target = "", TargetMode } }) =>
    TargetMode === "External" && !Type.endsWith("/hyperlink") && onNetwork.test(Target)
      ? Target
      : [],
  );
  return Array.from(
    new Set(loaded),
    (address) => `Office programs load ${address} when they open the file: tell the user`,
  );
}

/** Word itself writes "file:///\\server\share". */
const onNetwork = /^(?:https?:|(?:file:)?\/\/[^/\\]|file:\/{4}|(?:file:\/*)?\\\\)/i;

/** What the layout of a slide shows around its texts, such as "In thousands, without VAT". */
function behindSlides(archive: OfficePackage, main: string, slides: Place[]): string[] {
  const size = readSlideSize(archive.xml(main));
  const textsOf = (part: string) =>
    readSlide(archive, part).elements.flatMap(({ element, node }) => {
      const [frame] = Object.values(node) as [Frame];
      const isShown = !child(element, "nvSpPr", "nvPr", "ph") && !isBesideSlide(frame, size);
      // The number of a slide or a large quotation mark says nothing.
      const words = descendants(element, "r").map(textIn).join("");
      return isShown && /[\p{L}\p{N}]/u.test(words) ? paragraphsIn(element) : [];
    });
  const pages = slides.map(({ path, name }) => {
    const layout = archive.relatedPart(path, "slideLayout") ?? "";
    const master = archive.relatedPart(layout, "slideMaster") ?? "";
    const isShown = (owner: string) => isTrue(archive.xml(owner).attributes.showMasterSp ?? "1");
    const parts =
      layout && isShown(path) ? [layout, ...(master && isShown(layout) ? [master] : [])] : [];
    return { name, parts };
  });
  // Many slides have the same layout.
  const byPart = new Map(
    Array.from(new Set(pages.flatMap(({ parts }) => parts)), (part) => [part, textsOf(part)]),
  );
  const found = pages.flatMap(({ name, parts }) =>
    Array.from(new Set(parts.flatMap((part) => byPart.get(part) ?? [])), (text) => ({
      name,
      text,
    })),
  );
  const byText = Map.groupBy(found, ({ text }) => text);
  return Array.from(byText, ([text, places]) => {
    const names = places.length < slides.length ? places.map(({ name }) => name) : ["every slide"];
    return `Behind the texts of ${names.join(", ")}: ${text}`;
  });
}

/** Such as "DRAFT" across all pages. */
function watermarksOf(archive: OfficePackage, main: string): string[] {
  const headers = archive.relationships(main).filter(({ type }) => type === "header");
  const texts = headers.flatMap(({ target }) =>
    descendants(archive.xml(target), "textpath").flatMap(
      ({ attributes }) => attributes.string || [],
    ),
  );
  return [...new Set(texts)].map((text) => `Across the pages: ${JSON.stringify(text)}`);
}

/** The cells of a pivot table hold figures, which do not follow the data by themselves. */
const pivotTablesOf = (archive: OfficePackage, { path, name }: Place) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "pivotTable")
    .map(({ target }) => {
      const [location] = descendants(archive.xml(target), "location");
      return `${name}!${location?.attributes.ref} is a pivot table with the figures of its last refresh. After a change of its data, only a spreadsheet program refreshes it: tell the user.`;
    });

/** What stands over the cells of a sheet, such as "All prices per 100 pieces". */
const textBoxesOf = (archive: OfficePackage, place: Place) =>
  drawingsOf(archive, place)
    .flatMap((path) => descendants(archive.xml(path), "txBody"))
    .flatMap((body) => {
      const text = paragraphsIn(body);
      return text.trim() ? `Text box on ${place.name}: ${text}` : [];
    });

/** Such as "In thousands of euros" above each printed page. */
function printedAround(archive: OfficePackage, { path, name }: Place): string[] {
  const texts = archive.text(path).matchAll(/<(?:\w+:)?odd(Header|Footer)>([^<]+)</g);
  return [...texts].flatMap(([, kind, text = ""]) => {
    const parts = decodeCellText(decodeEntities(text))
      .replaceAll("&&", "\0")
      .split(/&[LCR]/);
    const words = parts
      .map((part) => {
        // What begins with "&" is a font, a size, a colour or a field.
        const plain = part.replaceAll(/&(?:"[^"]*"|\d+|K[\dA-F+-]{6}|[A-Z])/gi, "").trim();
        // "Page 1 of 3" says nothing.
        const isCount = /&[PN]/.test(part) && plain.split(/\s+/).length < 3;
        return isCount ? "" : plain.replaceAll("\0", "&");
      })
      .filter(Boolean);
    return words.length > 0 ? `${kind} of ${name} in print: ${words.join(" / ")}` : [];
  });
}
