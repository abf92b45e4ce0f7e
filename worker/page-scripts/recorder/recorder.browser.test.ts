/*
 * Drives the recorder in a real headless browser and checks which steps come out of real mouse and
 * keyboard input. A panel page frames the app, whose HTML has gone through the injector, and the
 * two talk by postMessage. A recording test opens the app with record(), acts on it through
 * Playwright, then takes the actions, which empties the panel's list of messages. Some tests go on
 * to run the generated code against a page. The tests share one browser, one panel and the `page`
 * variable, so they have to run one after another.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { stripTypeScriptTypes } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type Browser,
  chromium,
  expect as expectPage,
  type Frame,
  type FrameLocator,
  type Locator,
  type Page,
} from "@playwright/test";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import type { PageMessage, RecorderCommand } from "#bridge/shared/preview-page/messages.ts";
import { addAction } from "#bridge/shared/recorder/add-action.ts";
import {
  parseRecordedAction,
  type RecordedAction,
  type RecordingAuthSetup,
} from "#bridge/shared/recorder/records.ts";
import {
  dragFunction,
  playwrightLocatorCode,
  recordedActionStatement,
  recordedBodyStatements,
} from "#bridge/shared/recorder/statements.ts";
import { headlessBrowser } from "#testing/browser-flags.ts";
import { buildPageScripts } from "../../../scripts/page-scripts.ts";
import { createInjector } from "../../preview-proxy/inject.ts";
import { readResources } from "../../preview-proxy/resources.ts";

/**
 * The injector is built with this token and the panel's commands carry it, unless a test passes
 * another one to record().
 */
const token = "the-token";
/**
 * A folder of its own for each run, so that two runs at once don't overwrite each other's built
 * scripts.
 */
const folder = mkdtempSync(join(tmpdir(), "recorder-"));
let inject: (html: string) => string;
let browser: Browser;
let panel: Page;
/**
 * The app's frame within the panel, replaced by each record(). A frame has no mouse or keyboard,
 * so raw input goes through `panel`, in coordinates of the panel's viewport. The sign-in tests
 * call open() alone and leave this variable as it was.
 */
let page: Frame;

// The order matters: the build fills the folder, the resources are read from it, and the injector
// is made from those.
beforeAll(async () => {
  await buildPageScripts(folder);
  const resources = readResources(folder, () => {});
  inject = createInjector(resources, token, () => {}).injectHTML;
  browser = await chromium.launch({ executablePath: headlessBrowser });
  // Playwright's routes don't see requests that a service worker takes, and here the routes are
  // the only server.
  panel = await browser.newPage({ serviceWorkers: "block" });
  // Zero turns Playwright's own time limits off, so a wait that is never met is ended by the limit
  // of the test runner.
  panel.setDefaultTimeout(0);
});
// The panel outlives each test, so its messages, routes and cookies would otherwise reach the next
// one. Listeners for dialogs are not removed here. The string is run in the panel's page, where
// `received` is a global.
afterEach(async () => {
  await panel.evaluate("received = []");
  await panel.unrouteAll();
  await panel.context().clearCookies();
});
afterAll(async () => {
  await browser.close();
  rmSync(folder, { recursive: true });
});

const embedded = "<button>Pay</button>";

/** Frames an app with this body. At "/embedded" it has another page. The panel sends `command` to each of its documents. */
async function open(body: string, command: RecorderCommand, sentToken = token): Promise<void> {
  const contentType = "text/html; charset=utf-8";
  const app = inject(`<!doctype html><html><head></head><body>${body}</body></html>`);
  // The listener stands before the iframe in the markup, so it is in place before the app can say
  // that it is ready. It answers the window that sent the message, and does so for each such
  // message, so every document that reports itself to the panel gets the command. The token is
  // written after the command's own fields and may be a wrong one on purpose.
  const framing = `<script>
    received = [];
    onmessage = ({ data, source }) => {
      received.push(data);
      if (data.type === "velkrin-studio-auth-bootstrap-ready")
        source.postMessage(${JSON.stringify({ ...command, token: sentToken })}, "*");
    };
  </script><iframe name="app" src="http://localhost:2001/" width="1200" height="700"></iframe>`;
  // No server runs, as the routes answer for both addresses. The different ports make the panel
  // and the app two origins. The single star does not match a slash, so a deeper path such as one
  // ending in sign-in/email is left to the routes of the sign-in tests.
  await panel.route("http://localhost:2001/*", (route) =>
    route.fulfill({
      contentType,
      body: route.request().url().endsWith("/embedded") ? inject(embedded) : app,
    }),
  );
  await panel.route("http://localhost:2000/", (route) =>
    route.fulfill({ contentType, body: framing }),
  );
  // This returns before the app has loaded. Whoever calls open() has to wait for a message by
  // next().
  await panel.goto("http://localhost:2000/", { waitUntil: "commit" });
}

/**
 * Opens the app and waits until it has asked for its command, which the panel sends at once. The
 * flush that follows is posted later by the same window, so its answer shows that the command has
 * arrived as well. What that flush returns is dropped, so a test starts from an empty list. With a
 * wrong `sentToken` the flush still carries the right one and is answered.
 */
async function record(body: string, sentToken = token): Promise<void> {
  await open(body, { type: "activate-velkrin-studio-recorder" }, sentToken);
  await next("velkrin-studio-auth-bootstrap-ready");
  page = panel.frame("app")!;
  await takeActions();
}

/**
 * Waits until a message of this type is in the panel's list and returns the whole message. It
 * stays in the list, so a second wait for the same type ends at once unless takeActions() has
 * emptied the list in between.
 */
async function next(type: PageMessage["type"]): Promise<unknown> {
  const message = await panel.waitForFunction(`received.find(({ type }) => type === "${type}")`);
  return message.jsonValue();
}

/**
 * Asks the app for what it still holds back, waits for the answer, then reads and empties the list
 * in one go. The request id can be the same each time because splice() also removes the answer, so
 * the next call can't mistake it for its own.
 */
async function takeActions() {
  const flush = { type: "flush-velkrin-studio-recorder", requestId: "1", token };
  // Posted from within the panel, so that the app sees its parent window as the sender. The app is
  // the panel's first child frame.
  await panel.evaluate((command) => frames[0]?.postMessage(command, "*"), flush);
  await next("velkrin-studio-recorder-flushed");
  const messages = await panel.evaluate<{ action?: unknown }[]>("received.splice(0)");
  // Messages that hold no valid action drop out here. The rest are folded by addAction, so tests
  // compare the list it builds and not the raw messages. Each call starts from an empty list, so
  // an action can't be joined with one that an earlier call has taken.
  return messages
    .flatMap(({ action }) => parseRecordedAction(action) ?? [])
    .reduce<RecordedAction[]>(addAction, []);
}

const takeStatements = async () =>
  (await takeActions()).map((action) => recordedActionStatement(action));

test("each press of a held key is a step", async () => {
  await record(
    `<div tabindex="0" role="slider" aria-label="Size" onkeydown="event.preventDefault()">`,
  );
  await page.getByRole("slider").focus();
  // Playwright sends a further down of a key that is not yet up as a repeat. This is therefore one
  // key held for twelve keydowns, followed by a single keyup.
  await Promise.all(Array.from({ length: 12 }, () => panel.keyboard.down("ArrowRight")));
  await panel.keyboard.up("ArrowRight");
  const presses = (await takeActions()).filter(({ kind }) => kind === "press");
  expect(presses).toHaveLength(12);
});

test("quick clicks are all recorded, and one that brings another button is no half of a double click", async () => {
  // The three buttons differ in what the first click does to them. Add stays as it is. The counter
  // changes its name from 0 to 1 but remains the same element, so its two clicks are a double
  // click. Next is replaced by Pay, so the second click hits another element and both are steps of
  // their own.
  await record(`<style>p button { visibility: hidden } p:hover button { visibility: visible }</style>
    <button>Add</button><button onclick="this.textContent++">0</button>
    <button onclick="this.outerHTML = '<button>Pay</button>'">Next</button><p>Ada <button>Open</button></p>`);
  // A clickCount of 3 makes three presses that count 1, 2, 3, and they come out as a dblclick and
  // a click. The single click on Add before them keeps its own step.
  for (const [name, clickCount] of [
    ["Add", 1],
    ["Add", 3],
    ["0", 2],
    ["Next", 2],
    ["Open", 2],
  ] as const) {
    // Open is invisible until the pointer is on its row, so the query has to include hidden
    // elements. It has a box all the same, since visibility leaves the layout alone. A locator's
    // click() would wait for it to become visible, which raw mouse input does not.
    const button = page.getByRole("button", { name, includeHidden: true });
    const { x, y } = (await button.boundingBox())!;
    await panel.mouse.click(x + 5, y + 5, { clickCount, delay: 5 });
  }
  const named = (name: string) =>
    `await page.getByRole("button", { name: "${name}", exact: true })`;
  expect(await takeStatements()).toEqual([
    `${named("Add")}.click();`,
    `${named("Add")}.dblclick();`,
    `${named("Add")}.click();`,
    `${named("0")}.dblclick();`,
    `${named("Next")}.click();`,
    `${named("Pay")}.click();`,
    'await page.getByText("Ada Open", { exact: true }).hover();',
    `${named("Open")}.dblclick();`,
  ]);
});

test("what is typed where no field is becomes a step, as in a list that is searched by typing", async () => {
  await record(
    `<ul tabindex="0" role="listbox" aria-label="State"><li role="option">Kansas</li></ul>`,
  );
  await page.getByRole("listbox").focus();
  await panel.keyboard.type("Ka");
  await panel.keyboard.press("Backspace");
  const list = 'await page.getByRole("listbox", { name: "State", exact: true })';
  expect(await takeStatements()).toEqual([
    `${list}.press("K");`,
    `${list}.press("a");`,
    `${list}.press("Backspace");`,
  ]);
  // A readonly field takes no text either, so there is no value to fill and its keys are told one
  // by one, the space included.
  await record('<input readonly role="combobox" aria-label="Meal">');
  await page.getByRole("combobox").focus();
  await panel.keyboard.type("s ");
  const field = 'await page.getByRole("combobox", { name: "Meal", exact: true })';
  expect(await takeStatements()).toEqual([`${field}.press("s");`, `${field}.press(" ");`]);
});

test("Enter on a button that takes it for itself is a step, for no click follows", async () => {
  // The browser turns Enter on a button into a click, unless the keypress is cancelled. Save shows
  // that the click alone is the step, without an Enter beside it. Mood cancels the keypress, so no
  // click comes and the key itself has to be the step.
  await record(`
    <button onclick="this.title = 'clicked'">Save</button>
    <button onkeypress="event.preventDefault()">Mood</button>`);
  for (const button of await page.getByRole("button").all()) {
    await button.focus();
    await panel.keyboard.press("Enter");
  }
  expect(await takeStatements()).toEqual([
    'await page.getByRole("button", { name: "Save", exact: true }).click();',
    'await page.getByRole("button", { name: "Mood", exact: true }).press("Enter");',
  ]);
});

test("leaving a field by Tab is a step also where nothing was typed, since that closes its calendar", async () => {
  await record('<input aria-label="Day">');
  await page.getByLabel("Day").click();
  await panel.keyboard.press("Tab");
  const day = 'await page.getByRole("textbox", { name: "Day", exact: true })';
  // The click remains because no text was typed after it. Where typing follows, as in "each
  // gesture becomes one step", the fill stands for both.
  expect(await takeStatements()).toEqual([`${day}.click();`, `${day}.press("Tab");`]);
});

test("Backspace in an empty field is a step, since it removes the entry before that", async () => {
  await record('<input aria-label="Tags">');
  await page.getByLabel("Tags").focus();
  await panel.keyboard.press("Backspace");
  await panel.keyboard.type("a");
  await panel.keyboard.press("Backspace");
  const field = 'await page.getByRole("textbox", { name: "Tags", exact: true })';
  // The first Backspace finds nothing to delete and is told as a key. The second one deletes the
  // "a", so it is part of editing the text, and the step holds the value the field ends with,
  // which is empty.
  expect(await takeStatements()).toEqual([`${field}.press("Backspace");`, `${field}.fill("");`]);
});

test("Playwright finds exactly the element that was used by each recorded locator", async () => {
  const rows = (count: number, html: string) => html.repeat(count);
  // Each element of the class `use` is one case, and the others are there to be confused with it.
  // There are names with quotes, a backslash and a dollar brace, which must survive being written
  // as code, names built from images, hidden parts or style content, and fields that share a
  // label. Save occurs several times, once hidden and once in a shadow root. The id `twice` is
  // given to two elements, so it can't tell them apart. Within this template a double backslash is
  // a single one in the page.
  await record(`
    <button class="use">Say "hi" \\ 'there' \${x}</button>
    <button class="use">Two<br>lines</button>
    <button class="use"><span aria-hidden="true">×</span>Close</button>
    <button class="use"><div>Pro</div><div>$9</div></button>
    <button class="use"><img alt="Print" width="9" height="9"><span>now</span></button>
    <style>.star::before { content: "★ " }</style><button class="use star">Best</button>
    <button class="use">Save</button><button class="use">Save</button><button>Save all</button>
    <div hidden><button>Save</button></div>
    <input class="use" type="submit" value="Send">
    <label>Email <input class="use"></label><input class="use" placeholder="Email">
    <label>Code <input class="use"></label><label>Code <input class="use" type="password"></label>
    <label for="pin">PIN <b aria-hidden="true">*</b></label><input class="use" id="pin" type="password">
    <label for="n">First</label><label>name <input class="use" id="n"></label>
    <label>Note <textarea class="use">old text</textarea></label>
    <input class="use" placeholder='a "b" \\ c
d'>
    <span id="l" hidden>Volume</span><div class="use" role="switch checkbox" aria-labelledby="l">v</div>
    <div class="use" role="checkbox" title="Hint">Agree</div>
    <p class="use" data-testid='x"]\\'>Anything</p>
    <div><span class="use">Only
      child</span></div>
    <p class="use"><b>Large</b></p><p><b>Small</b></p>
    <p class="use" id="1.a">${"long ".repeat(9)}</p>
    <div id="twice">${rows(21, "<i>x</i>")}</div><div id="twice"><i class="use">x</i></div>
    <div><template shadowrootmode="open"><button class="use">Save</button></template></div>
    <button class="use">Save</button>`);

  // The locators from all() go by position and are looked up again at each use, so the number and
  // order of the `.use` elements must not change during the loop. The list includes the button in
  // the open shadow root, which Playwright's CSS selectors reach into.
  for (const element of await page.locator(".use").all()) {
    const html = await element.evaluate((node) => node.outerHTML);
    // Text fields are filled and the rest is clicked. The lookahead sorts out the submit input: it
    // begins like a field, but "submit" follows in its HTML, so it is clicked.
    if (/^<(textarea|input(?!.*submit))/.test(html)) await element.fill("text");
    else await element.click();
    await expectFound(element, await takeLocatorCode());
  }
});

/**
 * Gives the code of the first action's locator and empties the list, so it is called after each
 * gesture. If there is no action, or one without a locator, the test fails here.
 */
async function takeLocatorCode(): Promise<string> {
  const [action] = await takeActions();
  const locator = action && "locator" in action ? action.locator : undefined;
  return playwrightLocatorCode(locator ?? expect.unreachable());
}

/**
 * Runs the code on the app's frame and compares what it finds with the used element by identity,
 * since lookalikes have the same text. Nothing found gives [], a wrong element [false] and a
 * second match [true, false], so [true] alone stands for exactly the right one. The code is shown
 * if the check fails.
 */
async function expectFound(element: Locator, code: string): Promise<void> {
  // oxlint-disable-next-line no-implied-eval -- The generated code is what is tested.
  const found = (new Function("page", `return page.${code}`) as (frame: Frame) => Locator)(page);
  // A locator can't be handed into the page, while a handle arrives there as the node itself,
  // which === can compare.
  const handle = await element.elementHandle();
  const matches = await found.evaluateAll((all, used) => all.map((one) => one === used), handle);
  expect(matches, code).toEqual([true]);
}

test("an element without a name of its own is found also beside what was added since", async () => {
  const icon = '<button class="use p-2 icon-look"><svg width="9" height="9"></svg></button>';
  const section = (title: string) =>
    `<section><h3>${title}</h3><div><p>Text</p>${icon}${icon}<i class="use" id="f-${title}-k3d9x2">x</i>
      <input class="use" id="abcdef-${title.length}" aria-label="Digit"></div></section>`;
  const row = (name: string) =>
    `<tr><td>${name}</td><td class="use">open</td><td>${icon}</td></tr>`;
  // The sections and the rows are alike except for a title or a name, and each section holds the
  // same nameless icon twice. A locator has to tell them apart by what is around them. Both titles
  // also occur in the navigation, so such a text alone is not unique.
  await record(`<nav>Billing, Team</nav><main>${section("Billing")}${section("Team")}
    <table>${row("Ada")}${row("Bo")}</table></main>`);
  const elements = await page.locator(".use").all();
  const codes: string[] = [];
  // The codes are gathered while the page is unchanged and are tried only after the changes below.
  for (const element of elements) {
    await element.click();
    codes.push(await takeLocatorCode());
  }
  // The banner brings another copy of the icon, but without the class `use`. Otherwise it would
  // shift the positions by which `elements` are looked up again.
  const banner = `<section><p>News</p>${icon}<i>x</i></section>`.replaceAll("use", "");
  await page.evaluate((html) => {
    // Lookalikes now come before the old content, an empty row comes before the first one, and all
    // ids are the same. A locator that counts from the start or relies on an id would find
    // something else or nothing.
    for (const place of document.querySelectorAll("body, main"))
      place.insertAdjacentHTML("afterbegin", html);
    document.querySelector("tr")!.before(document.createElement("tr"));
    for (const named of document.querySelectorAll("[id]")) named.id = "f-other";
  }, banner);
  for (const [index, element] of elements.entries()) await expectFound(element, codes[index]!);
});

test("a drag counts from where it began if what it moves is below the pointer at its end", async () => {
  // Two kinds of drag are tried: the dialog follows pointer events by its own script, and the card
  // uses the browser's drag and drop.
  await record(`
    <div id="dialog" style="position: absolute; left: 50px; top: 50px; width: 300px">
      <h4 style="margin: 0" onpointerdown="grab(event)" onpointermove="follow(event)">Options</h4>
      <p style="height: 200px">Body</p>
    </div>
    <div style="margin-top: 400px" class="lane" ondragenter="this.classList.add('drop-here')"
      ondragover="event.preventDefault()" ondrop="this.classList.remove('drop-here')">&nbsp;</div>
    <b draggable="true">Card</b><p>Lane</p>
    <script>
      let start;
      const grab = (event) => event.target.setPointerCapture((start = event).pointerId);
      const follow = ({ buttons, clientX, clientY }) => {
        if (!buttons) return;
        dialog.style.left = 50 + clientX - start.clientX + "px";
        dialog.style.top = 50 + clientY - start.clientY + "px";
      };
    </script>`);
  // The pointer heads for a place in the body text, but the dialog moves along with it. At the
  // release the title is still below the pointer, so start and end name the same heading, and
  // `from` is the place where the title was grabbed.
  const options = { sourcePosition: { x: 20, y: 10 }, targetPosition: { x: 30, y: 40 }, steps: 5 };
  await page.getByText("Options").dragTo(page.getByText("Body"), options);
  await page.getByText("Card").dragTo(page.locator(".lane"));
  const [first, second] = await takeActions();
  const title = { kind: "role", value: "heading" };
  expect(first).toMatchObject({ kind: "drag", locator: title, to: title, from: { x: 20, y: 10 } });
  expect(second).toMatchObject({ kind: "drag" });
  // The lane has this class only while something is dragged over it. A locator that used it would
  // find nothing before the drag of a replay.
  expect(JSON.stringify(second)).not.toContain("drop-here");
});

test("a drag is recorded also where its row is taken out of the list before the pointer moves", async () => {
  // The timer lets the press itself reach the row and takes the row away right after it, so the
  // moves and the release come from other elements.
  await record(
    `<ul style="user-select: none" onpointermove="this.title = event.clientY"><li>One</li>
      <li onpointerdown="setTimeout(() => this.replaceWith('-'))">Two</li></ul>`,
  );
  await page.getByText("Two").hover();
  await panel.mouse.down();
  // Moving before the row is gone would make this an ordinary drag.
  await page.getByText("Two").waitFor({ state: "detached" });
  const { x, y } = (await page.getByText("One").boundingBox())!;
  await panel.mouse.move(x + 5, y + 5, { steps: 5 });
  await panel.mouse.up();
  expect(await takeStatements()).toEqual([
    expect.stringContaining('drag(page.getByText("Two", { exact: true }), page.getByText("One", {'),
  ]);
});

test("a drag is as long as the hand's, although a press is told more exactly than a move", async () => {
  await record(`<p style="position: fixed; left: 20.9px; width: 99px"
    onpointermove="if (event.buttons) this.style.left = event.clientX + 'px'">Card</p>`);
  await panel.mouse.move(60.48, 40);
  await panel.mouse.down();
  await panel.mouse.move(100, 40);
  await panel.mouse.move(140, 40);
  await panel.mouse.up();
  const [drag] = await takeActions();
  // The margin of the panel and the border of the frame put the app 10px into the viewport. The
  // press at 60.48 is thus 50.48 in the app and 29.58 in the card, which rounds to 30. The hand
  // goes from 60.48 to 140, which is 79.52 or about 80, and 30 + 80 is 110.
  expect(drag).toMatchObject({ from: { x: 30 }, at: { x: 110 } });
});

test("a drag that ends outside of the page is said to be missing", async () => {
  await record(
    `<p style="width: 99px" onpointermove="this.style.left = event.clientX + 'px'">Card</p>`,
  );
  await page.getByText("Card").hover();
  await panel.mouse.down();
  await panel.mouse.move(60, 40, { steps: 3 });
  // The page learns nothing of this release.
  await page.evaluate(`for (const type of ["pointerup", "click"])
    addEventListener(type, (event) => event.stopImmediatePropagation(), true)`);
  await panel.mouse.up();
  // This move comes without a pressed button, which gives away that the drag is over although its
  // release was kept from the page's listeners.
  await panel.mouse.move(80, 40);
  expect(await takeStatements()).toEqual([
    "// Not recorded: a drag that ended outside of the page.",
  ]);
});

test("a choice is recorded also where its list is drawn anew while the pointer is down", async () => {
  // The element that the pointer came down on is out of the page at the release. A new one with
  // the same text is in its place, and the step has to be found by that text.
  await record(
    `<ul onpointerdown="this.children[0].innerHTML = '<b>Tea</b>'"><li><b>Tea</b></li></ul>`,
  );
  await page.getByText("Tea").click();
  expect(await takeStatements()).toEqual(['await page.getByText("Tea", { exact: true }).click();']);
});

test("a slider and a list of choices are recorded inside of a web component, too", async () => {
  await record(`<div><template shadowrootmode="open">
    <label id="l">Heat: 1</label>
    <input type="range" aria-labelledby="l" value="1" oninput="previousElementSibling.textContent = 'Heat: ' + value">
    <select aria-label="Size"><option>S</option><option>M</option></select>
  </template></div>`);
  await page.getByRole("slider").press("ArrowRight");
  await page.getByRole("slider").press("End");
  await page.getByLabel("Size").press("M");
  // The label shows the value and reads "Heat: 100" in the end. The step has the name from before
  // the first change, since that is what a replay meets. ArrowRight and End are joined into one
  // fill with the last value, as 100 is the default maximum of a slider.
  expect(await takeStatements()).toEqual([
    'await page.getByRole("slider", { name: "Heat: 1", exact: true }).fill("100");',
    'await page.getByRole("combobox", { name: "Size", exact: true }).selectOption("M");',
  ]);
});

// Each case has the class of the row before and after the pointer enters it, then the styles. The
// mark appears because a class goes, because one comes, by :hover alone, or by :hover with a width
// that grows for 0.1s. In the last case it is there from the start, but without any width.
test.each([
  ["quiet", "", ".quiet i { display: none }"],
  ["", "lit", "i { visibility: hidden } .lit i { visibility: visible }"],
  [
    "",
    "",
    `p { width: 90px; text-align: center } b { float: left }
     i { visibility: hidden } p:hover i { visibility: visible }`,
  ],
  [
    "",
    "",
    `i { display: inline-block; overflow: hidden; width: 0; transition: width 0.1s }
     p:hover i { width: 20px }`,
  ],
])(
  "what shows only while the pointer is on its row is used after pointing there, case %#",
  async (...row) => {
    const [before, after, style] = row;
    await record(`<style>${style}</style>
    <p class="${before}" onmouseenter="this.className = '${after}'"><b>Ada</b> <i>×</i></p>`);
    await page.getByText("Ada").hover();
    await page.getByText("×").click();
    // The first step is what matters here: without the hover, a replay would wait for a mark that
    // doesn't show.
    expect((await takeStatements())[0]).toBe(
      'await page.getByText("Ada", { exact: true }).hover();',
    );
  },
);

test("the buttons that a field shows below the pointer are found there also after typing into it", async () => {
  await record(`<style>
      i { display: inline-block; overflow: hidden; width: 0; transition: width 0.1s }
      p:hover i { width: 20px }
    </style><p><input aria-label="Guests"><i>+</i></p>`);
  await page.getByLabel("Guests").hover();
  await page.getByText("+").waitFor();
  await page.getByLabel("Guests").click();
  await panel.keyboard.type("4");
  await page.getByText("+").click();
  const field = 'await page.getByRole("textbox", { name: "Guests", exact: true })';
  // The pointer was over the field before the typing, yet the hover comes right before the click
  // that needs it. The earlier click on the field is covered by the fill.
  expect(await takeStatements()).toEqual([
    `${field}.fill("4");`,
    `${field}.hover();`,
    'await page.getByText("+", { exact: true }).click();',
  ]);
});

test("a part of a button that does something else is clicked itself, and not when the button is", async () => {
  // React keeps the props of an element in a property with this prefix. Setting it by hand makes
  // the mark look like an element with a click handler of its own, without loading React.
  await record(`<button>Red <b data-testid="remove">×</b> or more</button><script>
    document.querySelector("b").__reactProps$1 = { onClick() {} };
  </script>`);
  await page.getByText("×").click();
  // This place is on the first word, left of the mark, so the click belongs to the button as a
  // whole.
  await page.getByRole("button").click({ position: { x: 12, y: 9 } });
  expect(await takeStatements()).toEqual([
    'await page.getByTestId("remove").click();',
    'await page.getByRole("button", { name: "Red × or more", exact: true }).click();',
  ]);
});

test("a menu that opens before the pointer is said to be over its title is opened by the title", async () => {
  // React tells a component that the pointer enters it when that leaves what is beside it.
  await record(`<nav style="padding: 20px"><b>Edit</b></nav><menu></menu><script>
    const [bar, menu] = document.querySelectorAll("nav, menu");
    bar.onpointerout = ({ relatedTarget: title }) => {
      if (title?.localName === "b") menu.innerHTML = "<li>Redo";
    };
  </script>`);
  // The pointer first rests on the empty part of the bar. Going on to the title then fires
  // pointerout on the bar, with the title as the related target, before pointerover on the title.
  // So the menu is already filled when the title is first reported.
  await page.locator("nav").hover({ position: { x: 200, y: 30 } });
  await page.getByText("Edit").hover();
  await page.getByText("Redo").click();
  expect(await takeStatements()).toEqual([
    'await page.getByText("Edit", { exact: true }).hover();',
    'await page.getByText("Redo", { exact: true }).click();',
  ]);
});

test("a replay also waits for an entry that its list then only marks", async () => {
  await record(`<input role="combobox" aria-label="Day" aria-controls="days" aria-activedescendant="mo">
    <ul id="days" role="listbox"><li id="mo" role="option" aria-selected="true">Monday</li></ul>`);
  await page.getByLabel("Day").press("Enter");
  const [wait] = await takeStatements();
  expect(wait).toContain("Monday");
  // From now on the field doesn't name the entry, and just aria-selected still marks it. The
  // recorded wait has to be met in this state, too, or run() below throws.
  await page.locator("input").evaluate((field) => field.removeAttribute("aria-activedescendant"));
  // oxlint-disable-next-line no-implied-eval -- The generated code is what is tested.
  const run = new Function("page", "expect", `return (async () => { ${wait} })()`) as (
    frame: Frame,
    expect: typeof expectPage,
  ) => Promise<void>;
  await run(page, expectPage);
});

test("a click on a line is one on its drawing, where the pointer is", async () => {
  // The arc has a radius of 40 around a centre near (50, 50), so (90, 50) is on its stroke. The
  // middle of the drawing is empty because there is no fill, and a click without a position would
  // go there and miss the line.
  await record(`<svg id="dial" width="100" height="100">
    <g><path fill="none" stroke="teal" stroke-width="14" d="M 30 85 A 40 40 0 1 1 70 85"/></g></svg>`);
  await page.locator("#dial").click({ position: { x: 90, y: 50 } });
  expect(await takeStatements()).toEqual([
    'await page.locator("#dial").click({ position: { x: 90, y: 50 } });',
  ]);
});

test("on a map that moves a marker with the pointer, a click is one on the map", async () => {
  // The marker is 18px wide and high by its padding, and each move puts its corner 9px left of and
  // above the pointer. It is therefore below the pointer at every press on the map, although the
  // user means the map.
  await record(`
    <style>a, a:hover { display: block } #map { height: 300px } i { position: fixed; padding: 9px }</style>
    <nav><a href="#">Marker</a><a href="#">Line</a></nav>
    <div id="map" onmousemove="marker.style.translate = event.clientX - 9 + 'px ' + (event.clientY - 9) + 'px'">
      <i id="marker" style="left: 0; top: 0"></i>
    </div>`);
  await page.getByText("Marker").click();
  await page.locator("#map").hover({ position: { x: 200, y: 90 } });
  await panel.mouse.move(250, 200, { steps: 9 });
  await panel.mouse.down();
  await panel.mouse.up();
  // The x of 250 in the panel is about 232 in the map, after 10px up to the frame's content and
  // 8px for the app's margin. The pattern leaves the last two digits open.
  expect(await takeStatements()).toEqual([
    'await page.getByRole("link", { name: "Marker", exact: true }).click();',
    expect.stringMatching(
      /^await page.locator\("#map"\).click\({ position: { x: 2\d\d, y: 1\d\d } }\);$/,
    ),
  ]);
});

test("a calendar inside of a field's label is clicked, and not the field", async () => {
  // The browser passes a click inside a label on to the label's field as a second click. The step
  // must be the one on the day, without another one on the field.
  await record(`<label>Day <input><p><b>12</b></p></label>`);
  await page.getByText("12").click();
  expect(await takeStatements()).toEqual(['await page.getByText("12", { exact: true }).click();']);
});

test("a web component is found by its own text, and a place in a list that is drawn anew by the text it had", async () => {
  await record(`
    <div><template shadowrootmode="open">
      <label><input type="checkbox" style="appearance: none; width: 0"><slot></slot></label>
    </template>Terms</div>
    <ul onpointermove="if (event.buttons) this.innerHTML = '<li>Two</li><li>One</li>'">
      <li>One</li><li>Two</li>
    </ul>`);
  await page.getByText("Terms").click();
  // The first move swaps the two entries, so the place where the pointer ends says "One" by then.
  // The step names it "Two", the text it had when the drag began, as a replay looks for it before
  // anything moves.
  await page.getByText("One").dragTo(page.getByText("Two"), { steps: 5 });
  expect(await takeStatements()).toEqual([
    'await page.getByText("Terms", { exact: true }).click();',
    expect.stringContaining('drag(page.getByText("One", { exact: true }), page.getByText("Two", {'),
  ]);
});

test("what a code editor takes by an unseen field is typed again key by key", async () => {
  // The handler empties the field after each input, so its value never tells what was typed and a
  // fill would be empty. The characters are gathered into runs instead, and Enter divides them.
  await record(
    `<textarea aria-label="Code" style="opacity: 0" oninput="this.value = ''"></textarea>`,
  );
  await page.getByLabel("Code").focus();
  await panel.keyboard.type("if\nx");
  const field = 'await page.getByRole("textbox", { name: "Code", exact: true })';
  expect(await takeStatements()).toEqual([
    `${field}.pressSequentially("if");`,
    `${field}.press("Enter");`,
    `${field}.pressSequentially("x");`,
  ]);
});

test("a label that shows only an icon is found by its checkbox", async () => {
  const tool = (name: string) => `<label><input type="radio" name="tool" aria-label="${name}"
    style="position: absolute; opacity: 0; pointer-events: none"><svg width="20" height="20"><rect width="20" height="20"/></svg></label>`;
  await record(tool("Line") + tool("Oval"));
  // The label has no text and its radio button takes no pointer events, so the step names the
  // label by the input it holds. Playwright's check() goes from a label to its control.
  await page.locator("rect").last().click();
  expect(await takeStatements()).toEqual([
    `await page.locator("label:has([aria-label=\\"Oval\\"])").check();`,
  ]);
});

test("what a field with a mask writes itself is typed again key by key", async () => {
  // The page cancels each keypress and adds the character itself if it sorts from "0" upwards.
  // Typing "555 1" therefore drops the space and leaves "+1 5551" in the field. The step has the
  // keys that had an effect, "5551", and not the whole value, since the mask adds the rest again.
  await record(`<input aria-label="Phone" value="+1 "
    onkeypress="event.preventDefault(); if (event.key >= '0') this.value += event.key">`);
  await page.getByLabel("Phone").pressSequentially("555 1");
  expect(await takeStatements()).toEqual([
    'await page.getByRole("textbox", { name: "Phone", exact: true }).pressSequentially("5551");',
  ]);
});

test("each gesture becomes one step", async () => {
  // Several controls change while they are used: a key in the form blocks the page for 150ms, Once
  // removes itself at pointerup before any click, and Menu hides itself on keydown. Each must
  // still give one step with the name it had before.
  await record(`
    <form onsubmit="return false" onkeypress="beSlow()"><input aria-label="Name"><button>Send</button></form>
    <script>function beSlow() { for (const end = performance.now() + 150; performance.now() < end; ); }</script>
    <label><input type="checkbox"> Milk</label>
    <label for="go">Start</label><button id="go"></button>
    <div aria-hidden="true" onmouseup="this.ariaHidden = null"><label for="ice">Ice</label><button id="ice"></button></div>
    <select aria-label="Size" multiple><option>S</option><option>M</option></select>
    <input type="number" aria-label="Count">
    <button onpointerup="this.remove()">Once</button><button disabled>Never</button>
    <button onkeydown="this.hidden = true; return false">Menu</button>`);
  await page.getByLabel("Name").click();
  await page.getByLabel("Name").pressSequentially("Ada");
  await panel.keyboard.press("Enter");
  await page.getByText("Milk").click();
  await page.getByText("Start").click();
  // The release of this click lifts aria-hidden from the group. The first step therefore can't use
  // the button's role, while the double click after it can.
  await page.getByText("Ice").click();
  await page.getByText("Ice").dblclick();
  await page.getByText("Send").dblclick();
  await page.getByText("S", { exact: true }).click();
  // An empty number field goes to 1 by this key. The step is a fill with the new value and not the
  // key.
  await page.getByLabel("Count").press("ArrowUp");
  // Neither this click on a disabled button, forced past Playwright's own check, nor the scripted
  // click below may leave a step. The script's click is not the user's.
  await page.getByText("Never").click({ force: true });
  await page.evaluate('document.querySelector("#go").click()');
  await page.getByText("Once").click();
  await page.evaluate("new Promise((resolve) => setTimeout(resolve))");
  // The button clicked last is gone and no element has the focus, so the shortcut is told as a key
  // of the page.
  await panel.keyboard.press("Control+s");
  await page.getByText("Menu").press("Enter");
  await page.locator("#go").press("Enter");

  const named = (role: string, name: string) =>
    `await page.getByRole("${role}", { name: "${name}", exact: true })`;
  expect(await takeStatements()).toEqual([
    `${named("textbox", "Name")}.fill("Ada");`,
    `${named("textbox", "Name")}.press("Enter");`,
    `${named("checkbox", "Milk")}.check();`,
    `${named("button", "Start")}.click();`,
    // The page was still hidden from screen readers, as behind a menu that closes.
    'await page.getByLabel("Ice", { exact: true }).click();',
    `${named("button", "Ice")}.dblclick();`,
    `${named("button", "Send")}.dblclick();`,
    `${named("listbox", "Size")}.selectOption("S");`,
    `${named("spinbutton", "Count")}.fill("1");`,
    `${named("button", "Once")}.click();`,
    'await page.keyboard.press("Control+s");',
    `${named("button", "Menu")}.press("Enter");`,
    `${named("button", "Start")}.click();`,
  ]);
});

/**
 * One page full of awkward controls, each of which writes a line to the log through note() once it
 * has really worked. It is used both for the recording and for the replay, so that the two logs
 * can be compared. The log is at the top, so each new line pushes the controls below it further
 * down. A control added here also changes the number of lines that the replay test expects.
 */
const trickyControls = `
  <style>
    .tick { appearance: none; width: 20px; height: 20px } .tick::after { content: "✔" }
    li .x { display: none } li:hover .x { display: inline }
    .switch { position: relative } .switch i { position: absolute; inset: 0; width: 40px; background: #ccc }
    .hint:hover::after { content: " press to choose" }
    #board { display: flex } #board div { width: 150px; height: 60px } p { margin: 0 }
  </style>
  <ol id="log"></ol>
  <div id="rows" style="height: 60px; overflow: auto; position: relative" onscroll="fill()"><div style="height: 20000px"></div></div>
  <ul id="todos"></ul>
  <label class="switch"><input type="checkbox" onchange="note('switch', this.checked)"><i></i></label>
  <label class="switch"><button aria-label="Size" onclick="note('size')"></button><i>M</i></label>
  <input aria-label="Day" onclick="note('picker')">
  <input aria-label="Search" onkeyup="clearTimeout(this.t); this.t = setTimeout(() => note('search', this.value), 500)">
  <input aria-label="Tag" aria-activedescendant="old" oninput="setTimeout(offer, 300, this)" onkeydown="if (event.key === 'Enter') choose(this)">
  <div role="listbox" id="tags"><i role="option" id="old">Open old</i> <i role="option" id="new">Add new</i></div>
  <textarea aria-label="Message" onkeydown="if (event.key === 'Enter') { note('send', this.value); event.preventDefault() }"></textarea>
  <input aria-label="Fruit" oninput="setTimeout(suggest, 300, this.value)" onkeydown="follow(event)"><div id="fruits"></div>
  <i id="cell" tabindex="0" onkeydown="edit(event)">3</i>
  <button onmousedown="event.preventDefault()" onclick="document.execCommand('bold')">Bold</button>
  <div id="letter" contenteditable onblur="note(this.innerHTML)">Dear Ada</div>
  <div id="map" style="width: 300px; height: 40px" onpointermove="this.title = event.buttons" onpointerup="note('map', event.offsetX)"></div>
  <nav onmouseenter="this.lastChild.hidden = false"><b>Products</b><menu hidden><a href="#" onclick="note('menu')">Chairs</a></menu></nav>
  <button class="hint" onclick="note('hint')">Oslo</button>
  <b oncontextmenu="note('right'); return false" onclick="note('shift', event.shiftKey)">File</b>
  <button onclick="alert('Soon full'); note(confirm('Now?'), confirm('Later?'), prompt('Whom?'), confirm('All?')); setTimeout(() => note('late', confirm('Next?')), 300)">Invite</button>
  <input type="checkbox" aria-label="Public" onclick="note('public', confirm('Sure?'))">
  <input type="checkbox" aria-label="Open" onclick="note('open', confirm('Really?'))">
  <canvas width="100" height="50" onclick="note('canvas', event.offsetX)"></canvas>
  <div id="dial"></div>
  <div id="board" ondragover="event.preventDefault()" ondrop="note('drop', event.target.id)">
    <p draggable="true">Card</p><div id="doing"></div><div id="done"></div>
  </div>
  <script>
    const note = (...entry) => log.append(Object.assign(document.createElement("li"), { textContent: entry.join(" ") }));
    // Like some lists, it looks only now and then where the pointer is.
    const track = dial.attachShadow({ mode: "open" });
    track.innerHTML = '<p style="width:300px;height:20px;margin:0"><b style="position:relative;display:block;width:20px;height:20px"></b></p>';
    const knob = track.querySelector("b");
    knob.onpointerdown = (start) => {
      let x = start.clientX;
      knob.setPointerCapture(start.pointerId);
      knob.onpointermove = (event) => (x = event.clientX);
      const timer = setInterval(() => (knob.style.left = x - start.clientX + "px"), 200);
      knob.onpointerup = () => {
        clearInterval(timer);
        knob.onpointermove = null;
        note("dial", knob.style.left);
      };
    };
    // As a virtual list, it holds only the rows in view.
    const fill = () => {
      rows.querySelectorAll("button").forEach((row) => row.remove());
      const first = Math.floor(rows.scrollTop / 20);
      for (let i = first; i < first + 3; i++)
        rows.insertAdjacentHTML("beforeend", \`<button style="position:absolute;height:20px;left:0;top:\${i * 20}px" onclick="note('row', \${i})">Row \${i}</button>\`);
    };
    // The entries are always there. The typing only moves the mark.
    const offer = (field) => {
      field.setAttribute("aria-activedescendant", field.value);
      for (const tag of tags.children) tag.title = tag.id === field.value ? "Marked" : "";
    };
    const choose = (field) => note(field.ariaActiveDescendantElement?.innerText);
    // A list of plain elements, which names none of them at the field.
    const suggest = (text) => { fruits.innerHTML = \`<p>\${text}ple</p><p>\${text}ricot</p>\`; };
    const follow = ({ key }) => {
      if (key === "ArrowDown") fruits.firstChild?.remove();
      if (key === "Enter") note("fruit", fruits.innerText);
    };
    const edit = ({ target, key }) => {
      if (target !== cell) return key === "Tab" && note("cell", target.value);
      cell.innerHTML = "<input>";
      cell.firstChild.focus();
    };
    const items = [["Milk", false], ["Bread", false], ["Eggs", false]];
    // Each change draws all rows anew, so that no checkbox lives to see its own change.
    const draw = () => {
      todos.innerHTML = items.map(([name, done], i) => \`<li><input class="tick" type="checkbox" \${done ? "checked" : ""} onclick="tick(\${i})"> \${name} <button class="x" onclick="remove(\${i})">×</button></li>\`).join("");
    };
    const tick = (i) => { items[i][1] = !items[i][1]; note("tick", items[i]); draw(); };
    const remove = (i) => { note("remove", items.splice(i, 1)); draw(); };
    draw();
  </script>`;

test("a replay does again what was done, also with controls that hide, cover and redraw", async () => {
  await record(trickyControls);
  // Looked up by its text each time, because every change draws all rows anew and a node kept from
  // before would be out of the page.
  const row = (name: string) => page.getByRole("listitem").filter({ hasText: name });
  await row("Bread").getByRole("checkbox").click();
  await row("Eggs").hover();
  await row("Eggs").getByText("×").click();
  for (const cover of await page.locator(".switch i").all()) await cover.click();
  await page.getByLabel("Day").click();
  await page.getByLabel("Search").pressSequentially("sofa");
  await page.getByText("search sofa").waitFor();
  // Rows are 20px high and the list holds just three at a time. Scrolling to 8000 makes row 400
  // the first, so 401 exists, while it doesn't at the top. A replay has to scroll as well.
  await page.locator("#rows").evaluate((rows) => rows.scrollTo(0, 8000));
  await page.getByText("Row 401").click();
  await page.getByLabel("Tag").fill("new");
  // The mark moves to the new entry 300ms after the input. Enter pressed before that would choose
  // "Open old", so the recorded steps have to wait for the mark, too.
  await page.getByTitle("Marked").waitFor();
  await page.getByLabel("Tag").press("Enter");
  await page.getByLabel("Message").fill("Hello");
  await page.getByLabel("Message").press("Enter");
  await page.getByLabel("Fruit").pressSequentially("Ap");
  // The suggestions come 300ms after the typing. ArrowDown takes the first one away and Enter logs
  // what is left, so keys that come too early give another line in the log.
  await page.getByText("Apricot").waitFor();
  await panel.keyboard.press("ArrowDown");
  await panel.keyboard.press("Enter");
  await page.locator("#cell").click();
  // The first key turns the cell into an input that takes this same key, so the input holds 42
  // when Tab logs it.
  await panel.keyboard.type("42");
  await panel.keyboard.press("Tab");
  await page.locator("#letter").click();
  await panel.keyboard.press("End");
  await panel.keyboard.type(", ");
  // The button cancels its mousedown, so the letter keeps the focus and the caret, and what is
  // typed next is bold.
  await page.getByText("Bold").click();
  await panel.keyboard.type("hi");
  // Below what the log may move here: the letter adds a line to it when the map is pressed.
  await page.locator("#map").dragTo(page.locator("#map"), {
    sourcePosition: { x: 200, y: 30 },
    targetPosition: { x: 50, y: 30 },
  });
  await page.getByText("Products").hover();
  await page.getByText("Chairs").click();
  await page.getByText("Oslo").click();
  await page.getByText("File").click({ button: "right" });
  await page.getByText("File").click({ modifiers: ["Shift"] });
  // The boxes for Later, Whom and Sure are accepted and the rest are dismissed, so the answers to
  // Invite differ and a replay that mixes up their order shows in the log. The text "Ada" matters
  // to the prompt alone. This listener stays on the shared panel after the test.
  panel.on("dialog", (box) => {
    const isAccepted = /Later|Whom|Sure/.test(box.message());
    void (isAccepted ? box.accept("Ada") : box.dismiss());
  });
  await page.getByText("Invite").click();
  // This box opens 300ms after the click, so it has to be answered before the next steps are
  // recorded.
  await page.getByText("late false").waitFor();
  await page.getByLabel("Public").click();
  await page.getByLabel("Open").click();
  await page.getByLabel("Public").click();
  await page.locator("canvas").click({ position: { x: 80, y: 10 } });
  await page.getByText("Card").dragTo(page.locator("#done"));
  const knob = page.locator("#dial b");
  const { x, y } = (await knob.boundingBox())!;
  await panel.mouse.move(x + 10, y + 10);
  await panel.mouse.down();
  await panel.mouse.move(x + 60, y + 10, { steps: 5 });
  // The knob follows the pointer only every 200ms. The press is at x + 10 and the last move at x +
  // 60, so it is to stand at 50px. An earlier release would log an older position.
  await expect.poll(() => knob.getAttribute("style")).toContain("left: 50px");
  await panel.mouse.up();
  const draft = {
    version: 1,
    draftId: "1",
    authMode: "none",
    actions: await takeActions(),
  } as const;
  // The first statement is not run, because the replay gets its page by setContent() instead.
  const [, ...statements] = recordedBodyStatements(draft);
  const done = await page.locator("#log > li").allTextContents();
  // Without this count, a control that failed in the recording and in the replay alike would go
  // unnoticed.
  expect(done).toHaveLength(25);

  const replay = await browser.newPage();
  replay.setDefaultTimeout(0);
  await replay.setContent(trickyControls);
  // The helper is TypeScript source, and new Function takes plain JavaScript.
  const drag = stripTypeScriptTypes(dragFunction);
  // Each statement runs in a function of its own, with the drag helper before it, so no statement
  // may rely on a variable that another one declares.
  for (const statement of statements) {
    // oxlint-disable-next-line no-implied-eval -- The generated code is what is tested.
    const run = new Function(
      "page",
      "expect",
      `return (async () => { ${drag}\n${statement}\n })()`,
    ) as (page: Page, expect: typeof expectPage) => Promise<void>;
    await run(replay, expectPage);
  }
  // The search waits for the next key, and a replay is faster than a hand.
  await expect
    .poll(async () => (await replay.locator("#log > li").allTextContents()).toSorted())
    .toEqual(done.toSorted());
  await replay.close();
});

test("a click in a frame of the app is recorded, and one in a foreign page is said to be missing", async () => {
  // The first frame is served through the injector like the app. The second is sandboxed, so its
  // origin is foreign to the app and its click can only be reported as missing. The third is
  // written by script and then loses `parent` and `postMessage`, so nothing in it can count on
  // these two to reach the app.
  await record(`<iframe title="Checkout" src="/embedded"></iframe>
    <iframe srcdoc="<button>Foreign</button>" sandbox></iframe>
    <iframe title="Text"></iframe><b onmousedown="event.preventDefault()">Bold</b>
    <script>
      const text = document.querySelector("[title=Text]").contentDocument;
      text.write("<body contenteditable><p>Dear</p>");
      text.close();
      // As some editors do.
      Object.defineProperty(text.defaultView, "parent", { value: undefined });
      text.defaultView.postMessage = () => {};
    </script>`);
  const all: string[] = [];
  // Steps from inner frames may come after a single flush has been answered, so this takes again
  // and again and gathers the steps in `all`. The count must be met exactly, so a surplus step
  // fails here as well.
  const takeUntil = (count: number) =>
    expect
      .poll(async () => {
        all.push(...(await takeStatements()));
        return all.length;
      })
      .toBe(count);
  // The recorder of a frame marks what is pointed at once it has begun.
  const clickIn = async (frame: string, element: (page: FrameLocator) => Locator) => {
    const inside = page.frameLocator(frame);
    let x = 1;
    await expect
      .poll(async () => {
        // The place goes back and forth between x = 4 and x = 1, since a pointer that stays where
        // it is would not send another move.
        await element(inside).hover({ position: { x: (x = 5 - x), y: 5 } });
        return inside.locator("html > div").count();
      })
      .toBe(1);
    await element(inside).click();
  };
  await clickIn("[title=Checkout]", (inside) => inside.getByRole("button"));
  await page.frameLocator("[srcdoc]").getByRole("button").click();
  await takeUntil(2);
  await clickIn("[title=Text]", (inside) => inside.getByText("Dear"));
  await panel.keyboard.type("est");
  await page.getByText("Bold").click();
  await takeUntil(5);
  // Bold cancels its mousedown, so the focus is still in the text frame. The click in between
  // keeps the "!" from being added to "est".
  await panel.keyboard.type("!");
  await takeUntil(6);
  expect(all).toEqual([
    expect.stringMatching(
      /^await page\..*\.contentFrame\(\)\.getByRole\("button", .*\.click\(\);$/,
    ),
    "// Not recorded: what was done in an embedded page.",
    expect.stringMatching(/Text.*\.contentFrame\(\)\.locator\("body > p"\)\.click\(/),
    expect.stringMatching(
      /Text.*\.contentFrame\(\)\.locator\("body"\)\.pressSequentially\("est"\);$/,
    ),
    'await page.getByText("Bold", { exact: true }).click();',
    expect.stringContaining('pressSequentially("!")'),
  ]);
});

test("no secret leaves the page, also from a field that is shown in the clear", async () => {
  // Each field but #e gives another hint that its text is secret: its type, which it changes on
  // the first key, its name, its autocomplete, its placeholder or its label. #e is the opposite
  // case: the text of this search field is kept in spite of its autocomplete.
  await record(`
    <input id="a" type="password" onkeydown="this.type = 'text'">
    <input id="b" name="api_key"><input id="c" autocomplete="one-time-code">
    <input id="f" role="combobox" autocomplete="cc-number">
    <input id="g" placeholder="Contraseña"><label for="h">Your PIN</label><input id="h">
    <input id="e" type="search" autocomplete="new-password">`);
  // When the script ends this is already a text field. It counts as secret because it was a
  // password field for a moment.
  await page.evaluate(`{
    const late = Object.assign(document.createElement("input"), { id: "d", type: "password" });
    document.body.append(late);
    late.type = "text";
  }`);
  await page.locator("#e").fill("open");
  for (const id of "abcdfgh") await page.locator(`#${id}`).pressSequentially("s3cret");
  // The listener of the replay test may still be on the shared panel and would answer the same
  // box.
  panel.removeAllListeners("dialog").once("dialog", (box) => void box.accept("s3cret"));
  await page.evaluate("prompt('Your API key?')");
  // The focus is still in a secret field, and this key must not appear as a step. The answer to
  // the prompt is therefore the last statement, and seven fills remain, one each for a, b, c, d,
  // f, g and h.
  await panel.keyboard.press("Alt+q");
  const [search, ...others] = await takeStatements();
  expect(search).toContain("open");
  expect(others.pop()).toContain('accept("REPLACE_WITH_PASSWORD")');
  expect(others).toHaveLength(7);
  for (const statement of others) expect(statement).toContain('.fill("REPLACE_WITH_PASSWORD")');
});

test("the app can't read the token, and nothing is armed without it or from another window", async () => {
  await record("<button>Go</button>", "guessed");
  expect(await page.content()).not.toContain(token);
  // Here the token is right but the sender is the app itself and not the panel, which must not
  // start the recorder either.
  await page.evaluate(
    `postMessage({ type: "activate-velkrin-studio-recorder", token: "${token}" })`,
  );
  await page.getByText("Go").click();
  // The flush comes from the panel with the right token and is answered, so an empty list means
  // that nothing was recorded.
  expect(await takeStatements()).toEqual([]);
});

describe("signing the test user in", () => {
  const user = { email: "test@example.test", password: "pw" };
  const neon = { mode: "neon-better-auth", ...user } as const;
  // This is on the app's own origin, so the answers of the routes need no CORS headers.
  const projectUrl = "http://localhost:2001/project/";
  const supabase = { mode: "supabase-password", ...user, projectUrl, anonKey: "anon" } as const;
  // Changes the address without a request, as an app does that routes by script.
  const landOn = (path: string) => `<script>history.replaceState({}, "", "${path}")</script>`;

  // Each case has the sign-in to use, the password that the server takes, the app's body and the
  // expected report. The user signs in with "pw" throughout, so a server that takes "other"
  // answers 401. An app that stays on its sign-in page never settles, and one that clears
  // localStorage loses its Supabase session.
  test.each<[RecordingAuthSetup, string, string, object]>([
    [neon, "pw", landOn("/authors?a=1"), { ok: true, path: "/authors?a=1" }],
    [neon, "other", "", { ok: false, error: "sign-in failed (401)" }],
    [
      neon,
      "pw",
      landOn("/Sign-In"),
      { ok: false, error: expect.stringContaining("never settled") },
    ],
    [supabase, "pw", "", { ok: true, path: "/" }],
    [
      supabase,
      "pw",
      "<script>localStorage.clear()</script>",
      { error: "no session after sign-in" },
    ],
  ])("case %#", async (auth, password, body, report) => {
    // The body is compared as text, so it has to be the email and then the password, with nothing
    // else. The routes are set before open(), because the app gets its command as soon as it is
    // ready.
    await panel.route(/sign-in\/email|v1\/token/, (route) =>
      route.fulfill({
        status: route.request().postData() === JSON.stringify({ ...user, password }) ? 200 : 401,
        headers: { "set-cookie": "session=1; Path=/" },
        json: { access_token: "jwt" },
      }),
    );
    await panel.route(/get-session|v1\/user/, async (route) => {
      const { cookie, authorization } = await route.request().allHeaders();
      // Neon's session is known by the cookie and Supabase's by the bearer token, both handed out
      // by the route above. The cookies are cleared after each test, so a case can't pass by the
      // session of the one before.
      const isKnown = auth === neon ? cookie === "session=1" : authorization === "Bearer jwt";
      await route.fulfill({ json: isKnown ? { id: "1", user: {} } : {} });
    });
    await open(body, { type: "velkrin-studio-auth-login", auth, nonce: "n" });
    // The nonce has to come back unchanged, which ties the report to the command that asked for
    // it.
    expect(await next("velkrin-studio-auth-ready")).toMatchObject({ ...report, nonce: "n" });
  });
});
