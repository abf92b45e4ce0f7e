import { expect, test } from "vitest";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { coverSlide, tableSlide } from "../../model/slide-forms.ts";
import {
  changedParts,
  partsOf,
  readPresentationSample,
  validationErrors,
} from "../../test-support/office-files.ts";
import { generateOfficePresentation, parseOfficePresentation } from "../index.ts";

test("slides are read as they were written, with the name of their size", async () => {
  const cover = { ...coverSlide("A", "R&D", "Two\nlines", "D"), notes: "Smile\nand wave" };
  const slides = [cover, tableSlide("Table", [1], ["X", "Y"], [["1"]])];
  const written = await generateOfficePresentation({
    size: { width: 9_144_000, height: 6_858_000 },
    slides,
  });

  const tree = await parseOfficePresentation(written);
  expect(tree.size).toBe("4:3");
  expect(tree.slides[0]).toMatchObject({
    notes: cover.notes,
    background: { fill: { color: "FFFFFF" } },
  });
  expect(tree.slides[0]?.children.slice(0, 3)).toMatchObject(cover.children.slice(0, 3));
  expect(collectOfficeText(tree).join("|")).toBe("A|R&D|Two|\n|lines|D|Table|X|Y|1|");
  // White on the dark header row.
  expect(partsOf(written)["ppt/slides/slide2.xml"]).toMatch(
    /"FFFFFF"\/><\/a:solidFill><\/a:rPr><a:t>X</,
  );
});

test("placeholders of a foreign file get their place and font size from its layouts", async () => {
  const { slides } = await parseOfficePresentation(await readPresentationSample());
  const shapes = slides.flatMap(({ children }) =>
    children.flatMap((each) => ("shape" in each ? each.shape : [])),
  );
  expect(shapes.filter(({ width, height }) => !width || !height)).toEqual([]);
  expect(shapes[0]?.textBody?.paragraphs[0]?.children[0]?.size).toBeGreaterThan(30);
});

test("an edited presentation keeps the parts that were not touched", async () => {
  const original = await readPresentationSample();
  const tree = await parseOfficePresentation(original);
  expect(changedParts(original, await generateOfficePresentation(tree))).toEqual([
    "ppt/presentation.xml",
  ]);

  const added = coverSlide("New", "slide", "at the", "end");
  tree.slides[0]?.children.push(added.children[1]!);
  tree.slides.push(added);
  const written = await generateOfficePresentation(tree);
  expect(collectOfficeText(await parseOfficePresentation(written))).toEqual(
    collectOfficeText(tree),
  );
  expect(await validationErrors(written, "pptx")).toEqual(await validationErrors(original, "pptx"));
});

test("Arabic slides run from right to left", async () => {
  const slides = [tableSlide("السعر: 5.", [1, 1], ["الاسم", "السعر"], [["كرسي", "5"]])];
  const written = await generateOfficePresentation({ slides });
  const xml = partsOf(written)["ppt/slides/slide1.xml"];
  expect(xml).toContain('algn="r" rtl="1"');
  expect(xml).toMatch(/<a:tblPr[^>]* rtl="1"/);
  expect(await validationErrors(written, "pptx")).toEqual([]);
});
