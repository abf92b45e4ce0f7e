// What people have written beside a text, and what they have changed in it.
import { truncateCodePoints } from "#bridge/shared/app-names.ts";
import type { OfficePackage } from "../office-package.ts";
import { descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { paragraphsIn, type Place, textIn } from "./places.ts";

/**
 * A name of nothing but blanks counts as missing too, hence `||`: trim() leaves an empty string,
 * which `??` would keep.
 */
const nameOf = (author: string | undefined) => author?.trim() || "Somebody";

const verbs = new Map([
  ["ins", "added"],
  ["moveTo", "moved here"],
  ["del", "deleted"],
  ["moveFrom", "moved away"],
]);

export function trackedChanges(archive: OfficePackage, path: string): string[] {
  // A large document is not parsed for nothing.
  if (!/<\w+:(?:ins|del|moveTo|moveFrom)\b/.test(archive.text(path))) return [];
  // Each kind gives a list of its own, so the sort by start puts the changes back into the order
  // of the text. Those without words are dropped.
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
export function peopleOf(archive: OfficePackage, main: string): Map<string, string> {
  const lists = archive
    .relationships(main)
    .filter(({ type }) => ["person", "commentAuthors", "authors"].includes(type));
  // Where two entries share an id, the later one wins.
  return new Map(
    lists.flatMap(({ target }) =>
      archive.xml(target).children.map(({ attributes: { id = "", name = "", displayName } }) => {
        return [id, displayName ?? name] as const;
      }),
    ),
  );
}

export function commentsOf(
  archive: OfficePackage,
  { path, name }: Place,
  people: Map<string, string>,
): string[] {
  const parts = archive.relationships(path);
  // Threads have to come before notes: `threads` must know their cells by the time the notes are
  // read, or a cell would show both.
  const roots = ["threadedComment", "comments"].flatMap((type) =>
    parts.filter((part) => part.type === type).map(({ target }) => archive.xml(target)),
  );
  /** A cell with a thread has a note for old programs, too. */
  const threads = new Set<string | undefined>();
  // Only the document, whose name is empty, needs quotes to tell where a comment belongs. Without
  // comments its text isn't parsed here.
  const quotes = roots.length > 0 && !name ? commentedTexts(archive.xml(path)) : undefined;
  return roots.flatMap((root) => {
    const authors = descendants(root, "author").map(({ text }) => text);
    const comments = ["threadedComment", "comment", "cm"].flatMap((each) =>
      descendants(root, each),
    );
    return comments.flatMap((comment) => {
      const { ref, authorId = "", personId = authorId } = comment.attributes;
      // Entries of one thread share a ref and all stay; only a plain note on the same cell is left
      // out.
      if (comment.name === "threadedComment") threads.add(ref);
      else if (ref && threads.has(ref)) return [];
      const id = prefixedAttribute(comment, "id");
      // The name in the comment itself goes first, then the person with its id. Last, authorId is
      // an index into the authors of the same root: "1" picks the second.
      const author = nameOf(
        prefixedAttribute(comment, "author") ?? people.get(personId) ?? authors[Number(authorId)],
      );
      const quote = shorten(quotes?.get(id)?.join("") ?? "");
      // Gives "Costs!B2" for a cell, the bare name for a slide, and the quoted words for the
      // document. With none of these, " on " is left out as well.
      const place = [name, ref].filter(Boolean).join("!") || (quote && JSON.stringify(quote));
      return `${author}${place && ` on ${place}`}: ${paragraphsIn(comment)}`;
    });
  });
}

/** Some mark a whole contract to say something of it. */
const maxQuote = 300;
const shorten = (text: string) =>
  text.length > maxQuote ? `${truncateCodePoints(text, maxQuote)}...` : text;

/** What stands between the two marks of each comment, by its id. Many lie on the same words. */
function commentedTexts(root: XmlElement): Map<string | undefined, string[]> {
  // With start 1, "a", start 2, "b", end 1, "c", end 2, comment 1 gets "ab" and comment 2 gets
  // "bc". A range that never ends gets no entry, and an end without a start gets an empty one.
  const found = new Map<string | undefined, string[]>();
  const open = new Map<string | undefined, string[]>();
  const pieces = ["commentRangeStart", "commentRangeEnd", "t"]
    .flatMap((name) => descendants(root, name))
    .toSorted((a, b) => a.start - b.start);
  for (const piece of pieces) {
    const id = prefixedAttribute(piece, "id");
    if (piece.name === "t") for (const texts of open.values()) texts.push(piece.text);
    else if (piece.name === "commentRangeStart") open.set(id, []);
    else {
      found.set(id, open.get(id) ?? []);
      open.delete(id);
    }
  }
  return found;
}
