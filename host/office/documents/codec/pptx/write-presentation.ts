/*
 * Writes a presentation tree as the bytes of a file, starting from the source file if the tree has
 * one and from an empty package if not. A slide that names one in the source is patched in place;
 * any other is added, either after the model of an old slide or from a layout. The map of
 * unclaimed old slides shrinks as the tree claims them. What remains in it at the end is removed,
 * together with the links and list entries that lead there, so that step must follow the loop over
 * the slides.
 */
import {
  type PresentationTree,
  type Slide,
  slideSizeInEmu,
} from "#bridge/shared/office/presentation-tree.ts";
import type { SlideMaster } from "#bridge/shared/office/slide-master.ts";
import { defaultSlideMaster } from "../../model/default-slide-master.ts";
import { OfficePackage } from "../office-package.ts";
import { isSameData, whole } from "../values.ts";
import { child, prefixedAttribute, toNumber, type XmlElement } from "../xml-reader.ts";
import { innerXml, outerXml, setChildren, tag, words } from "../xml-writer.ts";
import { contentType, prefixes } from "./markup.ts";
import { listSlides, readSlideSize } from "./read-presentation.ts";
import { readSlide } from "./read-slide.ts";
import { addMasters, writeTextLevel } from "./write-master.ts";
import { withoutLinks } from "./patch-text.ts";
import { setNotes } from "./write-notes.ts";
import { addSlide, addSlideLike, patchSlide } from "./write-slide.ts";

/**
 * The schema fixes the order of these children, so new ones must be put in at the right place.
 */
const presentationOrder = words(
  "sldMasterIdLst notesMasterIdLst handoutMasterIdLst sldIdLst sldSz notesSz",
);
/**
 * The format allows no slide id below this.
 */
const firstSlideId = 256;

export function writePresentation(tree: PresentationTree): Uint8Array {
  if (!Array.isArray(tree.slides)) throw new Error("It has no list of slides");
  const masters = tree.masters?.length ? tree.masters : [defaultSlideMaster];
  // The masters are written only into a new file. With a source, its own masters stay, and the
  // list merely helps findLayout to tell which one a slide means.
  const archive = tree.source ? OfficePackage.open(tree.source) : emptyPresentation(masters);
  const path = archive.mainPart("presentation");
  const root = archive.xml(path);
  // Unlike the map below, this list keeps all old paths, whatever the tree claims.
  const oldPaths = listSlides(archive, path).map((old) => old.path);
  const unclaimed = new Map(listSlides(archive, path).map((old) => [old.path, old.element]));
  const oldIds = [...unclaimed.values()].map(({ attributes }) => toNumber(attributes.id) ?? 0);
  // Starts one below the first id because it is raised before use: the first slide of a new file
  // gets 256, and after old ids 256 and 300 comes 301.
  let lastId = Math.max(firstSlideId - 1, ...oldIds);

  /** As they are before this changes them. */
  const models = new Map(
    tree.slides.flatMap(({ like = "" }) =>
      unclaimed.has(like) ? [[like, readSlide(archive, like)]] : [],
    ),
  );
  const slidePaths: string[] = [];
  const entries = tree.slides.map((slide, index) => {
    const { sourceId = "", notes } = slide;
    // An old slide can be claimed once. If two slides carry the same sourceId, the first patches
    // the old one and the second is added as a new slide.
    const oldEntry = unclaimed.get(sourceId);
    const old = oldEntry && readSlide(archive, sourceId);
    unclaimed.delete(sourceId);
    if (old) patchSlide(archive, slide, old);
    const model = models.get(slide.like ?? "");
    // A model need not stay in the presentation itself: slides that nobody claimed are still in
    // the package during this loop and go only afterwards.
    const slidePath =
      old?.path ??
      (model
        ? addSlideLike(archive, slide, model, oldPaths)
        : addSlide(archive, slide, findLayout(archive, path, masters, slide)));
    slidePaths.push(slidePath);
    // `old` was read before the patch, so it still has the former notes. A new slide without notes
    // gets no page; an old one whose notes are gone has their text emptied, while the page stays.
    if (notes !== old?.slide.notes)
      setNotes(archive, path, { path: slidePath, number: index + 1, notes: notes ?? "" });
    // A kept slide goes out with its old entry, so its id and relationship stay valid for whatever
    // else refers to them.
    if (oldEntry) return outerXml(oldEntry);
    return tag("p:sldId", { id: ++lastId, "r:id": archive.relate(path, "slide", slidePath) });
  });
  // Only now does the map hold just the slides that go. Links are taken out of every slide that
  // stays, whether old or new.
  for (const slidePath of slidePaths) removeLinksTo(unclaimed, archive, slidePath);
  for (const slidePath of unclaimed.keys()) archive.remove(path, slidePath);

  const { width, height } = slideSizeInEmu(tree.size);
  // The size gets new markup only if the file has none or the tree asks for another.
  const keepsSize = child(root, "sldSz") && isSameData(tree.size, readSlideSize(root));
  // Looked up after the slides, since setNotes may have added the notes master meanwhile.
  const notesMaster = archive.relationships(path).find(({ type }) => type === "notesMaster");
  const changes = {
    notesMasterIdLst:
      notesMaster &&
      tag("p:notesMasterIdLst", {}, tag("p:notesMasterId", { "r:id": notesMaster.id })),
    sldIdLst: tag("p:sldIdLst", {}, entries),
    sldSz: keepsSize ? undefined : tag("p:sldSz", { cx: whole(width), cy: whole(height) }),
  };
  const content = setChildren(root, presentationOrder, changes);
  archive.setContent(path, withoutEntries([...unclaimed.values()], content), prefixes);
  archive.title = tree.title;
  // If the tree does not say, a new file is sealed and one made from a source is not.
  return archive.toBytes({ isSealed: tree.isSealed ?? !tree.source });
}

/** Office programs call a file damaged where a slide leads to one that is gone. */
function removeLinksTo(
  slides: ReadonlyMap<string, unknown>,
  archive: OfficePackage,
  from: string,
): void {
  // A slide without such links returns early, and its content is not written again.
  const links = archive.relationships(from).filter(({ target }) => slides.has(target));
  if (links.length === 0) return;
  const isGone = (id: string) => links.some((link) => link.id === id);
  archive.setContent(from, withoutLinks(innerXml(archive.xml(from)), isGone));
}

/** The sections and the custom shows list slides, too. */
function withoutEntries(slides: XmlElement[], content: string): string {
  // Sections refer to a slide by its id and custom shows by its relationship id, so both are
  // collected.
  const ids = new Set(
    slides.flatMap((entry) => [entry.attributes.id, prefixedAttribute(entry, "id")]),
  );
  // The white space required after the name keeps sldIdLst and sldSz out of the match. The word
  // boundary lets the pattern find `id` as well as `r:id`; whichever comes first in the entry is
  // looked up.
  return content.replaceAll(
    /<(?:\w+:)?sld(?:Id)?\s[^>]*?\bid="([^"]*)"[^>]*\/>/g,
    (entry, id: string) => (ids.has(id) ? "" : entry),
  );
}

/**
 * The masters go in first and are related to a path that has no part yet, because the markup of
 * the main part contains their list.
 */
function emptyPresentation(masters: SlideMaster[]): OfficePackage {
  const archive = OfficePackage.empty();
  const path = "ppt/presentation.xml";
  const content = [
    addMasters(archive, path, masters),
    tag("p:notesSz", { cx: 6_858_000, cy: 9_144_000 }),
    tag("p:defaultTextStyle", {}, masters[0]?.textStyles.other.map(writeTextLevel)),
  ];
  archive.addMainPart(
    path,
    contentType("presentation.main"),
    tag("p:presentation", prefixes, content),
  );
  archive.add("ppt/presProps.xml", contentType("presProps"), tag("p:presentationPr", prefixes));
  archive.relate(path, "presProps", "ppt/presProps.xml");
  return archive;
}

/**
 * Masters are matched by position: the name gives an index in the list, which must have the same
 * order as the relationships of the file. An unknown name gives -1, finds nothing and falls back
 * to the first master. Layouts are compared by name regardless of case, with the first one as
 * fallback.
 */
function findLayout(archive: OfficePackage, path: string, masters: SlideMaster[], slide: Slide) {
  const related = (from: string, type: string) =>
    archive
      .relationships(from)
      .filter((each) => each.type === type)
      .map(({ target }) => target);
  const masterPaths = related(path, "slideMaster");
  const master =
    masterPaths[masters.findIndex(({ name }) => name === slide.master)] ?? masterPaths[0];
  const layouts = master ? related(master, "slideLayout") : [];
  const isNamed = (layout: string) =>
    child(archive.xml(layout), "cSld")?.attributes.name?.toLowerCase() ===
    slide.layout?.toLowerCase();
  const layout = layouts.find(isNamed) ?? layouts[0];
  if (!layout) throw new Error("It has no slide layout");
  return layout;
}
