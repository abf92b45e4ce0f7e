/*
 * Renders chat messages that contain response tags in a browser and checks what a user can then
 * read, press and send. Most tests go through show, which mounts the message in a TestChat; its
 * host plays the other side of the bridge. What a card asks of that host has to be registered with
 * answer or accept before the render or click that needs it, and take later gives back what was
 * sent. Most expectations poll, because cards and host answers arrive some time after the render.
 * The sample tags are shared, so changing one of them can affect several tests.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { agentContracts } from "#bridge/contracts/agent.ts";
import { officeContracts } from "#bridge/contracts/office.ts";
import { noteSignOf } from "#bridge/shared/office/note-signs.ts";
import { planContracts } from "#bridge/contracts/plan.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { userInputContracts, userInputEvents } from "#bridge/contracts/user-input.ts";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";
import { ComposedLinkDialog } from "#ui/shared/composed-link.tsx";
import { usePreviewIframeSelector } from "#ui/shared/preview/frame/provider.ts";
import { getUserInputRequestStore } from "#ui/shared/user-input/request-store.ts";
import { isPreviewOpenAtom, previewModeAtom } from "#ui/base/state/panels.ts";
import { StreamingMessageContent } from "../message/message-content.tsx";
import { renderChat } from "../test-support/render-chat.tsx";
import {
  sampleTags as samples,
  toolCall,
  toolResult,
  unclosed,
} from "../test-support/sample-tags.ts";
import { TestChat } from "../test-support/test-chat.ts";
import { CardViewsContext } from "./card-views.ts";
import { locateMedia } from "./media-cards.tsx";

/**
 * A test passes its own chat when host answers or settings must stand ready before the first
 * render. Otherwise the default is evaluated anew, so each call gets a TestChat of its own.
 */
async function show(text: string, { isStreaming = false, chat = new TestChat() } = {}) {
  const { screen } = await renderChat(
    chat,
    <CardViewsContext value={cardViews}>
      <StreamingMessageContent text={text} isStreaming={isStreaming} />
    </CardViewsContext>,
  );
  return { screen, chat };
}

/**
 * Kept at module level so that the component type stays the same over renders; a new type would
 * make React mount a new input and lose what was typed. The input has no value of its own, so
 * typed text lives in the DOM node alone, and its label is the path by which a test finds it.
 */
const cardViews = {
  FileEditor: ({ filePath }: { filePath: string }) => <input aria-label={filePath} />,
};

/**
 * innerText follows the layout: it leaves out what CSS hides and puts line breaks between blocks.
 * Runs of white space become one space, so the expected texts can be written on one line.
 */
const pageText = () => document.body.innerText.replaceAll(/\s+/g, " ");

/** Opens the closed cards, and then what is closed inside them. */
function openEverything(): string {
  // The list is fixed when it is queried, so one call opens one level; cards that appear inside
  // need a further call. Open cards no longer match, which is why repeated calls don't fold them
  // again. Buttons with aria-haspopup are left out because a click would open their popup.
  for (const closed of document.querySelectorAll<HTMLElement>(
    '[aria-expanded="false"]:not([aria-haspopup])',
  ))
    closed.click();
  // React may render only after the clicks, so this can still be the text from before them. A
  // caller that polls sees the opened text on a later pass.
  return pageText();
}

// Each row names a sample and a piece of text that has to occur once everything is open. The type
// of the first column makes a misspelt name a type error. A sample may stand in two rows, as
// "subagent" does, to check separate parts of its text.
test.each<[keyof typeof samples, string]>([
  ["tokenSavings", "Saved 75% of codebase tokens"],
  [
    "write",
    "TideTable.tsx src/components/TideTable.tsx Edit Summary: Lists the tides typescript Copy export function",
  ],
  [
    "searchReplace",
    "Change 1 Search typescript Copy const near = 30; Replace typescript Copy const near = 45;",
  ],
  ["rename", "Tide.tsx → TideTable.tsx Rename From: src/Tide.tsx To: src/TideTable.tsx"],
  ["copy", "logo.png Copy To: public/logo.png"],
  [
    "executeSql",
    "Changes the database schema Deletes or overwrites data Changes the database at Neon, production. Undo can't take that back. sql Copy drop table tides;",
  ],
  ["neonTables", "Neon table schema id bigint"],
  ["read", "Read Harbour src/lib/gauge.ts:L1-L20"],
  ["readLogs", "Reading 50 logs (level: error)"],
  ["listFiles", "src recursive include ignored App.tsx"],
  ["grep", '"isNear" in *.ts (20 of 57 matches)'],
  ["exploreCode", "(1 file, 0 symbols) 12ms index, 0ms search"],
  ["codeSearchResult", "Found 2 files gauge.ts src/lib/ README.md"],
  [
    "gitStatus",
    "Checked for changes 3 changed · 2 new On branch main Staged (1) a.ts Not staged (1) b.ts",
  ],
  ["gitCommit", "Looked at version 01234567 1 file · +4 · −2"],
  ["gitRestore", "Restored a.ts from HEAD · not staged"],
  ["searchChats", "(0 chats) Older chats are still being indexed"],
  ["readChat", "Chat 4 (Messages 1-20)"],
  ["exploreChatHistory", "(1 chat · 3 findings) Partial result"],
  [
    "toolCall",
    'read_gauge havneby Auto-approved It only reads. Input json Copy { "station": "havneby" } Result json Copy { "height": 0.4 }',
  ],
  ["subagent", "1 call Partial Sub-Agent"],
  ["failedToolCall", "1 call 1 failed Tool write_file a.ts Failed"],
  [
    "subagent",
    "1,234 tokens $0.0123 Two of three pages are done. Note: Ran out of steps. Actions Performed (1) read_file",
  ],
  ["toolSearch", "Query: weather Results: No MCP tool matches."],
  ["script", "Ran a script 42ms Truncated Script Output Open full output js Copy sum(tides)"],
  ["problemReport", "src/App.tsx 3:7 TS2339 No 'at' on Array<Tide>."],
  ["statusRunning", "Processing..."],
  ["stepLimit", "Paused after 50 tool calls Continue"],
  ["questionnaire", '2 answered Single choice Which "station"? Answer Havneby 1/2'],
])("the card %s reads: %s", async (name, text) => {
  await show(samples[name]);
  // Polling the opening itself, and not just the text, is what reaches nested cards: each pass
  // clicks those that the pass before brought up.
  await expect.poll(openEverything).toContain(text);
});

test("a card shows the cells of a sheet in their columns, and what has no result", async () => {
  const chat = new TestChat();
  // 0.1 + 0.2 is 0.30000000000000004 and has to read 0.3. C2 is left out on purpose, to see that
  // D2 doesn't slide into its column. D2 has an error to show in place of its null value, while E2
  // has a formula with neither value nor error.
  const cells = [
    { reference: "B2", value: 0.1 + 0.2 },
    { reference: "D2", formula: "B2/0", value: null, error: "#DIV/0!" },
    { reference: "E2", formula: "FOO(B2)", value: null },
    { reference: "F2", value: 0.5625, style: 1 },
    { reference: "G2", value: new Date("2026-03-01"), style: 2 },
  ];
  // The style of a cell is an index into cellXfs. Style 1 leads to format 20, the built-in hours
  // and minutes, so 0.5625 of a day is 13.5 hours and reads 13:30. Style 2 leads to format 164,
  // which is looked up in numFmts and gives the date as dd.mm.yyyy.
  const data = {
    worksheets: [{ name: "Tides", rows: [{ rowNumber: 2, cells }] }],
    cellXfs: [0, 20, 164].map((numFmtId) => ({ numFmtId })),
    numFmts: [{ numFmtId: 164, formatCode: "dd.mm.yyyy" }],
  };
  chat.host.answer(officeContracts.parseFile, () => ({ kind: "xlsx" as const, data }));
  await show(samples.officeFile, { chat });
  // The seven texts are the columns A to G of row 2; the two empty ones are A2 and C2, for which
  // the data has no cell.
  await expect
    .poll(() => [...document.querySelectorAll("td")].map(({ innerText }) => innerText))
    .toEqual(["", "0.3", "", "#DIV/0!", "Not calculated", "13:30", "01.03.2026"]);
});

test("a card shows the text of a document without the signs of its notes", async () => {
  const chat = new TestChat();
  // The sign stands directly after "rent", so the expected sentence matches only if the sign goes
  // and the single space stays.
  const text = `The rent${noteSignOf("footnote", "2")} is due.`;
  const data = { sections: [{ children: [{ paragraph: { text } }] }] };
  chat.host.answer(officeContracts.parseFile, () => ({ kind: "docx" as const, data }));
  await show(samples.officeFile, { chat });
  await expect.poll(pageText).toContain("The rent is due.");
});

test("the card of a deleted file says so", async () => {
  const chat = new TestChat();
  // Null in place of a parsed document is how the card learns that there is no file to show.
  chat.host.answer(officeContracts.parseFile, () => null);
  await show(samples.officeFile, { chat });
  await expect.poll(pageText).toContain("This file has been deleted or moved.");
});

test("every card renders finished, streaming and cut off, and shows nothing of its tag", async () => {
  // Keeps the errors out of the output and records them for the check at the end.
  const errors = vi.spyOn(console, "error").mockReturnValue();
  // Each sample stands here in three forms: complete, cut off while it streams, and cut off after
  // the stream has ended. This test doesn't use show, so cardViews is not provided either.
  await renderChat(
    new TestChat(),
    Object.entries(samples).map(([name, text]) => (
      <div key={name}>
        <StreamingMessageContent text={text} isStreaming={false} />
        <StreamingMessageContent text={unclosed(text)} isStreaming />
        <StreamingMessageContent text={unclosed(text)} isStreaming={false} />
      </div>
    )),
  );
  // The checks below run once, and a check that something is absent would pass at once on an empty
  // page. Waiting for the text of one card first gives them something to look at.
  await expect.poll(pageText).toContain("Approve Plan");
  // Besides the start of a raw tag, the pattern finds values that became text by accident: a
  // missing attribute, a failed number or an object.
  expect(openEverything()).not.toMatch(/<velkrin|undefined|NaN|\[object/);
  // No host answers are registered in this test, so complaints about a missing one are expected
  // and filtered out. String is needed because the first argument may be an Error and not a text.
  expect(errors.mock.calls.filter(([first]) => !String(first).includes("has no answer"))).toEqual(
    [],
  );
  errors.mockRestore();
});

// An unclosed tag is pending while the message streams and aborted afterwards. A status tag can
// override this with a state of its own; a write tag can't, so there the closing tag decides.
test.each([
  ["an open tag while it streams", unclosed(samples.write), true, "pending"],
  ["an open tag afterwards", unclosed(samples.write), false, "aborted"],
  ["a closed status that says it runs", samples.statusRunning, false, "pending"],
  ["an open status that warns", unclosed(samples.statusWarning), true, "warning"],
  ["a tag whose own state does not count", tag("write", { state: "error" }), false, "finished"],
])("the state of %s", async (_, text, isStreaming, state) => {
  await show(text, { isStreaming });
  // Before the card is mounted the chain gives undefined, and the poll simply tries again.
  await expect
    .poll(() => document.querySelector("[data-state]")?.getAttribute("data-state"))
    .toBe(state);
});

test("a card folds by its frame alone, and an editor in it keeps its text", async () => {
  const { screen } = await show(samples.write);
  await screen.getByRole("button", { name: "Edit", exact: true }).click();
  const editor = screen.getByLabelText("src/components/TideTable.tsx");
  // Enter and Space also fold a card that has the focus. Typing both in the editor shows that keys
  // pressed inside don't reach the frame: the card has to stay open.
  await editor.click();
  await userEvent.keyboard("a b{Enter}");
  const card = screen.getByRole("button", { name: /^TideTable/ });
  await expect.element(card).toHaveAttribute("aria-expanded", "true");

  // With the focus on the frame itself the same keys do work: Enter folds the card and Space opens
  // it again.
  card.element().focus();
  await userEvent.keyboard("{Enter}");
  await expect.element(card).toHaveAttribute("aria-expanded", "false");
  await userEvent.keyboard(" ");
  // The text exists only in the DOM node, so it survives the folding only if the editor is hidden
  // and not unmounted.
  await expect.element(editor).toHaveValue("a b");
});

test("the calls of a message stand in one group, at the place of the first", async () => {
  // Call a has its result; b has none yet and c is cut off, so 2 of the 3 calls count as running.
  // The result "lost" belongs to no call and therefore gets a card of its own, after the text
  // "Between".
  const text = [
    "Before",
    toolCall("a", "one", {}),
    "Between",
    toolCall("b", "two", {}),
    toolResult("a", "ok"),
    toolResult("lost", "ok"),
    unclosed(toolCall("c", "three", {})),
  ];
  await show(text.join("\n\n"), { isStreaming: true });
  await expect
    .poll(pageText)
    .toContain("Before Tool activity 3 calls two 2 running Between Tool Result");
});

test("a failed command shows its exit code; a skipped or cut call did neither well nor badly", async () => {
  // One call for each outcome: a fails with exit code 1, b was refused, and c never gets a result.
  // As the message no longer streams, c counts as interrupted and not as running.
  const calls = [
    toolCall("a", "execute_command", {}),
    toolResult("a", "", { "is-error": "true", "exit-code": "1" }),
    toolCall("b", "execute_command", {}),
    toolResult("b", "", { "was-refused": "true" }),
    toolCall("c", "execute_command", {}),
  ];
  const { screen } = await show(calls.join("\n"));
  const summary = "Tool activity 3 calls 1 failed 1 skipped 1 interrupted";
  // The rows of the calls can be read only after the group is opened, and the group is found by
  // its whole summary.
  await screen.getByRole("button", { name: summary }).click();
  await expect
    .poll(pageText)
    .toMatch(/command Exit code 1 .*command Skipped .*command Interrupted/);
});

test("errors are sent back one by one or all together, and hidden tags stay hidden", async () => {
  const error = (message: string) => tag("output", { type: "error", message }, "stack");
  // Three errors, but the one with a blank message is left out: the button counts 2 and the prompt
  // numbers two. The bodies, here "stack", don't go into the prompt.
  const text = error("First") + error(" ") + error("Second") + tag("chat-summary", {}, "A summary");
  const { screen, chat } = await show(text);
  await screen.getByRole("button", { name: "Fix All Errors (2)" }).click();
  await expect
    .poll(() => chat.submitted().map(({ prompt }) => prompt))
    .toEqual(["Fix all of the following errors:\n\n```log\n1. First\n2. Second\n```"]);
  // The prompt has been seen by now, so the message is on the page and a missing text is really
  // not shown, rather than not drawn yet.
  expect(pageText()).not.toMatch(/Fix with AI|A summary/);
});

const fixPrompt = "Fix the error:\n\n```log\nCould not write src/App.tsx\n```";

// The title uses the index of the row, since its first value is a raw tag.
test.each([
  [samples.error, "Fix with AI", fixPrompt],
  [samples.stepLimit, "Continue", "Continue"],
  [tag("command", { type: "keep-going" }), "Keep going", "Keep going"],
])("%#: the button sends its prompt", async (text, name, prompt) => {
  const { screen, chat } = await show(text);
  await screen.getByRole("button", { name, exact: true }).click();
  // toMatchObject also compares the length of the list, so exactly one prompt may go out; further
  // fields of it are ignored.
  await expect.poll(() => chat.submitted()).toMatchObject([{ chatId: chat.chatId, prompt }]);
});

test("a security review that has paused goes on as one", async () => {
  const { screen, chat } = await show(samples.stepLimit);
  // The same sample sends a plain "Continue" above. Here the chat begins with the command for a
  // review, so the prompt has to repeat that command. The messages are set after the render, which
  // means the card can't rely on those it first saw.
  chat.setMessages({ role: "user", content: "/security-review" }, samples.stepLimit);
  await screen.getByRole("button", { name: "Continue" }).click();
  await expect.poll(() => chat.submitted()[0]?.prompt).toMatch(/^\/security-review Go on/);
});

test.each(["ask", "plan"] as const)("in %s mode, a fix first offers Agent mode", async (mode) => {
  const chat = new TestChat();
  // Set before the render, so the card starts out in this mode.
  chat.host.settings.defaultChatMode = mode;
  const { screen } = await show(samples.error, { chat });
  await screen.getByRole("button", { name: "Fix with AI" }).click();
  await screen.getByRole("button", { name: "Continue in Agent mode" }).click();
  // One entry in the list also means that the first button sent nothing by itself; the prompt goes
  // out only with the choice of the new mode.
  await expect
    .poll(() => chat.submitted())
    .toMatchObject([{ prompt: fixPrompt, requestedChatMode: "local-agent" }]);
});

test("a package opens its page without its version", async () => {
  const { screen, chat } = await show(samples.addDependency);
  chat.host.accept(systemContracts.openExternalUrl);
  await screen.getByRole("button", { name: "@tanstack/react-query@5" }).click();
  expect(chat.host.take(systemContracts.openExternalUrl)).toEqual([
    expect.stringMatching(/\/package\/@tanstack\/react-query$/),
  ]);
});

test("a link to a page of the app opens in the preview, any other outside", async () => {
  const chat = new TestChat();
  chat.host.accept(systemContracts.openExternalUrl);
  // Counts as composed the addresses of the invoice and of the kettle picture, so these two need a
  // confirmation and the plain site doesn't.
  chat.host.answer(agentContracts.isComposedLink, ({ address }) => address.includes("ann"));
  const url = { appUrl: "http://localhost:5000/", originalUrl: "http://localhost:4000/" };
  chat.publishRun({ phase: "ready", url: { ...url, mode: "host" } });
  // Prints the address that the preview is at. An output element has the role "status", by which
  // the test finds it below.
  const Address = () => (
    <output>{usePreviewIframeSelector(chat.appId, ({ currentUrl }) => currentUrl)}</output>
  );
  const { screen, store } = await renderChat(
    chat,
    <>
      <StreamingMessageContent
        text="See [bookings](/bookings?by=a@b.org), [the code](/src/App.tsx#L7), [a site](https://example.org) [an invoice](https://a.org/ann) and ![a kettle](https://a.org/ann.png)."
        isStreaming={false}
      />
      <Address />
      <ComposedLinkDialog />
    </>,
  );
  // Starting with the code view and a closed panel makes it visible which link changes them.
  store.set(previewModeAtom, "code");
  store.set(isPreviewOpenAtom, false);
  await screen.getByRole("link", { name: "the code" }).click();
  await screen.getByRole("link", { name: "a site" }).click();
  // Both choices are tried on the same link. Only "Open" may reach the host, so the invoice is
  // expected just once in the list at the end.
  for (const choice of ["Cancel", "Open"]) {
    await screen.getByRole("link", { name: "an invoice" }).click();
    await expect.element(page.getByText("https://a.org/ann")).toBeVisible();
    await page.getByRole("button", { name: choice, exact: true }).click();
  }
  // The picture stands as a button until its address is confirmed; after "Cancel" that button has
  // to be there still.
  await screen.getByRole("button", { name: /picture/ }).click();
  await expect.element(page.getByText("https://a.org/ann.png")).toBeVisible();
  await page.getByRole("button", { name: "Cancel" }).click();
  await expect.element(screen.getByRole("button", { name: /picture/ })).toBeVisible();
  // None of the links so far is a page of the app, so the panel must still be closed. The path of
  // a source file starts with a slash too, but goes outside.
  expect(store.get(isPreviewOpenAtom)).toBe(false);
  await screen.getByRole("link", { name: "bookings" }).click();
  await expect
    .element(screen.getByRole("status"))
    .toHaveTextContent("http://localhost:5000/bookings?by=a@b.org");
  expect([store.get(previewModeAtom), store.get(isPreviewOpenAtom)]).toEqual(["preview", true]);
  // In the order of the clicks, without the page of the app and the cancelled addresses. The site
  // has gained a final slash, as parsing a URL adds one to a bare host.
  expect(chat.host.take(systemContracts.openExternalUrl)).toEqual([
    "/src/App.tsx#L7",
    "https://example.org/",
    "https://a.org/ann",
  ]);
});

test("a plan that was saved earlier can be viewed", async () => {
  const chat = new TestChat();
  const { appId, chatId } = chat;
  const times = { createdAt: "", updatedAt: "" };
  chat.host.answer(planContracts.getPlanForChat, () => {
    return {
      id: "p",
      appId,
      chatId,
      title: "Tides",
      summary: null,
      content: "",
      status: "draft" as const,
      ...times,
    };
  });
  const { screen } = await show(samples.writePlan, { chat });
  await screen.getByRole("button", { name: "View Plan" }).click();
  expect(chat.store.get(previewModeAtom)).toBe("plan");
});

test("a database is chosen, set up beside the chat, and then reported to the agent", async () => {
  const { screen, chat } = await show(samples.addIntegration);
  const { host, store, chatId, appId } = chat;
  // The answers stand ready before the store starts, and the event is sent only after that, when
  // the store can hear it.
  host.answer(userInputContracts.getPending, () => []);
  host.accept(userInputContracts.respond);
  getUserInputRequestStore({ store }).start();
  host.send(userInputEvents.requested, {
    kind: "integration",
    requestId: "r",
    chatId,
    deadlineAt: 0,
    classifier: "none",
    followUpPrompt: "",
  });

  await screen.getByRole("radio", { name: "Neon" }).click();
  await screen.getByRole("button", { name: "Next" }).click();
  expect(store.get(previewModeAtom)).toBe("configure");
  await expect.element(screen.getByRole("button", { name: "Continue" })).toBeDisabled();

  // Changing the app is not enough for the interface to notice. The invalidation makes it read the
  // app again, and only the project found then enables "Continue".
  chat.app.neonProjectId = "quiet-sea";
  host.invalidate([{ family: "app", appId }]);
  await screen.getByRole("button", { name: "Continue" }).click();
  await expect.poll(() => store.get(previewModeAtom)).toBe("preview");
  expect(host.take(userInputContracts.respond)).toEqual([
    { requestId: "r", response: { kind: "integration", provider: "neon", completed: true } },
  ]);
});

// Backslashes become slashes, the path of the app is encoded into a single segment, so its slashes
// read %2F, and the space becomes %20. A path that climbs out of the media folder with ".." gets
// no URL.
test.each([
  [
    ".morvint\\media\\a b.png",
    "/velkrin-studio-media/media/%2Fapps%2Fshop/.morvint/media/a%20b.png",
  ],
  [".morvint/../../secret.png", undefined],
])("generated media at %s", (path, url) => {
  expect(locateMedia("/apps/shop", path)?.url).toBe(url);
});
