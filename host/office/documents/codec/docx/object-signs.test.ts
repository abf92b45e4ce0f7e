/*
 * Builds small Word files in memory, reads them and checks how equations, pictures and text boxes
 * come through. The base is a sample with a text box, which gets extra paragraphs at the start of
 * its body. The equation cases compare the text that a model reads. The other test writes the tree
 * again, first unchanged and then after edits by find and replace, and looks into the XML of the
 * main part.
 */
import { strToU8, zipSync } from "fflate";
import { expect, test } from "vitest";
import { changeDocument } from "../../edits/document.ts";
import { officeTreeToText } from "../../model/to-markdown.ts";
import { partsOf, readWordSample } from "../../test-support/office-files.ts";
import { generateOfficeDocument, parseOfficeDocument } from "../index.ts";

const m = (name: string, ...content: string[]) => `<m:${name}>${content.join("")}</m:${name}>`;
const r = (text: string) => m("r", m("t", text));

async function fileWith(...paragraphs: string[]) {
  const parts = partsOf(await readWordSample("text-box"));
  const texts = paragraphs.map((content) => `<w:p>${content}</w:p>`);
  const body = parts["word/document.xml"]!.replace("<w:body>", `<w:body>${texts.join("")}`);
  parts["word/document.xml"] = body;
  const entries = Object.entries(parts).map(([path, text]) => [path, strToU8(text)]);
  return { body, file: zipSync(Object.fromEntries(entries)) };
}

// Empty text is expected for a root with a degree and for a matrix, but both still get a mark. The
// bars of the last case come out as ∣, because a mark's text holds no plain bar.
test.each([
  [r("2") + m("d", m("e", r("x+1"))), "2(x+1)"],
  [m("f", m("num", r("1")), m("den", r("2x"))) + r("y"), "(1/(2x))y"],
  [m("sSup", m("e", r("ab")), m("sup", r("2"))), "(ab)^2"],
  [m("rad", m("deg"), m("e", r("x"))), "√(x)"],
  [m("rad", m("deg", r("3")), m("e", r("x"))), ""],
  [m("d", m("e", m("m", m("mr", m("e", r("1")), m("e", r("2")))))), ""],
  [m("d", m("dPr", '<m:begChr m:val="|"/><m:endChr m:val="|"/>'), m("e", r("x"))), "∣x∣"],
])("the equation %s is read as %j", async (equation, text) => {
  const { file } = await fileWith(m("oMath", equation));
  // The number behind the kind comes from a hash of the markup, so the comparison stops before it.
  expect(officeTreeToText(await parseOfficeDocument(file))).toContain(`![${text}](equation-`);
});

test("a text box moves with its mark and its new text, and what nobody changes stays as it is", async () => {
  const picture = '<w:r><w:rPr><w:b/></w:rPr><w:drawing><pic:pic a="1"/></w:drawing></w:r>';
  const { body, file } = await fileWith(picture, "<w:r><w:t>First</w:t></w:r>");
  const tree = await parseOfficeDocument(file);
  const partOf = async (changed: typeof tree) =>
    partsOf(await generateOfficeDocument(changed))["word/document.xml"]!;
  expect((await partOf(tree)).replace(/^<\?.*\?>\s*/, "")).toBe(body.replace(/^<\?.*\?>\s*/, ""));

  const text = officeTreeToText(tree);
  const [box = ""] = /!\[\]\(textbox-\d+\)/.exec(text)!;
  const [, words = ""] = /Text box: (.*)/.exec(text)!;
  const changes = [
    { find: box, replace: "" },
    { find: "First", replace: `${box} First` },
    { find: words, replace: "Mind the gap" },
  ];
  const shown = (await partOf(changeDocument(tree, changes).tree)).match(/(?<=<w:t[^>]*>)[^<]+/g);
  // The words may come more than once, as a file can hold a box a second time for old programs.
  expect(shown?.join("")).toMatch(/^(?:Mind the gap)+ First$/);
  const inBox = { find: words, replace: `${words} ${box}` };
  expect(() => changeDocument(tree, [inBox])).toThrow("can stand only in the text itself");
});
