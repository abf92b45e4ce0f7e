/*
 * Turns the messages of a chat into one text and stores it below the app's folder: roles and prose
 * stay as they are, tool elements get a shorter form, and long results are cut. The returned path
 * is relative, so it stays valid for whoever knows the folder.
 */
import { hideAppDataFolders } from "#host/apps/files/gitignore.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";

const maxToolResultLength = 1000;

/**
 * Matches only where `server` stands before `tool` and the body has lines of its own. The back
 * reference makes a call end at the end of a call.
 */
const toolTags =
  /<velkrin-studio-mcp-tool-(call|result) [^>]*?server="([^"]*)"[^>]*?tool="([^"]*)"[^>]*>\n(.*?)\n<\/velkrin-studio-mcp-tool-\1>/gs;

interface TranscriptMessage {
  role: string;
  content: string;
}

export function formatCompactionTranscript(
  messages: readonly TranscriptMessage[],
  chatId: number,
): string {
  const now = new Date().toISOString();
  return [
    `<transcript chatId="${chatId}" messageCount="${messages.length}" compactedAt="${now}">`,
    ...messages.map(
      ({ role, content }) => `<msg role="${role}">\n${rewriteToolTags(content)}\n</msg>`,
    ),
    "</transcript>",
  ].join("\n\n");
}

function rewriteToolTags(content: string): string {
  return content.replace(
    toolTags,
    (_, kind: string, server: string, tool: string, body: string) => {
      const names = `name="${tool}" server="${server}"`;
      if (kind === "call") return `<tool-use ${names}>\n${body}\n</tool-use>`;
      const isLong = body.length > maxToolResultLength;
      const size = `chars="${body.length}"${isLong ? ' truncated="true"' : ""}`;
      // The cut may split a surrogate pair, whose lone half is replaced here. `chars` keeps the
      // full length: of 1500 characters, 1000 are shown.
      const shown = isLong ? `${body.slice(0, maxToolResultLength).toWellFormed()}\n...` : body;
      return `<tool-result ${names} ${size}>\n${shown}\n</tool-result>`;
    },
  );
}

/** Writes the messages to where the agent can search them. Returns its path within the app. */
export async function storeCompactionBackup(
  appPath: string,
  chatId: number,
  messages: readonly TranscriptMessage[],
): Promise<string> {
  // Windows allows no colon in a file name, so 09:30:00.000Z becomes 09-30-00-000Z.
  const time = new Date().toISOString().replace(/[:.]/g, "-");
  const backupPath = `.velkrinStudio/chats/${chatId}/compaction-${time}.md`;
  await writeProjectFile(appPath, backupPath, formatCompactionTranscript(messages, chatId));
  await hideAppDataFolders(appPath);
  return backupPath;
}
