/*
 * Checks that the file tree stays visible while the app is in its starting phase.
 */
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { gitContracts } from "#bridge/contracts/git.ts";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { CodeView } from "./code-view.tsx";

test("the files stay while the app starts again, as it may after each save", async () => {
  const chat = new TestChat();
  // With no uncommitted files, the app's own file list is what keeps the tree on screen.
  chat.host.answer(gitContracts.getUncommittedFiles, () => []);
  chat.publishRun({ phase: "starting" });
  await renderChat(chat, <CodeView />);
  await expect.element(page.getByTitle("vite.config.ts", { exact: true })).toBeVisible();
});
