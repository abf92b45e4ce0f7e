/*
 * Builds the chat message that asks the model to repair a failing test, along with the failure
 * screenshot as an attachment. Error and output text come from the test run, so both pass through
 * quoteOutsideText before they join the prompt.
 */
import { quoteOutsideText } from "#bridge/shared/outside-text.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";

const maxOutputLength = 4000;

export interface FailedTest {
  file: string;
  /** Absent when the whole file is meant. */
  title?: string;
  error?: string | undefined;
  screenshotPath?: string | undefined;
}

export async function composeFixPrompt(appId: number, test: FailedTest, runOutput: string) {
  const { file, title, error, screenshotPath } = test;
  // Awaited before the prompt is put together, since the text mentions an image only if one could
  // be loaded.
  const screenshot = screenshotPath && (await loadScreenshot(appId, screenshotPath));
  const output = runOutput.trim();
  // Keeps the end of the output: of 4500 characters the first 500 go, and a mark says so.
  const tail =
    output.length > maxOutputLength ? `…(truncated)\n${output.slice(-maxOutputLength)}` : output;
  // Parts that don't apply are empty or undefined here and are filtered out before joining, so
  // they leave no blank paragraphs.
  const paragraphs = [
    `The end-to-end test ${title ? `"${title}" in ` : ""}\`${file}\` is failing. Please look at the test and the app, decide whether the test or the app is wrong, and fix the issue.`,
    error && `Error:${quoteOutsideText(error.trim())}`,
    output && `Test output:${quoteOutsideText(tail)}`,
    screenshot &&
      "The attached image is the failure screenshot captured at the point the test failed — use it to see the real UI state.",
    "After making your fix, run the test with your run_tests tool and iterate until it passes.",
  ];
  return {
    prompt: paragraphs.filter(Boolean).join("\n\n"),
    attachments: screenshot ? [{ file: screenshot, type: "chat-context" as const }] : [],
  };
}

/** The prompt goes without a screenshot that cannot be read. */
async function loadScreenshot(appId: number, path: string): Promise<File | undefined> {
  const reply = await ipcClient.tests.getTestScreenshot({ appId, path }).catch(() => undefined);
  // Takes what follows the comma of a data URL: "data:image/png;base64,AAAA" gives "AAAA".
  const base64 = reply?.dataUrl?.split(",")[1];
  if (!base64) return undefined;
  // atob returns a string with one character per byte, so each character code is the byte itself.
  const bytes = Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0));
  // Backslashes become slashes first, so that a Windows path is also cut down to its file name.
  return new File([bytes], fileNameOf(path.replaceAll("\\", "/")), { type: "image/png" });
}
