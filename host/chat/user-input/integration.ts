/*
 * Opens an integration request when an answer carries an add-integration tag, unless the app is of
 * type chat, already has a Supabase or Neon project, or its chat has such a request pending.
 */
import type { AppRecord } from "#host/core/database/index.ts";
import { parseResponseTags } from "../response-tags/parsers.ts";
import { userInputService } from "./index.ts";
import { integrationFollowUpPrompt } from "./transition.ts";

/** The card of an answer that asks for a database works only while this request is open. */
export function requestIntegrationIfAsked(chatId: number, app: AppRecord, answer: string): void {
  const tag = parseResponseTags(answer).find(({ kind }) => kind === "add-integration");
  if (!tag || app.type === "chat" || app.supabaseProjectId || app.neonProjectId) return;
  const isOpen = userInputService
    .getPending()
    .some(({ descriptor }) => descriptor.chatId === chatId && descriptor.kind === "integration");
  if (isOpen) return;
  // An unknown or absent provider gives undefined, and the prompt then speaks of a "database"
  // instead.
  const provider = (["supabase", "neon"] as const).find((id) => tag.attributes.provider === id);
  userInputService.request({
    kind: "integration",
    chatId,
    classifier: "none",
    provider,
    followUpPrompt: integrationFollowUpPrompt(provider ?? "database"),
  });
}
