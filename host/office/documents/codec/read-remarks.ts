// What people have noted beside the content of a file, in words for a model.
import { columnLettersFromOne, maxSheetColumns } from "#bridge/shared/office/cell-references.ts";
import { OfficePackage } from "./office-package.ts";
import { descendants, parseXml, prefixedAttribute, type XmlElement } from "./xml-reader.ts";

const maxRemarks = 100;

/**
 * Comments, the changes of a document that nobody has accepted yet, the texts of diagrams and text boxes, which
 * cells may be outdated, and what is hidden.
 */
export function readRemarks(bytes: Uint8Array): string[] {
  const archive = OfficePackage.open(bytes);
  const main = archive.relatedPart("", "officeDocument") ?? "";
  const entries = ["sheet", "sldId"].flatMap((name) => descendants(archive.xml(main), name));
  const places = archive.relationships(main).flatMap(({ id, target }) => {
    const index = entries.findIndex((entry) => prefixedAttribute(entry, "id") === id);
    return index < 0
      ? []
      : {
          path: target,
          name: entries[index]?.attributes.name ?? `Slide ${index + 1}`,
          state: entries[index]?.attributes.state,
        };
  });
  const people = peopleOf(archive, main);
  const remarks = [
    ...trackedChanges(archive, main),
    ...[{ path: main, name: "" }, ...places].flatMap((place) => commentsOf(archive, place, people)),
    ...[{ path: main, name: "" }, ...places].flatMap((place) => diagramsOf(archive, place)),
    ...unreadIn(archive, main),
    ...places.flatMap((place) => pivotTablesOf(archive, place)),
    ...places.flatMap((place) => textBoxesOf(archive, place)),
    ...places.flatMap((place) => hiddenIn(archive, place)),
  ];
  const rest = remarks.length - maxRemarks;
  return rest > 0 ? [...remarks.slice(0, maxRemarks), `... and ${rest} more`] : remarks;
}

const nameOf = (author: string | undefined) => author?.trim() || "Somebody";

/** The pieces of a text in their order, also of one that is deleted. */
const textIn = (element: XmlElement): string =>
  ["t", "text", "delText"]
    .flatMap((name) => descendants(element, name))
    .toSorted((a, b) => a.start - b.start)
    .map(({ text }) => text)
    .join("");

const verbs = new Map([
  ["ins", "added"],
  ["moveTo", "moved here"],
  ["del", "deleted"],
  ["moveFrom", "moved away"],
]);

function trackedChanges(archive: OfficePackage, path: string): string[] {
  // A large document is not parsed for nothing.
  if (!/<\w+:(?:ins|del|moveTo|moveFrom)\b/.test(archive.text(path))) return [];
  return [...verbs.keys()]
    .flatMap((name) => descendants(archive.xml(path), name))
    .toSorted((a, b) => a.start - b.start)
    .flatMap((change) => {
      const text = textIn(change);
      const author = nameOf(prefixedAttribute(change, "author"));
      return text ? `${author} ${verbs.get(change.name)} ${JSON.stringify(text)}` : [];
    });
}

/** The names of those who comment, by their ids. */
function peopleOf(archive: OfficePackage, main: string): Map<string, string> {
  const lists = archive
    .relationships(main)
    .filter(({ type }) => ["person", "commentAuthors", "authors"].includes(type));
  return new Map(
    lists.flatMap(({ target }) =>
      archive.xml(target).children.map(({ attributes: { id = "", name = "", displayName } }) => {
        return [id, displayName ?? name] as const;
      }),
    ),
  );
}

function commentsOf(
  archive: OfficePackage,
  { path, name }: { path: string; name: string },
  people: Map<string, string>,
): string[] {
  const parts = archive.relationships(path);
  const roots = ["threadedComment", "comments"].flatMap((type) =>
    parts.filter((part) => part.type === type).map(({ target }) => archive.xml(target)),
  );
  /** A cell with a thread has a note for old programs, too. */
  const threads = new Set<string | undefined>();
  return roots.flatMap((root) => {
    const authors = descendants(root, "author").map(({ text }) => text);
    const comments = ["threadedComment", "comment", "cm"].flatMap((each) =>
      descendants(root, each),
    );
    return comments.flatMap((comment) => {
      const { ref, authorId = "", personId = authorId } = comment.attributes;
      if (comment.name === "threadedComment") threads.add(ref);
      else if (ref && threads.has(ref)) return [];
      const id = prefixedAttribute(comment, "id");
      const author = nameOf(
        prefixedAttribute(comment, "author") ?? people.get(personId) ?? authors[Number(authorId)],
      );
      const quote = id && commentedText(archive.xml(path), id);
      const place = [name, ref].filter(Boolean).join("!") || (quote && JSON.stringify(quote));
      return `${author}${place && ` on ${place}`}: ${paragraphsIn(comment)}`;
    });
  });
}

/** Office programs draw these from a list of texts, which stands in a part of its own. */
const diagramsOf = (archive: OfficePackage, { path, name }: { path: string; name: string }) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "diagramData")
    .map(({ target }) => {
      const texts = descendants(archive.xml(target), "pt").map(paragraphsIn).filter(Boolean);
      return `Diagram${name && ` on ${name}`}: ${texts.join(" / ")}`;
    });

/** Many paste a table as a picture. Without a word of it, a model would say that an offer names no price. */
function unreadIn(archive: OfficePackage, main: string): string[] {
  const objects = archive.text(main).match(/<(?:pic:pic|c:chart|m:oMath|o:OLEObject)[\s>]/g) ?? [];
  return objects.length > 0
    ? [`Pictures, charts and equations that are not read here: ${objects.length}`]
    : [];
}

/** The cells of a pivot table hold figures, which do not follow the data by themselves. */
const pivotTablesOf = (archive: OfficePackage, { path, name }: { path: string; name: string }) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "pivotTable")
    .map(({ target }) => {
      const [location] = descendants(archive.xml(target), "location");
      return `${name}!${location?.attributes.ref} is a pivot table with the figures of its last refresh. After a change of its data, only a spreadsheet program refreshes it: tell the user.`;
    });

/** What stands over the cells of a sheet, such as "All prices per 100 pieces". */
const textBoxesOf = (archive: OfficePackage, { path, name }: { path: string; name: string }) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "drawing")
    .flatMap(({ target }) => descendants(archive.xml(target), "txBody"))
    .flatMap((body) => {
      const text = paragraphsIn(body);
      return text.trim() ? `Text box on ${name}: ${text}` : [];
    });

/** A price list for customers is not to hold what somebody has hidden in its source. */
function hiddenIn(
  archive: OfficePackage,
  { path, name, state = "visible" }: { path: string; name: string; state?: string },
): string[] {
  if (state !== "visible") return [`The sheet ${name} is hidden`];
  const text = archive.text(path);
  if (/<(?:\w+:)?sld\s(?:[^>]*\s)?show="(?:0|false)"/.test(text)) return [`${name} is hidden`];
  const head = text.slice(0, text.search(/<(?:\w+:)?sheetData\b/));
  const [list] = /<(?:\w+:)?cols>.*<\/(?:\w+:)?cols>/s.exec(head) ?? [];
  return (list ? parseXml(list).children : []).flatMap(({ attributes: { hidden, min, max } }) => {
    // Many hide all that is empty at the right.
    if (!/^(?:1|true)$/.test(hidden ?? "") || Number(max) >= maxSheetColumns) return [];
    const [first, last] = [min, max].map((column) => columnLettersFromOne(Number(column)));
    return `${name}!${first}:${last} is hidden`;
  });
}

const paragraphsIn = (comment: XmlElement): string => {
  const paragraphs = descendants(comment, "p");
  return (paragraphs.length > 0 ? paragraphs : [comment]).map(textIn).join(" / ");
};

/** What stands between the two marks of a comment. */
function commentedText(root: XmlElement, id: string): string {
  const markOf = (name: string) =>
    descendants(root, name).find((mark) => prefixedAttribute(mark, "id") === id);
  const [from, to] = [markOf("commentRangeStart"), markOf("commentRangeEnd")];
  if (!from || !to) return "";
  return descendants(root, "t")
    .filter(({ start }) => start > from.start && start < to.start)
    .map(({ text }) => text)
    .join("");
}
