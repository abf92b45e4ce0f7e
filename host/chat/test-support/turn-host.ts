import { beforeEach } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";

/** The whole host with a scripted model. Each test begins in build mode with auto-approve on. */
export function startTurnHost() {
  const model = scriptModel();
  const host = startTestHost();
  beforeEach(() => writeSettings({ autoApproveChanges: true, defaultChatMode: "build" }));

  /** A new chat in a new app. */
  async function openChat(...app: Parameters<typeof host.addApp>) {
    const added = host.addApp(...app);
    return { app: added, chat: await TestChat.open(host.window, host.addChat(added.id)) };
  }

  /**
   * The text of one message of the model's latest request, without the date and what else is added
   * to each prompt; 0 is the system prompt.
   */
  function sentText(index = -1): string {
    const content = model.requests.at(-1)?.messages.at(index)?.content ?? "";
    const text = typeof content === "string" ? content : (content[0] as { text: string }).text;
    return text.replace(/\n\n<system-reminder>\nToday is .*$/s, "");
  }

  return { model, host, openChat, sentText };
}

export const writeTag = (path: string, content: string) =>
  `<velkrin-studio-write path="${path}">\n${content}\n</velkrin-studio-write>`;

export const searchReplaceTag = (path: string, search: string, replacement: string) =>
  `<velkrin-studio-search-replace path="${path}">\n<<<<<<< SEARCH\n${search}\n=======\n${replacement}\n>>>>>>> REPLACE\n</velkrin-studio-search-replace>`;
