/*
 * Opens a chat whose app reports a legacy key, presses the banner's button and expects the banner
 * to disappear.
 */
import { expect, test } from "vitest";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { renderChat } from "./test-support/render-chat.tsx";
import { TestChat } from "./test-support/test-chat.ts";

test("the warning about a legacy key goes once the key has been switched", async () => {
  const chat = new TestChat();
  // Both host answers share this flag: the switch sets it to false, so a status request made
  // afterwards reports no legacy key.
  let hasLegacyKey = true;
  chat.app.supabaseProjectId = "project";
  chat.host.settings.supabase = { accessToken: { value: "token" } };
  chat.host.answer(supabaseContracts.detectLegacyAppKey, () => ({ hasLegacyKey }));
  chat.host.answer(supabaseContracts.switchAppToPublishableKey, () => {
    hasLegacyKey = false;
    return { outcome: "switched" as const };
  });
  const { screen } = await renderChat(chat);
  await screen.getByRole("button", { name: "Update key" }).click();
  await expect.element(screen.getByTestId("supabase-legacy-key-banner")).not.toBeInTheDocument();
});
