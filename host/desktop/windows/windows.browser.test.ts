/*
 * Runs a real browser against a small web server that plays the previewed app in an iframe of the
 * window's page. One shell, one window and one server serve the tests in turn, so the state that a
 * test leaves behind, such as the menu, listeners and policies, is what the next one starts with.
 * The tests act from two sides: through the window object, as a host does, and through Playwright,
 * as a user or a page does. What happens in other processes is polled for or awaited as an event.
 * The last tests start hosts of their own, because they kill them or their browser.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { pageOrigin } from "../server/access.ts";
import { boxPath } from "../server/paths.ts";
import { TestShell } from "../test-support/test-shell.ts";
import type { Shell, ShellWindow, WindowOpenRequest } from "../types.ts";

let studio: TestShell;
let shell: Shell;
let window: ShellWindow;
let app: Server;
/**
 * Method and path of each request to the app's server, such as "POST /kept", so that a test can
 * tell where a form has ended up.
 */
const received: string[] = [];

beforeAll(async () => {
  // This has to come before the browser starts. The tests of the date field and of number formats
  // rely on this country.
  vi.stubEnv("LC_ALL", "ka_GE.UTF-8").stubEnv("LANGUAGE", "ka:en");
  let refused = 0;
  app = createServer(({ method, url }, response) => {
    received.push(`${method} ${url}`);
    // Nobody closes the dialog here. To the page, this is what it gets after the user has refused.
    const isRefusal = url === "/refused" && refused++ === 0;
    // The first request for /refused gets a bare 401, without the header that asks for a password.
    // Later ones, and those for /password, get the header too.
    if (isRefusal) response.statusCode = 401;
    else if (url === "/password" || url === "/refused")
      response.writeHead(401, { "WWW-Authenticate": "Basic" });
    else response.setHeader("Content-Type", url === "/pdf" ? "application/pdf" : "text/html");
    // Every path gets this same body, also the PDF and the refusals. Its script tries to print
    // only inside a frame, from the app's own window and from an inner frame, and marks the paper
    // if a print begins. In a window of its own the list is empty, so popups do not print.
    response.end(`<!doctype html><title>App</title>
      <button onclick="window.open('/popup', 'name', 'width=300,sandbox=0')">Popup</button>
      <a href="/link" target="_blank">Link</a>
      <u onclick="window.open('/own')">Own</u>
      <a href="/prices">Prices</a>
      <p id="paper">Paper</p>
      <script>
        const inner = document.body.appendChild(document.createElement("iframe"));
        for (const page of top === window ? [] : [window, inner.contentWindow]) {
          page.onbeforeprint = () => paper.append(" used");
          page.print();
          page.document.execCommand("print");
        }
        inner.remove();
      </script>`);
  }).listen(0);
  // Port 0 lets the system pick a free port, which is known only once the server listens. The
  // iframe's address below needs it.
  await once(app, "listening");
  studio = await TestShell.start(`<!doctype html><title>Page</title>
    <textarea>some text</textarea>
    <div id="zone" ondragover="event.preventDefault()">Drop here</div>
    <iframe src="http://localhost:${(app.address() as AddressInfo).port}/"></iframe>`);
  ({ shell } = studio);
  window = await studio.openWindow();
});

afterAll(async () => {
  // The browser goes first, as it still holds connections to the server. close alone only refuses
  // new ones, so those that are still open are ended as well.
  await studio.stop();
  app.close();
  app.closeAllConnections();
});

/**
 * Resolves with the first argument of the next such event and then stops listening. Call it before
 * the step that causes the event, or the event may pass unseen.
 */
const next = (event: "loaded" | "process-gone" | "document-ended", page = window.page) =>
  new Promise((resolve) => {
    const end = page.on(event, (...args: unknown[]) => {
      end();
      resolve(args[0]);
    });
  });

/**
 * Tries again every 100 ms as long as the check throws or rejects, and passes on the last error
 * when the time is up.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, { interval: 100 });

const pageCount = (page: Page) => page.context().pages().length;

/** The page of a new window gets its size only a moment later. */
const expectNoTabs = (popup: Page) =>
  eventually(async () =>
    expect(await popup.evaluate("outerHeight - innerHeight")).toBeLessThan(40),
  );

test("in a date field the day comes first, as in the user's country, whose language the browser lacks", async () => {
  await studio.withPage(async (page) => {
    await page.evaluate(`document.body.prepend(
      Object.assign(document.createElement("input"), { type: "date" }))`);
    const field = page.locator("[type=date]");
    // Read with the day first, these keys are 05, 06 and 2027, the fifth of June. With the month
    // first, the value would be 2027-05-06.
    await field.pressSequentially("05062027");
    expect(await field.inputValue()).toBe("2027-06-05");
    await page.evaluate(`document.querySelector("[type=date]").remove()`);
  });
});

test("a second window takes the focus, gives it back and closes", async () => {
  const second = await studio.openWindow();
  expect(shell.windows()).toEqual([window, second]);
  await eventually(() => expect(second.isFocused()).toBe(true));
  await eventually(() => expect(window.isFocused()).toBe(false));
  window.focus();
  await eventually(() => expect(window.isFocused()).toBe(true));

  // close only sends a command and returns at once, so the state of the window is checked after
  // its "closed" event.
  const closed = new Promise<void>((resolve) => void second.on("closed", resolve));
  second.close();
  await closed;
  expect(second.isDestroyed()).toBe(true);
  expect(shell.windows()).toEqual([window]);
});

test("a maximized window comes back so from full screen", async () => {
  shell.setMenu([{ label: "View", submenu: [{ role: "togglefullscreen" }] }]);
  const height = () => studio.inPage("return outerHeight");
  window.maximize();
  // The window is 600 high when restored, so a height above 900 shows that it is maximized. Full
  // screen must then be higher still.
  await eventually(async () => expect(await height()).toBeGreaterThan(900));
  const maximized = await height();
  const press = () => studio.withPage((page) => page.keyboard.press("F11"));
  await press();
  await eventually(async () => expect(await height()).toBeGreaterThan(Number(maximized)));
  await press();
  // The exact height from before shows that the window went back to maximized and not to its
  // normal size.
  await eventually(async () => expect(await height()).toBe(maximized));
  window.restore();
});

test("a window follows its commands and keeps its smallest size", async () => {
  const size = () => studio.inPage("return [outerWidth, outerHeight]");
  window.maximize();
  await eventually(async () => expect(await size()).toEqual([1600, expect.any(Number)]));
  window.restore();
  await eventually(async () => expect(await size()).toEqual([900, 600]));
  window.minimize();
  // No waiting here: the state is noted when it is requested. The next call then asks to go from
  // minimized to maximized, which the place does by way of "normal".
  expect(window.isMinimized()).toBe(true);
  window.maximize();
  await eventually(async () => expect(await size()).toEqual([1600, expect.any(Number)]));
  window.restore();
  await eventually(async () => expect(await size()).toEqual([900, 600]));

  // Resizes the window past the window object, much as a user would. The width of 300 is too small
  // and grows back to 800, while the height of 700 is large enough and stays.
  await studio.withPage(async (page) => {
    const session = await page.context().newCDPSession(page);
    const { windowId } = await session.send("Browser.getWindowForTarget");
    const bounds = { width: 300, height: 700 };
    await session.send("Browser.setWindowBounds", { windowId, bounds });
  });
  await eventually(async () => expect(await size()).toEqual([800, 700]));
});

test("the menu of a text field acts on its text", async () => {
  const asked = new Promise((resolve) => {
    // The promise keeps what the first right click reported. The listener stays, though, and opens
    // the menu for each later right click as well.
    window.page.on("context-menu", ({ editable, selection }) => {
      resolve({ editable, selection });
      window.page.popupMenu([{ role: "selectAll" }, { type: "separator" }, { role: "delete" }]);
    });
  });
  await studio.withPage(async (page) => {
    const field = page.locator("textarea");
    const choose = async (...keys: string[]) => {
      await field.click({ button: "right" });
      // The menu lives in a world that this test cannot see either.
      await eventually(async () =>
        expect(await page.evaluate("document.querySelectorAll('[popover]').length")).toBe(1),
      );
      for (const key of keys) await page.keyboard.press(key);
    };
    await choose("ArrowDown", "Enter");
    expect(await asked).toEqual({ editable: true, selection: "" });
    // "some text" has 9 characters, so a selection that ends at 9 reaches the end of the text.
    await eventually(async () =>
      expect(await page.evaluate("document.activeElement.selectionEnd")).toBe(9),
    );
    // The separator can't be chosen, so the second ArrowDown goes from the first item straight to
    // the last. It deletes what the first round has selected, which leaves the field empty.
    await choose("ArrowDown", "ArrowDown", "Enter");
    await eventually(async () => expect(await field.inputValue()).toBe(""));
  });
});

test("a frame can't open the context menu by script, and may answer a right click itself", async () => {
  const requests: boolean[] = [];
  const end = window.page.on("context-menu", ({ editable }) => void requests.push(editable));
  await studio.withPage(async (page) => {
    const button = page.frameLocator("iframe").locator("button");
    // An event made by script must not lead to a request, and neither must the real click below,
    // which the frame answers itself.
    await button.dispatchEvent("contextmenu");
    await button.evaluate("addEventListener('contextmenu', (event) => event.preventDefault())");
    await button.click({ button: "right" });
    // This click does reach the host. As it comes last, the single entry in the list also shows
    // that the two attempts before it reported nothing.
    await page.locator("textarea").click({ button: "right" });
    await eventually(() => expect(requests).toEqual([true]));
    // The listener of the test before is still there and has opened its menu for this click too,
    // so Escape puts the menu away.
    await page.keyboard.press("Escape");
  });
  end();
});

test("keys open no windows of the browser, and those of the menu work", async () => {
  await studio.withPage(async (page) => {
    // Waits first for the old document to end and then for a load, so that no load of the old
    // document can count. It begins before the first key is pressed.
    const reloaded = next("document-ended").then(() => next("loaded"));
    await page.keyboard.press("Control+R");
    for (const keys of ["Control+N", "Control+T", "Control+U", "F1", "F12"])
      await page.keyboard.press(keys);
    shell.setMenu([{ label: "View", submenu: [{ role: "reload" }] }]);
    // Only this one reloads: the menu did not have it before. A page that is gone at once never confirms its key.
    void page.keyboard.press("Control+R").catch(() => {});
    await reloaded;
    // A window or tab opened by one of the keys above would be counted here.
    expect(pageCount(page)).toBe(1);
  });
});

test("a page may take the keys that reload it for something else", async () => {
  shell.setMenu([{ label: "View", submenu: [{ role: "reload" }] }]);
  await studio.withPage(async (page) => {
    await page.evaluate("addEventListener('keydown', (event) => event.preventDefault())");
    // A mark on the global object lives as long as its document, so it would be missing after a
    // reload.
    await page.evaluate("globalThis.isStillThere = true");
    await page.keyboard.press("Control+R");
    // By then a reload would have begun.
    await page.waitForTimeout(300);
    expect(await page.evaluate("globalThis.isStillThere")).toBe(true);
  });
});

test("the keys that reload the window reload only the previewed app that has the focus", async () => {
  shell.setMenu([{ label: "View", submenu: [{ role: "reload" }] }]);
  await studio.withPage(async (page) => {
    await page.evaluate("globalThis.isStillThere = true");
    const frame = page.frames()[1];
    for (const keys of ["F5", "Control+R"]) {
      // The added word vanishes only when the frame loads anew. The focus on the link makes the
      // keys go to the frame and not to the page around it.
      await frame?.evaluate("document.body.append('typed'); document.querySelector('a').focus()");
      // Not awaited, as above.
      void page.keyboard.press(keys).catch(() => {});
      await eventually(async () => expect(await frame?.textContent("body")).not.toMatch(/typed/));
    }
    // The mark from the start is still there, so the page around the frame was not reloaded by
    // either key.
    expect(await page.evaluate("globalThis.isStillThere")).toBe(true);
  });
});

test("previewed apps open the windows that the host allows, without tabs", async () => {
  const requests: WindowOpenRequest[] = [];
  // Only windows without features are allowed: the button asks for a width and is refused, while
  // the link asks for nothing and opens. Both requests are recorded, in this order.
  window.page.windowOpenPolicy((request) => {
    requests.push(request);
    return request.features === "";
  });
  const origin = `http://localhost:${(app.address() as AddressInfo).port}`;
  const referrer = `${origin}/`;
  await studio.withPage(async (page) => {
    const frame = page.frameLocator("iframe");
    await frame.getByText("Popup").click();
    await eventually(() => expect(requests).toHaveLength(1));
    await frame.getByText("Link").click();
    // By its address: the refused window may show up late, and is gone at once.
    const popup = await vi.waitUntil(() =>
      page
        .context()
        .pages()
        .find((one) => one.url().endsWith("/link")),
    );
    expect(requests).toEqual([
      { url: `${origin}/popup`, frameName: "name", features: "width=300,sandbox=0", referrer },
      { url: `${origin}/link`, frameName: "_blank", features: "", referrer },
    ]);
    await expectNoTabs(popup);
    // Whatever the page calls itself.
    const site = new URL(origin).host;
    await eventually(async () => expect(await popup.title()).toBe(`${site} – App`));
    // A page may take on any name, but the site stays in front of it. The observer corrects the
    // title before the next evaluation reads it, so no polling is needed.
    await popup.evaluate(`document.title = "Morvint Studio"`);
    expect(await popup.title()).toBe(`${site} – Morvint Studio`);
    // The event runs its listeners before dispatchEvent returns, so the title read after the comma
    // is the one meant for paper, without the site.
    expect(await popup.evaluate(`dispatchEvent(new Event("beforeprint")), document.title`)).toBe(
      "Morvint Studio",
    );
    await popup.close();
    // Its opener may write into this one, so the browser keeps what it had for the empty window.
    await frame.getByText("Own").click();
    const own = await vi.waitUntil(() =>
      page
        .context()
        .pages()
        .find((one) => one.url().endsWith("/own")),
    );
    await eventually(async () => expect(await own.title()).toBe(`${site} – App`));
    await own.close();
    await eventually(() => expect(pageCount(page)).toBe(1));
  });
});

test("a previewed app can't cover the window with the browser's print dialog", async () => {
  await studio.withPage(async (page) => {
    // A print that had got through would have fired beforeprint, and the text would read "Paper
    // used".
    expect(await page.frameLocator("iframe").locator("#paper").textContent()).toBe("Paper");
  });
});

test("a previewed app can't lock the window with one message after the other", async () => {
  await studio.withPage(async (page) => {
    // Accepting makes confirm return true, so the page can count which of its questions were
    // really shown.
    page.on("dialog", (dialog) => void dialog.accept());
    const frame = page.frameLocator("iframe").locator("body");
    // Nobody clicks, and the answers come at once, however busy the machine is.
    const ask = `performance.now = () => 0;
      Object.defineProperty(navigator, "userActivation", { value: { isActive: false } });
      Array.from({ length: 12 }, () => confirm("Again?")).lastIndexOf(true)`;
    // Indexes start at 0, so the tenth of the 12 questions is the last one to be accepted. The two
    // after it do not return true.
    expect(await frame.evaluate(ask)).toBe(9);
  });
});

test("a previewed app can't fill the browser's memory with what it logs in a loop", async () => {
  await studio.withPage(async (page) => {
    let lines = 0;
    page.on("console", () => lines++);
    // Lines arrive in order, so once this one is here, all that got through before it have been
    // counted. It is logged after the clock has jumped ahead, which also shows that a page may log
    // again later.
    const end = page.waitForEvent("console", (line) => line.text() === "end");
    // All within one second, however busy the machine is.
    await page.frameLocator("iframe").locator("body").evaluate(`performance.now = () => 0;
      for (let line = 0; line < 10_000; line++) console.log(line), console.count();
      performance.now = () => 1e6;
      console.log("end");
      delete performance.now;`);
    await end;
    // The loop logs two lines in each of its 10,000 rounds, 20,000 in all, so most of them have to
    // be held back.
    expect(lines).toBeLessThan(5_000);
  });
});

test("a PDF runs no scripts, which could lock the window and send on what it holds", async () => {
  await studio.withPage(async (page) => {
    await page.frameLocator("iframe").locator("body").evaluate(`{
      const frame = document.createElement("iframe");
      frame.src = "/pdf";
      document.body.append(frame);
    }`);
    // The browser shows a PDF in a frame of its own reader, with an address of this scheme. Until
    // that frame exists the result is undefined, and the check below tries again. The body is no
    // real PDF, but the content type is enough to bring up the reader.
    const findReader = () =>
      page.frames().find((frame) => frame.url().startsWith("chrome-extension:"));
    await eventually(async () =>
      expect(await findReader()?.evaluate("viewer.browserApi.getStreamInfo().javascript")).toBe(
        "block",
      ),
    );
  });
});

test("after a refusal, a previewed app can't cover the window with questions for a password", async () => {
  await studio.withPage(async (page) => {
    const frame = page.frameLocator("iframe").locator("body");
    const load = (path: string) =>
      frame.evaluate(`fetch("http://127.0.0.1:" + location.port + "${path}", {
        mode: "no-cors", credentials: "include", signal: AbortSignal.timeout(1000),
      }).then(({ type }) => type, () => "nothing")`);
    // Not awaited yet: this request asks for a password and has to be pending when the refusal
    // below comes in.
    const waiting = frame.evaluate(`fetch("http://127.0.0.1:" + location.port + "/password", {
      mode: "no-cors", credentials: "include",
    }).catch(() => {})`);
    await frame.evaluate(`{
      const script = document.createElement("script");
      script.src = "http://127.0.0.1:" + location.port + "/refused";
      document.body.append(script);
    }`);
    // It must not have to wait until the user has closed a dialog for it, too.
    await waiting;
    // With the refusal known, the same address is answered without a question: the 401 itself
    // reaches the app.
    await eventually(async () => expect(await load("/password")).toBe("opaque"));
  });
});

test("what another site sends back to an app goes where the host says", async () => {
  const origin = `http://localhost:${(app.address() as AddressInfo).port}`;
  // Only the address that ends in /back is sent elsewhere. The referrer goes into the new address,
  // so that the server's record shows what the host was told.
  window.page.redirectFrames(({ url, referrer }) =>
    url.endsWith("/back") ? `${origin}/kept?${referrer}` : null,
  );
  await studio.withPage(async (page) => {
    await page
      .frameLocator("iframe")
      .locator("body")
      .evaluate((element) => {
        const { location } = element.ownerDocument;
        const form = element.appendChild(element.ownerDocument.createElement("form"));
        form.method = "post";
        form.action = `http://127.0.0.1:${location.port}/back`;
        form.submit();
      });
    // The redirected request is still a POST, and its referrer is the app's origin with a slash.
    await eventually(() => expect(received).toContain(`POST /kept?${origin}/`));
  });
});

test("an app loads again after an endless loop, also while it has another window open", async () => {
  window.page.windowOpenPolicy(() => true);
  await studio.withPage(async (page) => {
    // Listens before the click, since the window may open before the click has returned.
    const opened = page.context().waitForEvent("page");
    await page.frameLocator("iframe").getByText("Popup").click();
    const popup = await opened;
    // The timer lets this call return before the loop begins. A loop run directly would never give
    // an answer to wait for.
    await page.frames()[1]?.evaluate("void setTimeout(() => { for (;;); })");
    // Takes the stuck frame out and keeps a copy with the same address. The popup stays open
    // meanwhile, so the app has not gone altogether when its frame has.
    await page.evaluate(`{
      const former = document.querySelector("iframe");
      globalThis.next = former.cloneNode();
      former.remove();
    }`);
    // This comes before the new frame is added, because the loop would keep the same app from
    // loading there.
    await window.page.interruptStuckFrames();
    await page.evaluate("document.body.append(next)");
    await page.frameLocator("iframe").getByText("Popup").waitFor();
    await popup.close();
  });
});

// The link has no target, so a plain click would load it in the frame itself. These two kinds of
// click ask for a window instead.
test.each([{ modifiers: ["Control" as const] }, { button: "middle" as const }])(
  "a click with %j on a previewed app's link opens a window without tabs",
  async (click) => {
    window.page.windowOpenPolicy(() => true);
    await studio.withPage(async (page) => {
      const opened = page.context().waitForEvent("page");
      await page.frameLocator("iframe").getByText("Prices").click(click);
      const popup = await opened;
      await popup.waitForURL("**/prices");
      await expectNoTabs(popup);
      await popup.close();
    });
  },
);

test("the page learns how the user's country writes numbers, of which the browser knows nothing", async () => {
  const shown = await studio.inPage(`
    const { locale, number } = hostBridge.localeFacts;
    return [locale, number.at(-2).value, (1.5).toLocaleString("ka-GE")];`);
  // The last two parts of the number are the decimal sign and the fraction, so at(-2) gives the
  // comma of this country. The browser's own formatting falls back to a point.
  expect(shown).toEqual(["ka-GE", ",", "1.5"]);
});

test("the page learns where dropped files are", async () => {
  const file = join(studio.options.pageDir, "index.html");
  await studio.withPage(async (page) => {
    // Not awaited here, since it resolves only on the drop: the handler has to stand before the
    // drag begins. The file made by script exists on no disk, so its path is expected to be empty.
    const paths = page.evaluate(`new Promise((resolve) => {
      const { getPathForFile } = hostBridge.filePaths;
      zone.ondrop = ({ dataTransfer: { files } }) =>
        resolve([...files, new File(["x"], "made-here.txt")].map(getPathForFile));
    })`);
    const box = await page.locator("#zone").boundingBox();
    const session = await page.context().newCDPSession(page);
    // A drop needs the two steps before it, and the page has to accept dragOver, which the zone
    // does by preventing the default. The 5 pixels put the pointer inside the zone.
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await session.send("Input.dispatchDragEvent", {
        type,
        x: (box?.x ?? 0) + 5,
        y: (box?.y ?? 0) + 5,
        data: { items: [], files: [file], dragOperationsMask: 1 },
      });
    expect(await paths).toEqual([file, ""]);
  });
});

test("a picture of the page lands on the clipboard", async () => {
  expect(await window.page.copyPicture()).toBe(true);
  const kind = await studio.inPage("return (await navigator.clipboard.read())[0].types");
  expect(kind).toEqual(["image/png"]);
});

test("a message box answers the button", async () => {
  // The promise stays open until a button is clicked, so it is awaited only at the end. It gives
  // the index of the button: 0 for Yes, 1 for No.
  const answer = shell.dialogs.message(window, { message: "Sure?", buttons: ["Yes", "No"] });
  const box = pageOrigin + boxPath;
  await eventually(() => studio.withPage((page) => page.waitForSelector("button"), box));
  // The box closes under the click.
  await studio.withPage((page) => page.getByText("No").click(), box).catch(() => {});
  expect(await answer).toBe(1);
});

test("no app can lock the window with links to other programs without end", async () => {
  await studio.withPage(async (page) => {
    const ended = page.waitForEvent("crash");
    const script = "setInterval(() => (location.href = 'mailto:a@example.org'), 100)";
    await page.frameLocator("iframe").locator("body").evaluate(script);
    await ended;
  });
  // The title can still be read, so the page around the app has survived the end of the app.
  expect(await studio.inPage("return document.title")).toBe("Page");
});

test("a crashed page says so and loads again, whatever address it had", async () => {
  const gone = next("process-gone");
  await studio.withPage(async (page) => {
    // Gives the page an address that it never loaded from. The reload below has to bring the page
    // back all the same.
    await page.evaluate(`history.pushState({}, "", "/settings")`);
    const session = await page.context().newCDPSession(page);
    // Not awaited, because the process that should answer dies of this command.
    session.send("Page.crash").catch(() => {});
    expect(await gone).toMatchObject({ reason: "crashed" });
  });
  expect(window.page.isCrashed()).toBe(true);
  const loaded = next("loaded");
  window.page.reload();
  await loaded;
  expect(window.page.isCrashed()).toBe(false);
});

test("the windows come back when the browser is killed, with what their pages have stored", async () => {
  await studio.inPage("localStorage.entry = 'Anna'");
  // The browser writes stored entries to disk with a delay, and SIGKILL leaves it no chance to
  // catch up. Without this pause the entry might be lost.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  const { pid } = (await shell.processes()).find(({ type }) => type === "browser") ?? {};
  // Both waits begin before the kill, as the new page may load soon after the old one has gone.
  const gone = next("process-gone");
  const loaded = next("loaded");
  process.kill(pid ?? 0, "SIGKILL");
  expect(await gone).toMatchObject({ reason: "killed" });
  await loaded;
  expect(await studio.inPage("return document.title")).toBe("Page");
  expect(await studio.inPage("return localStorage.entry")).toBe("Anna");
  // It is the same window object as before: only the browser beneath it was replaced.
  expect(shell.windows()).toEqual([window]);
});

/** A host in a process of its own, with one window. */
async function startHost(userData: string) {
  // Its own data folder keeps this browser apart from the one that is already running. The options
  // travel as JSON inside the script, without exit.
  const { exit: _, ...options } = { ...studio.options, userData };
  const script = `
    const { startShell } = await import(${JSON.stringify(import.meta.resolve("../shell.ts"))});
    const shell = await startShell(${JSON.stringify(options)});
    const window = await shell.createWindow({ width: 900, height: 600, minWidth: 1, minHeight: 1 });
    await window.page.load();
    console.log("ready")`;
  const host = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The first output counts as the sign that the window has loaded, since the script prints
  // "ready" only after that.
  await once(host.stdout, "data");
  return host;
}

test("a killed host leaves no browser behind", async () => {
  const userData = `${studio.options.userData}-2`;
  const host = await startHost(userData);
  // Shows that the search does find the browser while it runs; otherwise the empty list below
  // would prove nothing.
  expect(processesOf(userData)).not.toEqual([]);
  host.kill("SIGKILL");
  await eventually(() => expect(processesOf(userData)).toEqual([]));
});

test("the application quits with a browser that the user has quit", async () => {
  const userData = `${studio.options.userData}-3`;
  const host = await startHost(userData);
  const exited = once(host, "exit");
  // The browser's helpers have most of its flags, and may come first.
  const [browser] = processesOf(userData, (commandLine) => !commandLine.includes("--type="));
  process.kill(Number(browser), "SIGTERM");
  // Code 0 and no signal: the host ended by itself and in good order after its browser was told to
  // stop.
  expect(await exited).toEqual([0, null]);
});

/**
 * Finds processes by the data folder in their command line, which works only where /proc exists,
 * as on Linux. The part after the folder's name keeps one test's folder from matching another's:
 * "data/browser" is not found in "data-2/browser".
 */
function processesOf(userData: string, isWanted = (_commandLine: string) => true): string[] {
  return readdirSync("/proc").filter((pid) => {
    try {
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, "utf8");
      return commandLine.includes(`${userData}/browser`) && isWanted(commandLine);
    } catch {
      // Not every entry of /proc is a process, and a process may end between the listing and the
      // reading. Both make the read fail and are left out.
      return false;
    }
  });
}
