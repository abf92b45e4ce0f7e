/*
 * Sends the two visual editing requests through a test host's window and compares what they leave
 * on disk with the exact text expected. addPage puts markup into the page of a new app and returns
 * helpers bound to it: changeAt builds a change from the original markup, analyze and apply send
 * the requests, and read fetches the result. The tests share one host, but each adds its own app,
 * so edits don't carry over from one to the next.
 */
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  type VisualEditingChange,
  visualEditingContracts,
} from "#bridge/contracts/visual-editing.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();

/** Letters of several bytes stand before every element, so that byte offsets would go wrong. */
const header = "import logo from './Grüße 🙂.svg';\r\nexport const Page = () => (\n";
const source = (markup: string) => `${header}${markup}\n);\n`;

function addPage(markup: string) {
  const app = host.addApp({ "src/Page.tsx": source(markup) });
  // Looks in the original markup, not in the file as it is now, and takes the first match. The tag
  // is matched as a prefix, so `b` would also hit an earlier `<br`.
  const changeAt = (tag: string, fields: Partial<VisualEditingChange>): VisualEditingChange => {
    const lines = markup.slice(0, markup.indexOf(`<${tag}`)).split("\n");
    const lineNumber = lines.length + 2;
    // The column counts from 0: in `<div><b>One</b><i>Two</i></div>`, 15 characters stand before
    // `<i`, which gives `src/Page.tsx:3:15`.
    const componentId = `src/Page.tsx:${lineNumber}:${lines.at(-1)?.length}`;
    const place = { componentId, lineNumber, relativePath: "src/Page.tsx" };
    return { ...place, componentName: tag, styles: {}, ...fields };
  };
  return {
    ...app,
    changeAt,
    read: (path = "src/Page.tsx") => readFileSync(join(app.folder, path), "utf8"),
    apply: (...changes: VisualEditingChange[]) =>
      host.window.request(visualEditingContracts.applyChanges, { appId: app.id, changes }),
    analyze: (componentId = "src/Page.tsx:3:0") =>
      host.window.request(visualEditingContracts.analyzeComponent, { appId: app.id, componentId }),
  };
}

/**
 * btoa takes only characters up to U+00FF, so the content has to stay within them. The address
 * sent along doesn't count: the page is expected to get that of the stored file.
 */
const upload = (fileName: string, content: string, mimeType = "image/png") => ({
  imageSrc: "/images/ignored.png",
  imageUpload: { fileName, mimeType, base64Data: `data:${mimeType};base64,${btoa(content)}` },
});

// A row lists only what differs from the defaults in the expectation. The header imports `logo`,
// which makes it a static image, while `cover` is declared nowhere in the page and counts as
// dynamic.
test.each<[string, object]>([
  [`<p className={cn("a", className)}>One<br />{"two"}</p>`, { hasStaticText: true }],
  [`<p style={{ top: -1, color: "red" }}>Hi {name}</p>`, {}],
  [`<p><Icon /> Save</p>`, {}],
  [`<p className={cn("a", isOn && "b")} />`, { isDynamic: true }],
  ["<p className={`a ${isOn ? 'b' : 'c'}`} />", { isDynamic: true }],
  [`<p style={{ width }} />`, { isDynamic: true }],
  [`<img src="/a.png" />`, { hasImage: true, imageSrc: "/a.png", isDynamicImage: false }],
  [`<img src={logo} />`, { hasImage: true, isDynamicImage: false }],
  [`<a>{/* cover */}<Image src={cover} /></a>`, { hasImage: true, isDynamicImage: true }],
  [`<a><Header /><img src="/a.png" /></a>`, {}],
])("analyzes %s", async (markup, expected) => {
  // toEqual ignores undefined properties, so imageSrc may be undefined where a row doesn't list
  // it.
  expect(await addPage(markup).analyze()).toEqual({
    mark: expect.anything(),
    isDynamic: false,
    hasStaticText: false,
    hasImage: false,
    ...expected,
  });
});

// A border width without a style brings `solid` with it. Text is quoted only where JSX would read
// it differently: `&amp;` becomes a string in braces, while `Tom & Jerry's` stays bare.
test.each<[string, string, Partial<VisualEditingChange>, string]>([
  [
    "a new style",
    `<p>Hi</p>`,
    { styles: { border: { width: "2px" }, text: { fontFamily: `"A", 'B'` } } },
    `<p style={{ borderWidth: "2px", borderStyle: "solid", fontFamily: "\\"A\\", 'B'" }}>Hi</p>`,
  ],
  [
    "a style on a line of its own, after a spread",
    `<p\r\n\tid='a'\r\n\t{...rest}\r\n/>`,
    { styles: { backgroundColor: "red" } },
    `<p\r\n\tid='a'\r\n\t{...rest}\r\n\tstyle={{ backgroundColor: "red" }}\r\n/>`,
  ],
  [
    "styles into the existing object",
    `<p style={{\n  'color': 'red', // why\n  marginTop: 0,\n}} />`,
    { styles: { text: { color: "blue" }, margin: { top: "1px", left: "2px" } } },
    `<p style={{\n  'color': "blue", // why\n  marginTop: "1px",\n  marginLeft: "2px",\n}} />`,
  ],
  [
    "a text within its indentation",
    `<p>\n  Old\n  text\n</p>`,
    { textContent: "Tom & Jerry's\n" },
    `<p>\n  Tom & Jerry's\n</p>`,
  ],
  [
    "a text that looks like code",
    `<p>Old</p>`,
    { textContent: "{run()} </p>\n&amp;\nend" },
    `<p>{"{run()} </p>"}<br />{"&amp;"}<br />end</p>`,
  ],
  [
    "an image address, with a style behind the removed srcSet",
    `<img src={cover} srcSet="/b.png 2x" />`,
    { imageSrc: `/a.png?x="&y`, styles: { padding: { top: "1px" } } },
    `<img src={"/a.png?x=\\"&y"} style={{ paddingTop: "1px" }} />`,
  ],
])("writes %s and nothing else", async (_, before, fields, after) => {
  const page = addPage(before);
  await page.apply(page.changeAt(/\w+/.exec(before)?.[0] ?? "", fields));
  // Comparing the whole file also shows that the header and the mixed line ends were left alone.
  expect(page.read()).toBe(source(after));
});

test("finds a picked element again after the lines around it have changed, or says that it is gone and saves the others", async () => {
  const page = addPage(`<ul>\n<li>One</li>\n<li>Two</li>\n<li>Two</li>\n</ul>`);
  const pick = async (lineNumber: number, fields: Partial<VisualEditingChange>) => {
    const componentId = `src/Page.tsx:${lineNumber}:0`;
    const { mark } = await page.analyze(componentId);
    return page.changeAt(lineNumber === 3 ? "ul" : "li", { componentId, mark, ...fields });
  };
  const list = await pick(3, { styles: { backgroundColor: "red" } });
  const [one, last] = [await pick(4, { textContent: "1" }), await pick(6, { textContent: "3" })];
  page.write({
    "src/Page.tsx": source(`<ul>\n<li>Zero</li>\n<li>One</li>\n<li>Two</li>\n<li>Two</li>\n</ul>`),
  });
  await page.apply(list, one, last);
  const saved = source(
    `<ul style={{ backgroundColor: "red" }}>\n<li>Zero</li>\n<li>1</li>\n<li>Two</li>\n<li>3</li>\n</ul>`,
  );
  expect(page.read()).toBe(saved);
  const gone = page.changeAt("li", { componentId: "src/Gone.tsx:1:0", textContent: "Hi" });
  const big = { ...list, mark: (await page.analyze()).mark, styles: { text: { color: "blue" } } };
  // The numbers are positions in the call: `one` carries a mark from when its text was still One,
  // and the file of `gone` doesn't exist. `big` has a fresh mark and is saved between them.
  expect(await page.apply(one, big, gone)).toEqual([0, 2]);
  expect(page.read()).toBe(saved.replace(`"red" }`, `"red", color: "blue" }`));
});

test("places several changes of one line by their positions before any edit, and stages them", async () => {
  // Here `b` is at column 5 and `i` at 15. Once the longer text is written, `i` stands at 24, so a
  // lookup after that edit would miss it.
  const page = addPage(`<div><b>One</b><i>Two</i></div>`);
  await page.apply(
    page.changeAt("b", { textContent: "A longer one" }),
    page.changeAt("div", { styles: { backgroundColor: "red" } }),
    page.changeAt("i", { textContent: "2" }),
  );
  expect(page.read()).toBe(
    source(`<div style={{ backgroundColor: "red" }}><b>A longer one</b><i>2</i></div>`),
  );
  // `M` in the first column means staged; the blank after it, that the file on disk has no further
  // change.
  expect(page.git("status", "--short")).toBe("M  src/Page.tsx");
});

test.each([
  ["My Photo (1).png", "My_Photo__1_.png"],
  ["Σύρος (τελικό).png", "Σύρος__τελικό_.png"],
  ["../../run.html", "_.._run.png"],
  ["taken.png", "taken-2.png"],
  ["same.png", "same.png"],
])("stores the upload %s as %s", async (fileName, stored) => {
  const page = addPage(`<img src="/a.png" />`);
  // The upload holds `picture` too. A name taken by other content gets `-2`, while a file with the
  // same content is used again.
  page.write({ "public/images/taken.png": "other", "public/images/same.png": "picture" });
  await page.apply(page.changeAt("img", upload(fileName, "picture")));
  expect(page.read()).toBe(source(`<img src="/images/${stored}" />`));
  expect(page.read(`public/images/${stored}`)).toBe("picture");
  expect(page.read("public/images/taken.png")).toBe("other");
});

test.each<[string, Partial<VisualEditingChange>, string]>([
  ["computed text", { textContent: "New" }, "has no plain text"],
  ["a computed style", { styles: { backgroundColor: "red" } }, "is styled dynamically"],
  ["a missing image", { imageSrc: "/a.png" }, "has no image"],
  ["an upload that is no image", upload("a.svg", "<svg/>", "image/svg+xml"), "Unsupported image"],
  ["a path out of the app", { componentId: "../../outside/Page.tsx:1:0" }, "Unsafe path"],
  ["a link out of the app", { componentId: "link/Page.tsx:1:0" }, "outside the app"],
  ["a file that holds no components", { componentId: ".env:1:0" }, "Invalid component id"],
])("refuses %s, and then writes no other change either", async (_, fields, message) => {
  const markup = `<div><img src="/a.png" /><b style={look}>{name}</b></div>`;
  const page = addPage(markup);
  // The page behind the link exists, so that row can't be refused merely for a missing file.
  writeFiles(join(host.home, "outside"), { "Page.tsx": "<b />" });
  symlinkSync(join(host.home, "outside"), join(page.folder, "link"));
  // The valid upload comes first: if changes were written while later ones were still being
  // checked, `public` would already exist.
  const saved = page.apply(page.changeAt("img", upload("a.png", "a")), page.changeAt("b", fields));
  await expect(saved).rejects.toThrow(message);
  expect(page.read()).toBe(source(markup));
  expect(existsSync(join(page.folder, "public"))).toBe(false);
});
