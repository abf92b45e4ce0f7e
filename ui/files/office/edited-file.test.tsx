/*
 * Runs the spreadsheet and the document editor in a browser against a host whose only file is a
 * string in memory. openFile prepares the host's answers, the store and the kept edits, renders
 * the editor, and returns the handles with which a test types, closes the view or changes the file
 * behind the editor's back. The text of the file also serves as its version, so a save that names
 * an outdated text as `seen` fails with a conflict. The store outlives a closed view but not a
 * second openFile, which is how a crash is played.
 */
import { atom, createStore, useAtomValue } from "jotai";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { appContracts } from "#bridge/contracts/app.ts";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import { officeContracts } from "#bridge/contracts/office.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { begunAtom } from "#ui/base/state/begun.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import "#ui/styles/base.css";
import { editStatesAtom } from "../editor/edit-states.ts";
import CsvEditor from "./csv/csv-editor.tsx";
import DocxEditor from "./docx/docx-editor.tsx";

const button = (name: string) => page.getByRole("button", { name, exact: true });
const sees = (text: string) => expect.element(page.getByText(text).last()).toBeVisible();
/**
 * Kept edits are filed under a name made from this id, so each opened file needs a new one.
 */
let lastAppId = 0;

/** A file on a fake disk, whose lines are its cells or paragraphs. */
async function openFile(Editor: typeof CsvEditor, begun: unknown[] = []) {
  await page.viewport(900, 600);
  const appId = ++lastAppId;
  const host = new TestHost();
  // `kept` receives the text that an overwrite replaces. A test holds up writes by putting an open
  // promise into `isBusy`, and answers about the version with `isRead`.
  const disk = { text: "first", kept: "", isBusy: Promise.resolve(), isRead: Promise.resolve() };
  host.answer(officeContracts.getFileVersion, () => disk.isRead.then(() => disk.text));
  host.answer(appContracts.readAppFile, () => disk.text);
  // Empty paragraphs are dropped, so an Enter at the end of the text does not change what is
  // compared.
  const textOf = (tree: unknown) => collectOfficeText(tree).filter(Boolean).join("\n");
  // Kept edits arrive as `unsaved` and are parsed instead of the file. Each line becomes a
  // paragraph.
  host.answer(officeContracts.parseFile, ({ unsaved = disk.text }) => {
    if (!unsaved) throw new Error("There is no document.");
    const children = unsaved.split("\n").map((text) => ({ paragraph: { text } }));
    return { kind: "docx" as const, data: { sections: [{ children }] } };
  });
  host.answer(officeContracts.encodeFile, ({ tree }) => textOf(tree));
  const write = async (text: string, seen: unknown) => {
    // The comparison comes after the wait, so a held write is judged by what the disk holds once
    // it is let through.
    await disk.isBusy;
    // A write without `seen` is an overwrite: it goes through whatever the disk holds and puts the
    // old text into `kept`.
    if (!seen) disk.kept = disk.text;
    else if (seen !== disk.text) throw conflictError("It has changed.");
    disk.text = text;
    return { version: text };
  };
  host.answer(appContracts.editAppFile, ({ content, seen }) => write(content.trim(), seen));
  host.answer(officeContracts.writeDocxFile, (file) => write(textOf(file.document), file.seen));
  const isShownAtom = atom(true);
  const store = createStore();
  const field = appFieldName(`${secretFieldPrefix}office a`, appId);
  // Has the shape that `begun` below reads back: a map of entries for each field. All values share
  // one field, so a test can pass one at most.
  store.set(begunAtom, new Map(begun.map((value) => [field, new Map([[null, value]])])));
  await renderWithToasts(
    () => (
      <div style={{ height: 420 }}>
        {useAtomValue(isShownAtom) ? <Editor appId={appId} filePath="a" /> : "Closed"}
      </div>
    ),
    { store },
  );
  const close = async () => {
    store.set(isShownAtom, false);
    // Waits until the editor has left the page, so that reopen mounts a new one instead of keeping
    // the old.
    await sees("Closed");
  };
  return {
    disk,
    close,
    /** What the next run finds after a crash. */
    begun: () => [...store.get(begunAtom).values()].flatMap((entries) => [...entries.values()]),
    isMarkedUnsaved: () => store.get(editStatesAtom).size > 0,
    // Leaves the caret behind the new text and does not press Enter, so a test decides itself
    // whether the user is still typing.
    async replace(text: string, replacement: string) {
      await page.getByText(text).last().dblClick();
      await userEvent.keyboard(`{Control>}a{/Control}${replacement}`);
    },
    async reopen() {
      await close();
      store.set(isShownAtom, true);
    },
    changeOnDisk(text: string) {
      // The text must change before the versions are invalidated, or the editor could ask again
      // and get the old one.
      disk.text = text;
      host.invalidate([{ family: "versions", appId }]);
    },
  };
}

const editors = [
  ["spreadsheet", CsvEditor],
  ["document", DocxEditor],
] as const;

test.each(editors)("the %s editor follows its file and keeps unsaved edits", async (_, Editor) => {
  const file = await openFile(Editor);
  await sees("first");
  file.changeOnDisk("second");
  await file.replace("second", "mine");
  await file.reopen();
  // The edit has outlived the closed view, yet nothing was written.
  expect([file.disk.text, file.isMarkedUnsaved()]).toEqual(["second", true]);
  await button("Save").click();
  await expect.poll(file.isMarkedUnsaved).toBe(false);
  // The editor's own write is no change by somebody else.
  await file.replace("mine", "again");
  await button("Save").click();
  await expect.poll(() => file.disk.text).toBe("again");
  // Both saves named the version they were based on; one without `seen` would have filled `kept`.
  expect(file.disk.kept).toBe("");
});

test.each(editors)("after a crash, the %s editor shows the edits again", async (_, Editor) => {
  const file = await openFile(Editor);
  await file.replace("first", "mine");
  await userEvent.keyboard("{Enter}");
  // Edits are kept with some delay, hence the long timeout.
  await expect.poll(file.begun, { timeout: 10_000 }).toHaveLength(1);
  await file.close();
  // Only the kept edits pass over to the new host, store and app id. Their version is still the
  // text on disk, so no conflict is shown.
  const again = await openFile(Editor, file.begun());
  await sees("mine");
  expect([again.disk.text, again.isMarkedUnsaved()]).toEqual(["first", true]);
  await expect.element(button("Overwrite")).not.toBeInTheDocument();
  await button("Save").click();
  await expect.poll(() => again.disk.text).toBe("mine");
  expect(again.begun()).toEqual([]);
  await again.close();

  // This version differs from the text on disk, so the editor has to ask.
  await openFile(Editor, [{ version: "older", content: "mine" }]);
  await button("Discard my edits").click();
  await sees("first");
});

// The third column is the changed file: a line above the user's own, so the caret has to move down
// with its line.
test.each([
  ["spreadsheet", CsvEditor, "added\none two"],
  ["document", DocxEditor, "added\none two"],
])(
  "the user types on in the %s editor when it saves or reads its file",
  async (_, Editor, changed) => {
    const file = await openFile(Editor);
    await file.replace("first", "one");
    await button("Save").click();
    await expect.poll(() => file.disk.text).toBe("one");
    // Nothing is clicked before typing, so this fails if the save takes away the focus or moves
    // the caret.
    await userEvent.keyboard(" two{Control>}s{/Control}");
    await expect.poll(() => file.disk.text).toBe("one two");
    file.changeOnDisk(changed);
    await sees("added");
    await userEvent.keyboard("!");
    await button("Save").click();
    await expect.poll(() => file.disk.text).toBe(changed.replace("two", "two!"));

    // The first "?" is unsaved when "theirs" arrives, so the save stops at the conflict.
    // Overwriting writes "two!?", and the second "?" typed after it makes "two!??".
    await userEvent.keyboard("?");
    file.changeOnDisk("theirs");
    await userEvent.keyboard("{Control>}s{/Control}");
    await button("Overwrite").click();
    await userEvent.keyboard("?");
    await button("Save").click();
    await expect.poll(() => file.disk.text).toBe(changed.replace("two", "two!??"));
  },
);

test.each(editors)("the %s editor asks before it overwrites a change", async (_, Editor) => {
  const file = await openFile(Editor);
  await file.replace("first", "mine");
  file.changeOnDisk("theirs");
  await expect.element(button("Discard my edits")).toBeVisible();
  // Who types on at once types into their text.
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds back the version, so the user types into "theirs" before the editor has heard from the
  // disk again.
  file.disk.isRead = promise;
  await button("Discard my edits").click();
  await file.replace("theirs", "mine");
  resolve();
  file.changeOnDisk("newer");
  // The edits are based on "theirs" while the disk holds "newer", so this save must be refused and
  // leave the disk alone.
  await button("Save").click();
  await expect.element(button("Overwrite")).toBeVisible();
  expect(file.disk.text).toBe("newer");
  await button("Overwrite").click();
  await expect.poll(() => file.disk.text).toBe("mine");
  await expect.element(button("Overwrite")).not.toBeInTheDocument();
  expect(file.disk.kept).toBe("newer");
});

test("who takes his edits back sees what was written meanwhile", async () => {
  const file = await openFile(DocxEditor);
  await file.replace("first", "x");
  file.changeOnDisk("theirs");
  await expect.element(button("Overwrite")).toBeVisible();
  // Without unsaved edits there is no conflict left, and the editor loads the file again.
  await userEvent.keyboard("{Control>}z{/Control}");
  await sees("theirs");
});

test.each(editors)("the %s editor saves again what was typed during a save", async (_, Editor) => {
  const file = await openFile(Editor);
  const { promise, resolve } = Promise.withResolvers<void>();
  // The first save hangs in its write, so the second is asked for while it runs. Once released,
  // "second" is written and then "third", based on the version that the first write returned.
  file.disk.isBusy = promise;
  await file.replace("first", "second");
  await userEvent.keyboard("{Enter}{Control>}s{/Control}");
  await file.replace("second", "third");
  await userEvent.keyboard("{Enter}{Control>}s{/Control}");
  resolve();
  await expect.poll(() => file.disk.text).toBe("third");
  expect(file.isMarkedUnsaved()).toBe(false);
});

test("kept edits that are older than the file go with its save, also while the user types on", async () => {
  const file = await openFile(CsvEditor);
  await file.replace("first", "second");
  await userEvent.keyboard("{Enter}");
  await expect.poll(file.begun, { timeout: 10_000 }).toHaveLength(1);
  const { promise, resolve } = Promise.withResolvers<void>();
  file.disk.isBusy = promise;
  // This save carries "second" and hangs while "third" is typed. When it ends, the kept edits
  // based on "first" are outdated and must go; "third" is kept later, with "second" as its
  // version.
  await button("Save").click();
  await file.replace("second", "third");
  await userEvent.keyboard("{Enter}");
  resolve();
  await expect.poll(() => file.disk.text).toBe("second");
  await expect.poll(file.begun).toEqual([]);
  await expect
    .poll(file.begun, { timeout: 10_000 })
    .toEqual([{ version: "second", content: expect.stringContaining("third") }]);
});

test("edits that can't be read any more don't keep the file from being opened", async () => {
  // The version matches the disk, so only the content is at fault. The editor falls back to the
  // file and drops the entry.
  const file = await openFile(DocxEditor, [{ version: "first", content: "" }]);
  await sees("first");
  expect([file.isMarkedUnsaved(), file.begun()]).toEqual([false, []]);
});

// Parsing yields nothing in both cases, so the version alone decides the message: null means that
// there is no file.
test.each([
  ["gone", null, "This file has been deleted or moved."],
  ["there", "1", "Couldn't read this file. It may be corrupted or missing."],
])("a document without content says why while its file is %s", async (_, version, reason) => {
  const host = new TestHost();
  host.answer(officeContracts.getFileVersion, () => version);
  host.answer(officeContracts.parseFile, () => null);
  await renderWithToasts(() => <DocxEditor appId={++lastAppId} filePath="a" />);
  await sees(reason);
});
