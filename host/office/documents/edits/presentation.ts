// Single changes of a presentation. All else stays as the file has it.
import { isRecord } from "#bridge/shared/json.ts";
import {
  type PresentationTree,
  type Shape,
  type Slide,
  slideSizeInEmu,
  type SlideTable,
} from "#bridge/shared/office/presentation-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { readHeaderColors } from "../builders/pptx-layouts.ts";
import { buildSlide, describeUnshown, readOutline } from "../builders/pptx.ts";
import { completeScheme } from "../model/color-schemes.ts";
import { changeEach, changeSlideTexts } from "./change-texts.ts";
import { refuseCountedPlaces } from "./counted-places.ts";
import { replaceOnce } from "./replace-once.ts";

export interface PresentationChange {
  slide?: number;
  find?: string;
  replace?: string;
  all?: boolean;
  after_slide?: number;
  delete_slide?: number;
  content?: Record<string, unknown>;
}

interface ChangedPresentation {
  tree: PresentationTree;
  /** What the changed and deleted slides held. */
  replaced: string[];
  /** Slides have other numbers now. */
  movesPlaces: boolean;
}

/** One slide of the file, unless it is deleted, and those that were added after it. */
type Place = { own: Slide[]; added: Slide[] };

/** All changes count the slides as the tree does, from 1. */
export function changePresentation(
  tree: PresentationTree,
  changes: PresentationChange[],
): ChangedPresentation {
  refuseCountedPlaces(
    "slide",
    changes.map(({ after_slide: after }) => ({ after })),
  );
  const places = [[], ...tree.slides.map((slide) => [slide])].map((own): Place => ({
    own,
    added: [],
  }));
  const replaced = changes.flatMap((change) => changeOnce(tree, places, change));
  const slides = places.flatMap(({ own, added }) => [...own, ...added]);
  const movesPlaces = places.some(
    ({ own, added }, at) => at > 0 && own.length + added.length !== 1,
  );
  return { tree: { ...tree, slides }, replaced, movesPlaces };
}

function changeOnce(tree: PresentationTree, places: Place[], change: PresentationChange): string[] {
  const { find, replace, all, content } = change;
  const { slide: number, after_slide: afterSlide, delete_slide: deletedSlide } = change;
  for (const each of [number, afterSlide || undefined, deletedSlide])
    if (each !== undefined && !tree.slides[each - 1])
      throw new Error(`There is no slide ${each}: the file has ${tree.slides.length}.`);
  const place = places[deletedSlide ?? number ?? afterSlide ?? 0];
  if (!place) return [];
  const describe = (what: string) =>
    place.own.map(
      (slide) => `Slide ${deletedSlide ?? number} ${what}: ${officeTextLines(slide).join(" / ")}`,
    );

  if (deletedSlide !== undefined) {
    const lines = describe("is gone");
    place.own = [];
    return lines;
  }
  if (find !== undefined && replace !== undefined) {
    const changed = number === undefined ? places : [place];
    const lists = changed.flatMap(({ own, added }) =>
      number === undefined ? [own, added] : [own],
    );
    const edited = replaceOnce(lists, { find, replace, all }, (before, paragraphs) =>
      changeEach(before, (slides) =>
        changeEach(slides, (slide) => changeSlideTexts(slide, paragraphs)),
      ),
    );
    for (const [index, slides] of edited.entries()) lists[index]?.splice(0, Infinity, ...slides);
    return [];
  }
  if (content && number !== undefined) {
    const lines = describe("was");
    const slide = rewriteSlide(tree, number - 1, content, place.own[0]);
    place.own = [slide];
    return [...lines, describeUnshown(content, slide, "The new slide")].filter(Boolean);
  }
  if (content && afterSlide !== undefined) {
    const slide = newSlide(tree, afterSlide - 1, content);
    place.added.push(slide);
    return [describeUnshown(content, slide, "The new slide")].filter(Boolean);
  }
  throw new Error(
    'A change is { "slide", "find", "replace" }, { "slide", "content" }, { "after_slide", "content" } or { "delete_slide" }.',
  );
}

/**
 * To add a row or a point, a model writes the whole slide. Under the same title, what it can't have seen, such as
 * pictures, stays there. What the speaker says does so on any slide: models easily leave it out.
 */
function rewriteSlide(
  tree: PresentationTree,
  index: number,
  content: Record<string, unknown>,
  old: Slide | undefined,
): Slide {
  const { title = "", lines = [], rows = [] } = readOutline(content) ?? {};
  const texts = officeTextLines(old);
  const isSame = title !== "" && texts.includes(title);
  const fresh = newSlide(tree, index, content, isSame ? old : undefined);
  const notes = "notes" in content ? fresh.notes : old?.notes;
  if (!old || !isSame) return { ...fresh, notes };
  const hasOtherRows = lines.every((text) => texts.includes(text));
  const withRows = hasOtherRows ? changeTable(tree, old, rows) : undefined;
  if (withRows) return { ...old, children: withRows, notes };
  // The shapes of another slide can't be changed in this one.
  const isOwn = (fresh.like ?? old.sourceId) === old.sourceId;
  return isOwn ? { ...old, children: fresh.children, notes } : { ...fresh, notes };
}

/** The slide's children, with other rows in its table. Undefined unless there is one table. */
function changeTable({ size }: PresentationTree, { children }: Slide, rows: string[][]) {
  const [old, ...others] = children.flatMap((each) => ("table" in each ? [each.table] : []));
  if (!old || others.length > 0 || rows.length === 0) return undefined;
  const table: SlideTable = {
    ...old,
    rows: rows.map((cells, row) => {
      const model = (old.rows[row] ?? old.rows.at(-1))?.cells ?? [];
      const fillOf = (column: number) => (model[column] ?? model.at(-1))?.fill;
      return { cells: cells.map((text, column) => ({ text, fill: fillOf(column) })) };
    }),
  };
  const sizesOf = (all: SlideTable["rows"]) => all.map(({ cells }) => cells.length).join(" ");
  if (sizesOf(table.rows) !== sizesOf(old.rows)) {
    const grown = (old.height / old.rows.length) * rows.length;
    const room = slideSizeInEmu(size).height * 0.95 - old.y;
    table.height = Math.max(old.height, Math.min(grown, room));
    // A table without fills of its own has them from a style.
    table.isThemed = old.rows.every(({ cells }) => cells.every(({ fill }) => !fill));
  }
  return children.map((each) => ("table" in each ? { table } : each));
}

/**
 * In the design of the nearest slide that has a title and a text, or at least in the colours of the file. The one
 * that it takes the place of may have its text in a box that was drawn.
 */
function newSlide(tree: PresentationTree, near: number, content: unknown, old?: Slide): Slide {
  const outline = readOutline(content);
  const nearest = tree.slides
    .map((slide, index) => ({ ...findParts(slide), slide, distance: Math.abs(index - near) }))
    .toSorted((a, b) => a.distance - b.distance);
  const models = [...(old ? [{ ...findParts(old, true), slide: old }] : []), ...nearest];
  const model = models.find(({ title, body }) => title && body);
  if (!outline || !model?.title || !model.body) {
    const colors = models.flatMap((each) => readHeaderColors(each.slide) ?? []);
    return fitToSize(buildSlide(content, completeScheme(colors[0] ?? {})), tree);
  }

  const { title, body, others, slide } = model;
  const { lines, rows, notes } = outline;
  const { x, y, width, height } = body;
  const columns = Math.max(...rows.map((row) => row.length));
  const table: SlideTable = {
    x,
    y,
    width,
    height,
    isThemed: true,
    columnWidths: Array<number>(columns > 0 ? columns : 0).fill(width / columns),
    rows: rows.map((row) => ({ cells: row.map((text) => ({ text })) })),
  };
  const main = rows.length > 0 ? { table } : { shape: withLines(body, lines) };
  const children = [{ shape: withLines(title, [outline.title]) }, main, ...others];
  return { children, notes, like: slide.sourceId ?? slide.like };
}

function findParts({ children, sourceId, like }: Slide, takesBox = false) {
  const shapes = children.flatMap((each) => ("shape" in each ? [each.shape] : []));
  const hasText = ({ textBody }: Shape) =>
    textBody?.paragraphs.some((paragraph) => paragraph.children.length > 0);
  const isParsed = Boolean(sourceId ?? like);
  const find = (kind: string) =>
    shapes.find((shape) => isParsed && shape.placeholder === kind && hasText(shape));
  const others = shapes.filter(({ placeholder = "" }) => /^(?:dt|ftr|sldNum)$/.test(placeholder));
  const [box] = shapes
    .filter((shape) => takesBox && !shape.placeholder && hasText(shape))
    .toSorted((a, b) => b.width * b.height - a.width * a.height);
  return {
    title: find("title"),
    body: find("body") ?? box,
    others: others.map((shape) => ({ shape })),
  };
}

function withLines(shape: Shape, lines: string[]): Shape {
  const { paragraphs = [], ...body } = shape.textBody ?? {};
  const [first] = paragraphs;
  const { sourceId, like = sourceId } =
    paragraphs.find(({ properties }) => properties?.bullet) ?? first ?? {};
  return {
    ...shape,
    textBody: { ...body, paragraphs: lines.map((text) => ({ like, children: [{ text }] })) },
  };
}

/** The builder's slides are 16:9. Those of a file may be of any size. */
function fitToSize(slide: Slide, { size }: PresentationTree): Slide {
  const [own, wanted] = [slideSizeInEmu("16:9"), slideSizeInEmu(size)];
  const scale = { x: wanted.width / own.width, y: wanted.height / own.height };
  const factors: Record<string, number> = {
    x: scale.x,
    width: scale.x,
    columnWidths: scale.x,
    y: scale.y,
    height: scale.y,
    size: Math.min(scale.x, scale.y),
  };
  const fit = (node: unknown, factor = 1): unknown => {
    if (typeof node === "number") return node * factor;
    if (Array.isArray(node)) return node.map((each) => fit(each, factor));
    if (!isRecord(node)) return node;
    const entries = Object.entries(node).map(([name, value]) => [name, fit(value, factors[name])]);
    return Object.fromEntries(entries);
  };
  return scale.x === 1 && scale.y === 1 ? slide : (fit(slide) as Slide);
}
