/*
 * Puts speaker notes on a slide. Where the slide already has a notes page with a place for the
 * text, only that text is patched and the rest of the page stays. Otherwise a new page is built
 * with the slide image, the text and the slide number, and is related to the slide and to the
 * notes master, which is added if the presentation has none. The same page builder serves for the
 * notes master.
 */
import type { Frame } from "#bridge/shared/office/presentation-tree.ts";
import { defaultSlideMaster } from "../../model/default-slide-master.ts";
import type { OfficePackage } from "../office-package.ts";
import { type Attributes, replaceInside, tag } from "../xml-writer.ts";
import { contentType, followMasterColors, prefixes, shapeTree, writeFrame } from "./markup.ts";
import { patchPlainText } from "./patch-text.ts";
import { findNotes } from "./read-slide.ts";
import { writeTextBody } from "./write-text.ts";
import { addTheme } from "./write-theme.ts";

const slideNumberFieldId = "{5B1C0E52-7A34-4D6F-9C21-3E8A4F7D2B90}";
const creationId = tag(
  "p:extLst",
  {},
  tag(
    "p:ext",
    { uri: "{BB962C8B-B14F-4D97-AF65-F5344CB8AC3E}" },
    tag("p14:creationId", {
      "xmlns:p14": "http://schemas.microsoft.com/office/powerpoint/2010/main",
      val: 1_000_000_001,
    }),
  ),
);

/**
 * A placeholder without a text body is taken to be the slide image, the only one whose rotation
 * and proportions are locked. The flag is true or undefined, not false.
 */
function placeholder(id: number, name: string, kind: Attributes, frame: Frame, textBody = "") {
  const isImage = !textBody || undefined;
  const locks = tag("a:spLocks", { noGrp: true, noRot: isImage, noChangeAspect: isImage });
  const identity = [
    tag("p:cNvPr", { id, name }),
    tag("p:cNvSpPr", {}, locks),
    tag("p:nvPr", {}, tag("p:ph", kind)),
  ];
  const properties = tag("p:spPr", {}, writeFrame("a:xfrm", frame));
  return tag("p:sp", {}, tag("p:nvSpPr", {}, identity), properties, textBody);
}

function notesPage(notes: string, slideNumber: number): string {
  // Measures are in EMU, 914,400 to the inch. On a page 6,858,000 wide, as emptyPresentation sets
  // it, this column leaves 685,800 on either side.
  const column = { x: 685_800, width: 5_486_400 };
  // Each line becomes a paragraph. Empty notes still give one empty paragraph, since splitting ""
  // yields one entry; the notes master relies on this.
  const lines = notes.split("\n").map((text) => ({ children: [{ text }] }));
  // The number is only the text stored in the field: a program that knows the type "slidenum"
  // works it out anew when slides move.
  const field = tag(
    "a:fld",
    { id: slideNumberFieldId, type: "slidenum" },
    tag("a:t", {}, `${slideNumber}`),
  );
  return shapeTree([
    placeholder(
      2,
      "Slide Image",
      { type: "sldImg" },
      { ...column, y: 1_143_000, height: 3_086_100 },
    ),
    placeholder(
      3,
      "Notes",
      { type: "body", idx: 1 },
      { ...column, y: 4_400_550, height: 3_600_450 },
      writeTextBody("p:txBody", tag("a:bodyPr"), lines),
    ),
    placeholder(
      4,
      "Slide Number",
      { type: "sldNum", sz: "quarter", idx: 10 },
      { ...column, y: 8_685_213, height: 458_787 },
      tag("p:txBody", {}, tag("a:bodyPr"), tag("a:p", {}, field)),
    ),
  ]);
}

/** Changes the notes on the page of a slide, or adds one. */
export function setNotes(
  archive: OfficePackage,
  presentationPath: string,
  slide: { path: string; number: number; notes: string },
): void {
  // A page may exist without a shape for notes. Then there is nothing to patch, and the page is
  // replaced below.
  const old = archive.relatedPart(slide.path, "notesSlide");
  const notes = old && findNotes(archive.xml(old));
  if (old && notes) {
    const page = archive.xml(old);
    archive.setContent(old, replaceInside(page, patchPlainText(notes, slide.notes)));
    return;
  }
  // Has to happen before the new page is related, or the slide would lead to two notes pages.
  if (old) archive.remove(slide.path, old);
  const path = archive.freePath("ppt/notesSlides/notesSlide#.xml");
  const page = tag("p:cSld", {}, notesPage(slide.notes, slide.number), creationId);
  archive.add(path, contentType("notesSlide"), tag("p:notes", prefixes, page, followMasterColors));
  // A presentation has one notes master. The first slide that needs it has it added and related,
  // and later slides find it here.
  const master =
    archive.relatedPart(presentationPath, "notesMaster") ??
    addNotesMaster(archive, presentationPath);
  // Page and slide refer to each other. The link from the slide is the one that the next call
  // looks up to find this page.
  archive.relate(path, "notesMaster", master);
  archive.relate(path, "slide", slide.path);
  archive.relate(slide.path, "notesSlide", path);
}

/**
 * Only adds and relates the part. The entry in the presentation's own markup is written by
 * writePresentation, from this relationship, after all slides are done.
 */
function addNotesMaster(archive: OfficePackage, presentationPath: string): string {
  const path = archive.freePath("ppt/notesMasters/notesMaster#.xml");
  const content = [
    tag("p:cSld", {}, notesPage("", 1)),
    tag("p:clrMap", defaultSlideMaster.colorMapping),
  ];
  archive.add(path, contentType("notesMaster"), tag("p:notesMaster", prefixes, content));
  addTheme(archive, path, defaultSlideMaster.theme);
  archive.relate(presentationPath, "notesMaster", path);
  return path;
}
