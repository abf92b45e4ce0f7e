/*
 * Turns the bytes of a presentation into its tree. The main part gives the size and the list of
 * slides, whose relationship ids lead to the slide parts that are then read one by one. The source
 * bytes stay in the tree beside what was read from them.
 */
import {
  type PresentationTree,
  type SlideSize,
  slideSizes,
} from "#bridge/shared/office/presentation-tree.ts";
import { OfficePackage } from "../office-package.ts";
import { isSameData } from "../values.ts";
import {
  child,
  childrenNamed,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { readSlide } from "./read-slide.ts";

export function readPresentation(source: Uint8Array): PresentationTree {
  const archive = OfficePackage.open(source);
  const path = archive.mainPart("presentation");
  return {
    title: archive.title,
    size: readSlideSize(archive.xml(path)),
    slides: listSlides(archive, path).map((entry) => readSlide(archive, entry.path).slide),
    source,
  };
}

/** In the order of the show, each with its entry in the presentation's list. */
export function listSlides(archive: OfficePackage, presentationPath: string) {
  const paths = new Map(
    archive.relationships(presentationPath).map(({ id, target }) => [id, target]),
  );
  const seen = new Set<string>();
  return childrenNamed(child(archive.xml(presentationPath), "sldIdLst"), "sldId").flatMap(
    (element) => {
      const path = paths.get(prefixedAttribute(element, "id") ?? "");
      // An entry whose relationship is missing is skipped, and so is a second one for the same
      // part, so each path occurs once in the result.
      if (!path || seen.has(path)) return [];
      seen.add(path);
      return [{ element, path }];
    },
  );
}

/** The name of a preset when the size is one. */
export function readSlideSize(presentation: XmlElement): SlideSize {
  const { cx, cy } = child(presentation, "sldSz")?.attributes ?? {};
  const [width, height] = [toNumber(cx), toNumber(cy)];
  // A size that is missing, unreadable or zero counts as 16:9.
  if (!width || !height) return "16:9";
  const size = { width, height };
  return (["16:9", "4:3"] as const).find((name) => isSameData(slideSizes[name], size)) ?? size;
}
