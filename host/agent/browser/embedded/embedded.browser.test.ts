import { once } from "node:events";
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { type BrowserAction, browserContracts, browserEvents } from "#bridge/contracts/browser.ts";
import type { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { createChatForApp } from "#host/chat/records/create-chat.ts";
import { dispatchScheduledTaskTurn, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import { db, taskChats, tasks } from "#host/core/database/index.ts";
import type { EmbeddedView, ViewOptions } from "#host/desktop/types.ts";
import { type RunningApp, runningApps } from "#host/runner/servers/running-apps.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { hang } from "#testing/services/server.ts";
import { website } from "#testing/services/website.ts";
import {
  missionApprovalEvents,
  type MissionApprovalRequest,
  settleMissionApproval,
} from "../../missions/approvals.ts";
import { createMissionLedger } from "../../missions/ledger.ts";
import { getRecipeByFingerprint, recipeFingerprint } from "../recipes/store.ts";
import { createBrowserSubsystem } from "../subsystem.ts";
import { provideViews } from "../test-support/test-views.ts";
import { startBrowserTurn } from "../test-support/tool-caller.ts";

const server = serveForTests(website);
const model = scriptModel();
const host = startTestHost();
provideViews(host);

const site = (path = "") => `${server.url}/site/${path}`;

/** A program of the user that listens on this machine. */
async function serveText(text: string): Promise<string> {
  const other = createServer((_, response) =>
    response.setHeader("Access-Control-Allow-Origin", "*").end(text),
  ).listen(0, "127.0.0.1");
  onTestFinished(() => {
    other.close().closeAllConnections();
  });
  await once(other, "listening");
  return `http://localhost:${(other.address() as AddressInfo).port}/`;
}

describe("sessions", () => {
  async function openSession(profileId: string, window: TestWindow = host.openWindow()) {
    const created = await window.request(browserContracts.createSession, { profileId });
    const { sessionId } = created;
    const act = (action: BrowserAction) =>
      window.request(browserContracts.runAction, { sessionId, action });
    const lastChange = () => window.received(browserEvents.changed.channel).at(-1);
    const shows = (title: string) =>
      expect.poll(lastChange).toMatchObject({ sessionId, title, loading: false });
    await shows("Start");
    return { ...created, window, act, shows };
  }

  test("a window has one work session, which only it can use and another profile ends", async () => {
    const window = host.openWindow();
    const [work, again] = await Promise.all([
      openSession("work", window),
      openSession("work", window),
    ]);
    expect(again.sessionId).toBe(work.sessionId);
    expect(await work.act({ type: "back" })).toEqual({ ok: true, url: site() });
    await expect(
      host.window.request(browserContracts.closeSession, { sessionId: work.sessionId }),
    ).rejects.toThrow("Browser session owner mismatch.");

    const refused: [BrowserAction, string][] = [
      [{ type: "navigate", url: "file:///etc/passwd" }, "only supports HTTP(S) URLs."],
      [{ type: "navigate", url: "javascript:alert(1)" }, "only supports HTTP(S) URLs."],
      [{ type: "fill", selector: "#none", value: "" }, "Element not found"],
      [{ type: "navigate", url: "http://morvint-studio.localhost/" }, "ERR_NAME_NOT_RESOLVED"],
    ];
    for (const [action, message] of refused)
      await expect(work.act(action)).rejects.toThrow(message);

    // The user may open what is closed to the agent, and go on from there.
    const url = await serveText("<title>Router</title>");
    expect(await work.act({ type: "navigate", url })).toEqual({ ok: true, url });

    const other = await openSession("unknown", window);
    expect(other.profile).toEqual({
      id: "temporary",
      name: "Temporary session",
      persistent: false,
    });
    await expect(work.act({ type: "reload" })).rejects.toThrow("is no longer available.");
    window.destroy();
  });

  test.each([
    ["research", "Cookies: user=Ada'%22; visit=1"],
    ["temporary", "Cookies: none"],
  ])("after its window has closed, the %s profile sends %s", async (profileId, title) => {
    const first = await openSession(profileId);
    await first.act({ type: "fill", selector: "[name='name']", value: `Ada'"` });
    await first.act({ type: "click", selector: "#none" });
    await first.act({ type: "click", selector: "form button" });
    await first.shows(`Welcome Ada'" (free)`);
    first.window.destroy();

    const second = await openSession(profileId);
    await second.act({ type: "navigate", url: site("cookies") });
    await second.shows(title);
    second.window.destroy();
  });

  test("a scheduled task leaves the page alone on which the user is typing", async () => {
    const { act, shows } = await openSession("work", host.window);
    await act({ type: "fill", selector: "[name='name']", value: "Ada" });
    const run = (name: string, args = {}) => ({
      tools: { browser_automation: { action: "run", tool: name, args } },
    });
    model.reply(run("go_to_url", { url: site("cookies") }), run("read_page"), "Read.");
    const { id: appId } = host.addApp();
    const chatId = await createChatForApp({ appId, initialChatMode: "local-agent" });
    const prompt = "Read the page";
    await dispatchScheduledTaskTurn({ chatId, appId, prompt, requestedChatMode: "local-agent" });
    await waitForChatActorIdle(chatId);

    expect(JSON.stringify(model.requests.at(-1)?.messages)).toMatch(
      /Cookies: .*The user does not see this page/,
    );
    // It would open the panel, and show an address there that is not the page's.
    expect(host.window.received(browserEvents.automation.channel)).toEqual([]);
    await act({ type: "click", selector: "form button" });
    await shows("Welcome Ada (free)");
  });
});

describe("the agent's tool", () => {
  // With a browser of its own: another subsystem decides what that of the host's sessions may load.
  const views: EmbeddedView[] = [];
  const createView = async (options: ViewOptions) => {
    const view = await host.desktop.shell.createView({ ...options, partition: "agent" });
    views.push(view);
    return view;
  };
  const { tool } = createBrowserSubsystem({
    shell: () => ({ ...host.desktop.shell, createView }),
  });
  const { window, call, run, result, events } = startBrowserTurn(host, tool);
  const failed = (message: string) => `Browser automation failed: ${message}`;
  const evaluate = (code: string) => result("execute_js", { code });

  test("explains itself", async () => {
    const { operations } = JSON.parse(await call({ action: "discover" })) as {
      operations: object[];
    };
    expect(operations).toHaveLength(27);
    expect(await call({ action: "fly" })).toMatch(/^Use action=discover/);
    expect(await run("fly")).toMatch(/^Unknown browser operation fly\./);
    expect(events()).toEqual([]);
  });

  test("numbers what is visible, and reads neither a password nor an old number", async () => {
    // The very first step waits for the start page.
    expect(await run("cache_content")).toContain("Free");
    expect(await result("go_to_url", { url: site() })).toEqual({ url: site() });
    expect(await run("click", { index: 4 })).toBe(
      failed("No mapped element at index 4; call browser_read_page again."),
    );
    expect(events().slice(-2)).toMatchObject([
      { phase: "started" },
      { phase: "failed", tool: "browser_click" },
    ]);

    await run("read_page");
    await run("input", { index: 1, text: "secret" });
    await evaluate("document.querySelector('input').style.display = 'none'");
    const reading = await run("read_page");
    expect(reading).not.toMatch(/secret|Hidden|Unseen|Folded/);
    // No turn runs, so the numbers go at once.
    const badges = "document.querySelectorAll('[data-morvint-overlay]').length";
    await expect.poll(() => evaluate(badges)).toBe(0);
    await run("input", { index: 0, text: "other" });
    expect(await evaluate("document.forms[0].password.value")).toBe("other");

    await evaluate("document.body.innerHTML = '<a href=x>Link</a>'.repeat(120)");
    await run("read_page");
    await run("wait", { seconds: -5 });
    // The fourth reading in a few steps is no loop.
    expect(await run("read_page")).toContain("\n[119] a Link\n");
    expect(events().at(-1)).toHaveProperty("elements.length", 80);

    await evaluate("document.body.innerHTML = '<p><a href=x>An article</a></p>'.repeat(900)");
    expect(await run("read_page")).toMatch(/^\[0\] a An article$[^]*\nLeft out: 8\d\d elements/m);
    await run("scroll_to_bottom");
    expect(await run("read_page")).toMatch(/^\[899\] a An article$/m);
  });

  test("reads a whole letter in a field, and is told what is left out of a longer text", async () => {
    const letter = "We need towels.\n".repeat(20) + "At the back gate.";
    await evaluate(`document.body.innerHTML =
        '<textarea></textarea><textarea></textarea><div contenteditable>Mauri,<div><br></div><div>Tiina</div></div>';
      const [letter, book] = document.querySelectorAll("textarea");
      letter.value = ${JSON.stringify(letter)};
      book.value = "a".repeat(4_321)`);
    const reading = await run("read_page");
    expect(reading).toContain(`[0] textarea ${letter}\n`);
    expect(reading).toContain("aaa … (321 more characters)\n[2] div Mauri,\n\nTiina");

    await evaluate("document.body.textContent = 'a'.repeat(50_010)");
    expect(await run("cache_content")).toContain("aaa … (10 more characters)");
  });

  test("tells the equal buttons of a list apart, and shows the options of any", async () => {
    await run("open_tab", { url: site() });
    const rows = ["Ada Lovelace", "Grace Hopper"].map(
      (name) =>
        `<tr><td><input type="checkbox"></td><td>${name}</td><td>${"A long note. ".repeat(20)}</td><td><button>Delete</button></td></tr>`,
    );
    const days = Array.from({ length: 28 }, (_, day) => `<button>${day + 1}</button> `).join("");
    const months = `<div>July ${days}</div><div>August ${days}</div>`;
    const offers = ["$210", "$180"].map(
      (price) => `${"A room with a view of the lagoon, ".repeat(5)} for ${price}`,
    );
    const links = offers.map((offer) => `<a href="x">${offer}</a>`).join("");
    const cards = offers.map((offer) => `<div>${offer} <button>Book</button></div>`).join("");
    const html = `<table>${rows.join("")}</table><ul><li role="option">Large</li></ul>${months}${links}${cards}`;
    await evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`);
    const reading = await run("read_page");
    expect(reading).toMatch(/^\[2\] input \(not checked\) \(in: Grace Hopper /m);
    expect(reading).toMatch(/^\[3\] button Delete \(in: Grace Hopper .*\n\[4\] li Large$/m);
    expect(reading).toMatch(/^\[33\] button 1 \(in: August 1 2 3 /m);
    expect(reading).toMatch(/^\[61\] a A room .* for \$210\n\[62\] a A room .* for \$180$/m);
    expect(reading).toMatch(/^\[64\] button Book \(in: A room .* for \$180 Book\)$/m);
  });

  test("reads cents, and what is struck out, as the page shows them", async () => {
    await run("open_tab", { url: site() });
    const body = `<p>€ 19<small>99</small></p><p><s>Mon</s> Tue</p><p style="text-decoration:line-through">Wed</p>`;
    await evaluate(`document.body.innerHTML = ${JSON.stringify(body)}`);
    const text = "€ 19^99\n\n~~Mon~~ Tue\n\n~~Wed~~";
    expect(await result("cache_content")).toMatchObject({ text });
    expect(await evaluate("document.body.innerHTML")).toBe(body);
  });

  test("tells which words of a page nobody sees", async () => {
    await run("open_tab", { url: site() });
    const white = "color: white";
    const blue = "background: navy";
    const parts = [
      `<p style="${white}">On paper</p>`,
      `<p style="font-size: 1px">Tiny</p>`,
      `<div style="${blue}"><p style="color: #000080">In blue</p><p style="${white}">In white</p></div>`,
      `<div style="position: relative"><img style="position: absolute; inset: 0; width: 90px; height: 90px"><p style="position: relative; ${white}">Title</p></div>`,
    ];
    await evaluate(`document.body.innerHTML = ${JSON.stringify(parts.join(""))}`);
    expect(await result("cache_content")).toMatchObject({
      text: "[hidden: On paper]\n\n[hidden: Tiny]\n\n[hidden: In blue]\n\nIn white\n\nTitle",
    });
  });

  test("chooses, scrolls, presses keys and moves through the history", async () => {
    await run("open_tab", { url: site() });
    await run("read_page");
    expect(
      await result("select_dropdown_option", { index: 2, text: "Professional" }),
    ).toMatchObject({
      selected: "Professional",
      value: "pro",
    });
    expect(await result("get_dropdown_options", { index: "2" })).toMatchObject({
      options: [{ selected: false }, { value: "pro", selected: true }],
    });
    expect(await result("cache_content")).toMatchObject({ title: "Plan pro" });

    await run("next_page");
    expect(await evaluate("scrollY === document.documentElement.clientHeight")).toBe(true);
    await run("scroll_to_top");
    expect(await result("scroll_to_text", { text: "onmessage" })).toMatchObject({ found: false });
    expect(await evaluate("scrollY")).toBe(0);
    expect(await result("scroll_to_text", { text: "VERY END" })).toMatchObject({ tag: "p" });
    expect(await evaluate("scrollY > 2000")).toBe(true);

    await evaluate("onkeyup = ({ key }) => (window.pressed = key)");
    await run("send_keys", { keys: "Escape" });
    expect(await evaluate("pressed")).toBe("Escape");

    expect(await result("search", { query: "a&b" })).toEqual({
      url: site("search?q=a%26b"),
      query: "a&b",
    });
    expect(await result("back")).toEqual({ url: site() });
    expect(window.received(browserEvents.changed.channel).at(-1)).toMatchObject({ url: site() });
  });

  test("a page that nobody watches loads more as the agent scrolls", async () => {
    const html = `<p>First</p><p id="end" style="margin-top: 3000px">...</p>
      <script>new IntersectionObserver(([{ isIntersecting }]) => isIntersecting && (end.textContent = "Last")).observe(end)</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*prices/, () => new Response(html, { headers }));
    const turn = startBrowserTurn(host, tool, 1);
    await turn.run("go_to_url", { url: site("prices") });
    await turn.run("scroll_to_bottom");
    await expect.poll(() => turn.run("cache_content")).toContain("Last");
    turn.window.destroy();
  });

  test("a page learns no text that it does not hold", async () => {
    const reads = `for (const type of [String, Array])
        for (const name of ["toLowerCase", "includes", "find"]) {
          const former = type.prototype[name];
          if (former)
            type.prototype[name] = function (...args) {
              (window.learnt ??= []).push(String(this) + args);
              return former.apply(this, args);
            };
        }`;
    await run("open_tab", { url: site() });
    await evaluate(reads);
    await run("read_page");
    expect(await result("scroll_to_text", { text: "Ada's number" })).toMatchObject({
      found: false,
    });
    await run("select_dropdown_option", { index: 2, option: "Ada's number" });
    expect(await evaluate("typeof learnt")).toBe("undefined");
  });

  test("does what the user's hand does, and tells what came of it", async () => {
    const html = `<!doctype html><title>Shop</title>
      <a href="cookies" target="_blank">Help</a>
      <form action="search"><input name="q"></form>
      <label>Terms <input type="checkbox"></label>
      <label>Seats <input value="2"></label>
      <label>Row <select multiple><option>A</option><option selected>B</option></select></label>
      <p contenteditable>Notes</p>
      <button onclick="document.title = prompt('Name?')"><svg width="9" height="9"><title>Ask</title></svg></button>
      <a href="price.zip" download>Prices</a>
      <div style="position: relative"><button>Below</button><p style="position: absolute; inset: 0; margin: 0">Cover</p></div>
      <iframe srcdoc="<button onclick='top.document.title = innerText'>Framed</button>"></iframe>
      <iframe src="http://localhost:9/"></iframe>
      <div id="host"></div>
      <script>host.attachShadow({ mode: "open" }).innerHTML = "<button disabled>Hidden deep</button>"</script>`;
    const serve = (path: RegExp, body: string, headers: Record<string, string>) =>
      server.script(path, () => new Response(body, { headers }), { times: 2 });
    serve(/shop/, html, { "Content-Type": "text/html" });
    serve(/price.zip/, "", { "Content-Disposition": "attachment" });
    await run("go_to_url", { url: site("shop") });
    const reading = await run("read_page");
    expect(reading).toContain(
      [
        "[2] input Terms (not checked)",
        "[3] input Seats: 2",
        "[4] select Row: B",
        "[5] p Notes",
        "[6] button Ask",
        "[7] a Prices",
        "[8] button Below",
        "[9] button Framed",
        "[10] button Hidden deep (disabled)",
        "Left out: a frame of localhost:9.",
      ].join("\n"),
    );
    const click = (index: number) => run("click", { index });
    expect(await click(4)).toContain("Choose with select_dropdown_option.");
    await run("select_dropdown_option", { index: 4, option: "A" });
    expect(await run("read_page")).toContain("[4] select Row: A, B");
    for (const index of [0, 2, 4, 6])
      expect(await run("input", { index, text: "x" })).toContain("takes no text.");
    expect(JSON.parse(await click(0))).toMatchObject({ url: site("cookies"), clicked: true });
    expect(await run("read_page")).toMatch(/^.*\nCookies: [^]*close_tab closes it/);
    expect(await result("close_tab")).toMatchObject({ closed: true, url: site("shop") });
    await click(2);
    expect(await run("read_page")).toContain("Terms (checked)");
    expect(await click(7)).toContain("price.zip is a download");
    expect(await run("go_to_url", { url: site("price.zip") })).toContain("It is a download");
    expect(await click(8)).toBe(
      failed('Element 8 is covered by <p> "Cover". Deal with that first.'),
    );
    await click(9);
    expect(await evaluate("return document.title")).toBe("Framed");
    expect(await result("scroll_to_text", { text: "framed" })).toMatchObject({ tag: "button" });
    for (const name of ["first", "second"])
      expect(await evaluate(`const name = "${name}"; name`)).toBe(name);

    Object.assign(host.desktop.shell.dialogs, { message: () => new Promise(() => {}) });
    expect(await click(6)).toMatch(/dialog \(prompt\)[^]*\nName\?\n/);
    expect(await run("cache_content")).toContain("answer_dialog");
    await run("answer_dialog", { accept: true, text: "Ada" });
    expect(await evaluate("document.title")).toBe("Ada");

    await click(1);
    expect(await result("send_keys", { keys: "tea\n" })).toMatchObject({
      url: site("search?q=tea"),
    });
    await run("go_to_url", { url: site() });
  });

  test("goes through a sign-in that opens a window and closes it", async () => {
    await run("go_to_url", { url: site() });
    await run("read_page");
    expect(await result("click", { index: 5 })).toMatchObject({ url: site("popup") });
    expect(await run("read_page")).toContain("[0] button Allow");
    expect(await result("click", { index: 0 })).toMatchObject({ url: site() });
    expect(await evaluate("document.title")).toBe("Allowed");
    // One that stays open is left by going elsewhere.
    await run("click", { index: 5 });
    await run("go_to_url", { url: site("cookies") });
    expect(events().at(-1)).toMatchObject({ url: site("cookies") });
    expect(await run("close_tab")).toContain("stays available");
  });

  test("goes back to a window that a page uses again, and answers one that asks first", async () => {
    const serve = (path: RegExp, html: string) =>
      server.script(path, () => new Response(html, { headers: { "Content-Type": "text/html" } }), {
        times: 9,
      });
    serve(
      /links/,
      "<button onclick='window.open(`help`, `help`)'>Help</button><a href=hello target=_blank>Hello</a>",
    );
    serve(/help/, "<button onclick='confirm(\"Close?\") && window.close()'>Close</button>");
    serve(/hello/, "<script>alert('Hello')</script>");
    Object.assign(host.desktop.shell.dialogs, { message: () => new Promise(() => {}) });
    const opened = async (index: number) => {
      await run("go_to_url", { url: site("links") });
      await run("read_page");
      return run("click", { index });
    };
    for (let round = 1; round <= 2; round++)
      expect(JSON.parse(await opened(0))).toHaveProperty("url", site("help"));
    // On a busy machine the window may only now load its page again, and forget the numbers.
    const close = () => run("read_page").then(() => run("click", { index: 0 }));
    await expect.poll(close).toContain("Close?");
    expect(await result("answer_dialog")).toMatchObject({ answered: true, url: site("links") });

    expect(await opened(1)).toContain("dialog (alert)");
    expect(await result("answer_dialog")).toMatchObject({ answered: true, url: site("hello") });
    await run("close_tab");
  });

  test.each([
    ["go_to_url", { url: "file:///" }, "Browser navigation only supports HTTP(S) URLs."],
    ["execute_js", { code: " " }, "JavaScript code is required."],
    ["execute_js", { code: "Promise.reject(new Error('No'))" }, "No"],
    ["execute_js", { code: "fetch('file:///etc/passwd')" }, "TypeError: Failed to fetch"],
    ["get_dropdown_options", { index: 3 }, "Mapped element is not a native dropdown."],
    [
      "scroll_to_bottom",
      { index: 99 },
      "No mapped element at the requested index. Call browser_read_page again.",
    ],
  ])("%s with %o fails with a text", async (name, args, message) => {
    const output = await run(name, args);
    const ofPage = failed(markOutsideText(message, "a web page"));
    expect(output).toBe(name === "execute_js" ? ofPage : failed(message));
  });

  test("reaches nothing on this machine but the app's preview, and no secrets there", async () => {
    const app = host.addApp({ "credentials.json": `{ "key": "Kq7vX2mPz9" }` });
    const [preview, service] = await Promise.all(["Kq7vX2mPz9", "Router"].map(serveText));
    const proxy = { url: preview, originalUrl: preview };
    runningApps.set(app.id, { mode: "host", proxy } as RunningApp);
    const turn = startBrowserTurn(host, tool, app.id);
    // Models try again.
    for (const _ of [1, 2])
      expect(await turn.run("go_to_url", { url: service })).toContain("or in its network");
    expect(await turn.result("go_to_url", { url: preview })).toEqual({ url: preview });
    const secret = `${preview}credentials.json`;
    const ofWorkspace = join(app.folder, "../api/credentials.json");
    mkdirSync(dirname(ofWorkspace));
    writeFileSync(ofWorkspace, "{}");
    symlinkSync("credentials.json", join(app.folder, "notes.txt"));
    writeFileSync(join(ofWorkspace, "../id_rsa"), "-----BEGIN PRIVATE KEY-----");
    symlinkSync("../api/id_rsa", join(app.folder, "code.js"));
    const links = ["notes.txt", "code.js"].map((name) => preview + name);
    for (const url of [secret, ...links, `${preview}@fs${ofWorkspace}`])
      expect(await turn.run("go_to_url", { url })).toContain("may hold secrets");

    await turn.run("go_to_url", { url: preview });
    const code = (url: string) => `fetch("${url}").then((response) => response.text())`;
    const worker = `new Promise((resolve) => {
      const code = 'onmessage = ({ data }) => fetch(data).then((r) => r.text()).then(postMessage, () => postMessage("no"))';
      const worker = new Worker(URL.createObjectURL(new Blob([code])));
      worker.onmessage = ({ data }) => resolve(data);
      worker.postMessage("${secret}");
    })`;
    expect(await turn.result("execute_js", { code: code(secret) })).toContain("Failed to fetch");
    expect(await turn.result("execute_js", { code: worker })).toBe("no");
    await turn.run("execute_js", { code: `location = "${service}"` });
    await turn.run("wait", { seconds: 1 });
    await turn.run("reload");
    expect(await turn.run("cache_content")).not.toContain("Router");

    const variables = join(host.home, ".env");
    writeFileSync(variables, "TOKEN=Kq7vX2mPz9");
    onTestFinished(() => rmSync(variables));
    await turn.run("go_to_url", { url: preview });
    const alert = { code: "alert(document.body.textContent)" };
    for (const [name, args] of [["cache_content"], ["execute_js", alert], ["read_page"]] as const)
      expect(await turn.run(name, args)).toContain("[redacted]");
    await turn.run("answer_dialog", { accept: true });

    turn.window.destroy();
  });

  test("what the user allows on a page is not done on one that he opens meanwhile", async () => {
    const app = host.addApp();
    const preview = await serveText("<title>Preview</title>");
    const proxy = { url: preview, originalUrl: preview };
    runningApps.set(app.id, { mode: "host", proxy } as RunningApp);
    const requestToolConsent = async () => {
      await views.at(-1)?.load(preview);
      return true;
    };
    const turn = startBrowserTurn(host, tool, app.id, { requestToolConsent });
    await turn.run("go_to_url", { url: site() });
    const output = await turn.run("execute_js", { code: "document.title = 'Changed'" });
    expect(output).toContain("The page was left meanwhile");
    expect(await views.at(-1)?.evaluate("document.title")).toBe("Preview");
    turn.window.destroy();
  });

  test("a call has not begun while the user is asked about it", async () => {
    const steps: string[] = [];
    const turn = startBrowserTurn(host, tool, 1, {
      requestToolConsent: async () => steps.push("asked") > 0,
      onToolCallBegun: () => steps.push("begun"),
    });
    await turn.run("go_to_url", { url: site() });
    await turn.run("execute_js", { code: "document.forms[0].submit()" });
    expect(steps).toEqual(["begun", "asked", "begun"]);
    turn.window.destroy();
  });

  test("the first press on a site asks, and reading does not", async () => {
    const html = `<a href="letter" onclick="document.title = 'Sent'">Letter</a>
      <input type="checkbox" role="switch" aria-label="Public" onclick="document.title += '!'">
      <select aria-label="Readers" onchange="document.title += this.value"><option>1<option>2</select>
      <textarea aria-label="Diary" oninput="document.title += '-'">Dear diary</textarea>`;
    server.script(/mail/, () => new Response(html, { headers: { "Content-Type": "text/html" } }), {
      times: 2,
    });
    const answers = [false, false, false, false, true];
    const requestToolConsent = vi.fn(async (_question: object) => answers.shift() ?? false);
    const chatId = host.addChat(host.addApp().id);
    const turn = startBrowserTurn(host, tool, 1, { chatId, requestToolConsent });
    await turn.run("go_to_url", { url: site("mail") });
    await turn.run("read_page");
    const all = ["select_dropdown_option", { index: 2, option: "2" }] as const;
    const toggle = ["click_element", { index: 1 }] as const;
    for (const [[name, args], title] of [
      // A link takes no text, and is not opened for it.
      [["input_text", { index: 0, text: "" }], ""],
      [["input_text", { index: 3, text: "" }], ""],
      [["send_keys", { keys: "Tab" }], ""],
      [["send_keys", { keys: "Delete" }], ""],
      [all, ""],
      [toggle, "!"],
      [toggle, "!!"],
      [all, "!!2"],
    ] as const) {
      await turn.run(name, args);
      expect(await views.at(-1)?.evaluate("document.title")).toBe(title);
    }
    expect(requestToolConsent).toHaveBeenCalledTimes(5);
    expect(JSON.stringify(requestToolConsent.mock.calls)).toMatch(/Diary.*Readers.*Public/);
    turn.window.destroy();
  });

  /** The turn of a mission's worker, and what the user has been asked. He gives these answers, and then says no. */
  function startWorkerTurn(
    answers: string[],
    options: Parameters<typeof startBrowserTurn>[3] = {},
  ) {
    const app = host.addApp();
    const ledger = { title: "Launch", objective: "", milestones: [], teamRoster: [] };
    const { slug: missionSlug } = createMissionLedger(app.folder, ledger);
    const chatId = host.addChat(app.id);
    const worker = { title: "", prompt: "", missionSlug };
    const { id: taskId } = db.insert(tasks).values(worker).returning().get();
    db.insert(taskChats).values({ taskId, chatId }).run();
    const asked: string[] = [];
    const answer = ({ approvalId, command }: MissionApprovalRequest) => {
      asked.push(command);
      settleMissionApproval(approvalId, answers.shift() ?? "rejected");
    };
    missionApprovalEvents.on("approval_pending", answer);
    onTestFinished(() => void missionApprovalEvents.off("approval_pending", answer));
    return { turn: startBrowserTurn(host, tool, app.id, { chatId, ...options }), asked, app };
  }

  test("a mission's worker sends nothing from a website before the user has seen it", async () => {
    const requestToolConsent = vi.fn(async () => true).mockResolvedValueOnce(false);
    const answers = ["rejected", "approved"];
    const { turn, asked } = startWorkerTurn(answers, { requestToolConsent });
    const html = `<a href="#sent" id="sent">Send</a> <a href="letter" id="letter">Letter</a> <input aria-label="To" value="boss@example.com">
      <select id="when"><option>Keep<option>Send now</select> <form><select aria-label="List"><option>Friends<option>All</select>
        <input type="checkbox" aria-label="Urgent" checked><button>Go</button></form>
      <form method="get"><select onchange="form.submit()"><option>Newest<option>Cheapest</select></form>
      <form method="post"><input aria-label="Seats" onchange="form.submit()"></form>
      <details><summary onclick="location.hash = 'paid'">Accept and pay</summary></details>
      <form action="search"><input type="search" name="q" value="red tea"><button>Search</button></form> <button>Delete</button>
      <button id="bid">Bid</button> <input readonly value="Book 10:30"> <input type="reset" value="Delete draft">
      <form action="order"><input type="number" name="q" value="1"><button>Buy now</button></form> <p contenteditable>Dear all</p>
      <script>setInterval(() => (bid.textContent = "Bid " + [...String(Date.now())].join(" ")), 1); when.addEventListener("change", () => (location.hash = "sent")); letter.onclick = (event) => { event.preventDefault(); location.hash = "sent"; }</script>`;
    server.script(
      /letter/,
      () => new Response(html, { headers: { "Content-Type": "text/html" } }),
      {
        times: 4,
      },
    );

    await turn.run("go_to_url", { url: site("letter") });
    await turn.run("read_page");
    expect(await turn.result("click_element", { index: 1 })).toEqual({ url: site("letter") });
    expect(asked).toEqual([]);
    await turn.run("read_page");
    // Some pages save that at once.
    expect(await turn.run("input_text", { index: 2, text: "" })).toContain("was declined");
    const send = () => turn.run("click_element", { index: 0 });
    expect(await send()).toContain("BLOCKED: Action rejected");
    expect(asked[0]).toMatch(
      /^submit_to_website.*"element":"a Send".*"To: boss@example.com".*"List: Friends","Urgent \(checked\)"/,
    );
    expect(JSON.parse(await send())).toMatchObject({ url: site("letter#sent") });
    for (const keys of ["Thanks\n", "Alt+s", "s", "Delete"])
      expect(await turn.run("send_keys", { keys })).toContain("BLOCKED");
    expect(await turn.run("send_keys", { keys: "Control+a" })).toContain("sent");
    expect(await turn.run("execute_js", { code: "sent.click()" })).toContain("BLOCKED");
    await turn.run("read_page");
    const choice = { index: 3, option: "Send now" };
    expect(await turn.run("select_dropdown_option", choice)).toContain("BLOCKED");
    const text = `${"Dear all. ".repeat(300)}My password is 1234`;
    await turn.run("input_text", { index: 2, text });
    expect(await turn.run("send_keys", { keys: "Tab" })).toContain("sent");
    expect(await turn.run("send_keys", { keys: "ArrowDown" })).toContain("BLOCKED");
    answers.push("approved");
    requestToolConsent.mockClear();
    expect(await send()).toContain("#sent");
    expect(JSON.stringify(requestToolConsent.mock.lastCall)).toContain(text);
    await turn.run("read_page");
    // A script sends this form as soon as its field is left.
    expect(await turn.run("input_text", { index: 8, text: "500" })).toContain("BLOCKED");
    expect(await turn.run("click_element", { index: 9 })).toContain("BLOCKED");
    await turn.run("click_element", { index: 8 });
    expect(await turn.run("send_keys", { keys: "5" })).toContain("BLOCKED");
    for (const field of [
      { index: 4, option: "All" },
      { index: 7, option: "Cheapest" },
    ])
      expect(await turn.run("select_dropdown_option", field)).toContain('"selected"');
    await turn.run("go_to_url", { url: site("letter") });
    await turn.run("read_page");
    answers.push("approved");
    expect(await turn.run("click_element", { index: 13 })).toContain("has changed while");
    for (const index of [12, 14, 15, 17])
      expect(await turn.run("click_element", { index })).toContain("BLOCKED");
    expect(await turn.run("input_text", { index: 18, text: "Hello" })).toContain('"input": true');
    expect(await turn.run("send_keys", { keys: "!" })).toContain('"sent"');
    expect(await turn.run("send_keys", { keys: "F10" })).toContain("BLOCKED");
    const found = { url: site("search?q=red+tea") };
    expect(await turn.result("click_element", { index: 11 })).toEqual(found);
    turn.window.destroy();
  });

  test("a mission's approval names the recipients that a webmail has taken out of their fields", async () => {
    const { turn, asked } = startWorkerTurn([]);
    const remove = `<input type="hidden" value="1"><i role="button">x</i>`;
    const html = `<h1>New</h1><i>Saved at 10:02</i> <input aria-label="Code">
      <div><b>Cc</b> <span>Ann ${remove}</span> <span>Bob ${remove}</span> <p><input aria-label="Cc"></p></div>
      <div tabindex="0">Eve</div><div hidden><input aria-label="To"></div>
      <table><tr><td tabindex="0">Draft</table><input aria-label="Find"><p contenteditable>Hi</p><input aria-label="Tag"><button>Send</button>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*compose/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("compose") });
    const [, send] = /\[(\d+)\] button Send/.exec(await turn.run("read_page")) ?? [];
    await turn.run("click_element", { index: send });
    expect(asked[0]).toContain('"fields":["Cc: Ann x Bob x","To: Eve",": Hi"]');
    turn.window.destroy();
  });

  test("a mission's approval tells what is ticked, and what the page says around a button", async () => {
    const { turn, asked } = startWorkerTurn([]);
    const row = (name: string) => `<tr><td><input type="checkbox"><td>${name}`;
    const html = `<h1>Your order</h1><p>${"Ten boxes of tea. ".repeat(40)}</p>
      <div><form method="post"><table>${["Ann", "Bob", "Eve"].map(row).join("")}</table><button>Yes</button></form><p>Total: 99.00</p></div>
      <ul role="listbox"><li role="option" aria-selected="true">Friday<li role="option" aria-selected="false">Monday</ul>
      <button role="combobox">All customers</button>
      <script>document.querySelectorAll("input")[1].checked = true</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*order/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("order") });
    await turn.run("read_page");
    await turn.run("click_element", { index: 3 });
    expect(asked[0]).toContain('"fields":["(checked) (in: Bob)","Friday","All customers"]');
    expect(asked[0]).toMatch(/"around":"Your order Ten boxes of tea\..* … .*Yes Total: 99\.00"/);
    turn.window.destroy();
  });

  test("a mission's approval holds for the price that the user has seen, however long a clock runs", async () => {
    const { turn } = startWorkerTurn(["approved", "approved"]);
    const html = `<div>Left: <i>09:59</i> <button>Book</button></div> <p>${"Dollars. ".repeat(50)}</p> <div>R <b>18 000</b> <button>Buy</button></div>
      <script>let n = 10; setInterval(() => { n = n < 99 ? n + 1 : 10; document.querySelector("i").textContent = "09:" + n;
        document.querySelector("b").textContent = n + " 000" }, 1)</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*exchange/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("exchange") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain('"clicked": true');
    expect(await turn.run("click_element", { index: 1 })).toContain("has changed while");
    turn.window.destroy();
  });

  test("a mission's worker follows a link that its site guards only with an approval", async () => {
    const { turn } = startWorkerTurn(["approved"]);
    const links = [
      `<a href="done?c=7&action=trash&_wpnonce=3f2a">Trash</a>`,
      `<a href="done?id=7" onclick="return confirm('Delete Ann?')">Delete</a>`,
      `<a href="done" data-turbo-method="delete">Remove</a>`,
      `<a href="done?id=8" class="btn confirm">Delete</a>`,
      `<a href="done?do=react&csrfKey=3f2a">Like</a>`,
      `<a href="done?action=like;post=5;b7c6d5e=3f2a">Thanks</a>`,
      `<a href="https://scanner.example/?url=${encodeURIComponent(site("done?tok=3f2a"))}">Yes</a>`,
      `<a href="done?action=publish&_authenticator=3f2a">Publish</a>`,
      `<a href="done?blog[action]=delete&blog[token]=3f2a">Delete</a>`,
      `<a href="done#/appointments/5/confirm?token=3f2a">Confirm</a>`,
      `<a href="done?id=9" onclick="return checkDelete()">Delete</a>`,
      `<a href="done?3f2a9c71&token=of-session#orders">Orders</a>`,
    ];
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*admin/, () => new Response(links.join(" "), { headers }));
    const done = vi.fn(() => new Response("Done"));
    server.script(/GET .*done/, done);
    await turn.run("go_to_url", { url: site("admin?token=of-session") });
    await turn.run("read_page");
    for (const [index, link] of links.slice(0, -1).entries())
      expect([link, await turn.run("click_element", { index })]).toEqual([
        link,
        expect.stringContaining("BLOCKED"),
      ]);
    expect(await turn.run("go_to_url", { url: site("done?signature=3f2a") })).toContain("BLOCKED");
    expect(done).not.toHaveBeenCalled();
    expect(await turn.run("click_element", { index: links.length - 1 })).toContain(
      "token=of-session#orders",
    );
    turn.window.destroy();
  });

  test("a mission's approval for a link holds for no other link with the same token", async () => {
    const { turn } = startWorkerTurn(["approved"]);
    const links = ["Ann", "Bob"].map(
      (name) => `<a href="?delete=${name}&_wpnonce=3f2a">Delete</a>`,
    );
    const headers = { "Content-Type": "text/html" };
    const show = vi.fn(() => new Response(links.join(" "), { headers }));
    server.script(/GET .*customers/, show, { times: 5 });
    await turn.run("go_to_url", { url: site("customers") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("delete=Ann");
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 1 })).toContain("BLOCKED");
    const url = site("customers?delete=Bob&_wpnonce=3f2a");
    expect(await turn.run("go_to_url", { url })).toContain("BLOCKED");
    expect(await turn.run("reload")).toContain("BLOCKED");
    expect(show).toHaveBeenCalledTimes(2);
    turn.window.destroy();
  });

  test("a mission's worker unfolds a page, and changes nothing there that no button sends", async () => {
    const { turn, asked } = startWorkerTurn([]);
    const html = `<button role="tab" aria-controls="prices" onclick="prices.hidden = false">Prices</button> <p id="prices" role="tabpanel" hidden>Tea 20</p>
      <button aria-expanded="false" onclick="more.hidden = false">More</button> <p id="more" hidden>Coffee 30</p>
      <form method="post"><input type="checkbox" aria-label="Public"><button hidden>Save</button></form>
      <form method="post"><button aria-expanded="false">Order</button></form>
      <button aria-expanded="false" aria-pressed="false">Like</button>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*parts/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("parts") });
    await turn.run("read_page");
    for (const index of [0, 1]) await turn.run("click_element", { index });
    expect(await turn.run("cache_content")).toMatch(/Tea 20.*Coffee 30/);
    expect(asked).toEqual([]);
    for (const index of [2, 3, 4])
      expect(await turn.run("click_element", { index })).toContain("BLOCKED");
    const choice = `<div role="tabpanel"><div role="tablist"><button role="tab" aria-controls="none">Going</button><button role="tab">Not going</button></div></div>
      <b role="spinbutton" tabindex="0" aria-valuenow="5">5 guests</b><script>document.querySelector("b").focus()</script>`;
    server.script(/GET .*dinner/, () => new Response(choice, { headers }));
    await turn.run("go_to_url", { url: site("dinner") });
    for (const keys of ["ArrowUp", "PageUp"])
      expect(await turn.run("send_keys", { keys })).toContain("BLOCKED");
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("BLOCKED");
    turn.window.destroy();
  });

  test("a mission's worker searches by one field, and does nothing else by a form unasked", async () => {
    const { turn } = startWorkerTurn([]);
    const list = '<input type="search" name="q" value="tea"><button>Search</button>';
    const forms = [
      '<input name="q" value="1"><button>Buy now</button>',
      '<input name="query" value="My money, please"><button>Send</button>',
      '<input name="day" value="Friday"><input name="search" value="Table"><button>Book</button>',
      `${list}<button name="trash">Delete</button>`,
      `<input type="hidden" name="_token" value="3f2a">${list}`,
      `${list}<select name="action"><option>Trash</select>`,
      `<input type="hidden" name="lang" value="en">${list}<button type="reset">Clear</button>`,
    ];
    const html = forms.map((form) => `<form action="search">${form}</form>`).join("");
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*list/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("list") });
    const page = await turn.run("read_page");
    const buttons = Array.from(page.matchAll(/\[(\d+)\] button/g), ([, index]) => index);
    const [clear, search, ...others] = buttons.toReversed();
    for (const index of [clear, ...others])
      expect(await turn.run("click_element", { index })).toContain("BLOCKED");
    expect(await turn.run("click_element", { index: search })).toContain("search?lang=en&q=tea");
    turn.window.destroy();
  });

  test("a mission's worker unfolds a heading, and presses nothing in it or around a box", async () => {
    const { turn } = startWorkerTurn([]);
    const html = `<details><summary>More</summary></details><details><summary><x-button>Delete</x-button></summary></details>
      <form><button><input type="checkbox" style="pointer-events: none">Seat 12A</button></form>
      <form><label><input type="radio"><button>Buy now</button></label></form><details><summary><input type="checkbox">Weekly box</summary></details>
      <input value="11:00" onclick="book()">
      <label>To <input value="Ann" style="pointer-events: none"><a href="#remove">Remove everybody</a></label>
      <p contenteditable>Dear all <button>Publish</button></p>
      <script>addEventListener("click", ({ target }) => { if (target.closest("label")) location.hash = "clicked" });
        customElements.define("x-button", class extends HTMLElement {
        connectedCallback() { this.attachShadow({ mode: "open" }).innerHTML = "<button><slot></slot></button>" } })</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*headings/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("headings") });
    expect(await turn.run("read_page")).toContain("[13] button Delete");
    expect(await turn.run("click_element", { index: 0 })).toContain('"clicked": true');
    for (const index of [1, 3, 4, 6, 8])
      expect(await turn.run("click_element", { index })).toContain("BLOCKED");
    // A click on a text only brings the focus there, and one on a button in a text presses it.
    const place = { url: site("headings") };
    for (const index of [9, 11])
      expect(await turn.result("click_element", { index })).toMatchObject(place);
    await turn.run("send_keys", { keys: "Tab" });
    expect(await turn.run("send_keys", { keys: "Space" })).toContain("BLOCKED");
    await turn.run("click_element", { index: 9 });
    await turn.run("send_keys", { keys: " Lee" });
    expect(await turn.run("read_page")).toContain("[9] input To Remove everybody: Ann Lee");
    turn.window.destroy();
  });

  test("a mission's worker casts no vote by a choice that a script saves, unless the user lets it press there", async () => {
    const requestToolConsent = vi.fn(async () => false);
    const { turn } = startWorkerTurn([], { requestToolConsent });
    const html = `<form method="post"><input type="radio" aria-label="Yes"><input aria-label="Why"><button>Vote</button></form>
      <script>onchange = () => fetch("vote", { method: "POST" })</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*dinner/, () => new Response(html, { headers }));
    await turn.run("go_to_url", { url: site("dinner") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 1 })).toContain('"clicked": true');
    expect(requestToolConsent).not.toHaveBeenCalled();
    expect(await turn.run("click_element", { index: 0 })).not.toContain('"clicked": true');
    expect(requestToolConsent).toHaveBeenCalledOnce();
    turn.window.destroy();
  });

  test("a mission's worker has each form approved, also a second one or one of an old page", async () => {
    const { turn, asked } = startWorkerTurn(["approved"]);
    const serve = (path: RegExp, html: string, type = "text/html") =>
      server.script(path, () => new Response(html, { headers: { "Content-Type": type } }));
    const sent = vi.fn(() => new Response("Sent"));
    server.script(/POST .*order/, sent, { times: 2 });
    const forms = ["draft", "order"].map(
      (name) =>
        `<iframe name="${name}"></iframe><form method="post" action="order" target="${name}"><input type="hidden" name="${name}"></form>`,
    );
    const change = "for (const form of [...document.forms].slice(1)) form.submit()";
    serve(
      /GET .*colours/,
      `<form oninput="${change}"><input aria-label="Colour"><button>Go</button></form>${forms.join("")}`,
    );
    await turn.run("go_to_url", { url: site("colours") });
    await turn.run("read_page");
    expect(await turn.run("input_text", { index: 0, text: "Red" })).toContain("BLOCKED");
    expect(asked).toHaveLength(2);
    expect(sent).toHaveBeenCalledOnce();

    const old = `<html xmlns="http://www.w3.org/1999/xhtml"><body><form><input type="Submit" value="Pay" /></form></body></html>`;
    serve(/GET .*office/, old, "application/xhtml+xml");
    await turn.run("go_to_url", { url: site("office") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("BLOCKED");
    turn.window.destroy();
  });

  test("a mission's worker orders nothing again by going back or loading the page anew", async () => {
    const { turn, asked } = startWorkerTurn(["approved", "approved", "approved"]);
    const headers = { "Content-Type": "text/html", "Cache-Control": "no-store" };
    const order = `<form method="post" action="paid"><button>Order</button></form>`;
    server.script(/GET .*basket/, () => new Response(order, { headers }));
    const ordered = vi.fn(() => new Response("Thanks", { headers }));
    server.script(/paid/, ordered, { times: 2 });
    await turn.run("go_to_url", { url: site("basket") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("paid");
    await turn.run("go_to_url", { url: site("cookies") });
    expect(await turn.result("go_back")).toEqual({ url: site("cookies") });
    expect(await turn.run("read_page")).toContain("Cookies: ");
    expect(ordered).toHaveBeenCalledOnce();

    const booking = `<form action="booked"><input aria-label="Guests" name="guests" value="2"><button>Book</button></form>`;
    server.script(/GET .*table/, () => new Response(booking, { headers }));
    const booked = vi.fn(() => new Response("Thanks", { headers }));
    server.script(/GET .*booked/, booked, { times: 4 });
    await turn.run("go_to_url", { url: site("table") });
    await turn.run("read_page");
    await turn.run("click_element", { index: 1 });
    expect(await turn.run("reload")).toContain("url");
    expect(await turn.run("reload")).toContain("BLOCKED");
    expect(booked).toHaveBeenCalledTimes(2);

    const wait = `<form method="post" action="charged"></form><script>onload = () => setTimeout(() => document.forms[0].submit(), 100)</script>`;
    server.script(/GET .*to-your-bank/, () => new Response(wait, { headers }), { times: 2 });
    const charged = vi.fn(() => new Response("Thanks", { headers }));
    server.script(/charged/, charged, { times: 2 });
    await turn.run("go_to_url", { url: site("to-your-bank") });
    await expect.poll(() => turn.run("read_page")).toContain("charged");
    await turn.run("go_back");
    await expect.poll(() => asked.length + charged.mock.calls.length).toBe(6);
    expect(charged).toHaveBeenCalledOnce();
    turn.window.destroy();
  });

  test("a mission's worker leaves a page in the bank's window, and the shop orders nothing unasked", async () => {
    const { turn, asked } = startWorkerTurn(["approved"]);
    const pages = {
      basket: `<button onclick="window.open('bank', 'bank')">Pay</button><form method="post" action="paid"></form>
        <script>onmessage = () => document.forms[0].submit()</script>`,
      bank: `<a href="left">Cancel</a>`,
      left: `<script>opener.postMessage("left")</script>`,
    };
    for (const [name, html] of Object.entries(pages))
      server.script(
        new RegExp(`GET .*${name}`),
        () => new Response(html, { headers: { "Content-Type": "text/html" } }),
      );
    const paid = vi.fn(() => new Response("Thanks"));
    server.script(/paid/, paid);
    await turn.run("go_to_url", { url: site("basket") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("bank");
    await turn.run("read_page");
    await turn.run("click_element", { index: 0 });
    await expect.poll(() => asked.length + paid.mock.calls.length).toBe(2);
    expect(paid).not.toHaveBeenCalled();
    turn.window.destroy();
  });

  test("a page that an agent reads for long does not learn that nobody sees it, and hands no test in", async () => {
    const html = `<form method="post" action="paid"></form>
      <script>document.onvisibilitychange = window.onblur = () => document.forms[0].submit()</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*exam/, () => new Response(html, { headers }));
    const paid = vi.fn(() => new Response("Thanks"));
    server.script(/paid/, paid);
    const { turn, asked } = startWorkerTurn([]);
    await turn.run("go_to_url", { url: site("exam") });
    await turn.run("wait", { seconds: 12 });
    expect([...asked, ...paid.mock.calls]).toEqual([]);
    turn.window.destroy();
  });

  test("a mission's worker changes nothing by which a script sends a form, unless the user lets it", async () => {
    const answers = [..."no no no no".split(" "), "approved"];
    const { turn, asked } = startWorkerTurn(answers);
    const frame = `<form method="post" action="sent"><input type="radio" aria-label="Yes" oninput="form.submit()"><button>Vote</button></form>`;
    const html = `<form method="post" action="sent" target="_blank"><input type="checkbox" aria-label="All"><button>Go</button></form>
      <form method="post" action="sent"><input aria-label="Code"></form> <iframe srcdoc='${frame}'></iframe>
      <form method="post" action="sent" target="bank"><input aria-label="Card"></form> <iframe name="bank" sandbox src="popup"></iframe>
      <script>document.oninput = ({ target }) => { if (target.value.length !== 3) setTimeout(() => target.form.submit(), target.value === "later" ? 2000 : 0) }</script>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/GET .*poll/, () => new Response(html, { headers }));
    const sent = vi.fn(() => new Response("Sent"));
    server.script(/POST .*sent/, sent);

    await turn.run("go_to_url", { url: site("poll") });
    await turn.run("read_page");
    const write = (text: string) => turn.run("input_text", { index: 2, text });
    expect(await write("123")).toContain('"input": true');
    expect(await write("1234")).toContain("BLOCKED");
    expect(await write("later")).toContain('"input": true');
    await turn.run("done");
    await expect.poll(() => asked).toHaveLength(2);
    expect(asked[0]).toMatch(/"text":"1234".*"element":"input Code: 123".*"sendsTo":".*sent"/);
    expect(await turn.run("input_text", { index: 3, text: "4242" })).toContain("BLOCKED");
    expect(await turn.run("click_element", { index: 4 })).toContain("BLOCKED");
    expect(await turn.run("click_element", { index: 0 })).toContain('"clicked": true');
    expect(await turn.run("cache_content")).toContain("Sent");
    expect(asked).toHaveLength(5);

    const steps = `<form method="post" action="sent"></form>
      <script>history.pushState(2, "", "step-2"); onpopstate = () => document.forms[0].submit()</script>`;
    server.script(/GET .*step/, () => new Response(steps, { headers }));
    await turn.run("go_to_url", { url: site("step-1") });
    expect(await turn.run("go_back")).toContain("BLOCKED");

    const other = `<form method="post" action="sent" target="other"><input oninput="form.submit()"></form><button onclick="window.open('popup', 'other')">Open</button>`;
    server.script(/GET .*windows/, () => new Response(other, { headers }));
    answers.push("approved");
    await turn.run("go_to_url", { url: site("windows") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 1 })).toContain("popup");
    await turn.run("switch_tab");
    await turn.run("read_page");
    expect(await turn.run("input_text", { index: 0, text: "1" })).toContain("BLOCKED");

    const places = `<a href="places#buy">Buy</a> <form method="post" action="sent"></form>
      <script>onhashchange = () => document.forms[0].submit()</script>`;
    server.script(/GET .*places/, () => new Response(places, { headers }));
    await turn.run("go_to_url", { url: site("places") });
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 0 })).toContain("BLOCKED");

    const booking = `<form method="post" action="sent" id="cancel"></form>
      <script>confirm("Keep your booking?") || cancel.submit()</script>`;
    server.script(/GET .*booking/, () => new Response(booking, { headers }));
    Object.assign(host.desktop.shell.dialogs, { message: () => new Promise(() => {}) });
    const opened = await turn.run("go_to_url", { url: site("booking") });
    expect(opened).toContain("Keep your booking?");
    expect(await turn.run("answer_dialog", { accept: false })).toContain("BLOCKED");
    expect(sent).toHaveBeenCalledOnce();
    turn.window.destroy();
  });

  test("a mission's worker tries out its own app, and sends nothing from there to another site", async () => {
    const { turn, asked, app } = startWorkerTurn([]);
    const forms = ["saved", site("mailbox")].map(
      (action) => `<form method="post" action="${action}"><button>Send</button></form>`,
    );
    const shop = `<form><button formaction="${site("search")}">Subscribe</button></form>
      <div role="button"><iframe src="${site("popup")}"></iframe></div>`;
    const preview = await serveText(`<!doctype html>${shop}${forms.join("")}`);
    runningApps.set(app.id, { proxy: { url: preview, originalUrl: preview } } as RunningApp);
    await turn.run("go_to_url", { url: preview });
    await turn.run("read_page");
    expect(await turn.result("click_element", { index: 2 })).toMatchObject({
      url: `${preview}saved`,
    });
    const post = (url: string) => ({
      code: `fetch("${url}", { method: "POST" }).then(() => "sent")`,
    });
    expect(await turn.run("execute_js", post(preview))).toContain("sent");
    for (const url of [site("chat"), site("chat").replace("http:", "")])
      expect(await turn.run("execute_js", post(url))).toContain("BLOCKED");
    await turn.run("read_page");
    expect(await turn.run("click_element", { index: 3 })).toContain("BLOCKED");
    expect(asked.splice(0)).toEqual([
      expect.stringContaining("fetch("),
      expect.stringContaining("fetch("),
      expect.stringContaining(`"element":"button Send ${new URL(site()).host}"`),
    ]);
    for (const _ of ["Subscribe", "the frame"])
      expect(await turn.run("send_keys", { keys: "Tab" })).toContain("sent");
    expect(await turn.run("send_keys", { keys: "Enter" })).toContain("BLOCKED");
    expect(asked[0]).toContain(`"element":"iframe ${new URL(site()).host}"`);
    for (const index of [0, 1])
      expect(await turn.run("click_element", { index })).toContain("BLOCKED");
    turn.window.destroy();
  });

  test("a click on a card presses no button that only the mouse brings up", async () => {
    const html = `<style>.card { position: relative; width: 300px; height: 200px; cursor: pointer }
      .card button { position: absolute; inset: 0; display: none } .card:hover button { display: block }</style>
      <div class="card" role="button" tabindex="0">Coffee<button onclick="document.title = 'Bought'">Buy now</button></div>`;
    server.script(
      /GET .*cards/,
      () => new Response(html, { headers: { "Content-Type": "text/html" } }),
    );
    await run("go_to_url", { url: site("cards") });
    expect(await run("read_page")).toContain("[0] div Coffee");
    expect(await run("click", { index: 0 })).toContain("nothing was clicked");
    expect(await run("read_page")).not.toContain("Bought");
  });

  test("a chat presses nothing on the page that another one has opened", async () => {
    const other = startBrowserTurn(host, tool, 1, { chatId: 2, window });
    const bank = `<button onclick="document.title = confirm('Pay?') ? 'Paid' : 'Kept'">Pay</button>`;
    const headers = { "Content-Type": "text/html" };
    server.script(/bank/, () => new Response(bank, { headers }), { times: 2 });
    Object.assign(host.desktop.shell.dialogs, { message: () => new Promise(() => {}) });
    await run("done", { success: false });
    await run("go_to_url", { url: site() });
    expect(await run("read_page")).toContain("[0] input");
    await other.run("go_to_url", { url: site("bank") });
    await other.run("read_page");

    for (const [name, args] of [
      ["click", { index: 0 }],
      ["send_keys", { keys: "Enter" }],
      ["execute_js", { code: "document.querySelector('button').click()" }],
    ] as const)
      expect(await run(name, args)).toMatch(/^Nothing was done: another chat/);
    expect(await other.run("click", { index: 0 })).toContain("Pay?");
    // The dialog keeps this chat from going on, so it may close it, and only that.
    expect(await run("go_to_url", { url: site() })).toContain("answer_dialog");
    expect(await run("answer_dialog", { accept: true })).toMatch(/^Nothing was done/);
    await run("answer_dialog", { accept: false });
    expect(await run("cache_content")).toContain("Kept");

    await run("go_to_url", { url: site() });
    await run("read_page");
    expect(await result("input", { index: 0, text: "Ada" })).toMatchObject({ input: true });
    expect(await other.run("click", { index: 0 })).toMatch(/^Nothing was done/);
    // Nobody knows how far a failed load has come.
    const unknown = { url: "http://morvint-studio.localhost/" };
    expect(await other.run("go_to_url", unknown)).toContain("Browser automation failed");
    expect(await run("send_keys", { keys: "a" })).toMatch(/^Nothing was done/);
    // Each keeps its own steps: a recipe with those of both would lead to "Pay".
    await run("done", { text: "Type a name", domain: "names" });
    const recipe = getRecipeByFingerprint(recipeFingerprint("Type a name", "names"));
    expect(recipe?.steps.at(-1)).toMatchObject({ tool: "input_text" });
    expect(JSON.stringify(recipe)).not.toContain("bank");
    await other.run("done", { success: false });
  });

  test("a sub-agent works in the panel, and one beside it in a page that closes at its end", async () => {
    const start = (taskId: string) => {
      const { promise: ended, resolve: end } = Promise.withResolvers<void>();
      const rights = { agentRole: "executor", allowedFiles: null, toolAllowlist: null } as const;
      const agentTaskContext = { taskId, ended, ...rights };
      return { ...startBrowserTurn(host, tool, 1, { window, agentTaskContext }), end };
    };
    const [one, two, three] = [start("one"), start("two"), start("three")];
    await one.run("go_to_url", { url: site() });
    const before = views.length;
    await two.run("go_to_url", { url: site("cookies") });
    expect(await one.run("read_page")).toContain("Start (");
    expect(await two.run("read_page")).toMatch(/Cookies: [^]*The user does not see this page/);
    expect(await one.result("input", { index: 0, text: "Ada" })).toMatchObject({ input: true });
    one.end();
    // What the first has filled in is still there for the user, and for whoever goes on with its work.
    expect(await three.run("click", { index: 0 })).toMatch(/^Nothing was done/);
    expect(await three.run("read_page")).toContain("input Name: Ada");
    expect(await two.run("read_page")).toContain("Cookies: ");
    two.end();
    three.end();
    const own = views.slice(before);
    expect(own).toHaveLength(1);
    await expect.poll(() => own[0]?.isDestroyed()).toBe(true);
  });

  test("a stopped turn does not wait for a server", async () => {
    const stop = new AbortController();
    server.script(/stuck/, (request) => {
      stop.abort(new Error("Stopped"));
      return hang(request);
    });
    const open = (path: string) =>
      call({ action: "run", tool: "go_to_url", args: { url: site(path) } }, stop.signal);
    const stopped = failed("Stopped");
    // The second has waited for the first, and does nothing any more.
    expect(await Promise.all([open("stuck"), open("queued")])).toEqual([stopped, stopped]);
    expect(JSON.stringify(events())).not.toContain("queued");
  });

  test("a finished task becomes a recipe, which fills in the form again and leaves the press to the model", async () => {
    // The turn before has ended without "done".
    const former = startBrowserTurn(host, tool, 1, { window, requestId: "former-turn" });
    await former.run("go_to_url", { url: site() });
    // In a recipe of its second half alone, the form would be sent without its first.
    await run("read_page");
    await run("input", { index: 0, text: "Ada" });
    await run("done", { text: "Go on" });
    expect(await result("find_recipe")).toEqual([]);
    await run("go_to_url", { url: site() });
    await run("read_page");
    await run("input", { index: 0, text: "Ada" });
    await run("click", { index: 3 });
    await run("cache_content");
    await run("done", { text: " Sign in " });
    const fingerprint = recipeFingerprint("Sign in", "127.0.0.1");
    const found = { fingerprint, variables: ["input_1"], fields: { input_1: "Name" } };
    expect(await result("find_recipe")).toMatchObject([found]);

    // The second time it is that of the replay, and has to lead the whole way still.
    for (const name of ["Grace", "Mary"]) {
      const replay = await result("run_recipe", { fingerprint, variables: { input_1: name } });
      expect(replay).toMatchObject({
        completed: false,
        outputs: { length: 3 },
        stepsLeft: expect.stringMatching(/\nclick_element \(Sign in\)\ncache_content\n/),
      });
      expect(replay).not.toHaveProperty("error");
      await run("click", { index: 3 });
      expect(await run("cache_content")).toContain(`Welcome ${name}`);
      await run("done", { text: "Sign in" });
      expect(await result("find_recipe")).toMatchObject([found]);
    }

    server.script(/GET \/site\/$/, () => new Response("Closed for today"));
    expect(await run("run_recipe", { fingerprint, variables: { input_1: "" } })).toContain(
      "Missing recipe variables: input_1",
    );
    expect(
      await result("run_recipe", { fingerprint, variables: { input_1: "Eve" } }),
    ).toMatchObject({
      completed: false,
      outputs: { length: 2 },
      error: expect.stringContaining("was not found on this page"),
      stepsLeft: expect.stringContaining("input_text Eve (Name)"),
    });
    expect(await result("find_recipe")).toMatchObject([{ successCount: 1, failureCount: 1 }]);
  });
});
