// Single changes of a presentation. All else stays as the file has it.
import type { PresentationTree } from "#bridge/shared/office/presentation-tree.ts";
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
    return { ...tree, slides: slides.with(slide - 1, buildSlide(content)) };
  if (content && afterSlide !== undefined)
    return { ...tree, slides: slides.toSpliced(afterSlide, 0, buildSlide(content)) };
  throw new Error(
    'A change is { "slide", "find", "replace" }, { "slide", "content" }, { "after_slide", "content" } or { "delete_slide" }.',
  );
}
