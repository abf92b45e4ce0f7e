import { eq, or } from "drizzle-orm";
import { z } from "zod";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { updateChatRow } from "#host/chat/records/load-chat.ts";
import { type ChatRow, db, languageModels } from "#host/core/database/index.ts";
import { readSettings, tryWriteSettings } from "#host/core/settings/index.ts";
import { optional, optionalText, rowNumber } from "./ids.ts";
import { isSetUp, retiredProvider } from "./model-options.ts";

const log = createLogger("morvint-local-engine");

export const modelRequestSchema = z.object({
  chatId: optionalText,
  /** An API name or a display name. */
  model: optionalText,
  provider: optionalText,
  customModelId: optional(z.number()),
});
type ModelRequest = z.infer<typeof modelRequestSchema>;

const providersByName: [RegExp, string][] = [
  [/claude/, "anthropic"],
  [/gpt|o1|o3/, "openai"],
  [/gemini/, "google"],
  [/deepseek/, "deepseek"],
];

/** Changes the desktop's default model too. One that the desktop can't use changes nothing. */
export async function updateChatModel(payload: object) {
  const request = modelRequestSchema.parse(payload);
  const chatId = rowNumber(request.chatId, "chat_");
  const selection = await findUsableModel(request);
  if (selection) {
    if (chatId) writeChatModel(chatId, selection);
    writeDefaultModel(selection);
  }
  const { name: model, provider, customModelId } = selection ?? readSettings().selectedModel;
  return { chatId: chatId && `chat_${chatId}`, model, provider, customModelId };
}

/** The requested model if this machine can reach it, or else the desktop's default. */
export async function chooseModelForPrompt(chat: ChatRow, request: ModelRequest): Promise<void> {
  const present = chat.modelSelection;
  const isRetired = present?.provider === retiredProvider.id;
  // By the name alone, a model on the user's own machine could be taken for one in the cloud.
  const namesPresent = !request.provider && request.model === present?.name;
  if (present && !isRetired && (!request.model || namesPresent)) return;
  const selection = await findUsableModel(request);
  writeChatModel(chat.id, selection ?? readSettings().selectedModel);
  if (selection) writeDefaultModel(selection);
}

async function findUsableModel(request: ModelRequest): Promise<ModelSelection | undefined> {
  if (!request.model) return undefined;
  const selection = inferModelProvider(request.model, request);
  if (await isSetUp(selection, readSettings())) return selection;
  log.warn(`Requested model "${request.model}" (${selection.provider}) is not configured`);
  return undefined;
}

const providerOf = (row: typeof languageModels.$inferSelect) =>
  row.customProviderId || row.builtinProviderId;

function inferModelProvider(name: string, request: ModelRequest): ModelSelection {
  const { selectedModel } = readSettings();
  if (!request.provider && name === selectedModel.name) return selectedModel;
  // Several providers may have a model of this name.
  const row = db
    .select()
    .from(languageModels)
    .where(or(eq(languageModels.apiName, name), eq(languageModels.displayName, name)))
    .all()
    .find((one) => !request.provider || providerOf(one) === request.provider);
  const guessed = providersByName.find(([pattern]) => pattern.test(name))?.[1] ?? "auto";
  return {
    // The provider does not know the display name.
    name: row?.apiName ?? name,
    provider: request.provider || (row && providerOf(row)) || guessed,
    customModelId: request.customModelId ?? row?.id,
  };
}

function writeChatModel(chatId: number, selection: ModelSelection): void {
  updateChatRow(chatId, { modelSelection: { ...selection, effortLevel: "medium" } });
  publishInvalidations([{ family: "chats" }]);
}

function writeDefaultModel(selectedModel: ModelSelection): void {
  tryWriteSettings({ selectedModel }, "setting the default model from a phone");
  publishInvalidations([{ family: "settings" }]);
}
