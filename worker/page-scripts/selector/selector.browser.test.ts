/*
 * Drives the selector in a browser from both of its sides: messages go in as the panel would post
 * them, mouse and keys act on the page as a user would, and the messages that come back are
 * compared. Where input depends on a posted message, handled is awaited in between. Each call of
 * next takes a further message of its type, so a test must also take, in order, those it does not
 * look at.
 */
import { expect, test } from "vitest";
import type { PanelMessage } from "#bridge/shared/preview-page/messages.ts";
import { handled, next, page, panel, post, startTestPage } from "../test-support/test-page.ts";

startTestPage();

/**
 * Every Overlay has this class whatever its look, so a box for hovering would count as well.
 */
const overlays = () => page.locator(".__velkrin_studio_overlay__").count();

test("picks the card below a layer, and deselects all instances of a component at once", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  // The click lands on the layer, from which findTarget goes on to the tagged parent that it
  // covers.
  await page.click("a");
  expect(await next("velkrin-studio-component-selected")).toMatchObject({
    component: { id: "src/App.tsx:1:0", name: "line1" },
    coordinates: { top: 40, height: 80 },
  });
  await page.click("text=First");
  await page.click("text=Second");
  // Takes the message about the first paragraph, so that the next call gets the one about the
  // second.
  await next("velkrin-studio-component-selected");
  expect((await next("velkrin-studio-component-selected")).component).toMatchObject({
    text: "Second",
    number: 2,
    count: 2,
  });
  // One box for each of the three elements clicked so far.
  expect(await overlays()).toBe(3);
  await page.click("text=Second");
  expect((await next("velkrin-studio-component-deselected")).componentId).toBe("src/App.tsx:3:0");

  // The first id belongs to two paragraphs but gets one box, and the last to no element, which
  // makes two boxes. The quote and bracket in the last would end an attribute selector early if
  // the id went into it unescaped.
  const componentIds = ["src/App.tsx:3:0", "src/App.tsx:4:0", 'gone"]'];
  await post(
    { type: "deactivate-velkrin-studio-component-selector" },
    { type: "restore-velkrin-studio-component-overlays", componentIds },
  );
  await handled();
  expect(await overlays()).toBe(2);
  // Playwright presses Meta on a Mac and Control elsewhere, the same choice that isCommand makes.
  await page.press("body", "ControlOrMeta+Shift+C");
  await next("velkrin-studio-select-component-shortcut");
  // A mark that lives only as long as this document: once it is undefined, the page has been
  // loaded anew.
  await page.evaluate("window.isOld = true");
  await page.press("body", "ControlOrMeta+R");
  await expect.poll(() => page.evaluate("window.isOld")).toBeUndefined();
  // With picking off, the click must reach the link and be followed.
  await page.click("a");
  await page.waitForURL("**/next");
});

test("tells when a picked element has left the page", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  await next("velkrin-studio-component-selected");
  await page.evaluate(`document.body.replaceChildren("Another page")`);
  // Messages from before the change may still carry a position, so they are taken until one has
  // none.
  await expect
    .poll(async () => (await next("velkrin-studio-component-coordinates-updated")).coordinates)
    .toBeNull();
});

test("the box of a picked image follows the size of another file", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("img");
  await next("velkrin-studio-component-selected");
  // Without these attributes the size of the file decides. The MutationObserver does not watch
  // attributes, so the box can only follow through the load event, which comes later and makes the
  // polling necessary.
  await page.evaluate(`{
    const [image] = document.images;
    for (const side of ["width", "height"]) image.removeAttribute(side);
    image.src = "/photo.svg?large";
  }`);
  const box = page.locator(".__velkrin_studio_overlay__").first();
  await expect.poll(() => box.evaluate(({ style }) => style.width)).toBe("7px");
});

test("the box of a picked element lies on it, wherever the page counts its places from", async () => {
  // A positioned body becomes the origin of the absolute boxes. With this margin, a box with left
  // 0 stands at 15px, so an element at 40px needs left 25px.
  await page.addStyleTag({ content: "body { position: relative; margin: 30px 0 0 15px }" });
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  await next("velkrin-studio-component-selected");
  const box = await page.locator(".__velkrin_studio_overlay__").first().boundingBox();
  expect(box).toEqual(await page.locator("text=Second").first().boundingBox());
});

test("tells the colours that a picked element has without the mouse", async () => {
  const rules = "p { color: rgb(1, 1, 1); transition: color 0.1s } p:hover { color: rgb(2, 2, 2) }";
  await page.addStyleTag({ content: rules });
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const data = { elementId: id, runtimeId };
  await post({ type: "get-velkrin-studio-component-styles", data });
  // These styles are told while the mouse is still on the paragraph, so they are not the ones to
  // compare.
  await next("velkrin-studio-component-styles");
  // Leaving the paragraph brings a second message without a new request. Its colour must be the
  // final one, not a value from the middle of the transition.
  await page.hover("img");
  const styles = await next("velkrin-studio-component-styles");
  expect(styles.data.text?.color).toBe("rgb(1, 1, 1)");
});

test("tells the height of lines that larger letters would outgrow", async () => {
  // The styles are told once more when the letters grow away from the mouse.
  await panel.mouse.move(0, 0);
  const told: (string | undefined)[] = [];
  for (const height of ["40px", "1.5", "normal", "80px"]) {
    // Each added rule comes after the earlier ones and, being equally specific, wins over them.
    await page.addStyleTag({ content: `p { font: 36px/${height} serif }` });
    await post({
      type: "get-velkrin-studio-component-styles",
      data: { elementId: "src/App.tsx:3:0" },
    });
    told.push((await next("velkrin-studio-component-styles")).data.text?.lineHeight);
  }
  // 40px for letters of 36px is 40 / 36 = 1.11, which is told as a factor. The factor 1.5 and
  // normal grow with the letters anyway, and 80px, at 2.22, leaves them room enough.
  expect(told).toEqual(["1.11", undefined, undefined, undefined]);
});

test("picks a button and edits its text without using it", async () => {
  // The listeners on the body stand for those of an app: whatever the selector lets through ends
  // up in the list, which has to stay empty to the end.
  await page.evaluate(`{
    const button = document.querySelector("p").appendChild(document.createElement("button"));
    button.dataset.velkrinStudioId = "src/App.tsx:9:0";
    button.textContent = "Menu";
    window.used = [];
    for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "keydown"])
      document.body.addEventListener(type, () => used.push(type));
  }`);
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("button");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const data = { componentId: id, runtimeId };
  await post({ type: "enable-velkrin-studio-text-editing", data });
  await handled();
  // The typing replaces the old text as a whole. Its spaces would normally press a button and so
  // cause a click.
  await panel.keyboard.type("Our new menu");
  // While an input method composes a word, the key is its own.
  await page.evaluate(`document.querySelector("button").dispatchEvent(
    new KeyboardEvent("keydown", { key: " ", isComposing: true, bubbles: true }),
  )`);
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Our new menu");
  expect(await page.evaluate("used")).toEqual([]);
});

test("picks what gets no click of the mouse: a disabled button, a frame and a player", async () => {
  // The button is out of reach of the mouse by its own style. For the frame and the player, the
  // event goes to the div around them, which has no id, so findCovered has to find them by their
  // boxes.
  await page.evaluate(`document.body.insertAdjacentHTML("afterbegin", '<div style="margin-top:40px">' +
    '<button disabled style="pointer-events: none" data-velkrin-studio-id="src/App.tsx:9:0"><b>Send</b></button>' +
    '<iframe srcdoc="A map" data-velkrin-studio-id="src/App.tsx:10:0"></iframe>' +
    '<video controls data-velkrin-studio-id="src/App.tsx:11:0"></video></div>')`);
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  for (const [name, id] of [
    ["button", "src/App.tsx:9:0"],
    ["iframe", "src/App.tsx:10:0"],
    ["video", "src/App.tsx:11:0"],
  ] as const) {
    // Without force, Playwright would wait for the element to be enabled and to receive the click
    // itself.
    await page.click(name, { force: true });
    expect((await next("velkrin-studio-component-selected")).component.id).toBe(id);
  }
});

test("shows a style and a text on all uses of a component, and reports what was typed", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const styles = { border: { width: "2px" } };
  await post(
    { type: "modify-velkrin-studio-component-styles", data: { elementId: id, runtimeId, styles } },
    { type: "enable-velkrin-studio-text-editing", data: { componentId: id, runtimeId } },
  );
  await handled();
  // The app changes the paragraph during the edit. Typing must replace only the text, and leave
  // the new line and space before it.
  await page.evaluate(`document.querySelector("p").prepend(document.createElement("hr"), " ")`);
  await panel.keyboard.type("Two");
  expect(await page.evaluate(`document.querySelector("p").innerHTML`)).toBe("<hr> Two");
  await panel.keyboard.type("\nlines");
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Two\nlines");
  // innerText gives the letters as they are displayed, here in capitals, while the reported text
  // keeps them as typed. Both paragraphs show the edit, though only the second was clicked.
  const shown = `[...document.querySelectorAll("p")].map((p) => p.innerText)`;
  expect(await page.evaluate(shown)).toEqual(["TWO\nLINES", "TWO\nLINES"]);
  // An edit from before the page was loaded anew.
  const earlier = { componentId: id, runtimeId, text: "Earlier\nedit" };
  // The text that comes with the message takes the place of the one on the page, and is reported
  // even though nothing is typed.
  await post({ type: "enable-velkrin-studio-text-editing", data: earlier });
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Earlier\nedit");
  expect(await page.evaluate(() => document.querySelector("p")?.innerText)).toBe("EARLIER\nEDIT");
  const borders = `[...document.querySelectorAll("p")].map((p) => getComputedStyle(p).borderTopWidth)`;
  // The style from the start of the test has outlasted both text edits.
  expect(await page.evaluate(borders)).toEqual(["2px", "2px"]);

  const swap = (src: string): PanelMessage => ({
    type: "modify-velkrin-studio-image-src",
    data: { elementId: "src/App.tsx:4:0", src },
  });
  // The second swap follows before the first has failed, and the first error told must be that of
  // the later file.
  await post(swap("/first.png"), swap("/second.png"));
  expect((await next("velkrin-studio-image-load-error")).src).toBe("/second.png");
  // What the saved source shows.
  await page.evaluate(`document.images[0].src = "/new.svg"`);
  // The natural width is 0 while a picture has no usable file, so 7 shows that the app's own file
  // has replaced the failed one.
  await expect.poll(() => page.evaluate("document.images[0].naturalWidth")).toBe(7);
});
