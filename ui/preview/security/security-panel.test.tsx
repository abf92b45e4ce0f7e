/*
 * Tests the security panel in a browser against a test host that answers its calls. A shared
 * helper sets up a chat, a fix chat and a latest review, then renders the panel; the tests click
 * through it and check what is shown and which turns were submitted. They cover selecting and
 * fixing, reopening a fix, layout, a review that outlives the panel, and removed rules. The last
 * test checks the wording of a review's age without the panel.
 */
import { atom, useAtomValue } from "jotai";
import { renderHook } from "vitest-browser-react";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { securityContracts, type SecurityReview } from "#bridge/contracts/security.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { renderChat } from "#ui/transcript/test-support/render-chat.tsx";
import { TestChat } from "#ui/transcript/test-support/test-chat.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { formatReviewAge } from "./findings.ts";
import { SecurityPanel } from "./security-panel.tsx";

/**
 * Listed from low to critical, the reverse of the display, so a lost sort would show. The first
 * description has exactly 150 characters and stays whole; the second has 153, so its END is
 * visible only in the dialog.
 */
const findings: SecurityReview["findings"] = [
  { title: "Verbose errors", level: "low", description: "x".repeat(150) },
  { title: "Open bucket", level: "high", description: `${"y".repeat(150)}END` },
  { title: "Injection", level: "critical", description: "Quote it." },
];

/**
 * The created flag drives both answers, to keep them consistent: if the fix chat is not new, the
 * findings already carry its id, and the request for a chat returns that same one.
 */
async function openPanel(
  shown: SecurityReview["findings"],
  { created = true, panel = <SecurityPanel /> } = {},
) {
  const chat = new TestChat();
  const fixChatId = chat.host.addChat({ appId: chat.appId }).id;
  chat.host.answer(securityContracts.getLatestSecurityReview, () => ({
    findings: created ? shown : shown.map((finding) => ({ ...finding, fixChatId })),
    chatId: chat.chatId,
    timestamp: new Date().toISOString(),
  }));
  chat.host.answer(securityContracts.getOrCreateSecurityFixChat, () => ({
    chatId: fixChatId,
    created,
  }));
  const { screen } = await renderChat(chat, panel);
  return {
    chat,
    screen,
    fixChatId,
    // Exact, because names contain each other: Show fix is also the beginning of Show fix for all
    // issues.
    button: (name: string) => screen.getByRole("button", { name, exact: true }),
  };
}

test("shows the findings by level, and sends the selected ones in the order of the review", async () => {
  const { chat, screen, button, fixChatId } = await openPanel(findings);
  // Row 0 is the header, so row 1 is the first finding, which must be the critical one.
  await expect.element(screen.getByRole("row").nth(1).getByText("Injection")).toBeVisible();
  await button("Open bucket").click();
  await expect.element(screen.getByRole("dialog").getByText(/END$/)).toBeVisible();
  await button("Close").click();

  // Selecting all 3 and taking one away leaves 2, which tests the header's checkbox and a row's in
  // one go.
  await screen.getByRole("checkbox", { name: "Select all issues" }).click();
  await screen.getByRole("checkbox", { name: "Select Open bucket" }).click();
  await button("Fix 2 issues").click();
  await expect.element(button("Fixing 2 issues...")).toBeVisible();
  // Verbose errors is number 1 although the table shows Injection above it: the prompt follows the
  // review, not the display. The findings stand in a fenced block, apart from the request.
  const prompt = `Please fix the following 2 security issues in a simple and effective way:\n\n\`\`\`log\n1. **Verbose errors** (low severity)\n${"x".repeat(150)}\n\n2. **Injection** (critical severity)\nQuote it.\n\`\`\``;
  await vi.waitFor(() => expect(chat.submitted()).toMatchObject([{ chatId: fixChatId, prompt }]));
});

test("a fix chat that exists is opened without a turn, and gets one re-run at a time", async () => {
  const { chat, screen, button, fixChatId } = await openPanel(findings.slice(2), {
    created: false,
  });
  // Nothing is selected, so the button covers the single finding and says all issues.
  await button("Fix all issues").click();
  await expect.element(button("Show fix for all issues")).toBeVisible();
  expect(chat.store.get(selectedChatIdAtom)).toBe(fixChatId);
  // Opening the existing chat must not send a prompt; only the re-runs below do.
  expect(chat.submitted()).toEqual([]);

  // The first subject is the menu in the header, the second the one in the finding's row. The
  // match includes the length of the array, so two turns from one click would not pass.
  for (const subject of ["all issues", "Injection"]) {
    await button(`More fix actions for ${subject}`).click();
    await screen.getByRole("menuitem", { name: "Re-run fix" }).click();
    await vi.waitFor(() => expect(chat.submitted()).toMatchObject([{ chatId: fixChatId }]));
  }
  await expect.element(button("Show fix")).toBeVisible();
});

test("a long line of code leaves a finding's action inside the panel", async () => {
  // 140 characters and two fences with their line breaks make 148, just under the limit of 150, so
  // the code line is rendered uncut and can push against the action.
  const description = `\`\`\`\n${"z".repeat(140)}\n\`\`\``;
  const { screen, button } = await openPanel([{ title: "Key", level: "high", description }]);
  await expect.element(screen.getByText(/zzz/)).toBeVisible();
  expect(button("Fix Issue").element().getBoundingClientRect().right).toBeLessThan(innerWidth);
});

const isShownAtom = atom(true);
/**
 * Unmounts the panel while the chat and its store live on, as when the user looks at something
 * else.
 */
const PanelWhileShown = () => useAtomValue(isShownAtom) && <SecurityPanel />;

test("a review keeps the model of the chat beside it, and runs on after a look at something else", async () => {
  const { chat, screen, button } = await openPanel([], { panel: <PanelWhileShown /> });
  await button("Run review").click();
  await vi.waitFor(() => expect(chat.submitted()).toMatchObject([{ prompt: "/security-review" }]));
  // The new chat for the review must name the open chat as its source.
  expect(chat.host.take(chatContracts.createChat)).toMatchObject([{ fromChatId: chat.chatId }]);
  chat.store.set(isShownAtom, false);
  // Waits until the panel is really gone; otherwise the next switch might not mount it afresh.
  await expect.element(screen.getByText("Security Review")).not.toBeInTheDocument();
  chat.store.set(isShownAtom, true);
  // The fresh panel has no state of its own from before, so the running review must be known from
  // outside it.
  await expect.element(screen.getByText("Security review is running")).toBeVisible();
});

test("rules that were removed from the project are not shown again", async () => {
  const { chat, screen, button } = await openPanel([]);
  chat.host.answer(appContracts.readAppFile, () => "No secrets in logs");
  await button("Edit rules").click();
  const rules = screen.getByRole("textbox", { name: "Security rules" });
  await expect.element(rules).toHaveValue("No secrets in logs");
  // Closes without saving, while the query cache still holds the text that was read.
  await button("Cancel").click();
  // From here the read fails as not found, and the dialog must prefer that over the cached text.
  chat.host.answer(appContracts.readAppFile, () =>
    Promise.reject(new VelkrinStudioError("Gone", ErrorKind.NotFound)),
  );
  await button("Edit rules").click();
  await expect.element(rules).toHaveValue("");
});

test("a review without findings says so", async () => {
  const { screen } = await openPanel([]);
  await expect.element(screen.getByText("No Security Issues Found")).toBeVisible();
  // The helper stamps the review with the current time, which is less than a minute ago.
  await expect.element(screen.getByText("Last reviewed just now")).toBeVisible();
});

// A negative age stands for a review stamped ahead of the clock. The others lie around the change
// of unit: 59 and 61 minutes around an hour, and 49 hours just past two days.
test.each([
  [-5, "just now"],
  [59, "59 minutes ago"],
  [61, "1 hour ago"],
  [49 * 60, "2 days ago"],
])("a review of %i minutes ago is from %s", async (minutes, text) => {
  const { result } = await renderHook(() => useTranslator());
  // The review is at time 0, so the second argument is itself the age: 61 minutes are 3,660,000
  // ms.
  const age = formatReviewAge(new Date(0).toISOString(), minutes * 60_000, result.current);
  expect(age).toBe(text);
});
