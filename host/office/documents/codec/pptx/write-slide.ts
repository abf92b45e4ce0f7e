/*
 * Writes slides of the presentation tree into a pptx archive: as a new part on a layout, as a new
 * part that resembles an existing slide, or back into the part they were read from. The last two
 * pair each element with a parsed one by source id. An unchanged element keeps its markup, an
 * edited one goes through patchTexts, and where that gives undefined or no original is found, the
 * element is written anew under a fresh shape id.
 */
import type { Slide, SlideElement } from "#bridge/shared/office/presentation-tree.ts";
import type { OfficePackage } from "../office-package.ts";
import { isSameData } from "../values.ts";
import {
  child,
  childrenNamed,
  descendants,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { outerXml, replaceInside, replaceList, rewrite, setChildren, tag } from "../xml-writer.ts";
import { withoutLostShapes } from "./animations.ts";
import { contentType, followMasterColors, prefixes, shapeTree, solidFill } from "./markup.ts";
import { patchTexts, withoutLinks } from "./patch-text.ts";
import type { ParsedSlide } from "./read-slide.ts";
import { addChart } from "./write-chart.ts";
import { writeShape, writeTable } from "./write-shapes.ts";

/** Returns the path of the new part. */
export function addSlide(archive: OfficePackage, slide: Slide, layoutPath: string): string {
  const path = archive.freePath("ppt/slides/slide#.xml");
  archive.relate(path, "slideLayout", layoutPath);
  // The ids begin at 2, so three children get 2, 3 and 4. This agrees with lastShapeId, which
  // counts 1 as taken.
  const shapes = slide.children.map((each, index) => writeElement(archive, path, each, index + 2));
  const content = tag("p:cSld", {}, writeBackground(slide), shapeTree(shapes));
  archive.add(path, contentType("slide"), tag("p:sld", prefixes, content, followMasterColors));
  return path;
}

/**
 * Adds a slide that looks like another: it has the shapes of `slide`, and the pictures that the other
 * one shares with one of `slidePaths`, such as a logo.
 */
export function addSlideLike(
  archive: OfficePackage,
  slide: Slide,
  model: ParsedSlide,
  slidePaths: string[],
): string {
  const root = archive.xml(model.path);
  const [common, tree] = [child(root, "cSld"), child(root, "cSld", "spTree")];
  const path = archive.freePath("ppt/slides/slide#.xml");
  const layout = archive.relatedPart(model.path, "slideLayout");
  if (layout) archive.relate(path, "slideLayout", layout);

  // New shapes are numbered after the largest id of the model, so that they do not clash with
  // copied markup: if that is 7, the first one gets 8.
  let lastId = lastShapeId(tree);
  const shapes = slide.children.map((node) => {
    const origin = model.elements.find(
      (each) => !each.hasAlternative && sourceIdOf(each.node) === sourceIdOf(node),
    );
    const markup = origin && patchElement(origin, node);
    return markup === undefined
      ? writeElement(archive, path, node, ++lastId)
      : withoutLinks(markup);
  });
  const group = tree?.children.filter(({ name }) => /^(?:nvGrpSpPr|grpSpPr)$/.test(name)) ?? [];
  // The model itself is left out, since otherwise each of its pictures would count as shared.
  const shared = new Set(
    slidePaths
      .filter((each) => each !== model.path)
      .flatMap((each) => [...picturesOf(archive, each).keys()]),
  );
  const pictures = [...picturesOf(archive, model.path)].flatMap(([key, picture]) =>
    shared.has(key) ? withoutLinks(outerXml(picture)) : [],
  );
  // Later shapes are drawn over earlier ones, so the shared pictures lie behind the shapes.
  const spTree = tag("p:spTree", {}, group.map(outerXml), pictures, shapes);
  const content = setChildren(common, ["bg", "spTree"], { spTree, extLst: "" });
  const related = archive.relationships(model.path);
  // A relationship id holds only within its own part. Each one is looked up among those of the
  // model and replaced by the id that the new slide gets for the same target. An id without a
  // relationship stays.
  const markup = content.replaceAll(
    /(\br:(?:embed|link)=")([^"]+)/g,
    (whole, start: string, id) => {
      const part = related.find((each) => each.id === id);
      return part ? start + archive.relate(path, part.type, part.target) : whole;
    },
  );
  const colors = child(root, "clrMapOvr");
  archive.add(
    path,
    contentType("slide"),
    rewrite(root, { ...prefixes, show: undefined }, [
      tag("p:cSld", {}, markup),
      colors ? outerXml(colors) : followMasterColors,
    ]),
  );
  return path;
}

/** By the file and the place of each. */
function picturesOf(archive: OfficePackage, path: string): Map<string, XmlElement> {
  // Slides may use different ids for the same image, so the key holds the target, followed by the
  // markup of the position. A logo that is moved on one slide is therefore not shared. Pictures
  // within groups are not looked at.
  const targets = new Map(archive.relationships(path).map(({ id, target }) => [id, target]));
  const pictures = childrenNamed(child(archive.xml(path), "cSld", "spTree"), "pic");
  return new Map(
    pictures.map((picture) => {
      const image = prefixedAttribute(child(picture, "blipFill", "blip"), "embed") ?? "";
      const place = child(picture, "spPr", "xfrm");
      return [`${targets.get(image)} ${place && outerXml(place)}`, picture];
    }),
  );
}

/**
 * Counts shapes within groups too. Without a tree or a numeric id the result is 1.
 */
const lastShapeId = (tree: XmlElement | undefined) =>
  Math.max(1, ...descendants(tree, "cNvPr").map((each) => toNumber(each.attributes.id) ?? 0));

/** Rewrites the shapes that were edited. All others stay, also those that the tree does not show. */
export function patchSlide(archive: OfficePackage, slide: Slide, old: ParsedSlide): void {
  const root = archive.xml(old.path);
  const common = child(root, "cSld");
  const tree = child(common, "spTree");
  if (!common || !tree || isSameData(slide, old.slide)) return;

  let lastId = lastShapeId(tree);
  /** The markup of the elements that stay at their place. */
  const kept = new Map<ParsedSlide["elements"][number], string>();
  // An original that is kept serves one node, so a second node with the same source id is written
  // anew. Those that stay in a group give nothing here, as they are put back at their old place
  // below.
  const topLevel = slide.children.flatMap((node) => {
    const origin = old.elements.find(
      (each) => !kept.has(each) && sourceIdOf(each.node) === sourceIdOf(node),
    );
    const markup = origin && patchElement(origin, node);
    if (!origin || markup === undefined) return writeElement(archive, old.path, node, ++lastId);
    kept.set(origin, markup);
    return origin.isGrouped ? [] : markup;
  });
  const places = old.elements.filter((each) => !each.isGrouped).map((each) => each.element);
  // A shape that was moved or changed otherwise leaves its group, whose coordinates are its own.
  const grouped = old.elements.filter((each) => each.isGrouped);
  // Grouped originals that were not kept are replaced by nothing, which takes them out of their
  // group.
  const shapes = replaceInside(tree, [
    ...replaceList(places, topLevel),
    ...grouped.map((each) => [each.element, kept.get(each) ?? ""] as const),
  ]);
  const changes = {
    bg: isSameData(slide.background, old.slide.background) ? undefined : writeBackground(slide),
    spTree: rewrite(tree, {}, [shapes, places.length === 0 && topLevel]),
  };
  const content = rewrite(common, {}, setChildren(common, ["bg", "spTree"], changes));
  // Animations refer to shapes by id, so this has to wait until the new content is complete.
  const timing = child(root, "timing");
  const animations = timing && ([timing, withoutLostShapes(timing, content)] as const);
  const parts = animations
    ? [[common, content] as const, animations]
    : [[common, content] as const];
  archive.setContent(old.path, replaceInside(root, parts), prefixes);
}

const sourceIdOf = (node: SlideElement) => Object.values(node)[0]?.sourceId;

/**
 * Undefined from patchTexts tells both callers to write the element anew.
 */
const patchElement = ({ element, node }: ParsedSlide["elements"][number], edited: SlideElement) =>
  isSameData(edited, node) ? outerXml(element) : patchTexts(element, node, edited);

function writeBackground({ background }: Slide): string {
  const fill = solidFill(background?.fill?.color);
  return fill && tag("p:bg", {}, tag("p:bgPr", {}, fill, tag("a:effectLst")));
}

function writeElement(archive: OfficePackage, path: string, element: SlideElement, id: number) {
  if ("shape" in element) return writeShape(element.shape, id);
  if ("table" in element) return writeTable(element.table, id);
  return "chart" in element ? addChart(archive, path, element.chart, id) : "";
}
