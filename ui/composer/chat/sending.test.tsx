/*
 * Checks what leaves the composer when a prompt is sent or a queued one is edited, and what
 * becomes of the draft afterwards. The tests open a chat on a ComposerHost, type into its editor
 * and read the dispatched turns or intents from the host's machines. They play the host's part by
 * publishing chat state back. Where the order of events matters, a promise is held open so that
 * the user can act while a request is pending. The queue tests share openQueue as their starting
 * point.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { visualEditingContracts } from "#bridge/contracts/visual-editing.ts";
import type { QueuedChatTurn } from "#bridge/shared/chat-turns/chat-stream.ts";
import { selectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { chatDraftInputsAtom } from "#ui/base/state/chats.ts";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { readDraftAttachments, heldDraftsAtom } from "#ui/shared/drafts.ts";
import { pendingVisualEditsAtom, recordVisualEditAtom } from "#ui/shared/preview/state.ts";
import {
  attach,
  button,
  ComposerHost,
  expectText,
  message,
  textFile,
  type,
} from "../test-support/test-composer.tsx";

const component = { id: "a:1:2", name: "Hero", relativePath: "a", lineNumber: 1, columnNumber: 2 };

test("a turn carries the text, the files, the picked components and the Tasks toggle", async () => {
  const host = new ComposerHost();
  const { store } = await host.openChat("ask");
  // Spaces alone are no prompt. Enter sends nothing and leaves them in the editor, which is why
  // the turn below starts with three spaces.
  await type("   {Enter}");
  await expect.element(button("Send message")).toBeDisabled();

  store.set(selectedComponentsAtom, [component]);
  await attach(textFile("a.txt"));
  // The name of the button tells the current state, so clicking it while it says Off switches the
  // planner tasks on.
  await button("Tasks Off: Planner task access disabled").click();
  await type("Why?{Enter}");

  expect(await host.machines.turns()).toMatchObject([
    {
      prompt: "   Why?",
      attachments: [{ name: "a.txt", attachmentType: "chat-context" }],
      selectedComponents: [component],
      includePlannerTasks: true,
      requestedChatMode: "ask",
    },
  ]);
  await expectText("");
  await expect.element(page.getByText("a.txt")).not.toBeInTheDocument();
  await expect.element(page.getByText("Hero")).not.toBeInTheDocument();
});

test("unsaved visual edits are saved before the model changes the same files", async () => {
  const host = new ComposerHost();
  // Held open to look at the moment between the request to save and the turn.
  const saved = Promise.withResolvers<number[]>();
  host.answer(visualEditingContracts.applyChanges, () => saved.promise);
  const { store } = await host.openChat("local-agent");
  const { id: componentId, name: componentName, relativePath, lineNumber } = component;
  const edited = { componentId, componentName, relativePath, lineNumber };
  store.set(recordVisualEditAtom, { ...edited, textContent: "Friday" });
  // Only the id differs in the position data, and that is enough to make this a second pending
  // edit beside the first.
  store.set(recordVisualEditAtom, { ...edited, componentId: "b:1:2", styles: {} });
  store.set(selectedComponentsAtom, [{ ...component, text: "Monday" }]);
  await type("Add an icon{Enter}");
  await expect.poll(() => host.take(visualEditingContracts.applyChanges)).toHaveLength(1);
  // The save is still pending here, so no turn may have gone out yet.
  expect(await host.machines.turns(0)).toEqual([]);
  // With [1] as the answer, the edit at index 0 counts as saved and leaves the pending ones, while
  // b:1:2 at index 1 stays.
  saved.resolve([1]);
  const [turn] = await host.machines.turns(1);
  // The component was picked with the text Monday. The turn has to carry Friday, the text that has
  // just been saved, or the model would be told something the file no longer says.
  expect(turn?.selectedComponents).toEqual([{ ...component, text: "Friday" }]);
  // The code of the other has changed meanwhile.
  expect([...store.get(pendingVisualEditsAtom).values()]).toMatchObject([{ componentId: "b:1:2" }]);
});

test("a slow classifier lets neither a second Enter repeat the files nor a later prompt overtake", async () => {
  const host = new ComposerHost();
  // The request for "one" never settles, so its turn can go out only if the composer gives up
  // waiting. It then has no mode, which the last check expects as null. Other prompts are
  // classified at once.
  host.answer(chatContracts.classifyMode, ({ prompt }) =>
    prompt === "one" ? new Promise<never>(() => {}) : ({ mode: "ask" } as const),
  );
  await host.openChat(null);
  await attach(textFile("a.txt"));
  // The second Enter falls into the wait for "one" and must not yield a turn of its own. "two"
  // gets its mode at once but still has to queue up behind "one".
  await type("one{Enter}{Enter}two{Enter}");

  const turns = await host.machines.turns(2);
  expect(turns.map((turn) => [turn.prompt, turn.attachments?.length])).toEqual([
    ["one", 1],
    ["two", undefined],
  ]);
  expect(turns[0]?.requestedChatMode).toBeNull();
});

test("a prompt for a local model is shown to no classifier", async () => {
  const host = new ComposerHost();
  host.settings.selectedModel = { provider: "ollama", name: "qwen3:8b" };
  // An answer is provided so that a mistaken request would succeed and show twice: as mode "ask"
  // in the turn and as a channel among the requests.
  host.answer(chatContracts.classifyMode, () => ({ mode: "ask" }) as const);
  await host.openChat(null);
  await type("Why?{Enter}");
  expect((await host.machines.turns())[0]?.requestedChatMode).toBeNull();
  expect(host.requests.map(([channel]) => channel)).not.toContain("chat:classify-mode");
});

test("a refused turn comes back in front of what was typed since; a stored or queued one does not", async () => {
  const host = new ComposerHost();
  const { chatId } = await host.openChat();
  await attach(textFile("a.txt"));
  // "second" is typed before the host has decided on the first turn, so a refusal finds text in
  // the editor that it must not overwrite.
  await type("first{Enter}second");
  const [refused] = await host.machines.turns();
  // The intentId ties the refusal to the turn whose text and file are to come back.
  host.machines.publishChat(chatId, {
    lastAcceptance: { intentId: refused!.intentId, acceptance: "rejected", error: "No room" },
  });
  await expectText("first\n\nsecond");
  await expect.element(page.getByText("a.txt")).toBeVisible();

  await type("{Enter}");
  // This turn fails after its message was accepted. The prompt is already stored in the chat, so
  // putting it back into the composer would invite sending it twice.
  const { intentId, invocationRef } = (await host.machines.turns(2))[1]!;
  host.machines.publishChat(chatId, {
    phase: "errored",
    error: "Overloaded Fallbacks=[{secret}]",
    lastAcceptance: { intentId, acceptance: "message-accepted" },
    lastCompletion: {
      intentId,
      invocationRef: invocationRef!,
      outcome: "errored",
      targetAppId: null,
    },
  });
  // The exact match proves that everything from "Fallbacks=[" on is cut off before the error is
  // shown.
  await expect.element(page.getByText("Overloaded", { exact: true })).toBeVisible();
  await expectText("");

  await type("third{Enter}");
  // A queued prompt is visible in the queue, so the composer must stay empty here as well.
  const waiting = (await host.machines.turns(3))[2]!;
  host.machines.publishChat(chatId, {
    queue: [queued("third")],
    lastAcceptance: { intentId: waiting.intentId, acceptance: "queued" },
  });
  await expect.element(page.getByTestId("queue-header")).toBeVisible();
  await expectText("");
});

test("a turn that never reached the host comes back with the reason", async () => {
  const host = new ComposerHost();
  // The dispatch itself is refused, so no acceptance is ever published. Bringing back the text has
  // to rest on this answer alone.
  host.machines.answer = () => ({ kind: "rejected", reason: "host-disposing" });
  await host.openChat();
  await type("Keep me{Enter}");
  await expect.element(page.getByText(/rejected: host-disposing/)).toBeVisible();
  await expectText("Keep me");
});

test("the first prompt after a switch to plan mode starts a new chat, also on a second try", async () => {
  const host = new ComposerHost();
  host.messages = [message(1, "user", "Earlier")];
  host.answer(chatContracts.createChat, () => Promise.reject(new Error("Disk full")));
  const { chatId, address, router, store } = await host.openChat();
  await button("Chat mode: Build").click();
  await page.getByRole("menuitemradio", { name: /^Plan/ }).click();
  // The disabled voice button is the sign that the switch to plan mode has arrived; a prompt typed
  // earlier could still go out in the old mode.
  await expect.element(button("Start a voice conversation")).toBeDisabled();

  await type("Plan it{Enter}");
  await expect.element(page.getByText("Disk full")).toBeVisible();
  await expectText("Plan it");

  // From here on createChat succeeds, but not before the test resolves this promise. That leaves
  // room for a second prompt and a navigation while the new chat does not exist yet.
  const created = Promise.withResolvers<void>();
  host.answer(chatContracts.createChat, async () => {
    await created.promise;
    return host.addChat({ chatMode: "plan" }).id;
  });
  // The failed try left "Plan it" in the editor, so Enter alone sends it again.
  await type("{Enter}");
  // The user adds something, and looks something up meanwhile.
  await type("With tests{Enter}");
  // A reload at this moment would bring both back.
  const sent = [{ text: "Plan it" }, { text: "With tests" }];
  // Both prompts are held under the id of the old chat, in the order in which they were sent.
  expect(store.get(heldDraftsAtom).get(chatId)).toMatchObject(sent);
  await router.navigate({ to: "/settings" });
  created.resolve();
  const [turn, next] = await host.machines.turns(2);
  // The user has gone to the settings meanwhile, and the finished chat must not pull him away from
  // there.
  expect(address()).toBe("/settings");
  expect(turn).toMatchObject({ prompt: "Plan it", requestedChatMode: "plan" });
  expect(turn?.chatId).not.toBe(chatId);
  // "With tests" was sent from the old chat, but while the new one was being created, so it has to
  // follow "Plan it" there.
  expect(next).toMatchObject({ prompt: "With tests", chatId: turn?.chatId });

  // A prompt sent from the plan chat itself stays in it; the switch has had its effect and starts
  // no further chat.
  selectChat({ store, router: router as never }, { chatId: turn!.chatId, appId: host.app.id });
  await type("More{Enter}");
  expect((await host.machines.turns(3))[2]?.chatId).toBe(turn?.chatId);
});

/**
 * The prompt doubles as item id and intent id, so prompts in one queue must differ. The extra
 * fields are spread last and override the defaults, as editable: false does further down.
 */
const queued = (prompt: string, more?: Partial<QueuedChatTurn>): QueuedChatTurn => ({
  itemId: prompt,
  intentId: prompt,
  prompt,
  persistence: "main-session",
  editable: true,
  removable: true,
  ...more,
});

const fileOfB = {
  name: "b.txt",
  type: "text/plain",
  data: "data:text/plain;base64,Yg==",
  attachmentType: "chat-context",
} as const;

/** A streaming chat in which "A" and "B" wait, and whose composer holds a draft with a file. */
async function openQueue() {
  const host = new ComposerHost();
  const window = await host.openChat();
  const { machines } = host;
  // An object rather than a plain value, since a test changes the outcome between two edits and
  // the answer below reads it at the time of the dispatch.
  const queueChanges = { outcome: "applied" as "applied" | "rejected" };
  // Accepts whatever is dispatched. If the event has a mutationId, its outcome is also published
  // as the chat's last queue mutation, and it is that state which decides whether an edit is over.
  machines.answer = ({ encodedEvent }) => {
    const { mutationId } = encodedEvent as { mutationId?: string };
    if (mutationId)
      machines.publishChat(window.chatId, { lastQueueMutation: { mutationId, ...queueChanges } });
    return { kind: "applied" };
  };
  machines.publishChat(window.chatId, {
    phase: "streaming",
    invocationRef: { kind: "chat-stream", entityKey: window.chatId, operationId: "turn" },
    capabilities: { canSubmit: true, canCancel: true, canPauseQueue: true, canResumeQueue: false },
    queue: [queued("A"), queued("B", { attachments: [fileOfB] })],
  });
  await attach(textFile("draft.txt"));
  await type("draft");
  return { ...window, host, machines, queueChanges };
}

/**
 * Waits until the prompt is in the editor, because keys typed before that would end up in the
 * draft.
 */
async function edit(index: number, prompt: string) {
  await button("Edit").nth(index).click();
  await expectText(prompt);
}

test("editing a queued prompt sets the draft aside, and ends only when the host took the edit", async () => {
  const { machines, queueChanges, store, chatId } = await openQueue();
  await edit(0, "A");
  await expect.element(page.getByText("draft.txt")).not.toBeInTheDocument();
  // A reload at this moment would bring it back.
  expect(store.get(heldDraftsAtom).get(chatId)).toMatchObject([{ text: "draft" }]);
  // Makes A1 out of A. Opening B afterwards submits A1 without an Enter, which accounts for the
  // first of the three edits expected below.
  await type("1");
  await edit(1, "B");
  await expect.element(page.getByText("b.txt")).toBeVisible();

  // A refused edit must not end: B2 stays in the editor and can be sent again. So B2 is dispatched
  // twice, first refused and then applied.
  queueChanges.outcome = "rejected";
  await type("2{Enter}");
  await expect.element(page.getByText(/mutation was rejected/)).toBeVisible();
  await expectText("B2");

  queueChanges.outcome = "applied";
  await type("{Enter}");
  // The applied edit ends the editing, and the draft set aside at the start returns together with
  // its file.
  await expectText("draft");
  await expect.element(page.getByText("draft.txt")).toBeVisible();
  expect(await machines.intents("EDIT_QUEUE_ENTRY", 3)).toMatchObject([
    { itemId: "A", prompt: "A1" },
    { itemId: "B", prompt: "B2", attachments: [fileOfB] },
    { itemId: "B", prompt: "B2" },
  ]);
  // Or the host could send a prompt that is still edited.
  await machines.intents("PAUSE_QUEUE", 2);
  await machines.intents("RESUME_QUEUE", 2);
  // The first intent of all is a pause and the last one a resume, so the queue is halted before
  // the first edit and released after the final one.
  expect(machines.dispatched.at(0)).toMatchObject({ encodedEvent: { type: "PAUSE_QUEUE" } });
  expect(machines.dispatched.at(-1)).toMatchObject({ encodedEvent: { type: "RESUME_QUEUE" } });
});

test("while the host takes an edit, the user types on, stops the turn, edits another one, or leaves the chat", async () => {
  const { host, machines, chatId, store, router } = await openQueue();
  // Kept because the replacement below still needs it to publish the outcome, just later.
  const { answer } = machines;
  // Replaced by a fresh promise for each scenario. The answer reads the variable when an edit is
  // dispatched, so the new promise has to be in place before that.
  let taken = Promise.withResolvers<void>();
  machines.answer = (intent) => {
    const { type: kind } = intent.encodedEvent as { type: string };
    if (kind !== "EDIT_QUEUE_ENTRY") return answer(intent);
    // The dispatch is acknowledged at once while the outcome waits for the promise. The user acts
    // in this gap.
    void taken.promise.then(() => answer(intent));
    return { kind: "applied" };
  };
  await edit(0, "A");
  // "next" is typed after the Enter, so it belongs neither to A1 nor to the queue. Once the edit
  // is taken, it is added behind the draft.
  await type("1{Enter}next");
  expect(await machines.intents("EDIT_QUEUE_ENTRY")).toMatchObject([{ prompt: "A1" }]);
  taken.resolve();
  await expectText("draft\n\nnext");

  taken = Promise.withResolvers();
  // Nothing here publishes a changed queue, so the entry still reads A and each scenario starts
  // from the same text.
  await edit(0, "A");
  await type("2{Enter}");
  await button("Stop generating").click();
  taken.resolve();
  await expectText("draft\n\nnext");

  taken = Promise.withResolvers();
  await edit(0, "A");
  await type("3{Enter}");
  // Clicked without the helper, which would wait for B in the editor while the edit of A is still
  // pending.
  await button("Edit").nth(1).click();
  taken.resolve();
  await expectText("B");

  taken = Promise.withResolvers();
  await type("2");
  // Leaving B for A submits B2, and the chat is then left before the host has taken it.
  await button("Edit").first().click();
  const show = (id: number) =>
    selectChat({ store, router: router as never }, { chatId: id, appId: host.app.id });
  show(host.addChat({ appId: host.app.id }).id);
  await expectText("");
  show(chatId);
  // The edit is still pending on return, so its text is shown again and not the draft.
  await expectText("B2");
  taken.resolve();
  // Going away has also dropped the request to edit A: when B2 is taken, the draft appears and not
  // A.
  await expectText("draft\n\nnext");
});

test("an edit that is cut short keeps what was typed, and touches no other chat's draft", async () => {
  const { host, machines, chatId, store, router } = await openQueue();
  await edit(0, "A");
  await type(" discarded");
  // Cancel is the one way out here that throws the typed text away.
  await button("Cancel").click();
  await expectText("draft");

  await edit(0, "A");
  await type("1");
  // The entry vanishes from the queue during its edit, so there is nothing left to save A1 to. The
  // text is kept by putting it behind the draft.
  machines.publishChat(chatId, { queue: [queued("B")] });
  await expectText("draft\n\nA1");

  const other = host.addChat({ appId: host.app.id });
  store.set(chatDraftInputsAtom, (drafts) => new Map(drafts).set(other.id, "elsewhere"));
  const show = (id: number) =>
    selectChat({ store, router: router as never }, { chatId: id, appId: host.app.id });
  // With A gone, B is now the entry at index 0.
  await edit(0, "B");
  show(other.id);
  await expectText("elsewhere");
  // B was opened but not changed, so leaving the chat adds nothing to the draft.
  expect(store.get(chatDraftInputsAtom).get(chatId)).toBe("draft\n\nA1");

  show(chatId);
  await edit(0, "B");
  await attach(textFile("new.txt"));
  show(other.id);
  await expectText("elsewhere");
  // An added file counts as a change and joins the draft's files when the edit is cut short. b.txt
  // is not among them, as it belongs to the queued entry.
  const files = readDraftAttachments(store, chatId).map(({ file }) => file.name);
  expect(files).toEqual(["draft.txt", "new.txt"]);
});

test("after a click on Send the user types on", async () => {
  const host = new ComposerHost();
  await host.openChat();
  await type("First");
  await button("Send message").click();
  await host.machines.turns(1);
  // The keys go to whatever has the focus, so the click on Send must have given it back to the
  // editor.
  await userEvent.keyboard("Second");
  await expectText("Second");
});

test("the second half of a double click on Send does not stop the turn", async () => {
  const { machines } = await openQueue();
  // A click's detail is its count within a series, so 2 marks the second half of a double click.
  // By then Send may have turned into Stop under the pointer.
  const secondClick = new MouseEvent("click", { bubbles: true, detail: 2 });
  button("Stop generating").element().dispatchEvent(secondClick);
  await type("{Enter}");
  // Waiting for a later turn gives a mistaken stop time to show up before the pauses are counted.
  await machines.turns(1);
  await machines.intents("PAUSE_QUEUE", 0);
});

test("Stop pauses the queue before it cancels, and an emptied queue resumes by itself", async () => {
  const { machines, chatId } = await openQueue();
  await button("Stop generating").click();
  await machines.intents("CANCEL");
  // If the cancel came first, the host could start A as soon as the running turn ends. The
  // comparison also fails on any further intent, as the lengths must agree.
  expect(machines.dispatched.map(({ encodedEvent }) => encodedEvent)).toMatchObject([
    { type: "PAUSE_QUEUE" },
    { type: "CANCEL" },
  ]);

  const followUp = queued("Continue", { editable: false });
  machines.publishChat(chatId, { phase: "idle", queuePaused: true, queue: [followUp] });
  await expect.element(page.getByTestId("queue-header")).toHaveTextContent("1 Queued Paused");
  await expect.element(button("Edit")).not.toBeInTheDocument();
  await button("Reject and delete").click();
  await machines.intents("REMOVE_QUEUE_ENTRY");
  // The empty queue alone has to bring about the resume; nothing is clicked for it.
  machines.publishChat(chatId, { queue: [] });
  await machines.intents("RESUME_QUEUE");
});

function transferOf(...files: File[]): DataTransfer {
  const transfer = new DataTransfer();
  for (const file of files) transfer.items.add(file);
  return transfer;
}

test("cells of a spreadsheet are pasted as text, though their picture comes along", async () => {
  const host = new ComposerHost();
  await host.openChat();
  await type("Check ");
  // The clipboard offers a picture, plain text and an HTML table at once, and the plain text has
  // to win. In the next test pictures come with plain text but without HTML, and there the files
  // win.
  const clipboardData = transferOf(new File(["x"], "image.png", { type: "image/png" }));
  clipboardData.setData("text/plain", "Oak\t191,34");
  clipboardData.setData("text/html", "<table><tr><td>Oak</td><td>191,34</td></tr></table>");
  const init = { bubbles: true, cancelable: true, clipboardData };
  // A browser inserts nothing by itself for a paste event made by script, so the text in the turn
  // comes from the editor's own handler.
  document
    .querySelector("[data-composer-editor]")!
    .dispatchEvent(new ClipboardEvent("paste", init));
  await type("{Enter}");
  const [turn] = await host.machines.turns();
  expect(turn).toMatchObject({ prompt: "Check Oak\t191,34" });
});

test("pasted and dropped files wait for their type, within the limits", async () => {
  const host = new ComposerHost();
  await host.openChat();
  // Looked up anew at each use, so that it is the editor then on the page.
  const target = () => document.querySelector("[data-composer-editor]")!;
  const init = { bubbles: true, cancelable: true };
  const drop = (...files: File[]) =>
    target().dispatchEvent(new DragEvent("drop", { ...init, dataTransfer: transferOf(...files) }));

  await type("Look");
  const image = () => new File(["x"], "image.png", { type: "image/png" });
  const clipboardData = transferOf(image(), image());
  clipboardData.setData("text/plain", "not pasted");
  target().dispatchEvent(new ClipboardEvent("paste", { ...init, clipboardData }));
  await page.getByRole("button", { name: /^Upload file to codebase/ }).click();

  // Moves the focus away from the editor first; otherwise the check after Escape would pass even
  // if closing the dialog did not restore it.
  page.getByRole("button", { name: "Send message" }).element().focus();
  drop(textFile("cancelled.zip"));
  await expect.element(page.getByRole("dialog", { name: "Attach file" })).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  expect(document.activeElement).toBe(target());
  // Nine files would fit on their own, but with the two pasted pictures they make 11. The whole
  // drop is refused, not just the file too many: the turn below has the two pictures alone.
  drop(...Array.from({ length: 9 }, () => textFile("too-many.txt")));
  await expect.element(page.getByText("You can attach up to 10 files at a time.")).toBeVisible();

  await type("{Enter}");
  const [turn] = await host.machines.turns();
  expect(turn?.prompt).toBe("Look");
  // Both pictures were called image.png. The number at the end of the new name, 1 or 2, keeps them
  // apart.
  expect(turn?.attachments).toMatchObject(
    [1, 2].map((number) => ({
      name: expect.stringMatching(`^pasted-image-[\\dTZ-]+-${number}\\.png$`),
      attachmentType: "upload-to-codebase",
    })),
  );
});
