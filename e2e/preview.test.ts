/*
 * Drives the studio's window through the life of one seeded app, from its first start to a server
 * crash, while a mocked model answers the chat. The tests share `page` and `app`, and run in
 * order: each relies on the sources, address and open panels that earlier ones leave. Edits are
 * written as files into the app's folder. Results are read from the preview's frame, from those
 * files, from the host's list of screenshots or from the last request that the model received.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { beforeAll, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { getAppPort } from "#host/runner/servers/ports.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { calmly, see, seeBriefly, startJourney } from "./journey.ts";
import type { Studio } from "./studio.ts";

// One app from the scaffold, served by its own development server. Each test goes on from the last.

const models = new ModelService();
const server = serveForTests(models);
const journey = startJourney(() => ({
  env: server.env,
  settings: { selectedModel: { provider: "ollama", name: "qwen3" }, defaultChatMode: "build" },
}));

/**
 * Both are set once in `beforeAll`. The helpers below read them at the moment of the call, so none
 * of them may be called while the module loads.
 */
let page: Page;
let app: Awaited<ReturnType<Studio["seedApp"]>>;

/**
 * Finds the frame anew at each use, so the same helper works after a refresh or a restart has
 * replaced the document in it.
 */
const frame = () => page.getByTestId("preview-iframe-element").contentFrame();
/**
 * Playwright evaluates the string as an expression in the app's page, awaits a promise and sends
 * the result back as data. Hence the scripts here join steps with commas or wrap them in an async
 * function, and put `void` before a value such as a window, which can't be sent.
 */
const inApp = (script: string) => frame().locator("body").evaluate(script);
/** By key: a notification that lies over the button stays as long as the pointer is there. */
const toggleMessages = () => page.getByRole("button", { name: /^System Messages/ }).press("Enter");
/**
 * Without `exact`, a name would match any longer one that contains it, in either case: "Text"
 * would also find a button called "Show context".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const read = (path: string) => readFileSync(join(app.folder, path), "utf8");
/**
 * One string for the whole conversation. JSON writes a line break as a backslash and an n, so `.*`
 * in an expected pattern can reach across lines and messages without the `s` flag.
 */
const prompts = () => JSON.stringify(models.mock.getLastRequest()?.body?.messages ?? []);

/** As a whole: its server may read a file that is being written, and take one edit for two. */
const write = (path: string, text: string) => writeWholeFileSync(join(app.folder, path), text);

const writeIndex = (title: string, statement = "") =>
  write(
    "src/pages/Index.tsx",
    `import { Link } from "react-router-dom";

export default function Index() {
  ${statement}
  return (
    <main className="grid justify-items-start gap-12 p-12">
      <h1 className="text-4xl uppercase">${title}</h1>
      <img src="/placeholder.svg" alt="Logo" className="size-24" />
      <Link to="/prices">Prices</Link>
    </main>
  );
}
`,
  );

/**
 * Asks the host directly and not the interface, so the tests can poll for a picture that is taken
 * in the background.
 */
const screenshots = async () =>
  (await journey.studio.request(appContracts.listAppScreenshots, { appId: app.id })).screenshots;

/**
 * Returns only when the frame shows the new title, so the next step can't act on the page as it
 * was before the edit. It suits only sources that render; the tests for broken ones call
 * `writeIndex` and wait for the banner.
 */
async function showIndex(title: string): Promise<void> {
  writeIndex(title);
  await see(frame().getByRole("heading")).toHaveText(title);
}

beforeAll(async () => {
  const { studio } = journey;
  models.mock.onMessage("Add prices", {
    content: '<velkrin-studio-write path="src/prices.ts">export {};</velkrin-studio-write>',
  });
  // Matches every message that has at least one character, line breaks included because of the `s`
  // flag. The particular answer for "Add prices" is registered before this general one.
  models.mock.onMessage(/./s, { content: "I will look into it." });
  app = await studio.seedApp("Sauna");
  page = await studio.window();
});

test("opening a chat starts its app, shows changed files and takes a picture for its card", async () => {
  // The handle refers to the live object in the studio's page, so `waitForFunction` sees the flag
  // change later; a plain `evaluate` would return a copy that stays false. The listener has to be
  // there before the chat opens, or the message could pass unheard.
  const report = await page.evaluateHandle(() => {
    const state = { takesUpdates: false };
    addEventListener("message", ({ data }: MessageEvent<{ type?: string } | null>) => {
      if (data?.type === "morvint-page-takes-updates") state.takesUpdates = true;
    });
    return state;
  });
  const open = () => journey.studio.open(`/chat?id=${app.chatId}`);
  await seeBriefly(page, "Connecting to app...", open);
  await see(frame().getByRole("heading")).toHaveText("Welcome to Your Blank App");
  await see(page.getByTestId("preview-navigate-back-button")).toBeDisabled();
  // The array must have exactly one entry, and its commit must be the app's current one; other
  // fields of the entry are ignored.
  await expect.poll(screenshots).toMatchObject([{ commitHash: app.git("rev-parse", "HEAD") }]);

  // What the user has begun in the page outlasts a change of its files, once it is connected.
  await page.waitForFunction(({ takesUpdates }) => takesUpdates, report, calmly);
  // A variable on `window` lives as long as the document. If the edit of the heading led to a full
  // reload, it would be gone, and the check after `showIndex` would get undefined.
  await inApp("window.begun = true");
  await showIndex("Hot room, kühles Wasser");
  expect(await inApp("window.begun")).toBe(true);
  await page.getByTestId("preview-error-banner").waitFor({ state: "hidden" });
});

test("an approved proposal gets a picture of its own, and so does its undo", async () => {
  await page.getByRole("textbox", { name: "Message" }).fill("Add prices");
  await page.keyboard.press("Enter");
  await page.getByTestId("approve-proposal-button").click();
  // Reads the commit of the first picture in the list. The length of two is awaited before
  // `approved` is read, since the first entry could otherwise still be the picture from the
  // previous test, and the undo would be compared with the wrong commit.
  const shown = async () => (await screenshots())[0]?.commitHash;
  await expect.poll(screenshots).toHaveLength(2);
  const approved = await shown();
  await button("Undo").click();
  await expect.poll(shown).not.toBe(approved);
});

test("the toolbar follows and steers the page", async () => {
  const address = page.getByTestId("preview-address-bar-input");
  // The template links to a page that the app has no route for, so its 404 text is the sign that
  // the frame has really arrived at `/prices`.
  await frame().getByRole("link", { name: "Prices" }).click();
  await see(address).toHaveValue("/prices");
  await button("Navigate back").click();
  await frame().getByRole("link", { name: "Prices" }).waitFor();
  await button("Navigate forward").click();
  await frame().getByText("404").waitFor();

  await address.fill("about?tab=2");
  await address.press("Enter");
  await frame().getByText("404").waitFor();
  await button("Refresh preview").click();
  // The address was typed without a leading slash, yet the page must be at `/about` with its query
  // intact, and must still be there after the refresh. It is asked of the page itself, not of the
  // address bar.
  await expect.poll(() => inApp("location.pathname + location.search")).toBe("/about?tab=2");
  await button("Show detected routes").click();
  await page.getByRole("menuitem", { name: "Home" }).click();
  await see(address).toHaveValue("/");

  await button("Device Mode").click();
  await button("Mobile view").click();
  // The width is measured inside the frame, where the app's own media queries take it from. It is
  // polled because the layout follows the click with a delay.
  await expect.poll(() => inApp("innerWidth")).toBe(375);
  await button("Device Mode").click();
  await button("Device Mode").click();
  await expect.poll(() => inApp("innerWidth")).toBeGreaterThan(375);
});

test("a window that the app opens has what the preview has stored", async () => {
  // The wait begins before the script opens the window; begun afterwards, it could miss the event.
  // It is awaited only once the window has been asked for.
  const opened = page.context().waitForEvent("page");
  // Stores the value first and opens the window second, so the window has to start with it. The
  // expression ends in the window's name because a string can be returned to the test.
  await inApp(`localStorage.orders = "3", open("/?print=1").name`);
  const invoice = await opened;
  await invoice.waitForURL("**/?print=1");
  expect(await invoice.evaluate("localStorage.orders")).toBe("3");
  // The way back: a value that the window changes must reach the preview even though the window
  // closes right after, so the last check is polled.
  await invoice.evaluate(`localStorage.orders = "4"`);
  await invoice.close();
  await expect.poll(() => inApp("localStorage.orders")).toBe("4");
});

test("an app can show a PDF that it has made in a window", async () => {
  const file = `new Blob(["%PDF-1.4"], { type: "application/pdf" })`;
  // The window is kept in a global variable, since the two later scripts are separate evaluations
  // and reach it as `invoice`.
  await inApp(`void (window.invoice = open(URL.createObjectURL(${file})))`);
  // Where the browser refuses, the window has an error page, which the app can't read.
  await expect.poll(() => inApp("invoice.document.contentType")).toBe("application/pdf");
  await inApp("invoice.close()");
});

test("a frame in the page that wants the focus gets nothing of what is typed beside it", async () => {
  // The input takes the focus back whenever it loses it, and again every 20 milliseconds. The id
  // `i` makes the element available to the script as a global of that name.
  const greedy = "<input id=i onblur=i.focus()><script>setInterval(() => i.focus(), 20)</script>";
  const field = page.locator("[data-composer-editor]");
  // Both kinds of frame are tried because they differ in origin: a `data:` document has an opaque
  // one of its own, while a `srcdoc` document shares that of the page around it.
  for (const attributes of [{ src: `data:text/html,${greedy}` }, { srcdoc: greedy }]) {
    await inApp(
      `void document.body.append(Object.assign(document.createElement("iframe"), ${JSON.stringify(attributes)}))`,
    );
    // The browser lets a page take the focus for some seconds after a click in it.
    await frame().getByRole("heading").click();
    await field.click();
    // The 37 characters take about 740 milliseconds at this delay, so the frame's timer runs many
    // times during the typing. One successful grab would leave a letter missing from the field.
    await page.keyboard.type("Every letter stays where it was typed", { delay: 20 });
    await see(field).toHaveText("Every letter stays where it was typed");
    // After the press in the page, the frame could take the focus between the selection and its deletion.
    await field.clear();
  }
  // Loads the page anew, which removes both appended frames with their timers before the next
  // test.
  await button("Refresh preview").click();
});

test("the console lists the page's logs and requests, and a cookie works in the frame", async () => {
  // Another name in the list of plugins would have Vite bundle all packages anew.
  const tagger = "velkrinStudioComponentTagger()";
  // Spreads the tagger's plugin and adds routes to the development server. `/api/me` sets a cookie
  // and returns the cookies it was sent, so a first request gets nothing back and a second gets
  // `session=ada`. `/api/crash` exits only in the callback of the write, so that its words get out
  // first; the last test of the file needs this route to be still in place.
  const plugin = `{ ...${tagger}, configureServer({ middlewares }) {
    middlewares.use("/api/me", (request, response) =>
      response.setHeader("set-cookie", "session=ada; HttpOnly; SameSite=Lax").end(request.headers.cookie));
    middlewares.use("/api/crash", () => process.stderr.write("Out of steam", () => process.exit(3)));
  } }`;
  write("vite.config.ts", read("vite.config.ts").replace(tagger, plugin));
  await seeBriefly(page, "Preparing preview", () => button("Restart App").click());
  await frame().getByRole("link", { name: "Prices" }).waitFor();

  const signIn = `fetch("/api/me").then(() => fetch("/api/me")).then((response) => response.text())`;
  expect(await inApp(signIn)).toBe("session=ada");
  // Only the token shows up here, although the session cookie is set too: that one is `HttpOnly`,
  // which hides it from scripts.
  const signInByPage = `document.cookie = "token=eve; path=/; SameSite=Lax", document.cookie`;
  expect(await inApp(signInByPage)).toBe("token=eve");
  // A maximum age of zero deletes the cookie, so the next check proves that `cookieStore` has set
  // a token by itself.
  await inApp(`document.cookie = "token=; path=/; max-age=0"`);
  const signInByStore = `cookieStore.set("token", "joe").then(() => document.cookie)`;
  expect(await inApp(signInByStore)).toBe("token=joe");
  expect(await inApp(`cookieStore.delete("token").then(() => document.cookie)`)).toBe("");
  await inApp(`console.warn("Low tide", { metres: 0.4 })`);
  await toggleMessages();
  const entries = page.getByTestId("console-entry");
  // One entry for each of the two fetches in `signIn`.
  await see(entries.filter({ hasText: /\[200\] GET .*\/api\/me/ })).toHaveCount(2);
  const warning = entries.filter({ hasText: '[WARN] Low tide { "metres": 0.4 }' });
  await see(warning).toBeInViewport();
  await warning.getByTestId("send-to-chat").click();
  const draft = page.getByRole("textbox", { name: "Message" });
  await see(draft).toContainText("WARN : [WARN] Low tide");
  // Typed without a click on the field, so the button must have put the cursor into the draft,
  // after the quoted entry. The pattern below then requires "Why?" on a line of its own behind the
  // closing fence.
  await page.keyboard.type("Why?");
  await expect.poll(() => draft.innerText()).toMatch(/\n```\nWhy\?$/);
  await draft.clear();
  await toggleMessages();
});

test("a syntax error and a thrown error show their place, and go to the model", async () => {
  const banner = page.getByTestId("preview-error-banner");
  // A source that doesn't parse never shows its title, so `showIndex` would wait in vain here.
  writeIndex("Hot room", "const = 1;");
  await banner.waitFor();
  await banner.getByRole("button", { expanded: false }).click();
  await see(banner).toContainText("src/pages/Index.tsx");

  writeIndex("Hot room", `if (location) throw new Error("No tide table");`);
  await see(banner).toContainText("Error No tide table");
  await button("Fix error with AI").click();
  await expect.poll(prompts).toMatch(/Fix error:.*Error No tide table.*Index\.tsx:4:\d+/);

  // A reload must not lead back into the process that hangs.
  writeIndex("Hot room", "if (location) for (;;);");
  await see(banner).toContainText("The page has stopped responding.");
  // A page in an endless loop can't run the code that applies an update, so the corrected file
  // shows only after the refresh.
  writeIndex("Cool room");
  await button("Refresh preview").click();
  await see(frame().getByRole("heading")).toHaveText("Cool room");

  // Vite bundles a package when it is first imported, and fails the page's requests meanwhile.
  writeIndex(
    "Hot room",
    `void import("date-fns").then(({ getYear }) => (document.title = String(getYear(0))));`,
  );
  // `getYear(0)` is 1970, or 1969 in a time zone west of UTC, hence only the first two digits.
  // While the page reloads, a failed evaluation becomes its error's text, which doesn't match, and
  // the polling goes on.
  await expect.poll(() => inApp("document.title").catch(String)).toMatch(/^19/);
  await banner.waitFor({ state: "hidden" });
});

test("a file that is written after the page that shows it has its styles", async () => {
  // The component doesn't exist yet, so the page fails first. Its class has an arbitrary value,
  // for which Tailwind makes a rule only once it finds the class in a source: the padding proves
  // that the late file was scanned as well.
  write("src/pages/Index.tsx", 'export { Sign as default } from "@/components/sign";');
  await see(page.getByTestId("preview-error-banner")).toContainText("components/sign");
  write(
    "src/components/sign.tsx",
    'export const Sign = () => <h1 className="pl-[77px]">Open</h1>;',
  );
  await see(frame().getByRole("heading")).toHaveCSS("padding-left", "77px");
});

test("a picked component goes into the prompt with its file and line", async () => {
  // Puts the template back, which the previous test had replaced with an export.
  await showIndex("Hot rooms");
  await button("Select component").click();
  const link = frame().getByText("Prices", { exact: true });
  await link.click();
  await see(page.getByTestId("selected-component-display")).toContainText("src/pages/Index.tsx:9");
  // The link's text becomes editable a moment later, and would receive what is typed.
  await see(link).toBeFocused();
  await button("Deselect component").click();
  // Waits for the first selection to be fully undone. Otherwise the focus check after the second
  // click could pass on what the first had left.
  await see(link).not.toHaveAttribute("contenteditable");
  await link.click();
  await see(link).toBeFocused();
  await page.getByRole("textbox", { name: "Message" }).fill("Make it a button");
  await button("Send message").click();
  await expect.poll(prompts).toMatch(/Make it a button.*src\/pages\/Index\.tsx/);
  await expect.poll(() => inApp("String(getSelection())")).toBe("");
  // Picking alone is no edit, and the click did not follow the link.
  await button("Save Changes").waitFor({ state: "hidden" });
  await see(page.getByTestId("preview-address-bar-input")).toHaveValue("/");
});

test("text, styles and an image are written to the source; a failed save keeps them", async () => {
  const before = read("src/pages/Index.tsx");
  await button("Select component").click();
  await frame().getByRole("heading").click();
  await see(frame().getByRole("heading")).toBeFocused();
  await page.keyboard.type("Cold water");
  await button("Padding").click();
  // One horizontal value sets both sides, which is why the saved style further down has a right
  // and a left padding.
  await page.getByLabel("Horizontal").fill("12");
  await see(frame().getByRole("heading")).toHaveCSS("padding-left", "12px");
  await page.keyboard.press("Escape");

  await button("Refresh preview").click();
  // Unsaved edits are not in the source, so the reloaded page shows the old title. Selecting the
  // heading again must bring back both its text and its padding.
  await see(frame().getByRole("heading")).toHaveText("Hot rooms");
  await button("Select component").click();
  await frame().getByRole("heading").click();
  await see(frame().getByRole("heading")).toHaveText("Cold water");
  await see(frame().getByRole("heading")).toHaveCSS("padding-left", "12px");

  await frame().getByRole("img").click();
  await button("Swap Image").click();
  await page.getByRole("tab", { name: "Upload" }).click();
  const icon = join(import.meta.dirname, "../ui/kit/logo/icon.png");
  await page.getByRole("dialog").locator("input[type=file]").setInputFiles(icon);
  // Components are counted, not changes: the heading counts once for text and padding together,
  // the image is the second.
  await see(page.getByText("components modified")).toContainText("2");

  // A file now has the name of the folder that the image needs, so the save must fail. The source
  // must then be unchanged as a whole, including the text edit, which had no problem of its own.
  // With the file removed, the same pending edits are saved by a second click.
  write("public/images", "no folder");
  await seeBriefly(page, "Failed to save changes", () => button("Save Changes").click());
  expect(read("src/pages/Index.tsx")).toBe(before);
  rmSync(join(app.folder, "public/images"));
  await button("Save Changes").click();
  await see(frame().getByRole("img")).toHaveAttribute("src", "/images/icon.png");
  await button("Save Changes").waitFor({ state: "hidden" });
  const style = `style={{ paddingRight: "12px", paddingLeft: "12px" }}`;
  // Derives the expected file from the old one: `uppercase">Hot rooms` becomes `uppercase"
  // style={{ ... }}>Cold water`, and the image gets its new path. Everything else has to be the
  // same to the character.
  expect(read("src/pages/Index.tsx")).toBe(
    before
      .replace(">Hot rooms", ` ${style}>Cold water`)
      .replace("/placeholder.svg", "/images/icon.png"),
  );
  // Not in the page: Vite never notices a folder that takes the place of a file at once.
  expect(readFileSync(join(app.folder, "public/images/icon.png"))).toEqual(readFileSync(icon));
});

test("a drawing on the page's screenshot becomes an attachment", async () => {
  await see(frame().getByRole("heading")).toHaveText("Cold water");
  await button("Activate annotator").click();
  const surface = page.getByTestId("annotation-surface");
  const [sourcePosition, targetPosition] = [
    { x: 40, y: 100 },
    { x: 300, y: 120 },
  ];
  // Positions count from the upper left corner of the surface, so the drag draws from (40, 100) to
  // (300, 120) and makes the first mark.
  await surface.dragTo(surface, { sourcePosition, targetPosition });
  await button("Text").click();
  await surface.click({ position: { x: 200, y: 180 } });
  // The line break is typed as Enter and ends the text, which is the second mark. Undo then
  // removes this one and leaves the drawing.
  await page.keyboard.type("Larger\n");
  await see(surface.locator("[data-mark]")).toHaveCount(2);
  await page.getByLabel("Undo").click();
  await see(surface.locator("[data-mark]")).toHaveCount(1);
  await button("Add to Chat").click();
  await page.getByText("annotated-screenshot.png").waitFor();
  await surface.waitFor({ state: "hidden" });
});

test("the app reaches neither the bridge, nor the window, nor files, nor the clipboard", async () => {
  const other = await journey.studio.seedApp("Other");
  // The app's own server stands in for that of another app: to the page, both are other origins.
  const devServer = `http://localhost:${getAppPort(app.id, journey.studio.env)}`;
  const origin = new URL(page.url()).origin;
  // Only a page with the focus may read the clipboard at all.
  await frame().getByRole("heading").click();
  // `attempt` gives "refused" when an action throws, its result when it has one, and "done"
  // otherwise. A number therefore means that a server has answered: the file of the other app gets
  // Vite's own 403, while the refused entries fail in the browser. The script also posts four
  // forged messages, the last through a nested frame that shares the page's origin and so can be
  // given code to run.
  const outcomes = await inApp(`(async () => {
    const attempt = async (action) => { try { return (await action()) ?? "done"; } catch { return "refused"; } };
    const picked = { id: "src/App.tsx:1:0", name: "Forged" };
    parent.postMessage({ type: "velkrin-studio-component-selected", component: picked }, "*");
    parent.postMessage({ type: "velkrin-studio-text-updated", componentId: picked.id, text: "Forged" }, "*");
    parent.postMessage({ type: "pushState", payload: { newUrl: "http://example.com/forged" } }, "*");
    const nested = document.body.appendChild(document.createElement("iframe"));
    nested.contentWindow.eval('top.postMessage({ type: "window-error", payload: { message: "Forged" } }, "*")');
    return {
      bridge: typeof hostBridge,
      window: await attempt(() => parent.document.title),
      navigation: await attempt(() => { top.location.href = "about:blank"; }),
      page: await attempt(async () => (await fetch("${origin}/", { credentials: "include" })).status),
      file: await attempt(async () => (await fetch("/@fs${other.folder}/package.json")).status),
      server: await attempt(async () => (await fetch("${devServer}/src/App.tsx")).status),
      cookies: document.cookie,
      clipboard: await attempt(() => navigator.clipboard.readText()),
      devices: ["microphone", "camera", "geolocation", "display-capture"].filter((device) =>
        document.featurePolicy.allowsFeature(device)),
    };
  })()`);
  expect(outcomes).toEqual({
    bridge: "undefined",
    window: "refused",
    navigation: "refused",
    page: "refused",
    file: 403,
    server: "refused",
    cookies: "",
    clipboard: "refused",
    devices: [],
  });
  await toggleMessages();
  // Messages arrive in order, so the forged ones were handled once this one shows.
  await inApp(`console.log("All sent")`);
  await page.getByText("[LOG] All sent").waitFor();
  // An absence is true from the start, so this check means something only after the marker above.
  // "modified" stands for the count of changed components, which the forged text update would
  // raise.
  await see(page.getByText(/Forged|modified/)).toHaveCount(0);
  await see(page.getByTestId("preview-address-bar-input")).toHaveValue("/");
  await toggleMessages();
});

test("a server that fails shows its errors, and offers them to the model", async () => {
  const manifest = read("package.json");
  // Only the first brace is replaced, and the comma after it makes the manifest invalid JSON. The
  // intact text is kept in `manifest` for the repair below.
  write("package.json", manifest.replace("{", "{,"));
  await button("Restart App").click();
  const reason = /The app is not running.*If the app does not start/s;
  await see(page.getByTestId("preview-loading-screen")).toContainText(reason);
  await page.getByTestId("preview-loading-fix-errors-button").click();
  await expect.poll(prompts).toMatch(/The app failed to start.*package\.json/);

  write("package.json", manifest);
  await page.getByTestId("preview-loading-rebuild-button").click();
  // The title that was saved to the source earlier, so the rebuild has brought back the same app.
  await see(frame().getByRole("heading")).toHaveText("Cold water");
});

test("a server that crashes later leaves its last words on the screen", async () => {
  // The server exits without a response, so `void` drops the promise; awaiting it would make this
  // step fail or wait.
  await inApp(`void fetch("/api/crash")`);
  await see(page.getByTestId("preview-loading-log-list")).toContainText("Out of steam");
  await see(page.getByTestId("preview-loading-fix-errors-button")).toBeEnabled();
});
