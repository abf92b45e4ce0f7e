import {
  type ChatMode,
  getEffectiveDefaultChatMode,
  type ResolvedModelSelection,
  type UserSettings,
} from "#bridge/shared/settings-record.ts";
import type { ChatRow } from "#host/core/database/index.ts";
import {
  resolveSelectedModel,
  resolveStoredModelSelection,
} from "#host/models/catalog/selection.ts";
import { parseStoredChatMode } from "./chat-record.ts";

/** In the other mode the model answers with response tags. */
export function isToolCallingMode(mode: ChatMode): mode is Exclude<ChatMode, "build"> {
  return mode !== "build";
}

/** In the other modes the model reads, advises and plans. */
export const isBuildingMode = (mode: ChatMode) => mode === "build" || mode === "local-agent";

/** A requested mode of null asks for the user's default; an absent one for the chat's own. */
export function resolveChatMode(choice: {
  storedChatMode: string | null;
  requestedChatMode?: ChatMode | null;
  settings: Pick<UserSettings, "defaultChatMode">;
}): ChatMode {
  const { storedChatMode, requestedChatMode = storedChatMode, settings } = choice;
  return parseStoredChatMode(requestedChatMode) ?? getEffectiveDefaultChatMode(settings);
}

/** The model that the chat has latched, else the selected one. */
export function resolveChatModel(
  { modelSelection }: Pick<ChatRow, "modelSelection">,
  settings: UserSettings,
): Promise<ResolvedModelSelection> {
  return modelSelection
    ? resolveStoredModelSelection(modelSelection)
    : resolveSelectedModel(settings);
}
