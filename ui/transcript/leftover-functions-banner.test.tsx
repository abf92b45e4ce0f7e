/*
 * Answers the banner's question once with each button and checks what the host is told, and that
 * the banner then leaves.
 */
import { expect, test } from "vitest";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { renderChat } from "./test-support/render-chat.tsx";
import { TestChat } from "./test-support/test-chat.ts";

test.each([
  ["Delete", false],
  ["Dismiss", true],
])("%s settles which functions Supabase keeps, and the question goes", async (label, keep) => {
  const chat = new TestChat();
  // Stands for the host's own state: settling empties it, so the list fetched afterwards is empty
  // and the banner goes.
  let names = ["billing", "mail"];
  chat.app.supabaseProjectId = "project";
  chat.host.answer(supabaseContracts.listLeftoverFunctions, () => names);
  chat.host.answer(supabaseContracts.settleLeftoverFunctions, () => {
    names = [];
  });
  const { screen } = await renderChat(chat);
  const question = screen.getByText(/no longer has: billing, mail\./);
  await expect.element(question).toBeVisible();
  await screen.getByRole("button", { name: label }).click();
  await expect.element(question).not.toBeInTheDocument();
  // One call, with both names that were shown; the two buttons differ in keep alone.
  expect(chat.host.take(supabaseContracts.settleLeftoverFunctions)).toEqual([
    { appId: chat.app.id, names: ["billing", "mail"], keep },
  ]);
});
