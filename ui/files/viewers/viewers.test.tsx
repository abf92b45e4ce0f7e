/*
 * Tests the viewers in a real browser, mostly through `FileViewer`, which picks one by the file. A
 * `TestHost` answers the app's calls, while files that are streamed come from a replaced `fetch`.
 * Many tests share one pattern: set an answer, show a file, then change the answer and invalidate
 * the app's queries to see the view follow. The answer has to change first, since the invalidation
 * is what makes the page ask again.
 */
import { createStore, useAtomValue } from "jotai";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { monaco } from "../monaco/monaco.ts";
import { formatByteSize } from "./byte-size.ts";
import { FileViewer } from "./file-viewer.tsx";
import { markdownOutline, markdownStats } from "./markdown-facts.ts";
import { appFileUrl } from "./viewed-file.ts";

// Gives the real `fetch` back, which the HTML test needs to read a blob address.
afterEach(() => void vi.restoreAllMocks());

const onOpenFile = vi.fn<(path: string) => void>();
/**
 * Passes no `appRootPath`, so these files have no known folder.
 */
const show = (filePath: string) =>
  renderWithToasts(() => <FileViewer appId={7} filePath={filePath} onOpenFile={onOpenFile} />);

// The slash at the start adds no empty segment, and those between segments stay. An unescaped "#"
// would cut the address off there.
test("the address of a file escapes each segment", () => {
  expect(appFileUrl({ appId: 7, filePath: "/src/my file#1.png" })).toBe(
    "/velkrin-studio-file/file/7/src/my%20file%231.png",
  );
});

// One decimal below ten units, none from ten on: 10,239 bytes are 9.999 KB and read "10.0 KB",
// while 10,240 read "10 KB". TB is the largest unit, so 1024 to the fifth stays at 1024 of them.
test.each([
  [Number.NaN, "0 B"],
  [500, "500 B"],
  [1024, "1.0 KB"],
  [10_239, "10.0 KB"],
  [10_240, "10 KB"],
  [5_242_880, "5.0 MB"],
  [1024 ** 5, "1024 TB"],
])("%d bytes read %s", (bytes, text) => expect(formatByteSize(bytes)).toBe(text));

// Left out are "#tag" without a space, the indented line, and the fifth level. The "\r" of the
// first line must not end up in its title.
test("a Markdown text has an outline of four levels, and a reading time", () => {
  expect(
    markdownOutline("# Title\r\n## **Bold** part\n#tag\n # Indented\n#### Deep\n##### Too deep"),
  ).toEqual([
    { text: "Title", level: 1 },
    { text: "Bold part", level: 2 },
    { text: "Deep", level: 4 },
  ]);
  const minutesFor = (words: number) => markdownStats("word ".repeat(words)).readTimeMin;
  expect([0, 200, 201].map(minutesFor)).toEqual([1, 1, 2]);
});

test("a picture is shown anew when its file is replaced, and as gone when it is deleted", async () => {
  const host = new TestHost();
  // Viewers ask for the tag again after the invalidation, and get this response.
  const fileIs = (response: Response) => {
    vi.spyOn(globalThis, "fetch").mockResolvedValue(response);
    host.invalidate([{ family: "app", appId: 7 }]);
  };
  fileIs(new Response("", { headers: { ETag: "first" } }));
  await show("cat.png");
  const picture = page.getByRole("img", { name: "cat.png" });
  // The tag is part of the address, so a new one makes the browser load the picture again.
  await expect
    .element(picture)
    .toHaveAttribute("src", `${appFileUrl({ appId: 7, filePath: "cat.png" })}?v=first`);
  fileIs(new Response("", { headers: { ETag: "second" } }));
  await expect.element(picture).toHaveAttribute("src", expect.stringContaining("?v=second"));
  // A 404 turns the tag into null, which brings the notice in place of the picture.
  fileIs(new Response("", { status: 404 }));
  await expect.element(page.getByText("This file has been deleted or moved.")).toBeVisible();
});

test("an archive is listed anew when it could not be, and when it was replaced", async () => {
  const host = new TestHost();
  // Has no ETag: the tag is then an empty text, not null, and the file counts as present.
  const load = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response());
  await show("a.zip");
  await expect.element(page.getByText(/can't be listed inline/)).toBeVisible();
  // The folder's 9 bytes must not show up in the total: the list reads one item and 0 B.
  const entry = { name: "docs/", isDirectory: true, uncompressedSize: 9, compressedSize: 9 };
  host.answer(appContracts.listArchiveEntries, () => ({ entries: [entry], truncated: true }));
  await page.getByRole("button", { name: "Retry" }).click();
  await expect.element(page.getByText("1 item · 0 B")).toBeVisible();
  await expect.element(page.getByText(/Showing the first 5,000 entries./)).toBeVisible();
  // Both are set before the event below: the new tag tells that the archive was replaced, and the
  // new listing is what is then read.
  host.answer(appContracts.listArchiveEntries, () => ({ entries: [], truncated: false }));
  load.mockResolvedValue(new Response("", { headers: { ETag: "new" } }));
  // As when the user returns from the program that has written it.
  window.dispatchEvent(new Event("visibilitychange"));
  await expect.element(page.getByText("0 items · 0 B")).toBeVisible();
});

// The drawing goes into a frame as escaped text.
test("a drawing, which may have no end, is drawn in a frame with a process of its own", async () => {
  const host = new TestHost();
  const load = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response("<svg/>"));
  await show("gauge.svg");
  const frame = page.getByTitle("gauge.svg");
  // An empty `sandbox` allows nothing, scripts included.
  await expect.element(frame).toHaveAttribute("sandbox", "");
  await expect.element(frame).toHaveAttribute("srcdoc", expect.stringContaining("%3Csvg%2F%3E"));
  // No image element may exist in the page itself, or the drawing would be rendered there after
  // all.
  expect(document.images).toHaveLength(0);
  load.mockResolvedValue(new Response("Not Found", { status: 404 }));
  host.invalidate([{ family: "app", appId: 7 }]);
  await expect.element(page.getByText("Not Found")).toBeVisible();
});

test("a rendered text opens as source whenever a line of it is asked for", async () => {
  new TestHost().answer(appContracts.readAppFile, () => "# Guide\n\nTides\n");
  const store = createStore();
  // Makes a new object on each call. The atom compares by identity, so asking for the same line
  // twice still counts as a change.
  const askForLine = () => store.set(selectedCodeFileAtom, { path: "guide.md", line: 3 });
  // Asked before rendering, since `Selected` shows nothing without a file.
  askForLine();
  function Selected() {
    const file = useAtomValue(selectedCodeFileAtom);
    const props = { appId: 7, onOpenFile };
    return file && <FileViewer {...props} filePath={file.path} initialLine={file.line} />;
  }
  await renderWithToasts(Selected, { store });
  const view = () => monaco.editor.getEditors().at(-1);
  // With a line asked for, the source opens first, although the file could be rendered.
  await expect.poll(() => view()?.getModel()?.uri.path).toMatch(/guide.md$/);
  await page.getByRole("radio", { name: "Preview" }).click();
  await expect.element(page.getByRole("heading", { name: "Guide" })).toBeVisible();
  // The same line again, now from the preview, has to lead back to the source.
  askForLine();
  await expect.element(page.getByRole("radio", { name: "Code" })).toBeChecked();
});

test("a Markdown file shows the pictures beside it, and opens the files to which it links", async () => {
  // Covers an escaped path that goes up a folder, one from the project's root with a query, one
  // with a space, a picture on the web, and a link to a file.
  const text = `
![Map](../img/K%C3%B6ln%20%231.jpg) ![Root](/logo.png?raw=true) ![Beside](<my plan.png>)
![Far](https://a.example/x.png) [Letter](letter.docx)`;
  new TestHost().answer(appContracts.readAppFile, () => text);
  await show("docs/März/notes.md");
  // The paths are decoded and have lost the query: "/logo.png?raw=true" is "logo.png".
  for (const [name, filePath] of [
    ["Map", "docs/img/Köln #1.jpg"],
    ["Root", "logo.png"],
    ["Beside", "docs/März/my plan.png"],
  ] as const) {
    const picture = page.getByRole("img", { name });
    await expect.element(picture).toHaveAttribute("src", appFileUrl({ appId: 7, filePath }));
  }
  // The picture from the web is offered as a button that names its host.
  await expect.element(page.getByRole("button", { name: /a\.example/ })).toBeVisible();
  await page.getByRole("link", { name: "Letter" }).click();
  expect(onOpenFile).toHaveBeenCalledWith("docs/März/letter.docx");
});

test("an HTML file runs, and reaches the web only when the user asks for it", async () => {
  // The entity in the title has to survive being quoted into `srcdoc`. The script sits two frames
  // deep, the user's page inside the one with the policy, hence `parent.parent` to reach the
  // test's window.
  const text = `<title>&quot;</title><img src="https://a.example/x.png"><script>
    document.addEventListener("securitypolicyviolation", ({ blockedURI }) =>
      parent.parent.postMessage(blockedURI, "*"));
  </script><img src="https://a.example/y.png">`;
  const host = new TestHost();
  host.answer(appContracts.readAppFile, () => text);
  // Listens before the file is shown, or the message could come too early.
  const blocked = new Promise((resolve) => {
    const listen = ({ data }: MessageEvent) => {
      // Other messages may arrive at this window too, and are passed over.
      if (typeof data !== "string" || !data.startsWith("https://a.example/")) return;
      removeEventListener("message", listen);
      resolve(data);
    };
    addEventListener("message", listen);
  });
  await show("report.html");
  // Either picture may be reported first, as one stands before the script and one after it.
  expect(await blocked).toMatch(/[xy]\.png$/);
  await page.getByRole("button", { name: "Load from the web" }).click();
  const readFrame = async () => {
    const frame = page.getByTitle("report.html").element() as HTMLIFrameElement;
    return (await fetch(frame.src)).text();
  };
  // After the click the frame holds the bare text, without the page that carries the policy. It is
  // polled because the new frame gets its address only once it has mounted.
  await expect.poll(readFrame).toBe(text);
  // What a model writes into it afterwards is another page.
  host.answer(appContracts.readAppFile, () => text.replace("y.png", "y.png?d=6b6579"));
  // The consent was for the former text. The changed one no longer equals it, so the button and
  // the policy return.
  host.invalidate([{ family: "app", appId: 7 }]);
  await expect.element(page.getByRole("button", { name: "Load from the web" })).toBeVisible();
  expect(await readFrame()).toContain("default-src");
});

// The namespace of SVG looks like an address but loads nothing, so it must not bring up the
// button.
test("an HTML file that only draws offers nothing from the web", async () => {
  const text = `<script>document.createElementNS("http://www.w3.org/2000/svg", "svg")</script>`;
  new TestHost().answer(appContracts.readAppFile, () => text);
  await show("chart.html");
  await expect.element(page.getByTitle("chart.html")).toBeVisible();
  expect(page.getByRole("button", { name: "Load from the web" }).query()).toBeNull();
});

test("an HTML file whose elements never end keeps the window free", async () => {
  // Elements nested 100,000 deep would be slow to parse into a tree, and a `link` with 40,000
  // attributes and no end is a long run for the patterns.
  const text = `${"<b>".repeat(100_000)}<link${" href=".repeat(40_000)}`;
  new TestHost().answer(appContracts.readAppFile, () => text);
  let longest = 0;
  const observer = new PerformanceObserver((list) => {
    // Long tasks are those that block the main thread for over 50 ms; the longest one counts.
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
  });
  observer.observe({ entryTypes: ["longtask"] });
  onTestFinished(() => observer.disconnect());
  await show("endless.html");
  await expect.element(page.getByTitle("endless.html")).toBeVisible();
  // The observer gets its entries later than the tasks themselves, so they need a moment to
  // arrive.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(longest).toBeLessThan(3_000);
});

test("a file without a viewer opens outside, and shows why that failed", async () => {
  // The failure comes from the host, and its message has to reach the user as a toast.
  new TestHost().answer(appContracts.openFileExternally, () => {
    throw new Error("No program for it");
  });
  await show("old.doc");
  await expect.element(page.getByText(/can't render this document format/)).toBeVisible();
  // Without a known folder there is nothing to reveal.
  expect(page.getByRole("button", { name: "Reveal in folder" }).query()).toBeNull();
  // Toolbar and notice both have a button of this name; the last is the one in the notice.
  await page.getByRole("button", { name: "Open with default app" }).last().click();
  await expect.element(page.getByText("No program for it")).toBeVisible();
});

test("whatever is a text opens as one, with colours, and all else says why it doesn't", async () => {
  const host = new TestHost();
  // The content decides, not the extension: "data.bin" is refused when read, and that message
  // becomes the reason shown.
  host.answer(appContracts.readAppFile, ({ filePath }) => {
    if (filePath === "data.bin") throw validationError("It is no text");
    return "<template><p>Hi</p></template>";
  });
  await show("App.vue");
  const languages = () => monaco.editor.getModels().map((model) => model.getLanguageId());
  // A Vue file takes the colours of HTML. The list holds every open model, so none may be left
  // from an earlier test.
  await expect.poll(languages).toEqual(["html"]);
  await show("data.bin");
  await expect.element(page.getByText(/can't render this file type/)).toBeVisible();
  await expect.element(page.getByText("It is no text")).toBeVisible();
});
