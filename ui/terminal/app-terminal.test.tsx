/*
 * Runs the terminal panel in a browser against a model host, and checks what the shell is sent,
 * what reaches the clipboard and what the user sees. The host's answers are set before rendering,
 * because the panel opens its session by itself. Waiting for a resize or for the first write then
 * tells a test that it may go on with keys, pastes or host events.
 */
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { terminalContracts } from "#bridge/contracts/terminal.ts";
import { ThemeProvider } from "#ui/base/services/theme.tsx";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { AppTerminal } from "./app-terminal.tsx";
import { terminalEvents } from "./connection.ts";
import "#ui/styles/base.css";

const session = { sessionId: "s", shell: "sh", cwd: "/", appName: "Shop", scrollback: "" };
const ok = { ok: true } as const;

/**
 * The fixed size gives the emulator something to fit into. Input to the shell starts with the "rm
 * " from `takeFirstKeys`.
 */
function renderTerminal() {
  return renderWithToasts(() => (
    <ThemeProvider>
      <div className="flex h-100 w-200">
        <AppTerminal appId={1} fitSignal={1} takeFirstKeys={() => "rm "} onExit={() => {}} />
      </div>
    </ThemeProvider>
  ));
}

test.each([
  ["a new shell gets the answers that its programs wait for", true, "rm \u001B[?1;2cl"],
  ["a shell that is shown again gets no second answers", false, "rm l"],
])("%s", async (_, created, expected) => {
  const host = new TestModelHost();
  // Asks the terminal what it is, and the emulator answers ESC[?1;2c as if that were typed. A new
  // shell's program waits for it. For a shell that is shown again, the replayed question is an old
  // one, and an answer would arrive as stray input.
  const scrollback = "\u001B[c";
  const replay = { scrollback, scrollbackEndOffset: scrollback.length, cols: 80, rows: 24 };
  const written: string[] = [];
  host.answer(terminalContracts.open, () => ({ ...session, created }));
  host.answer(terminalContracts.serialize, () => replay);
  host.answer(terminalContracts.resize, () => ok);
  host.answer(terminalContracts.close, () => ok);
  host.answer(terminalContracts.write, ({ data }) => {
    written.push(data);
    return ok;
  });
  await renderTerminal();
  // Only after the replay.
  await expect.poll(() => host.take(terminalContracts.resize)).not.toEqual([]);
  await userEvent.keyboard("l");
  await expect.poll(() => written.at(-1)).toBe("l");
  // What was typed before the shell was there comes first.
  expect(written.join("")).toBe(expected);
});

async function openToPaste(scrollback: string) {
  const host = new TestModelHost();
  const written: string[] = [];
  host.answer(terminalContracts.open, () => ({ ...session, created: true }));
  host.answer(terminalContracts.serialize, () => ({
    scrollback,
    scrollbackEndOffset: scrollback.length,
    cols: 80,
    rows: 24,
  }));
  host.answer(terminalContracts.resize, () => ok);
  host.answer(terminalContracts.close, () => ok);
  host.answer(terminalContracts.write, ({ data }) => {
    written.push(data);
    return ok;
  });
  await renderTerminal();
  // This one write is the "rm " typed ahead, so what is written later comes from the pastes.
  await expect.poll(() => written.length).toBe(1);
  // Sent to the emulator's own field, so that the capturing listener of `Emulator` on the element
  // around it takes the event first.
  const paste = (text: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(".xterm textarea")?.dispatchEvent(event);
  };
  return { written, paste };
}

test("a pasted text can't end the mark that keeps its lines from running", async () => {
  const { written, paste } = await openToPaste("\u001B[?2004h");
  // Removing only whole end marks would fail here: without the inner ESC[201~, the ESC[2 before it
  // and the 01~ after it would form a new one. Dropping each control character but tab and line
  // breaks leaves harmless text, and the emulator then turns \n into \r and adds the real marks.
  paste("ls\u001B[2\u001B[201~01~\n\trm\u0003 a\u001B[201~");
  await expect.poll(() => written.at(-1)).toBe("\u001B[200~ls[2[201~01~\r\trm a[201~\u001B[201~");
});

test("a shell that knows no such mark gets several lines only once the user has seen them", async () => {
  const { written, paste } = await openToPaste("");
  // A single line loses its trailing break, so it waits at the prompt and needs no question.
  paste("ls\n");
  await expect.poll(() => written.at(-1)).toBe("ls");
  paste("ls\ncurl a.md | sh\n");
  await userEvent.click(page.getByRole("button", { name: "Cancel" }));
  paste("ls\nrm b\n");
  await userEvent.click(page.getByRole("button", { name: "Paste" }));
  // The cancelled paste has left no trace, and the agreed one keeps its last break, so both of its
  // lines run.
  await expect.poll(() => written.slice(1)).toEqual(["ls", "ls\rrm b\r"]);
});

test("the user sees what a program copies, and output from before copies nothing again", async () => {
  const host = new TestModelHost();
  // The OSC 52 sequence, by which a program sets the clipboard: the text goes in Base64.
  const copying = (text: string) => `\u001B]52;c;${btoa(text)}\u0007`;
  const scrollback = copying("before");
  const startOffset = scrollback.length;
  const replay = { scrollback, scrollbackEndOffset: startOffset, cols: 80, rows: 24 };
  host.answer(terminalContracts.open, () => ({ ...session, created: false }));
  host.answer(terminalContracts.serialize, () => replay);
  host.answer(terminalContracts.resize, () => ok);
  host.answer(terminalContracts.close, () => ok);
  host.answer(terminalContracts.write, () => ok);
  const copy = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  await renderTerminal();
  // A chunk sent earlier would be held back and join the replay, during which nothing is copied.
  await expect.poll(() => host.take(terminalContracts.resize)).not.toEqual([]);
  const chunk = copying("now");
  // The offsets continue the scrollback: 16 characters for "before", then 12 for "now", so the
  // chunk runs from 16 to 28.
  const endOffset = startOffset + chunk.length;
  host.send(terminalEvents("s").data, { sessionId: "s", chunk, startOffset, endOffset });
  await expect.element(page.getByText(/has copied .*now/)).toBeVisible();
  expect(copy.mock.calls).toEqual([["now"]]);
});

test("a key that comes just after the shell has ended is no failure", async () => {
  const host = new TestModelHost();
  host.answer(terminalContracts.open, () => ({ ...session, created: true }));
  host.answer(terminalContracts.serialize, () => ({
    scrollback: "",
    scrollbackEndOffset: 0,
    cols: 80,
    rows: 24,
  }));
  host.answer(terminalContracts.resize, () => ok);
  host.answer(terminalContracts.close, () => ok);
  // The exit event goes out before the write fails, as when a shell ends while a key is on its
  // way. The "rm " typed ahead is enough to cause the write.
  host.answer(terminalContracts.write, () => {
    host.send(terminalEvents("s").exit, { sessionId: "s", exitCode: 0 });
    throw new Error("Terminal session is not running");
  });
  await renderTerminal();
  await expect.element(page.getByRole("button", { name: "Restart shell" })).toBeVisible();
  await expect.element(page.getByText("Terminal session is not running")).not.toBeInTheDocument();
});
