/*
 * Runs single changes on presentations, chiefly a German one with three slides, and checks both
 * the tree and the file made from it. A tree is parsed, changed by `changePresentation`, generated
 * as a file and often parsed again, so that a test sees what survives the whole path. Comparing
 * the parts of the files shows what stayed untouched, which the tree alone could not tell. Changes
 * leave the given tree usable, so some tests change the same one twice.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { slideSizeInEmu } from "#bridge/shared/office/presentation-tree.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { buildPptxFromToolInput } from "../builders/pptx.ts";
import { generateOfficePresentation, parseOfficePresentation } from "../codec/index.ts";
import { officeTreeToText } from "../model/to-markdown.ts";
import {
  changedParts,
  partsOf,
  readForeignFile,
  validationErrors,
} from "../test-support/office-files.ts";
import { changePresentation } from "./presentation.ts";

/**
 * Neither title is that of a slide in the German file, so a slide rewritten with one of these
 * counts as another slide. A test that needs the same slide sets the title itself.
 */
const bullets = { layout: "bullets", title: "Outlook", items: ["One", "Two"] };
const prices = { title: "Prices", headers: ["Name", "Price"], rows: [["Rent", "900 €"]] };

test("slides that a model has counted on from the first new one are refused", async () => {
  const tree = await parseOfficePresentation(await readForeignFile("quarters.pptx"));
  // Places 1 and 2 look like a model that has already counted its first new slide. Both numbers
  // would exist in the file, so the range check alone would let them through.
  const changes = [1, 2].map((place) => ({ after_slide: place, content: bullets }));
  expect(() => changePresentation(tree, changes)).toThrow("the same after_slide");
  // From the back, the same places are plain: one slide after the second and one after the first,
  // so 3 + 2 = 5.
  expect(changePresentation(tree, changes.toReversed()).tree.slides).toHaveLength(5);
});

test("new slides have the design of their neighbours, and others stay as they are", async () => {
  const original = await readForeignFile("quarters.pptx");
  const tree = await parseOfficePresentation(original);
  // Both are after the first slide of the file.
  const changes = [bullets, prices].map((content) => ({ after_slide: 1, content }));
  const written = await generateOfficePresentation(changePresentation(tree, changes).tree);
  const { slides } = await parseOfficePresentation(written);
  expect(slides.map((slide) => collectOfficeText(slide).slice(0, 3))).toEqual([
    ["Folie 1: Quartal 1", "Umsatz", " 100.000 €"],
    ["Outlook", "One", "Two"],
    ["Prices", "Name", "Price"],
    ["Folie 2: Quartal 2", "Umsatz", " 200.000 €"],
    ["Folie 3: Quartal 3", "Umsatz", " 300.000 €"],
  ]);
  // Each child is a record with one key, "shape" or "table", and its value is the frame. Title and
  // table can so be compared with title and text box by position and width.
  const framesOf = (index: number) =>
    slides[index]!.children.map((element) => {
      const { x, y, width } = Object.values(element)[0]!;
      return [x, y, width];
    });
  expect([framesOf(1), framesOf(2)]).toEqual([framesOf(0), framesOf(0)]);
  // The picture on each of the old slides is their logo.
  expect(partsOf(written)["ppt/slides/_rels/slide4.xml.rels"]).toContain("media/image1.png");
  // The first slide is only the model for the new ones, so its own part must not be written
  // differently.
  expect(changedParts(original, written)).not.toContain("ppt/slides/slide1.xml");
  // A file from elsewhere may have errors of its own. The change must add none, which is why the
  // list is compared with the original's and not with an empty one.
  expect(await validationErrors(written, "pptx")).toEqual(await validationErrors(original, "pptx"));
});

test("a model hears what stands beside a slide, where no show has it", () => {
  // The second shape ends at -500 + 400 = -100, so no part of it reaches the slide. The third
  // begins beyond the right edge.
  const shapes = [0, -500, 13_000_000].map((x) => ({
    shape: {
      x,
      y: 0,
      width: 400,
      height: 100,
      textBody: { paragraphs: [{ children: [{ text: `At ${x}` }] }] },
    },
  }));
  expect(officeTreeToText({ slides: [{ children: shapes }] })).toBe(
    "## Slide 1\nAt 0\n<!-- hidden: At -500 -->\n<!-- hidden: At 13000000 -->",
  );
});

test("slides count as in the file that was read, and new words may be bold", async () => {
  const original = await readForeignFile("quarters.pptx");
  // Deleting the first slide empties its place but doesn't move the others, so 2 and 3 still mean
  // the slides that were read. Replacing words reports nothing, hence two entries in `replaced`
  // for three changes.
  const { tree, ...result } = changePresentation(await parseOfficePresentation(original), [
    { delete_slide: 1 },
    { slide: 2, find: "**Drei** neue Kunden", replace: "- **Vier** neue Kunden\n- Ein Verlust" },
    { slide: 3, content: bullets },
  ]);
  expect(result).toEqual({
    replaced: [
      expect.stringMatching(/^Slide 1 is gone: Folie 1: Quartal 1 \/ Umsatz/),
      expect.stringMatching(/^Slide 3 was: Folie 3: /),
    ],
    movesPlaces: true,
  });
  const written = await generateOfficePresentation(tree);
  const { slides } = await parseOfficePresentation(written);
  expect(slides.map((slide) => collectOfficeText(slide).join("|"))).toEqual([
    "Folie 2: Quartal 2|Umsatz| 200.000 €|Vier| neue Kunden|Ein Verlust|Ausblick: stabil",
    "Outlook|One|Two",
  ]);
  // The rest of the shape is as it was.
  expect(changedParts(original, written)).toContain("ppt/slides/slide2.xml");
  // The pattern wants bold run properties shortly before the new word. The `s` flag lets it run
  // over line breaks in the XML.
  expect(partsOf(written)["ppt/slides/slide2.xml"]).toMatch(
    /<a:rPr[^>]* b="1"[^>]*>.{0,300}Vier</s,
  );
  expect(await validationErrors(written, "pptx")).toEqual(await validationErrors(original, "pptx"));
});

test("a new slide fits the size of a file that has no slide to follow", async () => {
  const tree = await parseOfficePresentation(await readForeignFile("quarters.pptx"));
  // Without children no slide has a title and a text to follow, so the builder makes the new
  // slides and they are scaled from 16:9 to the size of the file.
  const empty = { ...tree, slides: tree.slides.map((slide) => ({ ...slide, children: [] })) };
  const table = { layout: "table", headers: ["Name", "Price"], rows: [["Rent", "900 €"]] };
  const changes = [bullets, table].map((content) => ({ after_slide: 1, content }));
  const { slides } = changePresentation(empty, changes).tree;
  // The new slides are at 1 and 2, behind the first one. A table can be wider than its frame says,
  // so the sum of its columns counts as well.
  const right = [...slides[1]!.children, ...slides[2]!.children].flatMap((element) => {
    const columns = "table" in element ? element.table.columnWidths : [];
    const width = columns.reduce((sum, column) => sum + column, 0);
    return Object.values(element).map((frame) => frame.x + Math.max(frame.width, width));
  });
  // Scaling multiplies without rounding, so one EMU is left for fractions.
  expect(Math.max(...right)).toBeLessThanOrEqual(slideSizeInEmu(tree.size).width + 1);
});

test("a slide that is written anew keeps the notes and the colours of its presentation", async () => {
  const colors = { colorScheme: "forest", colors: { primary: "2F5D50" } };
  const slides = [bullets, { ...bullets, notes: "Greet the mayor" }];
  const deck = buildPptxFromToolInput({ ...colors, slides });
  const tree = await parseOfficePresentation(await generateOfficePresentation(deck));
  // No colours are passed with the change: they have to be read from the slides of the tree to
  // equal what the builder makes of them.
  const replace = (content: Record<string, unknown>) =>
    changePresentation(tree, [{ slide: 2, content }]).tree.slides[1]!;
  const [expected] = buildPptxFromToolInput({ ...colors, slides: [prices] }).slides;
  expect(replace(prices)).toEqual({ ...expected, notes: "Greet the mayor" });
  // Leaving out `notes` keeps the old ones, but an empty text given for them takes them away.
  expect(replace({ ...prices, notes: "" }).notes).toBeUndefined();
});

test("a slide that is written anew under its title keeps its pictures, and for a new row all else", async () => {
  const tree = await parseOfficePresentation(await readForeignFile("quarters.pptx"));
  const [first, ...others] = tree.slides;
  // The builder puts the table last, so the slide's text also ends with it, and a new row can be
  // expected at the very end.
  const [table] = buildPptxFromToolInput({ slides: [prices] }).slides[0]!.children.slice(-1);
  const slides = [{ ...first!, children: [...first!.children, table!] }, ...others];
  const original = await generateOfficePresentation({ ...tree, slides });
  const rows = [...prices.rows, ["Power", "80 €"]];
  // The title of the old slide makes this the same slide. As the content has no lines that are new
  // to it, only the rows of its table are exchanged.
  const content = { ...prices, title: "Folie 1: Quartal 1", rows };
  const changes = [{ slide: 1, content }];
  const changed = changePresentation(await parseOfficePresentation(original), changes).tree;
  const written = await generateOfficePresentation(changed);
  const textOf = async (file: Uint8Array) =>
    collectOfficeText((await parseOfficePresentation(file)).slides[0]).join("|");
  expect(await textOf(written)).toBe(`${await textOf(original)}|Power|80 €`);
  expect(changedParts(original, written)).toEqual(["ppt/slides/slide1.xml"]);
  expect(partsOf(written)["ppt/slides/slide1.xml"]).toContain("<p:pic>");

  // People also write into boxes that they have drawn.
  const path = "ppt/slides/slide1.xml";
  const files = unzipSync(await readForeignFile("quarters.pptx"));
  // Only the first placeholder without a type is removed, which turns the text of the slide into a
  // drawn box.
  const drawn = strFromU8(files[path]!).replace("<p:ph/>", "");
  const withBox = await parseOfficePresentation(zipSync({ ...files, [path]: strToU8(drawn) }));
  const points = { title: content.title, items: ["Less"] };
  // "Less" is new to the slide, so its shapes are replaced and not just table rows. The first tree
  // offers a placeholder for the text, the second only the box; in both the slide keeps its
  // source, and with it the picture.
  for (const each of [tree, withBox]) {
    const shorter = changePresentation(each, [{ slide: 1, content: points }]).tree;
    const parts = partsOf(await generateOfficePresentation(shorter));
    expect(parts[path]).toMatch(/<p:pic>.*Less|Less.*<p:pic>/s);
  }
});
