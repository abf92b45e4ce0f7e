/*
 * Renders a chat whose last turn is prompt 3 and answer 4, presses the buttons under it and checks
 * what reaches the host: version intents for undo and redo, submitted prompts for retry. A scene
 * sets the host's replies before the chat is rendered, and the reply about later changes decides
 * the path. When it reports nothing, the action runs at once; when it reports something, a dialog
 * opens and no intent goes out until the user confirms; when it is null, a retry redoes the answer
 * in place. Intents and submissions arrive after several awaits, so the tests poll for them and
 * check that nothing else was sent only after a visible sign that the action has got that far.
 */
import { useAtomValue } from "jotai";
import { expect, test, vi } from "vitest";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import type { DataReturn } from "#bridge/shared/data-return.ts";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";
import { includePlannerTasksAtom } from "#ui/base/state/composer.ts";
import { readDraft } from "#ui/shared/drafts.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { ChatPanel } from "../chat-panel.tsx";
import { renderChat } from "../test-support/render-chat.tsx";
import { TestChat } from "../test-support/test-chat.ts";

/**
 * The baseline that counts as harmless: with it and no changed files, undo goes ahead without a
 * question.
 */
const unchangedData: DataReturn = { lost: null, staying: [], isMissing: false };

interface Scene {
  /**
   * The stored text of message 3, attachment tags included.
   */
  prompt?: string;
  /**
   * Laid over the content "Done" of message 4; the default commit hash is that of the newest
   * version.
   */
  answer?: Partial<ChatMessage>;
  /** Files that were changed after the answer; null when it is not known what that has changed. */
  laterChanges?: string[] | null;
  /** Files that somebody may have changed during a command. */
  doubtful?: string[];
  /**
   * Laid over the harmless baseline, so a test names just the part that should raise a question.
   */
  data?: Partial<DataReturn>;
  changedFiles?: string[];
}

/**
 * Unmounts the whole panel once another chat is selected, which lets a test take the footer away
 * while its action is still waiting.
 */
function SelectedChat({ chatId }: { chatId: number }) {
  const isSelected = useAtomValue(selectedChatIdAtom) === chatId;
  return isSelected && <ChatPanel chatId={chatId} header={null} composer={null} />;
}

async function showLastTurn({
  prompt = "Add tides",
  answer = { commitHash: "bbbb" },
  laterChanges = [],
  doubtful = [],
  data = {},
  changedFiles = ["src/a.ts"],
}: Scene = {}) {
  // The four messages get the ids 1 to 4, on which the expected message ids and the redo rule
  // below rest.
  const chat = new TestChat();
  const { host } = chat;
  chat.setMessages("Start", "Started", prompt, { content: "Done", ...answer });
  // Newest first, so the answer's commit "bbbb" is version 2 of 2 and "aaaa" is the one to go back
  // to.
  const versions = ["bbbb", "aaaa"].map((oid) => ({
    oid,
    message: `Commit ${oid}`,
    timestamp: 0,
    isFavorite: false,
    note: null,
  }));
  host.answer(versionContracts.listVersions, () => versions);
  // Line b goes while c and d come, which is the "+2 -1" that a file row shows.
  const modified = { type: "modified", oldContent: "a\nb\n", newContent: "a\nc\nd\n" } as const;
  host.answer(versionContracts.getVersionChanges, () =>
    changedFiles.map((path) => ({ ...modified, path })),
  );
  // An empty list still yields a reply without changes; null passes through the && and becomes the
  // reply itself, meaning that the changes are not known.
  host.answer(
    versionContracts.findLaterChanges,
    () => laterChanges && { files: laterChanges, doubtful, data: { ...unchangedData, ...data } },
  );
  // Redo is offered when this first message id is greater than the last id in the chat: 3 > 4
  // hides it at the start, 3 > 2 shows it once the turn is gone.
  host.answer(versionContracts.getUndoneTurn, () => ({
    firstMessageId: 3,
    isDatabaseBehind: true,
    staying: [],
  }));
  const { screen } = await renderChat(chat, <SelectedChat chatId={chat.chatId} />);
  // The name must match exactly, or "Undo" would also find "Undo anyway" and "Retry" also "Retry
  // from current code".
  const press = (name: string) => screen.getByRole("button", { name, exact: true }).click();
  return { chat, screen, press };
}

/**
 * The intent expected for taking back answer 4. It is mostly matched as a partial object, so the
 * operation id and other fields may come on top.
 */
const undoOf = (chat: TestChat, overwrite = false) => ({
  type: "UNDO",
  chatId: chat.chatId,
  messageId: 4,
  overwrite,
});

test("the answer's version and files show, and a file opens in the code view", async () => {
  const { chat, screen } = await showLastTurn();
  await expect.element(screen.getByText("Version 2:")).toBeVisible();
  await screen.getByRole("button", { name: "M src/ a.ts +2 -1" }).click();
  expect(chat.store.get(previewModeAtom)).toBe("code");
});

test("of a thousand changed files, only those near the view are compared", async () => {
  const changedFiles = Array.from({ length: 1000 }, (_, index) => `src/${index}.ts`);
  const { screen } = await showLastTurn({ changedFiles });
  await expect.element(screen.getByText("(1000)")).toBeVisible();
  // The header counts the full thousand, but rows exist in the DOM for a small part of them.
  expect(screen.getByTestId("modified-files-row").elements().length).toBeLessThan(200);
});

test("undo takes back the last answer, and redo the undo", async () => {
  const { chat, screen, press } = await showLastTurn();
  await press("Undo");
  await expect.poll(() => chat.versionIntents()).toMatchObject([undoOf(chat)]);
  // The messages have not changed yet, so the last id is still 4 and redo must stay hidden even
  // though the undo was sent.
  expect(screen.getByRole("button", { name: "Redo" }).query()).toBeNull();

  // Plays the host's part after the undo: the last id falls to 2, below the undone turn's 3, which
  // brings up redo and the note on the database.
  chat.setMessages("Start", "Started");
  await expect.element(screen.getByText(/database still has the changes/)).toBeVisible();
  await press("Redo");
  await expect.poll(() => chat.versionIntents().at(-1)).toMatchObject({ type: "REDO" });
});

test("a prompt without an answer can be undone, or no answer before it could", async () => {
  const { chat, press } = await showLastTurn();
  // The chat now ends with the user's message 3, so there is no answer and no commit, and undo
  // must name the prompt itself.
  chat.setMessages("Start", "Started", "Go on");
  await press("Undo");
  await expect.poll(() => chat.versionIntents()).toMatchObject([{ type: "UNDO", messageId: 3 }]);
});

test("undo asks before it reverts later changes too", async () => {
  const { chat, screen, press } = await showLastTurn({ laterChanges: ["src/a.ts"] });
  await press("Undo");
  await expect.element(screen.getByRole("dialog").getByText("src/a.ts")).toBeVisible();
  // The open dialog proves that the check for later changes is over, so an empty list here means
  // that undo really waits for consent.
  expect(chat.versionIntents()).toEqual([]);
  await press("Undo anyway");
  await expect.poll(() => chat.versionIntents()).toMatchObject([undoOf(chat, true)]);
});

test("retry restores first, and sends the prompt as it was, with its files", async () => {
  // Replaces one fetch, the one that reads the attachment's bytes; the same text must come back
  // below as base64.
  const fetched = vi.spyOn(globalThis, "fetch").mockResolvedValueOnce(new Response("13:25"));
  const file = tag("attachment", {
    name: "tides.txt",
    type: "text/plain",
    url: "velkrin-studio-media://media/a/tides.txt",
  });
  // The tag is part of the stored text. It must be gone from the prompt that is sent and come back
  // as a file.
  const { chat, press } = await showLastTurn({ prompt: `Add tides\n${file}\n` });
  chat.store.set(includePlannerTasksAtom, true);
  await press("Retry");
  await expect
    .poll(() => chat.submitted())
    .toMatchObject([
      {
        prompt: "Add tides",
        redo: false,
        includePlannerTasks: true,
        attachments: [{ name: "tides.txt", data: `data:text/plain;base64,${btoa("13:25")}` }],
      },
    ]);
  // One undo went out before the prompt. That is why the submission has redo false: the undo has
  // already removed the turn, so nothing is left to replace.
  expect(chat.versionIntents()).toMatchObject([undoOf(chat)]);
  fetched.mockRestore();
});

test("a prompt that the restore has removed goes into the composer when its turn is refused", async () => {
  const { chat, press } = await showLastTurn();
  await press("Retry");
  await expect.poll(() => chat.submitted()).toHaveLength(1);
  const intentId = chat.submitted()[0]?.intentId ?? "";
  // The refusal must carry the intent id of this very submission, since it is matched to the
  // prompt that waits to be restored.
  chat.publishStream({ lastAcceptance: { intentId, acceptance: "rejected", error: "No room" } });
  await expect.poll(() => readDraft(chat.store, chat.chatId).text).toBe("Add tides");
});

test("retry of an answer whose changes are not known redoes it in place", async () => {
  // Without knowledge of the changes nothing can be reverted, so the prompt is sent with redo true
  // and no undo goes before it.
  const { chat, press } = await showLastTurn({ laterChanges: null });
  await press("Retry");
  await expect.poll(() => chat.submitted()).toMatchObject([{ prompt: "Add tides", redo: true }]);
  expect(chat.versionIntents()).toEqual([]);
});

test("retry can keep later changes", async () => {
  const { chat, press } = await showLastTurn({ laterChanges: ["src/a.ts"] });
  await press("Retry");
  // The dialog's second way out: the prompt kept with the question is sent again, and the changed
  // files stay.
  await press("Retry from current code");
  await expect.poll(() => chat.submitted()).toMatchObject([{ redo: true }]);
  expect(chat.versionIntents()).toEqual([]);
});

// The last column counts the undo intents that were tried. A refused restore leaves one, while an
// unreadable attachment stops the retry before anything is reverted and leaves none.
test.each([
  ["the host refuses the restore", "Add tides", 1],
  [
    "an attachment cannot be read",
    tag("attachment", { name: "a.png", url: "https://example.org/a.png" }),
    0,
  ],
])("nothing is sent when %s", async (_, prompt, restores) => {
  const { chat, press } = await showLastTurn({ prompt });
  chat.machines.answer = () => ({ kind: "ignored", reason: "busy" });
  await press("Retry");
  await expect.poll(() => document.body.textContent).toContain("Failed to retry message");
  expect([chat.versionIntents().length, chat.submitted().length]).toEqual([restores, 0]);
});

test("a refused undo is reported by the host alone", async () => {
  const { chat, screen, press } = await showLastTurn();
  await press("Undo");
  await expect.poll(() => chat.versionIntents()).toHaveLength(1);
  // The settlement is matched by operation id, so the test takes the id from the intent that was
  // sent.
  const { operationId } = chat.versionIntents()[0]!;
  const error = { message: "The chat has gone on." };
  chat.publishVersions({ lastSettlement: { operationId, outcome: "failed", error } });
  // The button is enabled again only after the failure was handled, so a message of the footer's
  // own would have been raised by now.
  await expect.element(screen.getByRole("button", { name: "Undo", exact: true })).toBeEnabled();
  expect(document.body.textContent).not.toContain("Failed to undo");
});

test("an undo can leave later rows of the database, and what was changed during a command", async () => {
  const { chat, screen, press } = await showLastTurn({
    data: { lost: { rows: 3, objects: ["notes", "orders"] } },
    doubtful: ["mine.ts"],
  });
  // No file is listed as changed later; the doubtful file and the lost rows are enough to open the
  // dialog.
  await press("Undo");
  await expect.element(screen.getByText("mine.ts")).toBeVisible();
  // Only the user knows whose work it is.
  await expect.element(screen.getByRole("button", { name: "Undo anyway" })).toBeDisabled();
  await screen.getByRole("radio", { name: "Leave them as they are" }).click();
  await expect.element(screen.getByText(/^3 rows of the database/)).toBeVisible();
  await expect.element(screen.getByText(/: notes and orders/)).toBeVisible();
  await screen.getByRole("checkbox", { name: "Leave the database as it is" }).click();
  await press("Undo anyway");
  // Comparing the whole list also proves that one intent was sent, with both choices in it.
  await expect
    .poll(() => chat.versionIntents())
    .toEqual([
      expect.objectContaining({ ...undoOf(chat, true), leavesData: true, leavesDoubtful: true }),
    ]);
});

test("an undo asks first where the code of another chat needs what it takes back", async () => {
  // No rows, no objects and no changed files: the question comes from the data part of the reply
  // alone.
  const lost = { rows: 0, objects: [] };
  const { chat, screen, press } = await showLastTurn({ data: { lost, laterChats: ["Invoices"] } });
  await press("Undo");
  await expect.element(screen.getByText(/^These chats .*: Invoices$/)).toBeVisible();
  expect(chat.versionIntents()).toEqual([]);
});

test("an undo says first where it leaves the database as it is", async () => {
  const production = { service: "Neon" as const, database: "br-1", isProduction: true };
  const { chat, screen, press } = await showLastTurn({ data: { staying: [production] } });
  await press("Undo");
  // Found by its title, because this dialog announces what stays and not what would be lost.
  const question = screen.getByRole("dialog", { name: "The database stays as it is" });
  await expect
    .element(question.getByText(/changed the database at Neon, production/))
    .toBeVisible();
  expect(chat.versionIntents()).toEqual([]);
});

test("an undo ends without a trace when the chat goes on meanwhile", async () => {
  const { chat, screen, press } = await showLastTurn();
  // Holds back the reply on later changes, so that the chat can go on while undo waits for it.
  const found = Promise.withResolvers<{ files: []; doubtful: []; data: DataReturn }>();
  chat.host.answer(versionContracts.findLaterChanges, () => found.promise);
  await press("Undo");
  // The last id goes from 4 to 6. Undo compares it after the wait and gives up, as it would
  // otherwise take back a turn that is no longer the last.
  chat.setMessages("Start", "Started", "Add tides", "Done", "More", "Done too");
  found.resolve({ files: [], doubtful: [], data: unchangedData });
  // Waits for the end of the action; before that, an empty list of intents would prove nothing.
  await expect.element(screen.getByRole("button", { name: "Undo" })).toBeEnabled();
  expect(chat.versionIntents()).toEqual([]);
});

test("an undo goes on while the user is in another chat, and its question waits for him", async () => {
  const { chat, screen, press } = await showLastTurn();
  // Needs the chat to be selected when it starts. It resolves the reply only after the prompt has
  // left the page, so the rest of the undo runs with the footer unmounted.
  const undoAndLeave = async (files: string[]) => {
    const found = Promise.withResolvers<{ files: string[]; doubtful: []; data: DataReturn }>();
    chat.host.answer(versionContracts.findLaterChanges, () => found.promise);
    await press("Undo");
    chat.store.set(selectedChatIdAtom, chat.chatId + 1);
    await expect.element(screen.getByText("Add tides")).not.toBeInTheDocument();
    found.resolve({ files, doubtful: [], data: unchangedData });
  };
  await undoAndLeave(["src/a.ts"]);
  // The question is stored by chat and not in the footer, so it shows when the chat is selected
  // again.
  chat.store.set(selectedChatIdAtom, chat.chatId);
  await expect.element(screen.getByRole("dialog").getByText("src/a.ts")).toBeVisible();
  await press("Cancel");
  // With nothing to ask, the undo is sent although its chat is out of view.
  await undoAndLeave([]);
  await expect.poll(() => chat.versionIntents()).toMatchObject([undoOf(chat)]);
});
