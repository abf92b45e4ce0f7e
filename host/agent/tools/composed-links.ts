// A link can send on what the model has read, though its text is "Open the invoice". What had it do so looks like any
// other text: a mail in the prompt, a review in the app's data. So the user is asked about each address that only
// a model may have named.
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { findAuthors } from "#host/apps/changes/file-authors.ts";
import { isStoredByServer } from "#host/apps/files/server-store.ts";
import { searchLines } from "#host/apps/text-search.ts";
import { isInReferencedApp } from "#host/chat/mentions/apps.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { readOfficeText } from "#host/office/documents/parsing/parse-office-file.ts";
import { decode, isNamed, isOwnNetwork, withoutProtocol } from "./composed-texts.ts";

/** Of an address that stands in an answer of the chat. */
export async function isComposedLink(address: string, chatId: number): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || isNamed(url, chatId)) return false;
  return !(await isOwnNetwork(url)) && !(await isReadOfOthers(address, chatId));
}

/** Of an address that stands in a file of an app. Most files are by somebody else. */
export async function isComposedInFile(
  address: string,
  { appId, path }: { appId: number; path: string },
): Promise<boolean> {
  const authors = await findAuthors(appId, path, heldBy(formsOf(address), path));
  const composed = await Promise.all(authors.map((chatId) => isComposedLink(address, chatId)));
  return composed.length > 0 && composed.every(Boolean);
}

/** As a text may have it, or another address. */
function formsOf(address: string): string[] {
  const plain = withoutProtocol(address);
  const forms = [plain, encodeURIComponent(plain)];
  const read = decode(plain);
  // Such an address would end before the blank.
  return /[\s"'<>]/.test(read) ? forms : [...forms, read];
}

/** Tells of the content of a file whether the address stands in it. */
const heldBy = (forms: string[], path: string) => async (content: Buffer) => {
  const kind = officeKindOf(path);
  const text = kind ? await readOfficeText(kind, content).catch(() => "") : content;
  return forms.some((form) => text.includes(form));
};

/** Plans and summaries, which are in no record of what an answer has changed. */
const notesOfModels = /^\.(morvint|velkrinStudio)\/(?!media\/)/;

/** Whether somebody else has named the address in what the model has read, or in the app's files. */
async function isReadOfOthers(address: string, chatId: number): Promise<boolean> {
  const forms = formsOf(address);
  const isIn = (text: string) => forms.some((form) => text.includes(form));
  const calls = new Map<unknown, string>();
  const files = new Set<string>();
  let isWritten = false;
  for (const { role, content } of messagesOf(chatId)) {
    if (role !== "assistant") continue;
    for (const block of parseMessageBlocks(content)) {
      const { tag, attributes } = block.kind === "custom-tag" ? block : {};
      const { server, tool = "", "call-id": callId } = attributes ?? {};
      if (tag === "velkrin-studio-mcp-tool-call") calls.set(callId, block.content);
      if (!isIn(block.content)) continue;
      // A failure repeats what the call has named.
      if (tag !== "velkrin-studio-mcp-tool-result" || attributes?.["is-error"]) {
        isWritten = true;
        continue;
      }
      // A plugin may repeat what it was told.
      if (server && !isWritten) return true;
      if (tool.startsWith("web_") && (await isOfWeb(block.content))) return true;
      if (/^read_(office_)?file$/.test(tool)) {
        const [, path] = /"file(?:_path|name)":"([^"]+)"/.exec(calls.get(callId) ?? "") ?? [];
        if (path) files.add(path);
      }
      if (tool === "grep")
        for (const [line, path = ""] of block.content.matchAll(/^(.+?):\d+: .*/gm))
          if (isIn(line)) files.add(path);
    }
  }
  const { appId } = loadChat(chatId);
  // The prompts of build mode hold them all.
  const search = { appPath: folderOfApp(appId), query: forms[0]!.split("%", 1)[0]! };
  for (const { path, lines } of await searchLines(search).catch(() => []))
    if (lines.some(({ text }) => isIn(text))) files.add(path);
  for (const path of files) {
    if (isInReferencedApp(path) || isStoredByServer(path) || notesOfModels.test(path)) continue;
    const authors = await findAuthors(appId, path, heldBy(forms, path));
    if (authors.every((author) => isNamed(new URL(address), author))) return true;
  }
  return false;
}

/** Without the mark, a result only repeats what was asked for. The app's preview shows what a model has made. */
async function isOfWeb(result: string): Promise<boolean> {
  const [, source] = /<outside-text source="([^"]*)"/.exec(result) ?? [];
  const page = URL.parse(source ?? "");
  return source !== undefined && !(page && (await isOwnNetwork(page)));
}
