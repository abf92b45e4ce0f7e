/*
 * Stores plans as Markdown files with a small front matter and reads them back. Paths are built by
 * planFilePath, which checks the id, and parsing and formatting mirror each other, so their
 * escaping rules must change together. A chat's own plan has a fixed slug, which makes a second
 * write replace the first.
 */
import type { PlanRecord } from "#bridge/contracts/plan.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { hideAppDataFolders } from "#host/apps/files/gitignore.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";

/** A Markdown file with a front matter of quoted one-line fields. */
export interface PlanFile {
  /**
   * Values are text, numbers included, and a hand-written file may lack any field.
   */
  meta: Partial<Record<string, string>>;
  content: string;
}

export const plansFolder = ".velkrinStudio/plans";

/** Of the prompt that has a plan carried out. */
export const planIdOf = (prompt: string): string | undefined =>
  /^\/implement-plan=([a-z0-9-]+)$/.exec(prompt)?.[1];

export const planSlugForChat = (chatId: number) => `chat-${chatId}-plan`;

/** Throws for an id that could name another file. */
export function planFilePath(planId: string): string {
  // Without dots and slashes in the allowed set, an id such as "../../README" can't leave the
  // folder.
  if (!/^[a-z0-9-]+$/.test(planId))
    throw new VelkrinStudioError("Invalid plan ID", ErrorKind.Validation);
  return `${plansFolder}/${planId}.md`;
}

/**
 * A missing or unknown status counts as accepted; only the two named ones are drafts.
 */
export function normalizePlanStatus(status: string | undefined): PlanRecord["status"] {
  return status === "draft" || status === "admitting" ? "draft" : "accepted";
}

function parsePlanFile(text: string): PlanFile {
  // The match is lazy and ends at the first closing dashes, so later ones belong to the content.
  // Text without a front matter is all content.
  const match = /^---\r?\n(.*?)\r?\n---/s.exec(text);
  if (!match) return { meta: {}, content: text };
  const fields = match[1]!.split(/\r?\n/).flatMap((line) => {
    // Splits at the first colon only, so a title may contain more; a line without a name before a
    // colon is dropped.
    const colon = line.indexOf(":");
    return colon > 0 ? [[line.slice(0, colon).trim(), unquote(line.slice(colon + 1).trim())]] : [];
  });
  return { meta: Object.fromEntries(fields), content: text.slice(match[0].length).trim() };
}

function unquote(value: string): string {
  // Reverses the escaping of formatPlanFile: "A \"b\"" becomes A "b". An unquoted value is taken
  // as it stands.
  return /^".*"$/s.test(value) ? value.slice(1, -1).replace(/\\(["\\])/g, "$1") : value;
}

function formatPlanFile({ meta, content }: PlanFile): string {
  // Line breaks become spaces because the parser reads one field per line.
  const lines = Object.entries(meta).map(
    ([key, value = ""]) => `${key}: "${value.replace(/["\\]/g, "\\$&").replaceAll("\n", " ")}"\n`,
  );
  return `---\n${lines.join("")}---\n\n${content}`;
}

/** Undefined when there is no such plan. */
export async function readPlanFile(appPath: string, planId: string): Promise<PlanFile | undefined> {
  const text = await readProjectText(appPath, planFilePath(planId));
  return text === null ? undefined : parsePlanFile(text);
}

export async function writePlanFile(
  appPath: string,
  planId: string,
  plan: PlanFile,
): Promise<void> {
  await writeProjectFile(appPath, planFilePath(planId), formatPlanFile(plan));
  await hideAppDataFolders(appPath);
}

/** Replaces the one plan of a chat and returns its id. */
export function writeChatPlanFile(
  appId: number,
  plan: {
    chatId: number;
    title: string;
    summary?: string;
    content: string;
    status: PlanRecord["status"];
  },
): Promise<string> {
  const { chatId, title, summary = "", content, status } = plan;
  const planId = planSlugForChat(chatId);
  return writeInFolder(appId, "write-plan", async (folder) => {
    const updatedAt = new Date().toISOString();
    // Keeps the first creation time across rewrites; a missing or empty one becomes the present.
    // The other fields are built anew, so nothing else of the old file remains.
    const createdAt = (await readPlanFile(folder, planId))?.meta.createdAt || updatedAt;
    const meta = { title, summary, status, chatId: String(chatId), createdAt, updatedAt };
    await writePlanFile(folder, planId, { meta, content });
    return planId;
  });
}
