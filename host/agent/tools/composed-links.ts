// A link can send on what the model has read, though its text is "Open the invoice". What had it do so looks like any
// other text: a mail in the prompt, a review in the app's data. So the user is asked about each address that only
// a model may have named.
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";
import { findAuthors } from "#host/apps/changes/file-authors.ts";
import { isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { isNamed, isOwnNetwork, withoutProtocol } from "./composed-texts.ts";

/** Of an address that stands in an answer of the chat. */
export async function isComposedLink(address: string, chatId: number): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || isNamed(url, chatId)) return false;
  return !(await isOwnNetwork(url)) && !(await isReadOfOthers(withoutProtocol(address), chatId));
}

/** Of an address that stands in a file of an app. Most files are by somebody else. */
export async function isComposedInFile(
  address: string,
  { appId, path }: { appId: number; path: string },
): Promise<boolean> {
  const authors = await findAuthors(appId, path);
  const composed = await Promise.all(authors.map((chatId) => isComposedLink(address, chatId)));
  return composed.length > 0 && composed.every(Boolean);
}

/** Whether the model has read the address where no model can have written it. */
async function isReadOfOthers(address: string, chatId: number): Promise<boolean> {
  const forms = [address, encodeURIComponent(address)];
  const calls = new Map<unknown, string>();
  const files = new Set<string>();
  let isWritten = false;
  for (const { role, content } of messagesOf(chatId)) {
    if (role !== "assistant") continue;
    for (const block of parseMessageBlocks(content)) {
      const { tag, attributes } = block.kind === "custom-tag" ? block : {};
      const { server, tool = "", "call-id": callId } = attributes ?? {};
      if (tag === "velkrin-studio-mcp-tool-call") calls.set(callId, block.content);
      if (!forms.some((form) => block.content.includes(form))) continue;
      // A failure repeats what the call has named.
      if (tag !== "velkrin-studio-mcp-tool-result" || attributes?.["is-error"]) {
        isWritten = true;
        continue;
      }
      // A plugin may repeat what it was told.
      if (server && !isWritten) return true;
      if (tool.startsWith("web_") && (await isOfWeb(block.content))) return true;
      const [, path] = /"file(?:_path|name)":"([^"]+)"/.exec(calls.get(callId) ?? "") ?? [];
      if (path && /^read_(office_)?file$/.test(tool) && !isInReferencedApp(path)) files.add(path);
    }
  }
  const { appId } = loadChat(chatId);
  for (const path of files) if ((await findAuthors(appId, path)).length === 0) return true;
  return false;
}

/** Without the mark, a result only repeats what was asked for. The app's preview shows what a model has made. */
async function isOfWeb(result: string): Promise<boolean> {
  const [, source] = /<outside-text source="([^"]*)"/.exec(result) ?? [];
  const page = URL.parse(source ?? "");
  return source !== undefined && !(page && (await isOwnNetwork(page)));
}
