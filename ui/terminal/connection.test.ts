/*
 * Checks how `connectTerminal` joins the replay with live output, and how it cleans up when the
 * signal has fired. Replay and later data land in one list, so a gap or a repetition shows in the
 * joined text.
 */
import { expect, test } from "vitest";
import { terminalContracts } from "#bridge/contracts/terminal.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { connectTerminal, terminalEvents } from "./connection.ts";

const sessionId = "s";
const session = {
  sessionId,
  shell: "sh",
  cwd: "/",
  appName: "Shop",
  scrollback: "",
  created: true,
};

function connect(host: TestHost, signal = new AbortController().signal) {
  host.answer(terminalContracts.open, () => session);
  host.answer(terminalContracts.close, () => ({ ok: true as const }));
  const shown: string[] = [];
  const show = (text: string) => void shown.push(text);
  const listener = { onOpen() {}, onExit() {}, onReplay: show, onData: show };
  return { shown, connected: connectTerminal({ appId: 1, cols: 80, rows: 24 }, listener, signal) };
}

test("output that arrives during the replay is neither lost nor shown twice", async () => {
  const host = new TestHost();
  const print = (chunk: string, startOffset: number) => {
    const endOffset = startOffset + chunk.length;
    host.send(terminalEvents(sessionId).data, { sessionId, chunk, startOffset, endOffset });
  };
  // Prints while the scrollback is being fetched, which ends at offset 5. Of "cd" at 2 nothing is
  // new, of "efg" at 4 only "fg", and "h" at 7 is kept whole, so the replay is "abcdefgh".
  host.answer(terminalContracts.serialize, () => {
    print("cd", 2);
    print("efg", 4);
    print("h", 7);
    return { scrollback: "abcde", scrollbackEndOffset: 5, cols: 80, rows: 24 };
  });
  const { shown, connected } = connect(host);
  await connected;
  print("i", 8);
  expect(shown.join("")).toBe("abcdefghi");
});

test("a session that opens after the panel has closed is closed again", async () => {
  const host = new TestHost();
  // The signal has fired before the host answers, yet the session does open and so has to be
  // closed.
  await expect(connect(host, AbortSignal.abort()).connected).rejects.toThrow("abort");
  expect(host.take(terminalContracts.close)).toEqual([{ sessionId }]);
});
