/*
 * Renders Markdown in a real browser and checks what a reader sees, copies and clicks. Some tests
 * go through `Markdown`, which splits the text, hands links over and shows the text without the
 * renderer until that has loaded; others render `MarkdownView` directly. The loaded renderer is
 * kept in a module variable and so outlasts a test. Assertions after a render through `Markdown`
 * therefore wait or poll first, unless `loadMarkdownView` was awaited before or the text needs no
 * renderer.
 */
import { afterEach, expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import { CodeBlock } from "./code-block.tsx";
import { loadMarkdownView, Markdown } from "./markdown.tsx";
import MarkdownView from "./markdown-view.tsx";
import "../styles/base.css";

// Puts back the clipboard's own `writeText`, which the copy test replaces on an object that all
// tests here share.
afterEach(() => {
  vi.restoreAllMocks();
});

test("Markdown shows raw HTML as text and hands links over instead of following them", async () => {
  const onOpenLink = vi.fn<(url: string) => void>();
  const screen = await render(
    <Markdown
      onOpenLink={onOpenLink}
      text={
        'See [the gauge](https://example.org/a) <img src="x" onerror="alert(1)"> [bad](javascript:alert(1))'
      }
    />,
  );
  // The click waits for the link, so it also waits for the renderer. The checks for absent
  // elements below must come after it: before the renderer is there, they would pass for any text.
  await screen.getByRole("link", { name: "the gauge" }).click();
  expect(onOpenLink).toHaveBeenCalledExactlyOnceWith("https://example.org/a");
  expect(document.querySelector("img")).toBeNull();
  expect(document.querySelector('a[href^="javascript"]')).toBeNull();
});

// By CommonMark's rules the second `**` can't close here, because it follows a punctuation mark
// and has a letter right after it. Both modes are tested because `MarkdownView` passes other
// plugins while streaming.
test.each([true, false])("a Japanese text has bold words, streaming: %s", async (streaming) => {
  await loadMarkdownView();
  await render(<MarkdownView text="合計は**¥500（税込）**です。" streaming={streaming} />);
  expect(document.querySelector("strong")?.textContent).toBe("¥500（税込）");
});

test("a picture or an equation of a document is shown by its description", async () => {
  await loadMarkdownView();
  const screen = await render(<MarkdownView text="Solve ![x^2=4](equation-859481) now." />);
  await expect.element(screen.getByText("Solve x^2=4 now.")).toBeVisible();
});

test("dates below each other keep their days, also when they are copied", async () => {
  await loadMarkdownView();
  // In plain Markdown, "28. 12. 2027" is a list in a list that holds only "2027". Browsers leave
  // list markers out of a selection's text, so the day and month would be lost on copying.
  await render(
    <MarkdownView
      text={"- Termine\n  1. Mai: Abgabe\n- 28. 12. 2027\n- 1. Platz\n\n3. Juni: Feier"}
    />,
  );
  getSelection()!.selectAllChildren(document.body);
  expect(String(getSelection()).split(/\n+/)).toEqual([
    "Termine",
    "1. Mai: Abgabe",
    "28. 12. 2027",
    "1. Platz",
    "3. Juni: Feier",
  ]);
});

test("a line to sign on is copied with a letter, and a rule is one", async () => {
  await loadMarkdownView();
  // CommonMark makes a rule of three or more underscores. Here the lines of seven and five must
  // stay text, while `---` and the three underscores at the end give the two `hr` elements counted
  // below.
  await render(<MarkdownView text={"Yours\n\n_______\nAda\n\n---\n\n- _____\n\n___"} />);
  getSelection()!.selectAllChildren(document.body);
  expect(String(getSelection()).trim().split(/\n+/)).toEqual(["Yours", "_______", "Ada", "_____"]);
  expect(document.querySelectorAll("hr")).toHaveLength(2);
});

test("each line of an address stays one, also when it is copied", async () => {
  await loadMarkdownView();
  const address = "**Muster GmbH**\nHauptstr. 1\n12345 Berlin";
  await render(<MarkdownView text={`${address}\n\n- Pay to:\n  Muster GmbH`} />);
  getSelection()!.selectAllChildren(document.body);
  // Single line breaks in the source must survive as `br`, two in the address and one in the list
  // item. Without them Markdown joins the lines with spaces.
  expect(String(getSelection())).toBe(`${address.replaceAll("*", "")}\n\nPay to:\nMuster GmbH`);
  expect(document.querySelectorAll("br")).toHaveLength(3);
});

test("a link tells to which site it leads where its text names another", async () => {
  const links = [
    "[https://**bank**.example/login](https://other.example/a)",
    "[Open bank\u200B.example](https://bank.example.other.example)",
    "[www.bank.example](https://bank.example/a.html)",
    "[the docs of Vue.js, e.g. 1.5](https://vuejs.example)",
    "https://bücher.example/a.md",
    "ada@bank.example",
  ];
  const screen = await render(<Markdown onOpenLink={() => {}} text={links.join("\n\n")} />);
  await expect.element(screen.getByRole("link", { name: "www.bank.example" })).toBeVisible();
  // Each link stands alone in its paragraph, so whatever follows it is the note. Without one,
  // `nextSibling` is null and the entry is undefined, like the four empty places in `others`.
  const notes = Array.from(document.querySelectorAll("a"), ({ nextSibling }) =>
    nextSibling?.textContent?.trim(),
  );
  const others = Array.from({ length: 4 });
  expect(notes).toEqual(["(other.example)", "(bank.example.other.example)", ...others]);
});

test("an address ends before the signs of a sentence in any language", async () => {
  await loadMarkdownView();
  const text =
    "اقرأ https://bank.example/الأسعار، ثم 看（https://bank.example/a）、www.bank.example/a，**然后** „https://bank.example/b?c=1,2“";
  // The text of a written-out link is not searched for an end: its full-width comma stays in, and
  // the target is the one in the parentheses.
  const link = "[https://bank.example，价格](https://bank.example/prices)";
  await render(<MarkdownView text={`${text} ${link}`} />);
  const links = Array.from(document.querySelectorAll("a"), (each) => each.textContent);
  // The pattern stops at the same signs that must end an address, but not at the ASCII comma, so
  // "c=1,2" stays whole. It finds four addresses in `text`, and the written-out link is the fifth.
  expect(links).toEqual([
    ...text.match(/(?:https|www)[^\s،，）“]+/g)!,
    "https://bank.example，价格",
  ]);
  expect(document.querySelector("strong")?.textContent).toBe("然后");
  expect(document.querySelector("a:last-of-type")).toHaveAttribute(
    "href",
    "https://bank.example/prices",
  );
});

test("a text looks the same where it needs no renderer", async () => {
  await loadMarkdownView();
  // The samples lie on both sides of the `markup` pattern in `Markdown`. "a.org" is shown without
  // the renderer, while "1) x" needs it, as it becomes a list. The bar separates the samples, so
  // none can contain one.
  const texts = `Add a  map|مرحبا 12|1)|1.|-|---|1) x|2024.|www.a.org|Www.a.org|a.org|a@b.org|&copy; "a" -- b|a\rb`;
  const screen = await render(
    texts.split("|").map((text) => (
      <section key={text}>
        <Markdown text={text} onOpenLink={() => {}} />
        <div dir="auto" className="text-read">
          <MarkdownView text={text} />
        </div>
      </section>
    )),
  );
  // `innerText` follows the layout, so two spaces that collapse count as one. The tags reveal a
  // text wrongly taken for plain: its link, rule or list item would be in the renderer's version
  // alone.
  const look = (view: Element | null) => ({
    text: (view as HTMLElement).innerText,
    height: view?.clientHeight,
    marks: Array.from(view?.querySelectorAll("a, hr, li") ?? [], ({ tagName }) => tagName),
  });
  for (const section of screen.container.querySelectorAll("section"))
    expect(look(section.firstElementChild)).toEqual(look(section.lastElementChild));
});

/** The characters from left to right, as they are seen. */
function seenOrder(element: Element): string {
  // Measures each character with a range of its own and sorts by the left edge. The top is
  // ignored, so the result makes sense only for an element whose text fits on one line.
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const seen: [number, string][] = [];
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    // `split("")` cuts into UTF-16 units, which is also how a range counts its offsets.
    for (const [at, letter] of node.data.split("").entries()) {
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + 1);
      seen.push([range.getBoundingClientRect().left, letter]);
    }
  }
  return seen
    .toSorted(([a], [b]) => a - b)
    .map(([, letter]) => letter)
    .join("");
}

test("in a Hebrew text, code keeps its order", async () => {
  await loadMarkdownView();
  const text = "הדף: `/en`\n\n```ts\nconst א = 120; // ב 15\n```";
  const screen = await render(<Markdown text={text} onOpenLink={() => {}} />);
  await expect.element(screen.getByText("/en")).toBeVisible();
  // Without a direction of its own, the slash would take that of the Hebrew paragraph and be seen
  // as "en/".
  expect(seenOrder(screen.getByText("/en").element())).toBe("/en");
  const block = () => screen.container.querySelector("pre")!;
  // A number after a Hebrew letter is laid out to its left, as 15 is in the comment. The code
  // before it must not follow that rule, or 120 would change places with the variable.
  await expect.poll(() => seenOrder(block())).toBe("const א = 120; // 15 ב");
});

test("a picture from elsewhere loads on a click, one of the page at once", async () => {
  const onOpenLink = vi.fn<(url: string) => void>();
  const text = "[![](http://127.0.0.1:9/badge.png?d=6b6579)](https://example.org) ![own](/own.png)";
  const screen = await render(<Markdown onOpenLink={onOpenLink} text={text} />);
  const pictures = () => Array.from(document.images, (image) => image.getAttribute("src"));
  await expect.poll(pictures).toEqual(["/own.png"]);
  await screen.getByRole("button", { name: "Load picture from 127.0.0.1:9" }).click();
  expect(pictures()).toEqual(["http://127.0.0.1:9/badge.png?d=6b6579", "/own.png"]);
  // The picture stands inside a link, and `Markdown` opens the link around whatever was clicked.
  // Loading the picture must not do that too.
  expect(onOpenLink).not.toHaveBeenCalled();
  // An edit above it is no reason to ask again.
  await screen.rerender(<Markdown onOpenLink={onOpenLink} text={`# New\n\nWords\n\n${text}`} />);
  // Waits for the new text to be drawn. The old one shows the same two pictures, so the next check
  // would pass on it without proving anything.
  await expect.element(screen.getByRole("heading", { name: "New" })).toBeVisible();
  expect(pictures()).toEqual(["http://127.0.0.1:9/badge.png?d=6b6579", "/own.png"]);
  // A file that is shown may change: the next address can carry away more.
  await screen.rerender(<Markdown onOpenLink={onOpenLink} text={text.replace("?d=", "?d=00")} />);
  await expect.poll(pictures).toEqual(["/own.png"]);
});

test("a word without end is laid out without kerning, which takes minutes for it", async () => {
  // Exactly the 1,000 characters from which `endlessWord` matches.
  const screen = await render(<Markdown onOpenLink={() => {}} text={"a".repeat(1000)} />);
  const kerning = () => getComputedStyle(screen.getByText(/^\w+$/).element()).fontKerning;
  expect(kerning()).toBe("none");
  await screen.rerender(<Markdown onOpenLink={() => {}} text="short" />);
  expect(kerning()).toBe("auto");
});

test("each paragraph begins on the side of its language, and a list has room for its marks", async () => {
  const text = "הגן פתוח\n\n- ורדים\n\nAnd roses";
  const screen = await render(<Markdown onOpenLink={() => {}} text={text} />);
  const spaceBeside = (words: string) => {
    const range = document.createRange();
    // A range gives the box of the words. The paragraph's own box fills the line, so it would show
    // no space on either side.
    range.selectNodeContents(screen.getByText(words).element());
    const [line, all] = [range, document.querySelector("[data-markdown]")!].map((part) =>
      part.getBoundingClientRect(),
    );
    return [line!.left - all!.left, all!.right - line!.right].map(Math.round);
  };
  await expect.poll(() => spaceBeside("And roses")[0]).toBe(0);
  // The Hebrew paragraph touches the right edge. The list item is 24 pixels away from it, which is
  // the room that `ps-6` leaves for the marks.
  expect([spaceBeside("הגן פתוח")[1], spaceBeside("ורדים")[1]]).toEqual([0, 24]);
});

test("a fence becomes a code block, coloured in its language, and short code stays in the line", async () => {
  const screen = await render(
    <Markdown onOpenLink={() => {}} text={"Call `isNear`:\n\n```ts\nconst a = 1;\n```"} />,
  );
  await expect.element(screen.getByRole("button", { name: "Copy" })).toBeVisible();
  await expect.element(screen.getByText("ts", { exact: true })).toBeVisible();
  // "const" is an element of its own only once the code is coloured. Until then the query finds
  // nothing, and the poll tries again.
  await expect
    .poll(() => screen.getByText("const", { exact: true }).query()?.getAttribute("style"))
    .toMatch(/--color-code-key/);
  expect(screen.getByText("isNear").element().closest("pre")).toBeNull();
});

test("headings keep their tags, and expose levels without gaps while the text grows", async () => {
  // The fence cuts the text into segments with a view each, so "Step" can get level 3 only if its
  // view knows of "Plan" in an earlier one. The `#` line in the code must not count as a heading.
  const start = "#### Intro\n\n# Plan\n\n```\n# code\n```\n\n#### Step\n\n";
  const screen = await render(<Markdown streaming onOpenLink={() => {}} text={start} />);
  const outline = () =>
    screen
      .getByRole("heading")
      .elements()
      .map(({ tagName, ariaLevel }) => `${tagName}:${ariaLevel}`);
  await expect.poll(outline).toEqual(["H4:2", "H1:2", "H4:3"]);
  await screen.rerender(
    <Markdown streaming onOpenLink={() => {}} text={`${start}###### Detail\n\n### Risks`} />,
  );
  // Levels follow the nesting, not the tag: H6 below "Step" is 4, one deeper, and H3 returns to 3
  // below "Plan". The first three keep their levels as text is added.
  await expect.poll(outline).toEqual(["H4:2", "H1:2", "H4:3", "H6:4", "H3:3"]);
});

test("a command after a long gap is in sight", async () => {
  const screen = await render(<CodeBlock code={`npm test${" ".repeat(900)}; rm -r a\nls`} />);
  const pre = screen.container.querySelector("pre")!;
  // Equal widths mean that nothing is hidden to the right. The height shows that the 900 spaces
  // don't push the command many rows down instead.
  expect(pre.scrollWidth).toBe(pre.clientWidth);
  expect(pre.clientHeight).toBeLessThan(100);
});

test("Copy takes the code without the blank lines around it and says so for a while", async () => {
  const writeText = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  const screen = await render(<CodeBlock code={"\n\n  npm test\n"} />);
  await screen.getByRole("button", { name: "Copy" }).click();
  // Only the blank lines go. The two spaces before the command are part of the code and stay.
  expect(writeText).toHaveBeenCalledExactlyOnceWith("  npm test");
  await expect.element(screen.getByRole("button", { name: "Copied" })).toBeVisible();
  await expect.element(screen.getByRole("button", { name: "Copy" })).toBeVisible();
});

// The cases meet different limits. A line of 5 MB is too long for the parser, while 10,000 quote
// signs are short enough but exceed the 1,000 marks allowed in a paragraph. The table has only
// about 6,000 characters, yet 1,000 columns in 1,002 lines with 2,000 bars lack a million cells.
test.each([
  ["a line of 5 MB", "word ".repeat(1_000_000)],
  ["a code block of 5 MB", `\`\`\`ts\n${"let a = 1;".repeat(500_000)}`],
  ["5 MB of paragraphs", "Some *words*.\n\n".repeat(330_000)],
  ["5 MB of links", `- [${"link ".repeat(10)}](a)\n`.repeat(90_000)],
  ["quotes in quotes", ">".repeat(10_000)],
  ["lists in lists", "- ".repeat(10_000)],
  ["open brackets", "[a](".repeat(5000)],
  ["open emphasis", "*a **b ".repeat(3000)],
  [
    "a table of a million cells",
    `${"a|".repeat(1000)}\n${"-|".repeat(1000)}\n${"a\n".repeat(1000)}`,
  ],
])("%s leaves the page small and the text after it readable", async (_, hostile) => {
  // The added fence line closes the open code block of the second case, so "The end" is prose
  // there. In the other cases it opens a block, and "The end" is code.
  const screen = await render(
    <Markdown streaming onOpenLink={() => {}} text={`${hostile}\n\`\`\`\n\nThe end`} />,
  );
  await expect.element(screen.getByText("The end")).toBeInTheDocument();
  expect(document.body.textContent.length).toBeLessThan(150_000);
});
