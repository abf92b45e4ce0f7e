/*
 * Writes answers of a model into ModelMarkup in pieces and compares what it leaves in an Answer
 * with the form that is to be stored. The first cases cover tags that are brought into one form or
 * reported as unreadable. The later ones cut an answer off, resume it and write a continuation,
 * which has to be joined without losing or doubling text. Many run with several sizes, because a
 * piece may end in the middle of a tag.
 */
import { expect, test } from "vitest";
import { ModelMarkup } from "./model-markup.ts";

/** "v-" stands for the real prefix. */
const full = (text: string) => text.replaceAll(/(?<=[<＜]\/?)v-/g, "velkrin-studio-");
/**
 * The way back, for comparing with expected texts in the short form. It replaces the prefix
 * anywhere, while full does so only behind a bracket, plain or full-width.
 */
const short = (text: string) => text.replaceAll("velkrin-studio-", "v-");

/**
 * The target that the markup writes to: text can be added at the end, or a number of last
 * characters replaced.
 */
class Answer {
  text = "";
  append(text: string): void {
    this.text += text;
  }
  replaceEnd(length: number, text: string): void {
    // Counts from the full length, because a slice to -length would drop the whole text when the
    // length is 0.
    this.text = this.text.slice(0, this.text.length - length) + text;
  }
}

function write(markup: ModelMarkup, text: string, size: number): void {
  for (let start = 0; start < text.length; start += size)
    markup.write(text.slice(start, start + size));
  // Ends what has arrived so far. What was held back as the possible start of a tag must now be
  // settled.
  markup.pause();
}

/** Returns what is stored, which must not depend on the size of the pieces. */
function store(text: string): string {
  // The whole text at once, then sizes that make the cuts fall at different places in a tag. Each
  // run has its own answer and markup, since both keep state.
  const results = [text.length, 1, 2, 3, 5, 8, 13, 21, 34, 55].map((size) => {
    const answer = new Answer();
    write(new ModelMarkup(answer), full(text), size);
    return short(answer.text);
  });
  // One value in the set means that no size made a difference, so the first result can stand for
  // all.
  expect(new Set(results).size).toBe(1);
  return results[0]!;
}

/**
 * Saves escaping the backticks in the template strings below.
 */
const fence = "```";

// Each row has a name, what the model wrote and what is stored. Stored tags have double quotes
// around their values and a closing tag of their own: from=a in a self-closing tag becomes
// from="a" with a closing tag behind it. In code blocks and thoughts the bracket of a tag becomes
// full-width, so that it no longer reads as one. The text of a written file stays as it is, with
// its tags, fences and entities.
test.each([
  [
    "a bracket in a value",
    '<v-write path="a" description="Go /b -> B">\nx',
    '<v-write path="a" description="Go /b -＞ B">\nx',
  ],
  [
    "markup in a value",
    '<v-write path="a" description="Add <a href="b">links</a>">\nx',
    '<v-write path="a" description="Add ＜a href=&quot;b&quot;＞links＜/a＞">\nx',
  ],
  [
    "quotes in a value",
    '<v-delete path="a" description="No "b"">\n',
    '<v-delete path="a" description="No &quot;b&quot;"></v-delete>\n',
  ],
  [
    "escaped signs in a value",
    '<v-rename from="Q&amp;A.tsx" to="Ann&apos;s R&D &quot;x&#39;&quot;.tsx"/>',
    `<v-rename from="Q&amp;A.tsx" to="Ann's R&amp;D &quot;x'&quot;.tsx"></v-rename>`,
  ],
  [
    "a version range",
    "<v-add-dependency packages='react@>=18'/>",
    '<v-add-dependency packages="react@&gt;=18"></v-add-dependency>',
  ],
  [
    "other quotes, none, and white space",
    "<v-rename\n  to = 'b'\n  from=a />.",
    '<v-rename to="b" from="a"></v-rename>.',
  ],
  [
    "a forgotten quote",
    '<v-write path="a.ts>\nimport "b";\n</v-write>',
    '<v-write path="a.ts">\nimport "b";\n</v-write>',
  ],
  [
    "capitals and a blank at the end",
    '<V-WRITE path="a">x</v-write >'.replace("V-", "VELKRIN-STUDIO-"),
    '<v-write path="a">x</v-write>',
  ],
  [
    "a tag without a body that stays open",
    '<v-delete path="a">\nThen <v-delete path="b">it</v-delete>',
    '<v-delete path="a"></v-delete>\nThen <v-delete path="b"></v-delete>it',
  ],
  [
    "quotes of JSON and of text processors",
    '<v-write path=\\"a.ts\\" description=“Go on”>\nx</v-write>',
    '<v-write path="a.ts" description="Go on">\nx</v-write>',
  ],
  [
    "quotes of other languages",
    '<v-rename from=「a」to=“b"/><v-write path=«c» description=«D’accord»>\nx</v-write>',
    '<v-rename from="a" to="b"></v-rename><v-write path="c" description="D’accord">\nx</v-write>',
  ],
  [
    "code that another tag closes, or none",
    '<v-write path="a.ts">\na\n</v-edit>\n<v-write path="b.ts">\nb\n<v-write path="c.ts">\nc\n</v-write>',
    '<v-write path="a.ts">\na\n</v-write>\n<v-write path="b.ts">\nb\n</v-write><v-write path="c.ts">\nc\n</v-write>',
  ],
  [
    "a file's own tags, fences and entities",
    `<v-write path="a.md">\n${fence}\n<v-delete path="b"/> &lt;\n${fence}\n</v-write>`,
    `<v-write path="a.md">\n${fence}\n<v-delete path="b"/> &lt;\n${fence}\n</v-write>`,
  ],
  [
    "tags in a code block",
    `So:\n${fence}xml\n<v-delete path="a"/>\n<think>\n${fence}\n<v-delete path="b"/>`,
    `So:\n${fence}xml\n＜v-delete path="a"/>\n＜think>\n${fence}\n<v-delete path="b"></v-delete>`,
  ],
  [
    "a tag in inline code",
    'Use `<v-delete path="a"></v-delete>`.',
    'Use `＜v-delete path="a">＜/v-delete>`.',
  ],
  [
    "thoughts",
    '<think>Delete? <v-delete path="a"/></think>No.',
    '<think>Delete? ＜v-delete path="a"/></think>No.',
  ],
  [
    "thoughts that begin without a tag",
    'Delete? <v-delete path="a"/>\n</think>\n\nNo.',
    '<think>Delete? ＜v-delete path="a">＜/v-delete>\n</think>\n\nNo.',
  ],
  [
    "thoughts without an end",
    '<thinking>Or <v-delete path="a"/>',
    '<think>Or ＜v-delete path="a"/></think>',
  ],
  [
    "a tag that the prose mentions",
    'I use <v-write> tags.\n<v-write path="a">x</v-write>',
    'I use ＜v-write> tags.\n<v-write path="a">x</v-write>',
  ],
  ["reports of the host", 'Ran.<v-mcp-tool-result tool="b">ok</v-mcp-tool-result>', "Ran."],
  ["prose with signs", "a < b, <b>c</b> <thi", "a < b, <b>c</b> <thi"],
])("stores %s in the one form", (_, text, stored) => expect(store(text)).toBe(stored));

// Each row has an element that cannot be carried out and the reason. Such an element must not
// vanish: a warning takes its place in the answer, and unread lists its text with the reason.
test.each([
  [
    '<v-mcp-tool-call tool="read_file">{"file_path":"a"}</v-mcp-tool-call>',
    "a tool call was written as text",
  ],
  ["<v-write>const a = 1;</v-write>", "velkrin-studio-write has no path"],
  ['<v-write path="a" />', "velkrin-studio-write has no text"],
  ['<v-create path="a">x</v-create>', "there is no tag velkrin-studio-create"],
])("names %s as a warning, to be asked for again", (text, problem) => {
  const answer = new Answer();
  const markup = new ModelMarkup(answer);
  write(markup, `One ${full(text)} two`, 7);
  expect(markup.unread).toEqual([{ text: full(text), problem }]);
  // Pins the words around the element and the end of the message; what stands before the reason
  // and in the body is left open.
  expect(answer.text).toMatch(
    new RegExp(
      `^One <velkrin-studio-output type="warning" message="[^"]*${problem}">.*</velkrin-studio-output> two$`,
    ),
  );
});

// A started prefix can only be a tag that was cut off, so it is taken out and the answer counts as
// cut. A lone bracket is prose and stays.
test.each([
  ["First:\n<velkrin-stu", "First:\n", true],
  ["Less is written as <", "Less is written as <", false],
])("%j at the end of an answer becomes %j, cut off: %s", (end, text, isCut) => {
  const answer = new Answer();
  const markup = new ModelMarkup(answer);
  write(markup, end, 7);
  // The second pause, after the one in write, must change nothing.
  markup.pause();
  expect([answer.text, markup.isCut]).toEqual([text, isCut]);
});

test("a tool call in the middle of a file takes the file out of the answer", () => {
  const answer = new Answer();
  const markup = new ModelMarkup(answer);
  markup.write(full('One <v-write path="a">const a'));
  // Unlike a pause, this gives the open file up: its text ends in a warning, and isCut stays false
  // because there is nothing to go on with.
  markup.interrupt();
  expect(short(answer.text)).toMatch(/^One <v-output type="warning"[^]*const a<\/v-output>$/);
  expect(markup.isCut).toBe(false);
});

/**
 * The element that is cut off in the cases below. Its path is no Markdown file, so a fence at the
 * start of a continuation is wrapping and not content.
 */
const opened = '<v-write path="a.tsx">';

// Each row has a name, the file up to the cut, the continuation and the joined text. A repeat has
// to be told from text that is rightly equal. After "t(menu", the word "menu" comes again whole
// and is dropped; after "bana", the "na" is under three characters and stays. A closing tag has no
// words to know it by, so it counts as a second one. The 57 signs in one row are the 80 of
// shownCutLength less the 23 characters behind them.
test.each([
  ["goes on", "  if (front) ret", "urn;", "  if (front) return;"],
  [
    "repeats the line of the cut",
    "a\n  if (front) ret",
    "  if (front) return;",
    "a\n  if (front) return;",
  ],
  [
    "repeats it without its indentation",
    "a\n  if (front) ret",
    "if (front) return;",
    "a\n  if (front) return;",
  ],
  ["repeats a line of one letter", "{\n    r", "    return;", "{\n    return;"],
  ["repeats a whole word", "<p>{t(menu", 'menu["a"])', '<p>{t(menu["a"])'],
  [
    "repeats more lines",
    "const a = 1;\nconst b",
    "const a = 1;\nconst b = 2;",
    "const a = 1;\nconst b = 2;",
  ],
  [
    "repeats all that it was shown, up to the indentation",
    `${"x".repeat(90)}) {\n  if (front) {\n    `,
    `${"x".repeat(57)}) {\n  if (front) {\n    return;`,
    `${"x".repeat(90)}) {\n  if (front) {\n    return;`,
  ],
  [
    "repeats the line before the cut",
    "<ul>\n  {orders.map((one) => (\n    ",
    `The rest:\n${fence}tsx\n  {orders.map((one) => (\n    <li>`,
    "<ul>\n  {orders.map((one) => (\n    <li>",
  ],
  [
    "repeats more lines before the cut",
    "const a = 1;\n<ul>\n  {orders.map((one) => (\n    ",
    "<ul>\n  {orders.map((one) => (\n    <li>",
    "const a = 1;\n<ul>\n  {orders.map((one) => (\n    <li>",
  ],
  ["goes on with an equal line", "  </b>\n</div>", "\n</div>", "  </b>\n</div>\n</div>"],
  ["goes on with an equal element", "<a>\n  <div>\n", "    <div>\n", "<a>\n  <div>\n    <div>\n"],
  ["goes on with a similar word", '<p class="p-3 flex', " flex-col", '<p class="p-3 flex flex-col'],
  [
    "repeats a closing tag that may stand twice",
    "</div>\n",
    "</div>\n</p>",
    "</div>\n</div>\n</p>",
  ],
  [
    "repeats the word of the cut",
    '<p className="text-muted-fore',
    'text-muted-foreground">',
    '<p className="text-muted-foreground">',
  ],
  [
    "repeats a part of that word",
    '<p className="text-muted-fore',
    'foreground">',
    '<p className="text-muted-foreground">',
  ],
  [
    "repeats the last words",
    'a <p title="One bread, ',
    'One bread, two">',
    'a <p title="One bread, two">',
  ],
  ["goes on with a syllable", "let bana", "na", "let banana"],
  ["closes a second element", "<b><b>1</b>", "</b>", "<b><b>1</b></b>"],
  [
    "closes a second long one",
    "a <span><span>1</span>",
    "</span>",
    "a <span><span>1</span></span>",
  ],
  ["goes on with a list", 'a = ["red", ', '"red", "blue"]', 'a = ["red", "red", "blue"]'],
  ["opens a code block", "const a", `Here is the rest:\n\n${fence}tsx\n = 1;`, "const a = 1;"],
  ["writes the file again", "const a", `Once more:\n${opened}const a = 1;`, "const a = 1;"],
  [
    "writes its text again",
    `\n${"x".repeat(40)}\n${"y".repeat(40)}\nconst a\n`,
    `All of it:\n${fence}tsx\n${"x".repeat(40)}\n${"y".repeat(40)}\nconst a = 1;`,
    `\n${"x".repeat(40)}\n${"y".repeat(40)}\nconst a = 1;`,
  ],
])("joins a continuation that %s", (_, cut, more, whole) => {
  // Size 1 splits each tag and fence, while 500 is longer than these texts and brings them whole.
  for (const size of [1, 7, 500]) {
    const answer = new Answer();
    const markup = new ModelMarkup(answer);
    write(markup, full(opened + cut), size);
    // The order matters: write has paused at the cut, resume announces a continuation, and the
    // next write brings it.
    markup.resume();
    write(markup, full(`${more}</v-write>`), size);
    expect(short(answer.text)).toBe(`${opened}${whole}</v-write>`);
  }
});

// Each row has what follows the closing fence, and what the answer shows below the file. The fence
// that wraps the rest also ends the file, whether the closing tag comes after more prose or not at
// all.
test.each([
  ["\n\nNow it counts.\n</v-write>", "\n\nNow it counts.\n"],
  ["", ""],
])("a file ends with the code block in which a continuation has its rest: %j", (more, shown) => {
  for (const size of [1, 7, 500]) {
    const answer = new Answer();
    const markup = new ModelMarkup(answer);
    write(markup, full(`${opened}const a`), size);
    markup.resume();
    // The single backticks belong to the code and must not be taken for the end of the block.
    const rest = ` = \`\n\${b}\`;\n${fence}`;
    write(markup, full(`The rest:\n${fence}ts\n${rest}${more}`), size);
    markup.pause();
    expect(markup.isCut).toBe(false);
    expect(short(answer.text)).toBe(`${opened}const a = \`\n\${b}\`;\n</v-write>${shown}`);
  }
});

// Each row has the cut prose, the continuation and the joined text. "opens at ni" comes again in
// "opens at nine." and is dropped, since its rest completes the cut word. In an open code block, a
// fence with a language is a new beginning and goes, while a bare one ends the block, as in the
// last row.
test.each([
  ["The shop opens at ni", "The shop opens at nine.", "The shop opens at nine."],
  ["Hello. It opens at ni", "opens at nine.", "Hello. It opens at nine."],
  ["Hello. It opens", " at nine.", "Hello. It opens at nine."],
  [`Run:\n${fence}\nnpm install`, `${fence}\nnpm install x`, `Run:\n${fence}\nnpm install x`],
  [`Run:\n${fence}js\nlet a`, `Then:\n${fence}js\n = 1;`, `Run:\n${fence}js\nlet a = 1;`],
  [
    `Run:\n${fence}js\nlet a`,
    ` = 1;\n${fence}\nDone.`,
    `Run:\n${fence}js\nlet a = 1;\n${fence}\nDone.`,
  ],
])("joins prose that was cut off after %j", (cut, more, whole) => {
  const answer = new Answer();
  const markup = new ModelMarkup(answer);
  write(markup, cut, 7);
  markup.pause();
  markup.resume();
  // A pause before any text has come must not lose the place of the cut: what is written next
  // still has to be joined to it.
  markup.pause();
  write(markup, more, 7);
  markup.pause();
  expect(answer.text).toBe(whole);
});

// Here the closing tag comes first, so what follows is no wrapping and no new start of the file.
// Otherwise the second row, with the same path again, would replace the text before the cut.
test.each([
  ["a code fence", `${fence}\n\nThat is all.`],
  ["another change of it", `${opened}const b = 1;\n</v-write>`],
])("keeps the end of a file above %s", (_, next) => {
  const answer = new Answer();
  const markup = new ModelMarkup(answer);
  write(markup, full(`${opened}const a`), 7);
  markup.resume();
  const more = ` = 1;\n</v-write>\n${next}`;
  write(markup, full(more), 7);
  markup.pause();
  // Nothing is dropped: the continuation stands unchanged behind the cut.
  expect(short(answer.text)).toBe(`${opened}const a${more}`);
});
