/*
 * Tests the file editor with real keystrokes in a browser against a fake disk. The helper openFile
 * answers reads and writes from one object, whose hooks let a test delay or fail them, and mounts
 * the editors with a store of their own. Tests then type, change the disk with or without an
 * announcement, and poll the text, the cursor, the edit state and the disk. Saves are set off by
 * Ctrl+S, by leaving the editor, by a pause or by closing it.
 */
import { atom, createStore, useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { sha256Hex } from "#bridge/shared/sha256.ts";
import { queryClient } from "#ui/base/query-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { editorCursorAtom } from "#ui/base/state/panels.ts";
import "#ui/styles/base.css";
import { monaco } from "../monaco/monaco.ts";
import { AppFileEditor } from "./app-file-editor.tsx";
import { editorModelUri, editStatesAtom } from "./edit-states.ts";
import { findTextChange, type TextChange } from "./text-change.ts";

const filePath = "my notes.ini";
/**
 * Query cache and Monaco models outlive a test, so each opened file gets an app id of its own.
 */
let lastAppId = 0;

/** A file on a fake disk, and as many editors of it as `shown` says. */
async function openFile(
  text: string,
  {
    editors = 1,
    line = null as number | null,
    cursorLine = 0,
    kept = undefined as TextChange | undefined,
  } = {},
) {
  const appId = ++lastAppId;
  const host = new TestHost();
  const disk = { text, kept: "", afterRead: async () => {}, beforeWrite: async () => {} };
  host.answer(appContracts.readAppFile, async () => {
    // The text is taken before the wait, so a delayed answer carries what the disk held when the
    // read began.
    const read = disk.text;
    await disk.afterRead();
    return read;
  });
  // What the host announces after a write would hide a wrong text again.
  const editAppFile = { ...appContracts.editAppFile, invalidates: undefined };
  host.answer(editAppFile, async ({ content, seen }) => {
    await disk.beforeWrite();
    // A write without a hash of the text last seen goes through unconditionally, and what it
    // replaces is noted in kept. With a hash, the write is refused unless the disk still holds
    // that text.
    if (!seen) disk.kept = disk.text;
    else if (seen !== (await sha256Hex(disk.text))) throw conflictError("It has changed.");
    disk.text = content;
    return { version: await sha256Hex(content) };
  });
  const store = createStore();
  if (cursorLine)
    store.set(editorCursorAtom, { appId, path: filePath, lineNumber: cursorLine, column: 1 });
  const field = appFieldName(`${secretFieldPrefix}file ${filePath}`, appId);
  // This field is where the editor finds a change left from an earlier session; undefined means
  // there is none.
  store.set(begunFieldAtom(field), kept);
  const shownAtom = atom({ editors, line });
  function Editors() {
    const shown = useAtomValue(shownAtom);
    return Array.from({ length: shown.editors }, (_, index) => (
      <div key={index} style={{ height: 240 }}>
        <AppFileEditor
          appId={appId}
          filePath={filePath}
          initialLine={shown.line}
          persistCursor={editors === 1}
        />
      </div>
    ));
  }
  await renderWithToasts(Editors, { store });

  const model = () => monaco.editor.getModel(monaco.Uri.parse(editorModelUri({ appId, filePath })));
  // With several editors on the same model, this is the first of them.
  const view = () => monaco.editor.getEditors().find((editor) => editor.getModel() === model());
  const show = async (change: { editors?: number; line?: number }) => {
    // The count covers the Monaco editors of the whole page. A new line alone does not alter it,
    // so a test has to poll the cursor itself.
    store.set(shownAtom, (shown) => ({ ...shown, ...change }));
    await expect.poll(() => monaco.editor.getEditors().length).toBe(store.get(shownAtom).editors);
  };
  await show({});
  return {
    disk,
    model,
    show,
    text: () => model()?.getValue(),
    cursorLine: () => view()?.getPosition()?.lineNumber,
    // The store belongs to this one file, so the first entry is its state. It is undefined when no
    // edits are pending.
    state: () => [...store.get(editStatesAtom).values()][0],
    async type(keys: string) {
      view()?.focus();
      await userEvent.keyboard(keys);
    },
    // Changes the disk and announces it. A test that sets the disk's text directly leaves the
    // editor unaware until it saves.
    changeOnDisk(newText: string) {
      disk.text = newText;
      host.invalidate([{ family: "versions", appId }]);
    },
  };
}

/**
 * Losing the focus makes the editor save.
 */
const leaveEditor = () => (document.activeElement as HTMLElement).blur();

test("a changed file replaces the shown text, and the cursor stays on its line", async () => {
  const file = await openFile("a\nb\nc\n", { line: 3 });
  file.changeOnDisk("a\nnew\nlines\nc\n");
  await expect.poll(file.text).toBe("a\nnew\nlines\nc\n");
  expect([file.cursorLine(), file.state()]).toEqual([4, undefined]);
});

test("what others change elsewhere in the file joins the user's edits, at once and at a save", async () => {
  const file = await openFile("a\nb\nc\nd\n", { line: 3 });
  await file.type("1");
  file.changeOnDisk("new\na\nb\nc\nd\n");
  await expect.poll(file.text).toBe("new\na\nb\n1c\nd\n");
  expect(file.cursorLine()).toBe(4);
  // Not announced, so the save meets a hash that no longer matches and has to merge before it
  // writes again.
  file.disk.text = "new\na\nb\nc\nd\nlast\n";
  await file.type("2{Control>}s{/Control}");
  await expect.poll(() => file.disk.text).toBe("new\na\nb\n12c\nd\nlast\n");
  await expect.poll(file.state).toBeUndefined();
  // Still empty, so no write went through without a hash.
  expect(file.disk.kept).toBe("");
});

// The columns are the button, the text that editor and disk end up with, and the text that an
// unconditional write replaced. Discarding replaces nothing on the disk, hence the empty one.
test.each([
  ["Overwrite", "1a", "theirs"],
  ["Discard my edits", "theirs", ""],
])("edits to a file that has changed since wait for a decision: %s", async (...expected) => {
  const [choice, outcome, kept] = expected;
  const file = await openFile("a");
  await file.type("1");
  file.changeOnDisk("theirs");
  leaveEditor();
  await expect.poll(file.state).toMatchObject({ hasConflict: true, isSaving: false });
  expect([file.text(), file.disk.text]).toEqual(["1a", "theirs"]);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Reads stay unanswered from here, so the choice has to settle the state without one.
  file.disk.afterRead = () => promise;
  await page.getByRole("button", { name: choice }).click();
  await expect.poll(file.state).toBeUndefined();
  expect([file.text(), file.disk.text, file.disk.kept]).toEqual([outcome, outcome, kept]);
  resolve();
  await file.type("2{Control>}s{/Control}");
  await expect.poll(() => file.disk.text).toContain("2");
  // A later save must carry a hash again. Without one it would put the text from before it into
  // kept.
  expect(file.disk.kept).toBe(kept);
});

test("a conflict with a file that has vanished ends once the file is back", async () => {
  const file = await openFile("a");
  const { afterRead, beforeWrite } = file.disk;
  const vanished = () => Promise.reject(conflictError("It has vanished."));
  await file.type("1");
  // Reading and writing both fail now, so the conflict cannot be resolved by looking at the file
  // again.
  Object.assign(file.disk, { afterRead: vanished, beforeWrite: vanished });
  leaveEditor();
  await expect.poll(file.state).toMatchObject({ hasConflict: true, isSaving: false });
  Object.assign(file.disk, { afterRead, beforeWrite });
  file.changeOnDisk("a");
  // The state is still there, just without the conflict: the typed 1 is unsaved, and the next save
  // writes it along with the 2.
  await expect.poll(file.state).toMatchObject({ hasConflict: false });
  await file.type("2{Control>}s{/Control}");
  await expect.poll(() => file.disk.text).toBe("12a");
});

test("who discards his edits at the end of a line types on in that line", async () => {
  const file = await openFile("a\nb\nc", { line: 2 });
  await file.type("{End} and more");
  file.changeOnDisk("a\nB\nc");
  leaveEditor();
  await page.getByRole("button", { name: "Discard my edits" }).click();
  await file.type("2");
  // The cursor stood behind the discarded words, far beyond the end of the new line. It must land
  // behind the B and not on the next line.
  expect(file.text()).toBe("a\nB2\nc");
});

const lines = "zero\none\ntwo\nthree\nfour\nfive\n";
// After the name, a row holds the text before the edit, the text as typed, the disk at reopening
// and the expected text. Where both sides changed the same line, the disk wins; where the edit is
// already on the disk, it must not be applied twice, so b1 does not become b11.
test.each([
  ["others have added a line above", "a\nb\nc", "a1\nb\nc", "0\na\nb\nc", "0\na1\nb\nc"],
  [
    "others have changed a line near it",
    lines,
    lines.replace("two", "two mine"),
    lines.replace("five", "theirs"),
    lines.replace("two", "two mine").replace("five", "theirs"),
  ],
  ["others have changed the same line", "a\nb\nc", "a\nb1\nc", "a\ntheirs\nc", "a\ntheirs\nc"],
  ["it had just been saved", "a\nb", "a\nb1", "a\nb1", "a\nb1"],
  ["it was deleted at the end", "a\nb", "a\n", "a\nb", "a\n"],
])("what a crash kept from the disk is there again, once: %s", async (_, ...texts) => {
  const [base, typed, disk, expected] = texts;
  const file = await openFile(disk, { kept: findTextChange(base, typed) });
  expect(file.text()).toBe(expected);
  // Nothing has been typed yet: a restored edit reaches the disk by itself.
  await expect.poll(() => file.disk.text).toBe(expected);
  await file.type("2{Control>}s{/Control}");
  await expect.poll(() => file.disk.text).toContain("2");
});

test("the context menu hides the code below it", async () => {
  await openFile("one");
  await page.getByText("one").click({ button: "right" });
  const menu = page.getByRole("menu").element().closest(".monaco-scrollable-element");
  // Without a background of its own, the computed colour would be a transparent one.
  expect(getComputedStyle(menu!).backgroundColor).toBe("rgb(255, 255, 255)");
});

test("Ctrl+S saves, and so does a pause", async () => {
  const file = await openFile("a");
  const toasts = () => page.getByText("File saved").all().length;
  // Toasts of earlier tests may still be on the page, so the difference is what counts.
  const earlierToasts = toasts();
  await file.type("1{Control>}s{/Control}");
  // A save after a pause shows none.
  await expect.poll(toasts).toBe(earlierToasts + 1);
  expect(file.disk.text).toBe("1a");
  await file.type("2");
  await expect.poll(() => file.disk.text).toBe("12a");
});

test("a save forgets that the app had no problems", async () => {
  const file = await openFile("a");
  const queryKey = queryKeys.problems.byApp({ appId: lastAppId });
  // A passed result is put in the cache. It has to be gone after the save, not just marked as
  // stale.
  queryClient.setQueryData(queryKey, { problems: [], outcome: "passed" });
  await file.type("1{Control>}s{/Control}");
  await expect.poll(() => queryClient.getQueryData(queryKey)).toBeUndefined();
});

test("what is typed during a save is saved too, although the editor closes first", async () => {
  const file = await openFile("");
  const slowWrite = Promise.withResolvers<void>();
  // Holds the first write, which carries just the 1, until the 2 is typed and the editor is
  // closed.
  file.disk.beforeWrite = () => slowWrite.promise;
  await file.type("1");
  leaveEditor();
  await expect.poll(file.state).toMatchObject({ isSaving: true });
  await file.type("2");
  await file.show({ editors: 0 });
  slowWrite.resolve();
  // The model may go once the second write is done, so at this point the disk must already hold
  // both characters.
  await expect.poll(file.model).toBeNull();
  expect(file.disk.text).toBe("12");
});

test("a read that began before a save does not bring the old text back", async () => {
  const file = await openFile("a");
  await file.type("1");
  const [begun, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  file.disk.afterRead = () => {
    begun.resolve();
    return answered.promise;
  };
  file.changeOnDisk("a");
  await begun.promise;
  // Later reads answer at once; the first one still waits, holding the old text a.
  file.disk.afterRead = async () => {};
  leaveEditor();
  await expect.poll(file.state).toBeUndefined();
  answered.resolve();
  // A wrong text would arrive late and without a signal to poll for, so the test gives it time.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([file.text(), file.disk.text]).toEqual(["1a", "1a"]);
});

test("edits that could not be saved are there when the file opens again", async () => {
  const file = await openFile("a");
  file.disk.beforeWrite = () => Promise.reject(new Error("The disk is full"));
  await file.type("1");
  // Closing sets off a save, which fails. The edit has to survive without an editor.
  await file.show({ editors: 0 });
  await expect.element(page.getByText("The disk is full")).toBeVisible();
  file.disk.beforeWrite = async () => {};
  await file.show({ editors: 1 });
  // The button would be off if the pause had saved them already.
  await file.type("{Control>}s{/Control}");
  await expect.poll(() => file.disk.text).toBe("1a");
});

test("two editors share one text, which lives until the last one closes", async () => {
  const file = await openFile("a", { editors: 2 });
  await file.type("1{Backspace}");
  // Typing a character and deleting it again leaves the saved text, which does not count as an
  // edit.
  expect(file.state()).toBeUndefined();
  await file.show({ editors: 1 });
  expect(file.text()).toBe("a");
  await file.show({ editors: 0 });
  expect(file.model()).toBeNull();
});

test("a remembered cursor wins on opening, and a newly asked line in the open file", async () => {
  const file = await openFile("a\nb\nc\nd", { line: 2, cursorLine: 3 });
  expect(file.cursorLine()).toBe(3);
  await file.show({ line: 4.8 });
  await expect.poll(file.cursorLine).toBe(4);
  await file.show({ line: -1 });
  await expect.poll(file.cursorLine).toBe(1);
});
