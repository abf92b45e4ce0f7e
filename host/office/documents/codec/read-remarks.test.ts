import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { partsOf, readForeignFile, readWordSample } from "../test-support/office-files.ts";
import { readRemarks } from "./read-remarks.ts";

test("comments and open changes are told with who made them, and where", async () => {
  expect(readRemarks(await readForeignFile("contract.docx"))).toEqual([
    'Unknown Author added "-Vertrag"',
    'Unknown Author deleted "vertrag"',
    'Unknown Author added "Er verlängert sich um je ein weiteres Jahr."',
  ]);
  expect(readRemarks(await readWordSample("comments"))).toEqual([
    'Michael Williamson on "Ouch": A tachyon walks into a bar.',
    "Michael Williamson: Fin.",
  ]);
  expect(readRemarks(await readForeignFile("costs.xlsx"))).toEqual([
    "Somebody on Kosten 2026!C2: Ab Juli neuer Mietvertrag",
    "Somebody on Kosten 2026!C4: Porto laut Deutscher Post",
  ]);
});

test("so are the comments on a slide", async () => {
  const parts = partsOf(await readForeignFile("quarters.pptx"));
  const relate = (path: string, type: string, target: string) => {
    const entry = `<Relationship Id="c" Type="http://x/${type}" Target="${target}"/></Relationships>`;
    parts[path] = parts[path]!.replace("</Relationships>", entry);
  };
  relate("ppt/_rels/presentation.xml.rels", "commentAuthors", "commentAuthors.xml");
  relate("ppt/slides/_rels/slide2.xml.rels", "comments", "../comments/comment1.xml");
  parts["ppt/commentAuthors.xml"] =
    '<p:cmAuthorLst><p:cmAuthor id="3" name="Ann"/></p:cmAuthorLst>';
  parts["ppt/comments/comment1.xml"] =
    '<p:cmLst><p:cm authorId="3"><p:pos x="1" y="1"/><p:text>Zu alt?</p:text></p:cm></p:cmLst>';
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  expect(readRemarks(zipSync(Object.fromEntries(entries)))).toEqual(["Ann on Slide 2: Zu alt?"]);
});
