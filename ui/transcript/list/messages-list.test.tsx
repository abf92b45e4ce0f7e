/*
 * Renders the chat panel in a real browser around a TestChat and checks what the transcript shows,
 * what it keeps mounted and where it scrolls. showChat starts most tests; those that must first
 * prepare the app, the host's answers or the card views build the TestChat themselves. A test then
 * drives the turn with startTurn, append and endTurn, or lets the host answer and send events.
 * Rows mount and get their heights after the render, so most checks wait or poll. Plain calls of
 * elements() do not wait, and so come after a check that does.
 */
import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { chatContracts, messagesPerPage } from "#bridge/contracts/chat.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { userInputContracts, userInputEvents } from "#bridge/contracts/user-input.ts";
import { appendCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { appendInterruptionMarker } from "#bridge/shared/chat-turns/interruption.ts";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";
import { RESPONSE_TAG_PREFIX } from "#bridge/shared/response-tags/vocabulary.ts";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { queryClient } from "#ui/base/query-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { distanceToEnd, nextFrame } from "#ui/shared/message-list.ts";
import { getUserInputRequestStore } from "#ui/shared/user-input/request-store.ts";
import { ChatPanel } from "../chat-panel.tsx";
import { renderChat } from "../test-support/render-chat.tsx";
import { sampleTags, unclosed } from "../test-support/sample-tags.ts";
import { TestChat } from "../test-support/test-chat.ts";

const paragraphs = "The tide turns twice a day.\n\n".repeat(10);

/**
 * The messages are set before the render, so the list opens with them. Waiting until it is visible
 * matters, because element() needs the list to be on the page already.
 */
async function showChat(...messages: Parameters<TestChat["setMessages"]>) {
  const chat = new TestChat();
  chat.setMessages(...messages);
  const { screen } = await renderChat(chat);
  const locator = screen.getByTestId("messages-list");
  await expect.element(locator).toBeVisible();
  return { chat, screen, list: locator.element() };
}

test("a long chat opens at its end, renders little, and is whole wherever the user goes", async () => {
  const messages = Array.from({ length: 1000 }, (_, index) => `Message ${index}.`);
  const { screen, list } = await showChat(...messages);
  await expect.element(screen.getByText("Message 999.")).toBeInViewport();
  // Four messages at the end are mounted at once by MessagePages, the others only near the view.
  // The limit of 50 leaves room for those and still fails if whole pages were mounted.
  expect(list.querySelectorAll("article").length).toBeLessThan(50);

  // The rows above get their heights only now, and move the list once more.
  await expect
    .poll(() => {
      // Rows mount after this code has run, so the text read on the next line is that from before
      // the jump. A later poll finds the rows.
      list.scrollTop = 0;
      return list.textContent;
    })
    .toContain("Message 0.");
  // The button exists only while the list does not follow, so finding it also shows that the jump
  // to the top has let go of the end.
  await screen.getByRole("button", { name: "Scroll to bottom" }).click();
  await expect.element(screen.getByText("Message 999.")).toBeInViewport();
  // Rows that were mounted near the top have to go again once they are far from the view.
  await expect.element(screen.getByText("Message 0.")).not.toBeInTheDocument();
});

test("a long chat opens with its end, which stays as it is when the rest comes", async () => {
  const chat = new TestChat();
  const { appId, chatId: id, host } = chat;
  const messages = Array.from({ length: 110 }, (_, index) => {
    return { id: index + 1, role: "user" as const, content: `Message ${index}.` };
  });
  const whole = { id, appId, title: "", messages, chatMode: null, referencedApps: [] };
  const rest = Promise.withResolvers<typeof whole>();
  // The cut lies at the start of a page. A page is keyed by the id of its first message, so the
  // page that comes first here has the same key when it is the fourth of the whole chat, and React
  // keeps its elements. A cut inside a page would change the keys.
  const end = { ...whole, messages: messages.slice(3 * messagesPerPage) };
  // The end is answered at once, while the whole chat waits for the promise above. That gives the
  // test time to look at the end alone.
  host.answer(chatContracts.getChatEnd, () => ({ chat: end, isWhole: false }));
  host.answer(chatContracts.getChat, () => rest.promise);
  // Without a cached copy the panel has to load the chat through the two answers above.
  queryClient.removeQueries(chatQuery(id));
  const { screen } = await renderChat(chat);
  const last = screen.getByText("Message 109.");
  await expect.element(last).toBeInViewport();
  const shown = last.element();

  rest.resolve(whole);
  const list = screen.getByTestId("messages-list").element();
  await expect.poll(() => list.querySelectorAll("article").length).toBeLessThan(50);
  // The short list passes the check before this one as well, so only the count in the store tells
  // that the rest has arrived.
  await expect.poll(() => chat.store.get(chatMessagesAtom).get(id)).toHaveLength(110);
  await expect.element(last).toBeInViewport();
  // Compares the element itself and not its text: a row that was mounted anew would look the same
  // and still fail.
  expect(last.element()).toBe(shown);
  // The rows above get their heights only now, and move the list once more.
  await expect
    .poll(() => {
      list.scrollTop = 0;
      return list.textContent;
    })
    .toContain("Message 0.");
});

test("the list follows an answer until the user scrolls up, and again in the next turn", async () => {
  // Thirty paragraphs make the answer long enough to scroll up in it by 300 pixels.
  const { chat, screen, list } = await showChat("Tell me", paragraphs.repeat(3));
  chat.startTurn();
  chat.append(`${paragraphs}First end`);
  await expect.element(screen.getByText("First end")).toBeInViewport();

  await userEvent.wheel(list, { delta: { y: -300 } });
  await expect.element(screen.getByRole("button", { name: "Scroll to bottom" })).toBeVisible();
  // The list stood at its end, so a wheel move of 300 pixels leaves just that distance. Polling
  // lets the scroll finish before its offset is read below.
  await expect.poll(() => distanceToEnd(list)).toBe(300);
  const top = list.scrollTop;
  chat.append(`\n\n${paragraphs}Second end`);
  await expect.element(screen.getByText("Second end")).toBeInTheDocument();
  // The follower scrolls in the frame in which the size changes. One frame later a list that still
  // followed would have moved.
  await nextFrame();
  expect(list.scrollTop).toBe(top);

  // A turn with a new id makes useFollowEnd scroll to the end, even though the user had left it.
  chat.startTurn("next");
  await expect.element(screen.getByText("Second end")).toBeInViewport();
});

test("what streams in is not replaced by the shorter text that was stored meanwhile", async () => {
  const { chat, screen } = await showChat("Tell me", "The tide");
  chat.startTurn();
  chat.append(" turns twice");
  const { appId, chatId: id } = chat;
  // The prompt differs from the one on the page, so that its new text proves the stored copy has
  // arrived. Only then does the check of the longer answer mean anything.
  const messages = [
    { id: 1, role: "user" as const, content: "Tell me more" },
    { id: 2, role: "assistant" as const, content: "The tide" },
  ];
  const stored = { id, appId, title: "", messages, chatMode: null, referencedApps: [] };
  chat.host.answer(chatContracts.getChat, () => stored);
  await queryClient.invalidateQueries(chatQuery(id));
  await expect.element(screen.getByText("Tell me more")).toBeVisible();
  await expect.element(screen.getByText("The tide turns twice")).toBeVisible();
});

test("an answer that an error has cut says why, unless the error is shown already", async () => {
  // The line break is there on purpose: the answer is expected to show the message on one line,
  // with a space in its place.
  const error = "Too many requests:\ntry again";
  const { chat, screen } = await showChat("Tell me", appendInterruptionMarker("The tide", error));
  await expect.element(screen.getByText("Too many requests: try again")).toBeVisible();
  await expect.element(screen.getByText("The tide", { exact: true })).toBeVisible();
  // With the error in the stream's own state, the answer is expected to fall back on a general
  // sentence.
  chat.publishStream({ phase: "errored", error });
  await expect.element(screen.getByText(/^This response was interrupted/)).toBeVisible();
});

test("while a turn waits for the user, nothing looks busy", async () => {
  const call = `<${RESPONSE_TAG_PREFIX}mcp-tool-call tool="execute_command" call-id="a">\n{}\n</${RESPONSE_TAG_PREFIX}mcp-tool-call>`;
  const { chat, screen } = await showChat("Test it", call);
  const { host, store, chatId } = chat;
  // Nothing is pending at the start, so the waiting state below can come only from the event.
  host.answer(userInputContracts.getPending, () => []);
  getUserInputRequestStore({ store }).start();
  chat.startTurn();
  await expect.element(screen.getByRole("button", { name: /1 running/ })).toBeVisible();

  const request = { requestId: "r", chatId, deadlineAt: 0, classifier: "none" } as const;
  host.send(userInputEvents.requested, { ...request, kind: "agent-consent", toolName: "x" });
  await expect.element(screen.getByRole("button", { name: /Waiting for you/ })).toBeVisible();
  // The indicator has the role of a status, so none may be left while the turn waits. It must come
  // back once the request with the same id is settled.
  await expect.element(screen.getByRole("status")).not.toBeInTheDocument();

  host.send(userInputEvents.settled, { requestId: "r", outcome: "human" });
  await expect.element(screen.getByRole("button", { name: /1 running/ })).toBeVisible();
  await expect.element(screen.getByRole("status", { name: "Answering" })).toBeVisible();
});

// The first two cases differ only in a later message: the label stays the same, but the question
// is put only under the last answer.
test.each([
  { approvalState: null, shown: "Not applied", asks: true, offersEdit: false },
  { approvalState: null, shown: "Not applied", later: ["And?"], asks: false, offersEdit: false },
  { approvalState: "approved" as const, shown: "Approved", asks: false, offersEdit: true },
  { approvalState: "rejected" as const, shown: "Rejected", asks: false, offersEdit: false },
])("changes are told as $shown", async ({ approvalState, shown, later = [], asks, offersEdit }) => {
  const chat = new TestChat();
  const { write, addDependency } = sampleTags;
  // The same file is written twice, once whole and once cut off. An approved answer must therefore
  // offer one edit button and not two.
  const content = [write, addDependency, unclosed(write)].join("\n\n");
  chat.setMessages("Go", { content, approvalState }, ...later);
  // An editor that draws nothing will do, since the test only counts the buttons that lead to it.
  const views = { FileEditor: () => null };
  const { screen } = await renderChat(
    chat,
    <ChatPanel chatId={chat.chatId} header={null} composer={null} cardViews={views} />,
  );
  await expect.element(screen.getByText(shown, { exact: true })).toBeVisible();
  // Waits for the card of the package, because the two counts below are taken at once and would
  // find nothing on a page that is not ready.
  await expect.element(screen.getByText("date-fns@4")).toBeVisible();
  expect(screen.getByText(/^Do you want/).elements()).toHaveLength(asks ? 1 : 0);
  // The button opens the file as it is, which lacks what was not approved, or was cut off.
  expect(screen.getByRole("button", { name: "Edit" }).elements()).toHaveLength(offersEdit ? 1 : 0);
});

test("an answer does not ask about packages that are being installed", async () => {
  const { chat, screen } = await showChat("Go", sampleTags.addDependency);
  const question = screen.getByText(/^Do you want/);
  await expect.element(question).toBeVisible();
  // With auto-approve this belongs to the turn.
  chat.startTurn();
  await expect.element(question).not.toBeInTheDocument();
  chat.endTurn();
  await expect.element(question).toBeVisible();

  // Stays open until the test resolves it, so that the approval is under way for as long as the
  // check needs.
  const approval = Promise.withResolvers<void>();
  const mutationKey = queryKeys.proposals.approval({ chatId: chat.chatId });
  const mutation = { mutationKey, mutationFn: () => approval.promise };
  // Puts a mutation with the approval's key straight into the cache, without a click. The question
  // has to vanish for that key alone. The mutation changes no message, so the question comes back
  // when it ends.
  const end = queryClient.getMutationCache().build(queryClient, mutation).execute(undefined);
  await expect.element(question).not.toBeInTheDocument();
  approval.resolve();
  await end;
  await expect.element(question).toBeVisible();
});

test("an answer that changes nothing is not called approved", async () => {
  const { screen } = await showChat("Plan it", {
    content: "Like this?",
    approvalState: "approved",
  });
  // Comes first, because the label would also be missing from a page that has not rendered yet.
  await expect.element(screen.getByText("Like this?")).toBeVisible();
  await expect.element(screen.getByText("Approved")).not.toBeInTheDocument();
});

test("an answer looks the same however it arrives, and what is on the page stays there", async () => {
  const answer = `${sampleTags.think}Some **bold** text.\n\n\`\`\`\ncode\n\`\`\`\n\n${sampleTags.write}\n\n- one\n- two`;
  // The same answer is there twice: stored whole in the second message, and streamed into the
  // empty fourth one. Their visible text is compared at the end.
  const { chat, screen, list } = await showChat("Earlier", answer, "Again", "");
  const [whole, streamed] = list.querySelectorAll('[data-role="assistant"]');
  chat.startTurn();
  await expect.element(screen.getByRole("status", { name: "Answering" })).toBeVisible();

  const findCard = () => streamed?.querySelector("[data-state]") ?? null;
  let firstCard: Element | null = null;
  // Pieces of up to nine characters, line breaks included, cut through tags and Markdown marks.
  // The check below fails if the beginning of such a tag is ever shown as text.
  for (const piece of answer.match(/.{1,9}/gs) ?? []) {
    chat.append(piece);
    await nextFrame();
    expect(streamed?.textContent).not.toMatch(/<\/?(?:velk|think)/);
    // Keeps the first card that appears. The last line of the test asks whether this very element
    // is still on the page, which it would not be if the end of the turn had built the cards anew.
    firstCard ??= findCard();
  }
  // What is on the page may lag behind the pieces.
  await expect.poll(findCard).not.toBeNull();
  firstCard ??= findCard();
  chat.endTurn();
  // The streamed answer may still show the text of its thought where the stored one shows only the
  // title. That text is taken out, so that the rest must match exactly.
  await expect
    .poll(() =>
      (streamed as HTMLElement).innerText.replace(
        /Reading the gauge\n+Reading.*?value\./s,
        "Reading the gauge",
      ),
    )
    .toBe((whole as HTMLElement).innerText);
  expect(firstCard?.isConnected).toBe(true);
});

test("a card that was cut off stays so while a later answer streams", async () => {
  // The cancelled answer has a turn after it, whose empty answer is the one that streams. Only the
  // last message may count as being written, or the old card would look busy again.
  const { chat, screen } = await showChat(
    "One",
    appendCancellationMarker(unclosed(sampleTags.write)),
    "Two",
    "",
  );
  chat.startTurn();
  await expect.element(screen.getByRole("status", { name: "Answering" })).toBeVisible();
  await expect.element(screen.getByText("Did not finish")).toBeVisible();
  // MessagePages also marks the prompt before a cancelled answer, so the word is not found on the
  // answer alone.
  expect(screen.getByText("Cancelled", { exact: true }).elements()).toHaveLength(2);
  expect(screen.getByTestId("restore-to-message-button").elements()).toHaveLength(1);
});

test("an attachment opens where its app's folder is by now", async () => {
  const path = ".morvint/media/tides.zip";
  // The stored path names a folder the app is no longer in. Only the part from .morvint on is
  // kept: /apps/before/.morvint/media/tides.zip has to open as
  // /apps/slipway/.morvint/media/tides.zip.
  const file = tag("attachment", { name: "tides.zip", path: `/apps/before/${path}` });
  const chat = new TestChat();
  chat.app.resolvedPath = "/apps/slipway";
  chat.host.answer(systemContracts.openFilePath, () => {});
  chat.setMessages(file);
  const { screen } = await renderChat(chat);
  const button = screen.getByRole("button", { name: "tides.zip Context" });
  // The app's record comes after the messages.
  await expect
    .poll(async () => {
      await button.click();
      return chat.host.take(systemContracts.openFilePath);
    })
    .toContain(`/apps/slipway/${path}`);
});

test.each([
  ["Fork chat only", false],
  ["Restore code & fork chat", true],
])("%s asks the host for a chat before the prompt", async (name, restoreCodebase) => {
  const file = tag("attachment", {
    name: "tides.zip",
    path: "/tides.zip",
    "attachment-type": "upload-to-codebase",
  });
  // The attachment is the third message and a prompt, which is why the intent below must carry
  // messageId 3.
  const { chat, screen } = await showChat("One", "Done", file);
  await expect.element(screen.getByRole("button", { name: "tides.zip Upload" })).toBeVisible();
  // The first prompt can have such a button too, so the last one is taken.
  await screen.getByRole("button", { name: "Restore to this point" }).last().click();
  await screen.getByRole("button", { name }).click();
  await expect
    .poll(() => chat.versionIntents())
    .toMatchObject([
      { type: "RESTORE_TO_MESSAGE", chatId: chat.chatId, messageId: 3, restoreCodebase },
    ]);
});
