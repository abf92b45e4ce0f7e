// Single changes of a presentation. All else stays as the file has it.
import { isRecord } from "#bridge/shared/json.ts";
import {
  type PresentationTree,
  type Slide,
  slideSizeInEmu,
} from "#bridge/shared/office/presentation-tree.ts";
import { buildSlide } from "../builders/pptx.ts";
import { changeSlideTexts } from "./change-texts.ts";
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

/** The slides count from 1. */
export function changePresentation(
  tree: PresentationTree,
  change: PresentationChange,
): PresentationTree {
  const { find, replace, all, content } = change;
  const { slide, after_slide: afterSlide, delete_slide: deletedSlide } = change;
  const { slides } = tree;
  for (const number of [slide, afterSlide || undefined, deletedSlide])
    if (number !== undefined && !slides[number - 1])
      throw new Error(`There is no slide ${number}: the file has ${slides.length}.`);

  if (deletedSlide !== undefined) return { ...tree, slides: slides.toSpliced(deletedSlide - 1, 1) };
  if (find !== undefined && replace !== undefined)
    return replaceOnce(tree, { find, replace, all }, (before, paragraphs) => ({
      ...before,
      slides: before.slides.map((each, index) =>
        slide === undefined || slide === index + 1 ? changeSlideTexts(each, paragraphs) : each,
      ),
    }));
  if (content && slide !== undefined)
    return { ...tree, slides: slides.with(slide - 1, fitToSize(buildSlide(content), tree)) };
  if (content && afterSlide !== undefined)
    return {
      ...tree,
      slides: slides.toSpliced(afterSlide, 0, fitToSize(buildSlide(content), tree)),
    };
  throw new Error(
    'A change is { "slide", "find", "replace" }, { "slide", "content" }, { "after_slide", "content" } or { "delete_slide" }.',
  );
}

/** The builder's slides are 16:9. Those of a file may be of any size. */
function fitToSize(slide: Slide, { size }: PresentationTree): Slide {
  const [own, wanted] = [slideSizeInEmu("16:9"), slideSizeInEmu(size)];
  const scale = { x: wanted.width / own.width, y: wanted.height / own.height };
  const factors: Record<string, number> = {
    x: scale.x,
    width: scale.x,
    y: scale.y,
    height: scale.y,
    size: Math.min(scale.x, scale.y),
  };
  const fit = (node: unknown): unknown => {
    if (Array.isArray(node)) return node.map(fit);
    if (!isRecord(node)) return node;
    const entries = Object.entries(node).map(([name, value]) => [
      name,
      typeof value === "number" ? value * (factors[name] ?? 1) : fit(value),
    ]);
    return Object.fromEntries(entries);
  };
  return scale.x === 1 && scale.y === 1 ? slide : (fit(slide) as Slide);
}
