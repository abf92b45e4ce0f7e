import { expect, test } from "vitest";
import { userEvent } from "vitest/browser";
import { terminalContracts } from "#bridge/contracts/terminal.ts";
import { ThemeProvider } from "#ui/base/services/theme.tsx";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { TestModelHost } from "#ui/shared/models/test-support/test-model-host.ts";
import { AppTerminal } from "./app-terminal.tsx";
import "#ui/styles/base.css";

test.each([
  ["a new shell gets the answers that its programs wait for", true, "rm \u001B[?1;2cl"],
  ["a shell that is shown again gets no second answers", false, "rm l"],
])("%s", async (_, created, expected) => {
  const host = new TestModelHost();
  const session = { sessionId: "s", shell: "sh", cwd: "/", appName: "Shop", scrollback: "" };
  const scrollback = "\u001B[c";
  const replay = { scrollback, scrollbackEndOffset: scrollback.length, cols: 80, rows: 24 };
  const written: string[] = [];
  const ok = { ok: true } as const;
  host.answer(terminalContracts.open, () => ({ ...session, created }));
  host.answer(terminalContracts.serialize, () => replay);
  host.answer(terminalContracts.resize, () => ok);
  host.answer(terminalContracts.close, () => ok);
  host.answer(terminalContracts.write, ({ data }) => {
    written.push(data);
    return ok;
  });
  await renderWithToasts(() => (
    <ThemeProvider>
      <div className="flex h-100 w-200">
        <AppTerminal appId={1} fitSignal={1} takeFirstKeys={() => "rm "} onExit={() => {}} />
      </div>
    </ThemeProvider>
  ));
  // Only after the replay.
  await expect.poll(() => host.take(terminalContracts.resize)).not.toEqual([]);
  await userEvent.keyboard("l");
  await expect.poll(() => written.at(-1)).toBe("l");
  // What was typed before the shell was there comes first.
  expect(written.join("")).toBe(expected);
});
