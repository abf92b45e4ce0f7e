/*
 * Browser tests for what appears around the chat composer: consents, questionnaires, to-dos,
 * sub-agents, code proposals, errors, visual edits and context warnings. Most build a
 * `ComposerHost`, open a chat, push events or chat states into it, and then check both the visible
 * page and the calls or turns that the host recorded. Answers that opening a chat already needs,
 * such as a waiting proposal, are registered before `openChat`. A few tests call the pure text and
 * warning functions directly.
 */
import { expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { agentTaskContracts, type AgentTaskSummary } from "#bridge/contracts/agent-task.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { contextContracts } from "#bridge/contracts/context.ts";
import type { ChatTurnCompletion } from "#bridge/shared/chat-turns/chat-stream.ts";
import { type CodeProposal, proposalContracts } from "#bridge/contracts/proposal.ts";
import { missionContracts } from "#bridge/contracts/mission.ts";
import { userInputContracts, userInputEvents } from "#bridge/contracts/user-input.ts";
import { visualEditingContracts } from "#bridge/contracts/visual-editing.ts";
import {
  previewIframeElementAtom,
  recordVisualEditAtom,
  visualEditingComponentAtom,
} from "#ui/shared/preview/state.ts";
import { selectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { chatTodosAtom } from "#ui/base/state/chats.ts";
import { heldDraftsAtom } from "#ui/shared/drafts.ts";
import { button, ComposerHost, expectText, message, type } from "../test-support/test-composer.tsx";
import { contextWarning } from "../tokens/context-limit-banner.tsx";
import { readablePreview, revealHidden } from "#ui/shared/user-input/consent-preview.ts";

const shows = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible();
/**
 * Spread first into a request, so that a field written later wins, as `classifier: "racing"` does
 * in the first test.
 */
const request = { deadlineAt: 0, classifier: "none" } as const;
/**
 * The estimated total is 150,000 of history plus 50,000 of codebase. At 200,000 it exceeds the
 * window of 128,000, which is why the test of a full context expects 100%.
 */
const tokenCount = {
  estimatedTotalTokens: 200_000,
  actualMaxTokens: 120_000,
  messageHistoryTokens: 150_000,
  codebaseTokens: 50_000,
  mentionedAppsTokens: 0,
  inputTokens: 0,
  systemPromptTokens: 0,
  contextWindow: 128_000,
};

// Both requests wait at the same time, so this also covers how the second takes the place of the
// first. The answers must go out in the order of the requests, each with its own id and kind.
test("consents are answered one after the other, and closing one declines it", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("local-agent");
  // Seven statements are one line more than a folded preview shows, so "Show more" appears and the
  // end of the command starts out of view.
  const lines = (count: number) => Array.from({ length: count }, () => "DROP TABLE a;").join("\n");
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "agent-consent",
    requestId: "sql",
    toolName: "execute_sql",
    inputPreview: lines(7),
    metadata: { sqlDeletesData: true },
  });
  // Arrives while the first request is still open, which makes the count "(1 of 2)". Its
  // classifier is still running, so the banner first shows a status and later the reason.
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "mcp-consent",
    requestId: "mcp",
    serverId: 1,
    serverName: "files",
    toolName: "remove",
    inputPreview: '{"path":"old","whole_folder":true}',
    classifier: "racing",
  });
  await shows("(1 of 2)");
  await shows("Deletes or overwrites data");
  await expect.element(button("Always allow")).toBeDisabled();
  await button("Show more").click();
  // The second click of the double click must not reach the request that moves up. If it did,
  // "mcp" would be answered with "accept-always" and the list at the end would differ.
  await button("Always allow").dblClick();

  await shows("Allow remove from files to run?");
  await shows("path: old whole folder: true");
  await shows(/the model may then send files anything that it has read/);
  await shows("AI is reviewing this request...");
  // The reason replaces the line that says the review is running. It does not decide the request,
  // which stays open until the user closes it.
  host.send(userInputEvents.classified, { requestId: "mcp", reason: "It deletes a folder" });
  await shows("It deletes a folder");
  await expect.element(button(/^Show/)).not.toBeInTheDocument();
  // Closing is an answer too: it sends "decline", so the agent is not left waiting.
  await button("Close").click();

  expect(host.take(userInputContracts.respond)).toEqual([
    { requestId: "sql", response: { kind: "agent-consent", decision: "accept-always" } },
    { requestId: "mcp", response: { kind: "mcp-consent", decision: "decline" } },
  ]);
});

// The command has six lines, five selects and the drop, which fit into a folded preview. It is
// therefore the low window, not the fold, that keeps its end out of sight.
test("a command can be allowed only once its end has come into view, also in a low window", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("local-agent");
  await page.viewport(400, 300);
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "agent-consent",
    requestId: "low",
    toolName: "execute_sql",
    inputPreview: `${"SELECT 1;\n".repeat(5)}DROP TABLE a;`,
  });
  // Waiting for "Decline" first shows that the banner accepts clicks by now. A disabled "Allow
  // once" after that can be put down to the unread end, not to a banner that has just appeared.
  await expect.element(button("Decline")).toBeEnabled();
  await expect.element(button("Allow once")).toBeDisabled();
  await shows("To allow it, read it to its end.");
  // Scrolls the container around the buttons rather than the command. The browser limits 1000 to
  // the largest possible offset, so this reaches the end whatever the exact height is.
  button("Decline").element().closest(".overflow-y-auto")?.scrollTo(0, 1000);
  await expect.element(button("Allow once")).toBeEnabled();
});

// At a width of 230 even a short command wraps and the buttons take several rows. If they stayed
// on top of the command, its end would never count as seen and it could not be allowed at all.
test("in a narrow window the buttons do not cover the command for good", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("local-agent");
  await page.viewport(230, 240);
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "agent-consent",
    requestId: "narrow",
    toolName: "execute_sql",
    inputPreview: "DROP TABLE a;",
  });
  await expect.element(button("Decline")).toBeEnabled();
  // Brings the lower edge of the command to the lower edge of the visible area, the place that
  // buttons fixed to the bottom would cover.
  document.querySelector("pre")?.scrollIntoView({ block: "end" });
  await expect.element(button("Allow once")).toBeEnabled();
});

// "{}" leaves nothing to read, so no scrolling may be asked for. The click itself is the check,
// because it waits until the button is enabled.
test("a call without arguments can be allowed at once", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("local-agent");
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "mcp-consent",
    requestId: "bare",
    serverId: 1,
    serverName: "boats",
    toolName: "list_bookings",
    inputPreview: "{}",
  });
  await button("Allow once").click();
  expect(host.take(userInputContracts.respond)).toEqual([
    { requestId: "bare", response: { kind: "mcp-consent", decision: "accept-once" } },
  ]);
});

// The one-line form is used just when the known fields describe the command completely. A field
// that the line could not express either adds a warning or brings back the list of fields.
test("a command is shown as a line that keeps its arguments apart, unless that would hide a field", () => {
  // The arguments contain a space, single quotes and an empty string. Joined by plain spaces, the
  // empty one would vanish and "echo 'a b'" would look like two arguments.
  const command = {
    command: "sh",
    args: ["-c", "echo 'a b'", ""],
    workingDirectory: "/app",
    timeoutSeconds: 5,
  };
  // A single quote inside a quoted argument closes the quotes, adds an escaped quote and opens
  // them again: "echo ", then \', then "a b", then \', then an empty rest. The empty third
  // argument shows as ''. "sh" and "-c" need no quotes.
  expect(readablePreview(JSON.stringify(command)).text).toBe(
    String.raw`sh -c 'echo '\''a b'\''' ''`,
  );
  // These two fields are not part of the line, so they must surface as warnings. The pattern also
  // fixes their order: what is obeyed comes before what is not kept.
  const warned = JSON.stringify({ ...command, obeys: ["node_modules"], notKept: ["film.mp4"] });
  expect(readablePreview(warned).warnings?.join()).toMatch(/node_modules.*film\.mp4/);
  // `env` has no place in the line, so the preview must list the fields, where the changed PATH
  // can be read.
  const longer = JSON.stringify({ ...command, env: { PATH: "/tmp" } });
  expect(readablePreview(longer).text).toContain('env: {\n    "PATH": "/tmp"');
  // Further lines of a value are indented by two spaces. Without that, the "file path: c" inside
  // the content would look like a field of its own and could be mistaken for the real path.
  expect(readablePreview('{"file_path":"a.txt","content":"b\\nfile path: c"}').text).toBe(
    "file path: a.txt\ncontent: b\n  file path: c",
  );
});

// Two neighbouring names in a right-to-left script would normally be laid out as one run, with the
// first on the right. For "mv" that would make source and target look swapped.
test("names that are written from right to left keep their places in a command", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("local-agent");
  const place = { workingDirectory: "/app", timeoutSeconds: 5 };
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "agent-consent",
    requestId: "move",
    toolName: "execute_command",
    inputPreview: JSON.stringify({ command: "mv", args: ["טיוטה", "סופי"], ...place }),
  });
  // Compares positions on the screen, because the order in the DOM is right even when the browser
  // draws the names the other way round.
  const leftOf = async (name: string) =>
    (await page.getByText(name).findElement()).getBoundingClientRect().left;
  expect(await leftOf("'טיוטה'")).toBeLessThan(await leftOf("'סופי'"));
});

// Hidden characters become their code point in brackets, while a line break, a tab and an accented
// letter stay as they are.
test("what would hide a part of a command shows as a sign", () => {
  expect(revealHidden("rm a\u202e\u0007\n\tb\u{e0041} é")).toBe(
    "rm a⟨U+202E⟩⟨U+0007⟩\n\tb⟨U+E0041⟩ é",
  );
  // Long runs of blanks or line breaks are replaced by a sign with their count. Otherwise 400
  // spaces would push "-R", and 50 line breaks the final "/", far out of view.
  expect(revealHidden(`ls${" ".repeat(400)}-R${"\n".repeat(50)}/`)).toBe(
    "ls ⟨␣×400⟩ -R\n⟨↵×50⟩\n/",
  );
});

// The sample text needs its invisible characters: they shape Sinhala, Persian and Khmer words,
// hold emoji together and order an Arabic date. The same characters beside the Latin letters "a"
// and "b" have no such use and must show.
test("joiners and directions show as a sign only where they belong to no text or emoji", () => {
  const text = "ශ්‍රී می‌خواهم ភាសា\u200bខ្មែរ 👩‍🎓 👩🏽‍🎓 ❤️‍🔥 \u200fرقم (٤\u200f/٢٠٢٦)";
  expect(revealHidden(`${text} a\u200db\u200c\u200f`)).toBe(`${text} a⟨U+200D⟩b⟨U+200C⟩⟨U+200F⟩`);
});

// The override character turns round what follows it, so the name would be drawn as "logoexe.png"
// although it ends in ".exe". It is put into every text field of the proposal and of both kinds of
// consent, since one forgotten field would be enough to mislead.
test("no text of what waits for approval can look like another one", async () => {
  const trick = "logo\u202egnp.exe";
  const host = hostWithProposal({
    type: "code-proposal",
    title: trick,
    securityRisks: [{ type: "danger", title: trick, description: trick }],
    packagesAdded: [trick],
    sqlQueries: [{ content: trick, description: trick }],
    filesChanged: [
      { name: trick, path: trick, summary: trick, type: "write", isServerFunction: false },
    ],
  });
  const { chatId } = await host.openChat();
  // Searches the markup and not just the visible text, so an attribute such as a tooltip counts as
  // well.
  const isRevealed = () => expect(document.body.innerHTML).not.toContain("\u202e");
  await expect.element(page.getByText("logo⟨U+202E⟩gnp.exe").last()).toBeVisible();
  isRevealed();

  const asked = { toolName: trick, toolDescription: trick, inputPreview: trick };
  const mcp = { kind: "mcp-consent", serverId: 1, serverName: trick } as const;
  // The kind also serves as the request id, which keeps the two requests apart. Closing each one
  // at the end lets the next one show.
  for (const kind of [{ kind: "agent-consent" } as const, mcp]) {
    const requestId = kind.kind;
    host.send(userInputEvents.requested, { ...request, ...kind, ...asked, chatId, requestId });
    await expect.element(page.getByText(/^Allow/).first()).toBeVisible();
    isRevealed();
    await button("Close").click();
  }
});

// Approvals of a mission are sent through the mission's own contract, not as an answer to a user
// input request. The call names the project, the mission and the approval id.
test("held calls of a mission's worker are decided in its chat, and a double click decides one", async () => {
  const host = new ComposerHost();
  host.accept(missionContracts.approveAction);
  const { chatId } = await host.openChat("local-agent");
  const approval = {
    requestingBot: "Ada",
    tool: "execute_command",
    actionCategory: "git_push",
    summary: "",
    status: "pending",
  } as const;
  for (const requestId of ["first", "second"])
    host.send(userInputEvents.requested, {
      ...request,
      chatId,
      kind: "mission-approval",
      requestId,
      projectId: 3,
      missionSlug: "launch",
      approval: { ...approval, id: `apprv_${requestId}` },
    });
  const approve = page.getByRole("button", { name: "Approve" });
  // Both approvals are listed at once, so the second button is enabled only when both have
  // appeared and accept clicks.
  await expect.element(approve.nth(1)).toBeEnabled();
  await approve.first().click();
  await expect
    .poll(() => host.take(missionContracts.approveAction))
    .toEqual([{ projectId: 3, slug: "launch", approvalId: "apprv_first", decision: "approved" }]);
  // The second one takes the place of the first.
  const atFirst = firstOf("section:only-of-type button:last-child");
  // Settling "first" leaves one section, and just then the selector matches. The observer has to
  // be running before this event, because the button is disabled only for a moment. That moment
  // keeps the second half of a double click from approving "second".
  host.send(userInputEvents.settled, { requestId: "first", outcome: "human" });
  expect(await atFirst).toEqual({ disabled: true });
  await expect.element(approve).toBeEnabled();
});

// Goes through a preselected option, a typed alternative, several choices and a skipped text,
// using both mouse and keyboard. The answers are keyed by question id and are sent together at the
// end.
test("a questionnaire sends an answer for every question", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat("plan");
  const options = ["Red", "Green", "Blue", "Fourth"];
  host.send(userInputEvents.requested, {
    ...request,
    chatId,
    kind: "questionnaire",
    requestId: "q",
    questions: [
      { id: "first", type: "radio", question: "Colour?", options },
      { id: "other", type: "radio", question: "Accent?", options },
      { id: "many", type: "checkbox", question: "Charts?", options },
      { id: "skipped", type: "text", question: "Slogan?", required: false },
    ],
  });
  // The first option is preselected, so an answer exists from the start. Of the four options three
  // are offered, and the last one is dropped.
  await expect.element(page.getByRole("radio", { name: "Red" })).toBeChecked();
  await expect.element(page.getByText("Fourth")).not.toBeInTheDocument();
  await page.getByRole("radio", { name: "Red" }).click();
  await userEvent.tab();
  await userEvent.tab();
  await userEvent.keyboard("{Enter}");
  // Choosing the free field gives up the preselected option. While it is empty there is no answer,
  // so "Next" stays disabled until something is typed.
  await page.getByPlaceholder("Other...").click();
  await expect.element(button("Next")).toBeDisabled();
  await userEvent.keyboard("Teal{Enter}");
  // "Blue" is clicked before "Red" on purpose: the answer keeps the order of the clicks and puts
  // the typed text last, giving "Blue, Red, Grey".
  await page.getByRole("checkbox", { name: "Blue" }).click();
  await page.getByRole("checkbox", { name: "Red" }).click();
  await page.getByPlaceholder("Other...").fill("Grey");
  await button("Next").click();
  // The last question is not required, so Enter in the empty field submits. It still gets an
  // entry, "(no answer)", so that no question is missing from the result.
  await userEvent.keyboard("{Enter}");

  await shows("Submitting...");
  const answers = { first: "Red", other: "Teal", many: "Blue, Red, Grey", skipped: "(no answer)" };
  expect(host.take(userInputContracts.respond)).toEqual([
    { requestId: "q", response: { kind: "questionnaire", answers } },
  ]);
});

// Covers two rules: a question that appears must not take the focus from someone who is typing,
// and a half-written answer belongs to its chat and survives a change of chats.
test("a question takes no words of a prompt, and keeps its answer while another chat is shown", async () => {
  const host = new ComposerHost();
  const { chatId, store, router } = await host.openChat("plan");
  const appId = host.app.id;
  const { id: other } = host.addChat({ appId });
  const show = (id: number) =>
    selectChat({ store, router: router as never }, { chatId: id, appId });
  await type("One ");
  // The request id contains the chat id, so the questions of the two chats have separate answers
  // even though their texts are the same.
  const ask = (askingChatId: number) =>
    host.send(userInputEvents.requested, {
      ...request,
      chatId: askingChatId,
      kind: "questionnaire",
      requestId: `q${askingChatId}`,
      questions: [{ id: "who", type: "text", question: "For whom?" }],
    });
  ask(chatId);
  const answer = page.getByRole("textbox", { name: "For whom?" });
  await expect.element(answer).toBeVisible();
  // Typed without focusing anything first. The letters land wherever the focus is, and that must
  // still be the prompt, which becomes "One prompt".
  await userEvent.keyboard("prompt");
  await expectText("One prompt");

  await answer.fill("Anglers");
  show(other);
  await expect.element(answer).not.toBeInTheDocument();
  // A focusable element outside the composer, in the role of a text field. The question for the
  // other chat must leave the focus here too, and not just when the prompt has it.
  const codeField = document.createElement("div");
  Object.assign(codeField, { role: "textbox", tabIndex: 0 });
  document.body.append(codeField);
  onTestFinished(() => codeField.remove());
  codeField.focus();
  ask(other);
  await expect.element(answer).toBeVisible();
  expect(document.activeElement).toBe(codeField);
  show(chatId);
  await expect.element(answer).toHaveValue("Anglers");
});

// The list of sub-agents gets its answer after the chat is open, so it must be read again when the
// chat begins to stream.
test("to-dos show, and so do sub-agents that start after the chat was opened", async () => {
  const host = new ComposerHost();
  const { chatId, store } = await host.openChat("local-agent");
  const todos = [
    { id: "1", content: "Schema", status: "completed" },
    { id: "2", content: "Form", status: "in_progress" },
  ] as const;
  store.set(chatTodosAtom, new Map([[chatId, todos]]));
  // The folded header names the to-do in progress and counts the completed ones: "Schema" is done
  // and "Form" is running, hence "Form (1/2)".
  await button("Form (1/2)").click();
  await shows("1 of 2 To-dos Completed");

  const task = (id: string, more: Partial<AgentTaskSummary>) =>
    ({
      id,
      role: "tester",
      inputTokens: null,
      outputTokens: null,
      costUsd: null,
      ...more,
    }) as AgentTaskSummary;
  // The first task has no cost or tokens yet and adds nothing to the sum. The cost of the second,
  // 0.01234, shows with four decimals as "$0.0123", and its missing output tokens count as 0 in
  // "1200+0tok".
  host.answer(agentTaskContracts.listForChat, () => [
    task("a", { status: "running" }),
    task("b", { status: "blocked", inputTokens: 1200, costUsd: 0.01234 }),
  ]);
  host.machines.publishChat(chatId, { phase: "streaming" });
  await expect.element(page.getByTestId("running-agents")).toHaveTextContent("Tester");
  await button("2 subtasks · 1 running $0.0123").click();
  await shows("1200+0tok");
});

const change = { summary: "", type: "write" } as const;
/**
 * Lists "page.tsx" twice, because an answer can write the same file more than once. The summary
 * counts it once: one query, two server functions and "1 file", not two. The query drops a table
 * so that the warning about data shows as well.
 */
const proposal: CodeProposal = {
  type: "code-proposal",
  title: "Add a table",
  securityRisks: [],
  packagesAdded: [],
  sqlQueries: [{ content: "DROP TABLE a;" }],
  filesChanged: ["one.ts", "two.ts", "page.tsx", "page.tsx"].map((name) => ({
    ...change,
    name,
    path: name,
    isServerFunction: name !== "page.tsx",
  })),
};

/** Resolves to the button's first state, which soon changes. */
function firstOf(selector: string): Promise<{ disabled: boolean }> {
  // Call this before the step that makes the button appear. If nothing matches later, the promise
  // stays open and the test runs into its time limit.
  const first = Promise.withResolvers<{ disabled: boolean }>();
  const observer = new MutationObserver(() => {
    const found = document.querySelector<HTMLButtonElement>(selector);
    // Changes elsewhere in the page also end up here, so the observer keeps running until the
    // selector finds something.
    if (!found) return;
    first.resolve({ disabled: found.ariaDisabled === "true" });
    observer.disconnect();
  });
  // Watches added and removed elements but no attributes. The callback runs right after the button
  // is inserted, before a later update can enable it.
  observer.observe(document.body, { childList: true, subtree: true });
  return first.promise;
}

/**
 * The proposal hangs on message 9 and is looked up anew on each request. As soon as that message
 * has an approval state the answer is null, so a test decides a proposal by replacing
 * `host.messages`.
 */
function hostWithProposal(waiting = proposal): ComposerHost {
  const host = new ComposerHost();
  host.messages = [message(9, "assistant", "")];
  host.answer(proposalContracts.getProposal, ({ chatId }) =>
    host.messages[0]?.approvalState ? null : { proposal: waiting, chatId, messageId: 9 },
  );
  return host;
}

/**
 * The smallest record of a finished turn. The chat id doubles as the entity key, and "turn" links
 * the intent with the operation.
 */
const completionOf = (chatId: number): ChatTurnCompletion => ({
  intentId: "turn",
  invocationRef: { kind: "chat-stream", entityKey: chatId, operationId: "turn" },
  outcome: "completed",
  targetAppId: null,
});

// Follows one proposal through a failed approval and then a rejection. After the failure
// everything must stay blocked, and only the rejection frees the prompt that was typed in the
// meantime.
test("a code proposal blocks sending and the queue until it is decided, and stays when its approval fails", async () => {
  const host = hostWithProposal();
  host.answer(proposalContracts.approveProposal, () => ({ success: false, error: "No match" }));
  host.answer(proposalContracts.rejectProposal, () => {
    host.messages = [{ ...message(9, "assistant", ""), approvalState: "rejected" }];
  });
  // Has to start before the chat opens, since the card is drawn while opening and its button is
  // disabled only at first.
  const approveAtFirst = firstOf('[data-testid="approve-proposal-button"]');
  const { chatId } = await host.openChat();
  await shows("1 SQL query | 2 Server Functions | 1 file");
  await shows("Deletes or overwrites data");
  await shows("DROP TABLE a;");
  // The button to approve stands where the last question of the agent was.
  expect(await approveAtFirst).toMatchObject({ disabled: true });
  await type("Next{Enter}");
  await expect.element(button("Send message")).toBeDisabled();

  await button("Approve").click();
  // The contract reports the failure in its result instead of throwing, and the error reaches the
  // chat as an intent.
  expect(await host.machines.intents("REPORT_ERROR")).toMatchObject([{ error: "No match" }]);
  const waiting = { prompt: "Queued", persistence: "main-session" } as const;
  const queue = [{ itemId: "q", intentId: "q", editable: true, removable: true, ...waiting }];
  host.machines.publishChat(chatId, { queue, queuePaused: true });
  await expect.element(button("Resume queue")).toBeDisabled();
  // Sets the approval state on message 9, so the next lookup finds no proposal and the card goes.
  // "Next" is still in the prompt and can then be sent as the first turn.
  await button("Reject").click();
  await expect.element(button("Approve")).not.toBeInTheDocument();
  await button("Send message").click();
  await host.machines.turns(1);
});

// A waiting proposal stops sending, but changing what is already queued starts no turn and must
// remain possible.
test("a queued prompt can be edited before a proposal is decided", async () => {
  const host = hostWithProposal();
  const { machines } = host;
  const { chatId } = await host.openChat();
  const waiting = { prompt: "Queued", persistence: "main-session" } as const;
  const queue = [{ itemId: "q", intentId: "q", editable: true, removable: true, ...waiting }];
  // An accepted edit is complete only when the chat state names its mutation id as applied.
  // Without this reply the edit would stay pending.
  machines.answer = ({ encodedEvent }) => {
    const { mutationId } = encodedEvent as { mutationId: string };
    machines.publishChat(chatId, { lastQueueMutation: { mutationId, outcome: "applied" } });
    return { kind: "applied" };
  };
  machines.publishChat(chatId, { queue, queuePaused: true });
  await button("Edit").click();
  await type(" 1{Enter}");
  expect(await machines.intents("EDIT_QUEUE_ENTRY")).toMatchObject([{ prompt: "Queued 1" }]);
});

// The error text is the same in several steps, so the text alone cannot tell whether a closed
// banner should come back. A new failure has to count as new.
test("a closed error shows again when the next step fails with the same words, and goes when it succeeds", async () => {
  const host = hostWithProposal();
  host.answer(proposalContracts.approveProposal, () => ({ success: false, error: "No match" }));
  const { chatId } = await host.openChat();
  const banner = page.getByTestId("chat-error-box");
  // Clicking also proves that the banner is there, so each call checks that the error has shown
  // again before it closes it.
  const close = async () => {
    await banner.getByRole("button", { name: "Close" }).click();
    await expect.element(banner).not.toBeInTheDocument();
  };
  host.machines.publishChat(chatId, { error: "No match", phase: "errored" });
  await close();
  await button("Approve").click();
  await close();
  // The error keeps its words and only the finished turn is new, which must be enough to show the
  // banner again.
  host.machines.publishChat(chatId, { lastCompletion: completionOf(chatId) });
  await close();

  host.machines.publishChat(chatId, { error: "No answer" });
  await expect.element(banner).toBeVisible();
  // The banner is open at this point. An approval that succeeds removes it without a click on
  // "Close".
  host.answer(proposalContracts.approveProposal, () => ({ success: true }));
  await button("Approve").click();
  await expect.element(banner).not.toBeInTheDocument();
});

// While the lookup of the proposal is unanswered, nobody can tell whether the prompt may be sent.
// It is held as a draft until then.
test("a prompt that is faster than the changes of the last answer comes back", async () => {
  const host = hostWithProposal();
  const known = Promise.withResolvers<object>();
  host.answer(proposalContracts.getProposal, () => known.promise as never);
  const { chatId, store } = await host.openChat();
  await type("Next{Enter}");
  await expect.poll(() => store.get(heldDraftsAtom).get(chatId)).toMatchObject([{ text: "Next" }]);
  // The answer reveals a waiting proposal, so the held text returns to the prompt and nothing may
  // have been dispatched.
  known.resolve({ proposal, chatId, messageId: 9 });
  await expectText("Next");
  await expect.element(button("Send message")).toBeDisabled();
  expect(host.machines.dispatched).toEqual([]);
});

// Changes that are still being written cannot be decided yet. The card goes when streaming starts,
// and with it the block, so the prompt goes out as a turn.
test("the changes of an answer that still streams neither show nor keep a prompt from the queue", async () => {
  const host = hostWithProposal();
  const { chatId } = await host.openChat();
  await expect.element(button("Approve")).toBeVisible();
  host.machines.publishChat(chatId, { phase: "streaming" });
  await expect.element(button("Approve")).not.toBeInTheDocument();
  await type("Next{Enter}");
  await host.machines.turns(1);
});

// The number is how many cards with "Approve" the mode shows: none in "ask", one in "local-agent".
// In both the prompt is sent although the proposal is undecided.
test.each([
  ["ask", 0],
  ["local-agent", 1],
] as const)("in the mode %s a proposal does not block", async (mode, cards) => {
  const host = hostWithProposal();
  await host.openChat(mode);
  await expect.poll(() => button("Approve").elements().length).toBe(cards);
  await type("Next{Enter}");
  await host.machines.turns(1);
});

test("a picked component is named with the line on which it stands by now", async () => {
  const host = new ComposerHost();
  host.answer(appContracts.readAppFile, () => "// New\n<h1>\n  <b>Hi</b>");
  const { store } = await host.openChat();
  const mark = { code: "<b>Hi</b>", index: 0, count: 1 };
  const component = { id: "a", name: "b", relativePath: "a.tsx", lineNumber: 2, columnNumber: 2 };
  store.set(selectedComponentsAtom, [{ ...component, mark }]);
  await shows("a.tsx:3");
});

test("visual edits are saved even when the page does not answer, and stay when saving fails", async () => {
  const host = new ComposerHost();
  host.answer(visualEditingContracts.applyChanges, () => Promise.reject(new Error("Locked")));
  const { store } = await host.openChat();
  // This frame is never attached to the page, so nothing in it can reply to a message. Saving must
  // not depend on a reply.
  store.set(previewIframeElementAtom, document.createElement("iframe"));
  const edit = { componentId: "a", componentName: "h1", relativePath: "a.tsx", lineNumber: 1 };
  store.set(recordVisualEditAtom, { ...edit, textContent: "Hello" });
  store.set(visualEditingComponentAtom, { ...edit, id: "a", name: "h1", columnNumber: 1 });

  await button("Save Changes").click();
  await shows("Failed to save changes: Locked");
  expect(host.take(visualEditingContracts.applyChanges)).toMatchObject([
    { appId: host.app.id, changes: [{ textContent: "Hello" }] },
  ]);
  // Nothing can be edited while the files are written.
  expect(store.get(visualEditingComponentAtom)).toBeNull();
  await shows("1 component modified");
  await button("Discard").click();
  await expect.element(button("Save Changes")).not.toBeInTheDocument();

  // The end of a save takes only what it saved when the user edits another page by then.
  const saved = Promise.withResolvers<number[]>();
  host.answer(visualEditingContracts.applyChanges, () => saved.promise);
  // Components "a" and "b" go into the save that is now held open. While it runs, "a" is edited
  // again in another page.
  store.set(recordVisualEditAtom, { ...edit, textContent: "Again" });
  store.set(recordVisualEditAtom, { ...edit, componentId: "b", textContent: "Saved" });
  await button("Save Changes").click();
  await shows("Saving...");
  await expect.poll(() => host.take(visualEditingContracts.applyChanges)).toHaveLength(1);
  store.set(previewIframeElementAtom, document.createElement("iframe"));
  store.set(recordVisualEditAtom, { ...edit, textContent: "Later" });
  // Still two, because the later text for "a" replaces the earlier one under the same component.
  await shows("2 components modified");
  // The save ends while another app is selected, so the cleanup must apply to the app that was
  // saved, not to the selected one.
  store.set(selectedAppIdAtom, 99);
  await expect.element(page.getByText("2 components modified")).not.toBeInTheDocument();
  saved.resolve([]);
  await shows(/saved to source/);
  store.set(selectedAppIdAtom, host.app.id);
  // "b" was saved as it stands and is removed. "a" was saved as "Again" but now says "Later", so
  // it stays as the one unsaved edit.
  await shows("1 component modified");
});

// "running-out" wins over "long": 250,000 of 260,000 gives the former, 250,000 of 1,000,000 the
// latter. The space left does not decide alone: 30,000 left of 180,000 warns, but 21,000 left of
// 24,000 does not. An unknown count gives no warning.
test.each([
  [150_000, 1_000_000, null],
  [150_000, 180_000, "running-out"],
  [250_000, 1_000_000, "long"],
  [250_000, 260_000, "running-out"],
  [null, 30_000, null],
  [3000, 24_000, null],
  [20_000, 24_000, "running-out"],
])("%s tokens in a window of %s give the warning %s", (tokens, window, warning) => {
  expect(contextWarning(tokens, window)).toBe(warning);
});

test("choosing the files of a large codebase goes on when they have become few enough", async () => {
  const host = new ComposerHost();
  // Read by the token count on each call and lowered to 1000 when the paths are set. The figure on
  // the page can change only if the tokens are counted again after the pattern is saved.
  let codebaseTokens = 90_000;
  host.answer(chatContracts.countTokens, () => ({
    ...tokenCount,
    codebaseTokens,
    actualMaxTokens: codebaseTokens,
  }));
  const noPaths = { contextPaths: [], smartContextAutoIncludes: [], excludePaths: [] };
  host.answer(contextContracts.getContextPaths, () => noPaths);
  host.answer(contextContracts.setContextPaths, () => void (codebaseTokens = 1000));
  await host.openChat("build");
  await button("Choose files").click();
  await page.getByLabelText("Include pattern").fill("src/**");
  await userEvent.keyboard("{Enter}");
  await shows(/about 1,000 tokens now/);
});

test("a full context is shown, and summarized into a new chat of the same mode", async () => {
  const host = new ComposerHost();
  host.answer(chatContracts.countTokens, () => tokenCount);
  const { chatId } = await host.openChat("plan");
  await button("More actions").click();
  await page.getByText("Show token usage").click();
  await shows("100%");
  await shows("Context window: 128K");

  await button("Summarize").click();
  // The prompt names the old chat, whose content is to be summarized, while the turn itself runs
  // in the newly created second chat. That chat takes over the mode "plan".
  const [turn] = await host.machines.turns();
  expect(turn?.prompt).toBe(`Summarize from chat-id=${chatId}`);
  expect(turn?.chatId).toBe(host.chats[1]?.id);
  expect(host.take(chatContracts.createChat)).toMatchObject([{ initialChatMode: "plan" }]);
});
