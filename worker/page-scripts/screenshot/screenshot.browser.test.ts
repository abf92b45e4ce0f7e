/*
 * Checks the screenshot from outside: each test builds a page in a browser, asks for a picture by
 * message, and compares single pixels of the answer with the colours that the page shows. The
 * strings given to `page.evaluate` run in that page, so the two sides share only what is written
 * into a string or returned from it. Each setup is awaited before the request is posted, since the
 * capture takes the page as it then is. Colours can be compared exactly because a PNG loses
 * nothing.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { next, page, panelUrl, post, startTestPage } from "../test-support/test-page.ts";

startTestPage();

/**
 * A failed capture answers without a `dataUrl`. That leaves an empty buffer, which sharp rejects,
 * so the test fails here and not at a colour.
 */
async function readPicture({ dataUrl }: { dataUrl?: string }) {
  const png = Buffer.from(dataUrl?.split(",")[1] ?? "", "base64");
  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  // Takes whole numbers only. At x = 10.3 in the first row the start would be 41.2, which
  // `subarray` cuts to 41, so the result would begin with green instead of red. Callers therefore
  // round what they have measured.
  const pixel = (x: number, y: number) => {
    // Counts on four channels, as a canvas writes them. In a picture 600 wide, the pixel (4, 1)
    // starts at 4 * (600 + 4) = 2416.
    const start = 4 * (y * info.width + x);
    // Leaves out the alpha value, so a fully transparent pixel reads "0,0,0", just like black.
    return data.subarray(start, start + 3).join();
  };
  return { info, pixel };
}

test("a picture has the page's colour, and shows lists and fields as the user has left them", async () => {
  // Each part has a state that a plain copy of its element would lose: a scroll position, a
  // `checked` that is set as a property and not as an attribute, and a WebGL scene. The scene is
  // drawn anew in every frame because its pixels can be read only right after drawing. The lime
  // block begins at 300 and is as high as the list, so it fills the list once that is scrolled to
  // 300.
  await page.evaluate(`
    document.documentElement.style.background = "blue";
    document.body.innerHTML = \`
      <div style="width:100px;height:50px;overflow:auto;scrollbar-width:none;scroll-behavior:smooth">
        <b style="display:block;height:300px"></b>
        <b style="display:block;height:50px;background:lime"></b>
        <b style="display:block;height:300px"></b>
      </div>
      <input type="checkbox" style="position:absolute;left:0;top:50px;margin:0;width:40px;height:40px;accent-color:lime">
      <canvas width="40" height="40" style="position:absolute;left:0;top:100px"></canvas>\`;
    const scene = document.querySelector("canvas").getContext("webgl");
    scene.clearColor(0, 1, 0, 1);
    (function draw() {
      scene.clear(scene.COLOR_BUFFER_BIT);
      requestAnimationFrame(draw);
    })();
    document.querySelector("div").scrollTo({ top: 300, behavior: "instant" });
    document.querySelector("input").checked = true;`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect({
    page: pixel(300, 200),
    list: pixel(50, 25),
    field: pixel(20, 55),
    scene: pixel(20, 120),
  }).toEqual({
    page: "0,0,255",
    list: "0,255,0",
    field: "0,255,0",
    scene: "0,255,0",
  });
});

test("a picture has the fonts of another site and the chosen images, and leaves the page as it is", async () => {
  // The wrapped `cloneNode` keeps every copy made through it, so that the end of the test can look
  // for one that would play. The width is returned only after the font has loaded, as the text has
  // its final width only then.
  const width = await page.evaluate(`(async () => {
    const { cloneNode } = Node.prototype;
    window.copies = [];
    Node.prototype.cloneNode = function (deep) {
      copies.push(cloneNode.call(this, deep));
      return copies.at(-1);
    };
    document.head.innerHTML = \`
      <link rel="stylesheet" href="${panelUrl}/theme.css">
      <style>b { background: lime; font: 40px Wide, serif }</style>\`;
    document.documentElement.style.background = "url(/photo.svg?blue)";
    document.body.innerHTML = \`
      <audio src="/music" autoplay></audio>
      <iframe src="${panelUrl}/theme.css" style="display:block;width:9px;height:200px;border:0"></iframe>
      <b>iiiiiiiiii</b>
      <picture style="position:absolute;left:0;top:100px">
        <source srcset="/photo.svg?blue"><img src="/broken.png" width="20" height="20">
      </picture>\`;
    await new Promise((resolve) => (document.querySelector("link").onload = resolve));
    await document.fonts.load("40px Wide");
    return document.querySelector("b").getBoundingClientRect().width;
  })()`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  // The lime background is as wide as the text, so 4 pixels before its measured end it is there
  // only if the picture uses the same wide font. Row 203 lies just below the 200 pixels of the
  // frame, whose place must be kept although its content cannot be read.
  expect(pixel(Math.floor(Number(width)) - 4, 203)).toBe("0,255,0");
  // The first point lies in the image, whose `src` is broken, so it is blue only if the chosen
  // source was taken. The second shows the background of the page, whose address counts with its
  // query.
  expect([pixel(10, 110), pixel(500, 350)]).toEqual(["0,0,255", "0,0,255"]);
  // Rules of the other site's sheet, if copied into the page, would come after the app's own and
  // could override this one.
  expect(await page.evaluate(`getComputedStyle(document.querySelector("b")).backgroundColor`)).toBe(
    "rgb(0, 255, 0)",
  );
  expect(await page.evaluate("copies.filter(({ autoplay }) => autoplay).length")).toBe(0);
});

test("photos are in the picture as the page shows them, and are not loaded again", async () => {
  // The last image has its address revoked once it is decoded, so only its pixels on the page are
  // left to copy. It is 9 pixels wide and shown at 100, and `readPhoto` never enlarges: its scale
  // stays 1 and its canvas 9 by 9.
  await page.evaluate(`(async () => {
    document.head.innerHTML = \`<style>
      i::before { content: ""; position: absolute; left: 200px; top: 0; width: 100px; height: 100px; background: url("/photo.svg?a&blue") }
    </style>\`;
    document.body.innerHTML = \`
      <i></i>
      <img src="/stripes.svg" style="position:absolute;left:0;top:0;width:100px;height:100px;object-fit:cover">
      <div style="position:absolute;left:0;top:200px;width:100px;height:100px;
        background:linear-gradient(#0000, #0000), url(/stripes.svg) center / cover"></div>
      <img style="position:absolute;left:0;top:400px;width:100px;height:100px">\`;
    const [photo, own] = document.images;
    await photo.decode();
    const text = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><path fill="red" d="M0 0h9v9H0"/></svg>';
    own.src = URL.createObjectURL(new Blob([text], { type: "image/svg+xml" }));
    await own.decode();
    URL.revokeObjectURL(own.src);
  })()`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  const sides = ["0,255,0", "0,0,255"];
  expect([pixel(5, 50), pixel(95, 50)]).toEqual(sides);
  expect([pixel(5, 250), pixel(95, 250)]).toEqual(sides);
  // Red is the image with the revoked address. Green is the background of `::before`: the `&` in
  // its address stands as `&amp;` in the text of the picture and has to be turned back before it
  // is loaded.
  expect([pixel(50, 450), pixel(250, 50)]).toEqual(["255,0,0", "0,255,0"]);
  const loads = `performance.getEntriesByType("resource").filter(({ name }) => /stripes/.test(name))`;
  // A capture that loaded the file itself would add an entry of the type "fetch".
  expect(await page.evaluate(`${loads}.map((load) => load.initiatorType)`)).toEqual(["img"]);
});

test("a photo on a canvas is in the picture as large as the page shows it", async () => {
  // The canvas has 2,000,000 pixels and is shown at 100 by 50, so `readPhoto` scales it by 0.05.
  // The lime half from 1000 on then begins at 50, between the two points that are compared. The
  // wrapped `toDataURL` notes the width of each canvas that is read.
  await page.evaluate(`
    document.body.innerHTML =
      '<canvas width="2000" height="1000" style="position:absolute;left:0;top:0;width:100px"></canvas>';
    const context = document.querySelector("canvas").getContext("2d");
    context.fillStyle = "lime";
    context.fillRect(1000, 0, 1000, 1000);
    const { prototype } = HTMLCanvasElement;
    const read = prototype.toDataURL;
    globalThis.widths = [];
    prototype.toDataURL = function () {
      widths.push(this.width);
      return read.call(this);
    };`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([pixel(25, 25), pixel(75, 25)]).toEqual(["255,255,255", "0,255,0"]);
  // The first canvas read is the reduced one. The finished picture is read last, at the width of
  // the page.
  expect(await page.evaluate("widths[0]")).toBe(100);
});

test("of a large page the picture copies what it shows, and leaves room for the rest", async () => {
  // The list shows 60 of its 40,000 pixels: scrolled to 30,000, it begins with row 1500, and three
  // rows are in view.
  await page.evaluate(`
    document.body.innerHTML = '<main style="height:60px;overflow:auto;display:flex;flex-direction:column"></main>';
    const list = document.querySelector("main");
    list.innerHTML = '<p style="margin:0;line-height:20px"><i>Row</i></p>'.repeat(2000);
    list.children[1500].style.background = "lime";
    list.scrollTop = 1500 * 20;
    const { cloneNode } = Node.prototype;
    window.copiedRows = 0;
    Node.prototype.cloneNode = function (deep) {
      if (this.localName === "i") copiedRows++;
      return cloneNode.call(this, deep);
    };`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([pixel(300, 10), pixel(300, 25)]).toEqual(["0,255,0", "255,255,255"]);
  // Three rows are visible, so the limit leaves some room but fails if the hidden ones are copied,
  // too.
  expect(await page.evaluate("copiedRows")).toBeLessThan(10);
});

test("a large page keeps its gaps, and the header of a table that the user has scrolled", async () => {
  // Each section takes 9 + 10.4 = 19.4 pixels, as neighbouring margins collapse. The page is thus
  // far above 4096 and only its view is captured. Losing 0.4 pixels per section would shift the
  // table by 400. The header is row 0, so row 500 begins at 10,000, which is 20 below the scroll
  // position of 9980 and right under the sticky header.
  await page.evaluate(`
    const row = '<tr><td style="padding:0;line-height:20px"><i>Row</i>';
    document.body.innerHTML = \`
      <main>\${"<section><h1 style='margin:10.4px 0;height:9px'></h1></section>".repeat(1000)}</main>
      <div style="height:60px;overflow:auto"><table style="border-spacing:0">
        <thead><tr><th style="position:sticky;top:0;padding:0;height:20px;width:50px;background:red">
        <tbody>\${row.repeat(900)}\`;
    const list = document.querySelector("div");
    document.querySelectorAll("tr")[500].style.background = "lime";
    list.scrollTop = 499 * 20;
    list.scrollIntoView();`);
  // Measured and not assumed, since the table ends the page and cannot be scrolled to the top of
  // the view.
  const top = Number(
    await page.evaluate(`document.querySelector("div").getBoundingClientRect().top`),
  );
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([top + 2, top + 18, top + 22, top + 38].map((y) => pixel(45, Math.round(y)))).toEqual([
    "255,0,0",
    "255,0,0",
    "0,255,0",
    "0,255,0",
  ]);
});

test("a picture keeps margins, full lines and what a component shows by itself", async () => {
  // Both boxes together are exactly as wide as their row: 50.1875 + 50.46875 = 100.65625. If a
  // copied width were rounded down, the second would wrap and leave the point at 190. The slot has
  // nothing assigned to it, so it shows its own content.
  await page.evaluate(`
    document.body.style = "margin:10px 100px";
    document.body.innerHTML = \`
      <div style="display:flex;flex-wrap:wrap;width:100.65625px">
        <b style="width:50.1875px"></b>
        <b style="width:50.46875px;height:20px;background:blue"></b>
      </div><p></p>\`;
    document.querySelector("p").attachShadow({ mode: "open" }).innerHTML =
      '<slot><b style="display:block;height:20px;background:lime"></b></slot>';`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([pixel(50, 20), pixel(190, 20), pixel(190, 60)]).toEqual([
    "255,255,255",
    "0,0,255",
    "0,255,0",
  ]);
});

test("what cannot be read neither fails the picture nor fills the app's log", async () => {
  await page.evaluate(`(async () => {
    const image = new Image();
    image.src = "${panelUrl}/photo.svg";
    await image.decode();
    const canvas = document.createElement("canvas");
    canvas.getContext("2d").drawImage(image, 0, 0);
    // As the class of a library may have no name.
    customElements.define("own-element", class extends HTMLElement {});
    const others = ["video", "own-element"].map((name) => document.createElement(name));
    const texts = document.createElement("p");
    texts.innerHTML = "<i @click='open' x-on:click='open'></i>";
    texts.append("Cut \\ud83d and \\u0001");
    document.body.append(image, canvas, texts, ...others);
  })()`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  expect(await next("velkrin-studio-screenshot-response")).toMatchObject({ success: true });
  await page.evaluate(`console.log("Of the app")`);
  expect(await next("console-log")).toMatchObject({ args: ["Of the app"] });
});

// At 600 by 3000 the page has 1,800,000 pixels and fits the budget, so the mark stays at 1000 and
// `viewTop` is the scroll position. At 9000 it exceeds the longest side of 4096, and in the view
// the mark lies at 1000 - 900 = 100.
test.each([
  ["the whole of a page that fits", 3000, { height: 3000, markedAt: 1000, viewTop: 900 }],
  [
    "the view of a longer page, with its fixed header in place",
    9000,
    { height: 400, markedAt: 100, viewTop: 0 },
  ],
])("captures %s, once for all requests, despite a broken image", async (_, length, expected) => {
  const mark = `<b style="position:absolute;left:0;top:1000px;width:9px;height:9px;background:blue"></b>`;
  await page.evaluate(`
    document.body.style.height = "${length}px";
    document.body.insertAdjacentHTML("beforeend", '${mark}');
    scrollTo(0, 900)`);
  const type = "velkrin-studio-take-screenshot";
  // A later picture takes its images from the files of the first one.
  await post({ type, requestId: "earlier" });
  await next("velkrin-studio-screenshot-response");
  // Sent together, so that the second request arrives while the first capture still runs and gets
  // the same promise. The earlier answer was awaited, so that capture is over and cannot be the
  // shared one.
  await post({ type, requestId: "one" }, { type, requestId: "two" });
  const first = await next("velkrin-studio-screenshot-response");
  const { viewTop } = expected;
  expect(first).toMatchObject({ requestId: "one", success: true, viewTop });
  expect(await next("velkrin-studio-screenshot-response")).toEqual({ ...first, requestId: "two" });
  const { info, pixel } = await readPicture(first);
  expect(info).toMatchObject({ width: 600, height: expected.height });
  expect(pixel(4, expected.markedAt + 4)).toBe("0,0,255");
  // Two icons, a drawing and two photos lie on the header.
  expect([5, 40, 70, 93, 100, 113].map((x) => pixel(x, 0))).toEqual([
    "0,255,0",
    "0,0,255",
    "0,255,0",
    "0,255,0",
    "255,0,0",
    "0,0,255",
  ]);
});
