/*
 * Tests the way of a presentation from slides to a file, back to a tree and into a file again.
 * Many of them unzip a generated file, splice in markup that the generator is not asked for, and
 * zip it again, to stand for files from other programs. The tree is then read, changed and
 * written, and the result is compared as raw part text, so that lost or rewritten markup shows up.
 * Where the structure changes, a validator checks the result as well.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import type { Slide } from "#bridge/shared/office/presentation-tree.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { coverSlide, tableSlide } from "../../model/slide-forms.ts";
import {
  changedParts,
  partsOf,
  readPresentationSample,
  validationErrors,
} from "../../test-support/office-files.ts";
import { changePresentation } from "../../edits/presentation.ts";
import { generateOfficePresentation, parseOfficePresentation } from "../index.ts";

// The ampersand and the line break are there to show that escaping and breaks survive the round
// trip.
test("slides are read as they were written, with the name of their size", async () => {
  const cover = { ...coverSlide("A", "R&D", "Two\nlines", "D"), notes: "Smile\nand wave" };
  const slides = [cover, tableSlide("Table", [1], ["X", "Y"], [["1"]])];
  // In EMU this is 10 by 7.5 inches, which the reader should recognise as the preset "4:3" and not
  // return as a pair of numbers.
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
  // A break within a paragraph is an entry of its own among the texts, and the notes are not among
  // them.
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
  // A shape that neither states a frame nor finds one in its layout or master would have zero
  // width and height and be listed here.
  expect(shapes.filter(({ width, height }) => !width || !height)).toEqual([]);
  expect(shapes[0]?.textBody?.paragraphs[0]?.children[0]?.size).toBeGreaterThan(30);
});

test("changed notes keep the looks of their other words, and all else on their page", async () => {
  const cover = { ...coverSlide("A", "", "", ""), notes: "Greet them.\nNever name a price." };
  const path = "ppt/notesSlides/notesSlide1.xml";
  const parts = unzipSync(await generateOfficePresentation({ slides: [cover] }));
  // The lookahead makes the match start at the last run before the words, not at the first run of
  // the page. The replacement leaves the text and run open, since the closing tags of the old run
  // still follow.
  const bold = strFromU8(parts[path]!).replace(
    /<a:r>(?:(?!<a:r>).)*Never name a price\./,
    '<a:r><a:rPr b="1"/><a:t>Never</a:t></a:r><a:r><a:t> name a price.',
  );
  const tree = await parseOfficePresentation(zipSync({ ...parts, [path]: strToU8(bold) }));
  // One line becomes two, so the second has no old paragraph and must borrow the looks of its
  // neighbour.
  const change = { find: "Greet them.", replace: "Smile.\nGreet all." };
  const written = partsOf(
    await generateOfficePresentation(changePresentation(tree, [change]).tree),
  )[path]!;
  // The old paragraph as it stands in the file serves as the pattern for both new ones.
  const greeting = /<a:p>(?:(?!<a:p>).)*Greet them.*?<\/a:p>/.exec(bold)![0];
  const lines = ["Smile.", "Greet all."].map((line) => greeting.replace("Greet them.", line));
  // Comparing the whole part also proves that the bold word and the rest of the page are
  // unchanged, character by character.
  expect(written).toBe(bold.replace(greeting, lines.join("")));
});

test("an edited presentation keeps the parts that were not touched", async () => {
  const original = await readPresentationSample();
  const tree = await parseOfficePresentation(original);
  // Writing an unedited tree may change the presentation's list of slides, but no slide, layout or
  // media part.
  expect(changedParts(original, await generateOfficePresentation(tree))).toEqual([
    "ppt/presentation.xml",
  ]);

  const added = coverSlide("New", "slide", "at the", "end");
  // This element now belongs to two slides, one with a source in the file and one without, so both
  // ways of writing it are used.
  tree.slides[0]?.children.push(added.children[1]!);
  tree.slides.push(added);
  const written = await generateOfficePresentation(tree);
  expect(collectOfficeText(await parseOfficePresentation(written))).toEqual(
    collectOfficeText(tree),
  );
  // The sample may have validation errors of its own, so the result is measured against those and
  // not against an empty list.
  expect(await validationErrors(written, "pptx")).toEqual(await validationErrors(original, "pptx"));
});

test("a text with a formula is read and changed, which PowerPoint keeps beside a picture of it", async () => {
  const original = await generateOfficePresentation({ slides: [coverSlide("Area", "", "", "")] });
  const parts = unzipSync(original);
  const path = "ppt/slides/slide1.xml";
  // The matched shape goes unchanged into the choice for newer programs, beside an empty fallback.
  const markup = strFromU8(parts[path]!).replace(
    /<p:sp>(?:(?!<\/p:sp>).)*Area.*?<\/p:sp>/s,
    `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice xmlns:a14="http://schemas.microsoft.com/office/drawing/2010/main" Requires="a14">$&</mc:Choice><mc:Fallback/></mc:AlternateContent>`,
  );
  const tree = await parseOfficePresentation(zipSync({ ...parts, [path]: strToU8(markup) }));
  expect(collectOfficeText(tree)).toContain("Area");

  const change = { find: "Area", replace: "Volume" };
  const written = await generateOfficePresentation(changePresentation(tree, [change]).tree);
  // One word may differ and nothing else, so the wrapper around the shape must survive too.
  expect(partsOf(written)[path]).toBe(markup.replace("Area", "Volume"));
});

test("what is written over the date of the day, or behind an exponent, is plain text", async () => {
  const cover = coverSlide("1 May", "6", "", "");
  const parts = unzipSync(await generateOfficePresentation({ slides: [cover] }));
  const path = "ppt/slides/slide1.xml";
  const markup = strFromU8(parts[path]!);
  // Turns the run of the date into a date field, and raises the "6" by a baseline of 30 percent.
  // Both are found by the last run, or the last properties, before their text.
  const changed = markup
    .replace(/<a:r>((?:(?!<a:r>).)*>1 May<.*?)<\/a:r>/s, '<a:fld type="datetime1">$1</a:fld>')
    .replace(/<a:rPr(?=(?:(?!<a:rPr).)*>6<)/s, '<a:rPr baseline="30000"');
  const tree = await parseOfficePresentation(zipSync({ ...parts, [path]: strToU8(changed) }));
  // The raised 6 is read as the character "⁶", so a change has to look for it in that form.
  const changes = [
    { find: "1 May", replace: "5 May" },
    { find: "⁶", replace: "⁶ people" },
  ];
  const written = await generateOfficePresentation(changePresentation(tree, changes).tree);
  const slide = partsOf(written)[path];
  expect(slide).not.toContain("datetime");
  // The 6 must still have its baseline and still be stored as a plain digit, while the properties
  // of the added words must have none.
  expect(slide).toMatch(/baseline(?:(?!baseline).)*>6<.*<a:rPr(?:(?!baseline).)*> people</s);
});

test("the texts of a table are as large as its slide has room for", async () => {
  const text = "A position whose text takes several lines";
  // The three slides differ just in their number of rows, so any difference in size comes from the
  // room that is left.
  const slides = [2, 9, 30].map((count) => {
    const rows = Array.from({ length: count }, () => [text, "1", "2", "3", "4"]);
    return tableSlide("Prices", Array<number>(5).fill(2_000_000), ["", "", "", "", ""], rows);
  });
  const parts = partsOf(await generateOfficePresentation({ slides }));
  // Takes the first font size that follows the start of the first cell.
  const sizes = [1, 2, 3].map((slide) =>
    Number(/<a:tc>.*? sz="(\d+)"/s.exec(parts[`ppt/slides/slide${slide}.xml`]!)?.[1]),
  );
  // Sizes are in hundredths of a point: 15 points for 2 rows, 11 for 9 and 9 for 30.
  expect(sizes).toEqual([1500, 1100, 900]);
});

test("a deleted slide takes along the links, sections and shows that lead to it", async () => {
  const slides = ["Contents", "Prices"].map((title) => coverSlide(title, "", "", ""));
  const files = unzipSync(await generateOfficePresentation({ slides }));
  // Edits a part in place at the first match. The markup passed in uses "$&" to put the matched
  // text back.
  const change = (path: string, place: string | RegExp, markup: string) =>
    (files[path] = strToU8(strFromU8(files[path]!).replace(place, markup)));
  const rels = "ppt/slides/_rels/slide1.xml.rels";
  const type = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide";
  // The first slide gets a relationship to the second one, which the jump below refers to by this
  // id.
  const link = `<Relationship Id="rId9" Type="${type}" Target="slide2.xml"/>`;
  change(rels, "</Relationships>", `${link}$&`);
  const jump = '<a:hlinkClick r:id="rId9" action="ppaction://hlinksldjump"/>';
  change("ppt/slides/slide1.xml", "</a:rPr>", `${jump}$&`);
  const list = "ppt/presentation.xml";
  // Matches the last entry of the slide list, which is the slide to be deleted, and takes both its
  // numeric id and its relationship id. Sections refer to the former, custom shows to the latter.
  const [, id, relationship] = /id="(\d+)" r:id="(\w+)"\/><\/p:sldIdLst>/.exec(
    strFromU8(files[list]!),
  )!;
  const show = `<p:custShowLst><p:custShow name="Short" id="0"><p:sldLst><p:sld r:id="${relationship}"/></p:sldLst></p:custShow></p:custShowLst>`;
  // The format fixes the order of these elements: custom shows come before the default text style,
  // and the extension list with the sections comes last.
  change(list, /<p:defaultTextStyle/, `${show}$&`);
  const sections = `<p:extLst><p:ext uri="{521415D9-36F7-43E2-AB2F-B90AF26B5E84}"><p14:sectionLst xmlns:p14="http://schemas.microsoft.com/office/powerpoint/2010/main"><p14:section name="All" id="{6F9A2B52-3B7C-4A0E-9A55-0C8F1B2D3E4F}"><p14:sldIdLst><p14:sldId id="${id}"/></p14:sldIdLst></p14:section></p14:sectionLst></p:ext></p:extLst>`;
  change(list, "</p:presentation>", `${sections}$&`);
  const original = zipSync(files);
  // Makes sure that the spliced file is valid, so that errors found later come from writing it.
  expect(await validationErrors(original, "pptx")).toEqual([]);

  const tree = await parseOfficePresentation(original);
  const written = await generateOfficePresentation({ ...tree, slides: tree.slides.slice(0, 1) });
  expect(await validationErrors(written, "pptx")).toEqual([]);
  // Neither id may be left as the value of an attribute, be it in the slide list, the show or a
  // section.
  expect(partsOf(written)[list]).not.toMatch(new RegExp(`"(?:${id}|${relationship})"`));
  expect(partsOf(written)["ppt/slides/slide1.xml"]).not.toContain("hlinkClick");
});

test("a presentation made from a former one names its customer nowhere", async () => {
  const slides = ["Offer for Maple", "Maple pays less"].map((title) =>
    coverSlide(title, "", "", ""),
  );
  const files = unzipSync(await generateOfficePresentation({ title: "Timber for Maple", slides }));
  const core = "docProps/core.xml";
  // Keywords are not part of the tree, so a writer that copies this part as it is would carry the
  // name along.
  const keywords = "<cp:keywords>Maple, timber</cp:keywords></cp:coreProperties>";
  files[core] = strToU8(strFromU8(files[core]!).replace("</cp:coreProperties>", keywords));
  const schemas = "http://schemas.openxmlformats.org";
  // These properties repeat the slide titles in a list, beside a company name that has to stay.
  const summary = `<Properties xmlns="${schemas}/officeDocument/2006/extended-properties" xmlns:vt="${schemas}/officeDocument/2006/docPropsVTypes"><HeadingPairs><vt:vector size="2" baseType="variant"><vt:variant><vt:lpstr>Slide Titles</vt:lpstr></vt:variant><vt:variant><vt:i4>2</vt:i4></vt:variant></vt:vector></HeadingPairs><TitlesOfParts><vt:vector size="2" baseType="lpstr"><vt:lpstr>Offer for Maple</vt:lpstr><vt:lpstr>Maple pays less</vt:lpstr></vt:vector></TitlesOfParts><Company>Birch</Company></Properties>`;
  const related = [
    ["officeDocument/2006/relationships/extended-properties", "docProps/app.xml", summary],
    ["package/2006/relationships/metadata/thumbnail", "docProps/thumbnail.xml", "<picture/>"],
  ] as const;
  for (const [type, path, content] of related) {
    files[path] = strToU8(content);
    // The slice cuts off "docProps/" and ".xml", which leaves "app" and "thumbnail" as the ids.
    const link = `<Relationship Id="${path.slice(9, -4)}" Type="${schemas}/${type}" Target="${path}"/>`;
    files["_rels/.rels"] = strToU8(
      strFromU8(files["_rels/.rels"]!).replace("</Relationships>", `${link}$&`),
    );
  }
  const tree = await parseOfficePresentation(zipSync(files));
  // The name is exchanged in the slides alone. The tree still has its old title and source, so the
  // writer itself must keep the name from returning through the document properties.
  const renamed = JSON.parse(JSON.stringify(tree.slides).replaceAll("Maple", "Oak")) as Slide[];
  const parts = partsOf(await generateOfficePresentation({ ...tree, slides: renamed }));
  expect(Object.values(parts).join("")).not.toContain("Maple");
  // The path is given as an array, since a string would be split at its dot.
  expect(parts).not.toHaveProperty(["docProps/thumbnail.xml"]);
  expect(parts["docProps/app.xml"]).toContain("<Company>Birch</Company>");
});

test("a deleted shape takes its animations along, and leaves those of others", async () => {
  const path = "ppt/slides/slide1.xml";
  const files = unzipSync(
    await generateOfficePresentation({ slides: [coverSlide("", "A", "B", "")] }),
  );
  // The smallest animation that aims at a shape, which it names by its id.
  const effect = (shape: number) =>
    `<p:par><p:cTn><p:childTnLst><p:set><p:cBhvr><p:cTn/><p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl></p:cBhvr></p:set></p:childTnLst></p:cTn></p:par>`;
  // Each shape is named twice, in the tree of effects and in the build list, and both must go with
  // it.
  const timing = (...shapes: number[]) =>
    `<p:timing><p:tnLst><p:par><p:cTn><p:childTnLst>${shapes.map(effect).join("")}</p:childTnLst></p:cTn></p:par></p:tnLst><p:bldLst>${shapes.map((shape) => `<p:bldP spid="${shape}" grpId="0"/>`).join("")}</p:bldLst></p:timing>`;
  files[path] = strToU8(strFromU8(files[path]!).replace("</p:sld>", `${timing(4, 5)}$&`));
  const tree = await parseOfficePresentation(zipSync(files));
  const left = async (deleted: number[]) => {
    // Shape ids start at 2, as the tree itself has 1, so the child at index 0 has id 2 and the ids
    // 4 and 5 belong to the third and fourth.
    const children = tree.slides[0]!.children.filter((_, index) => !deleted.includes(index + 2));
    const written = await generateOfficePresentation({
      ...tree,
      slides: [{ children, sourceId: tree.slides[0]!.sourceId }],
    });
    return /<p:timing.*<\/p:timing>/.exec(partsOf(written)[path]!)?.[0];
  };
  // Shape 3 has no effect, so all timing stays. Without 4 the effect of 5 is left, and without
  // both the whole timing element goes, not just its contents.
  expect([await left([3]), await left([4]), await left([4, 5])]).toEqual([
    timing(4, 5),
    timing(5),
    undefined,
  ]);
});

test("Arabic slides run from right to left", async () => {
  const slides = [tableSlide("السعر: 5.", [1, 1], ["الاسم", "السعر"], [["كرسي", "5"]])];
  const written = await generateOfficePresentation({ slides });
  const xml = partsOf(written)["ppt/slides/slide1.xml"];
  expect(xml).toContain('algn="r" rtl="1"');
  expect(xml).toMatch(/<a:tblPr[^>]* rtl="1"/);
  // A cell with nothing but a number is aligned to the right like the others, but its paragraph is
  // not marked as running from right to left.
  expect(xml).toMatch(/<a:pPr algn="r"\/>(?:(?!<a:p>).)*<a:t>5</);
  expect(await validationErrors(written, "pptx")).toEqual([]);
});
