import type { ChatStreamRequest } from "#bridge/shared/chat-turns/request.ts";
import { setQuotesAside } from "#bridge/shared/outside-text.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { expandSlashReferences, inlinePromptReferences } from "../../mentions/library-prompts.ts";
import { removeMediaMentions, resolveMediaMentions } from "../../mentions/media.ts";
import { describeSkillReferences } from "../../mentions/skills.ts";
import {
  formatAttachmentTag,
  storeTurnAttachments,
  type TurnApp,
  type TurnAttachment,
} from "./attachments.ts";
import {
  describePlannerTasks,
  describeSelectedComponents,
  expandPlanCommand,
  spokenAnswerReminder,
} from "./prompt-additions.ts";

export interface TurnInput {
  /** The user's message as the chat stores and shows it. */
  storedText: string;
  /** What the model reads, with every reference expanded. */
  prompt: string;
  attachments: TurnAttachment[];
}

export function prepareTurnInput(request: ChatStreamRequest, appId: number): Promise<TurnInput> {
  return writeInFolder(appId, "prepare-turn", (appPath) => prepare(request, { appId, appPath }));
}

async function prepare(request: ChatStreamRequest, app: TurnApp): Promise<TurnInput> {
  const { appId, appPath } = app;
  const { words, putBack } = setQuotesAside(request.prompt);
  const expanded = expandSlashReferences(inlinePromptReferences(words));
  const media = await resolveMediaMentions(expanded, appPath);
  const attachments = await storeTurnAttachments(request, media, app);

  const written = removeMediaMentions(expanded, media);
  const plan = await expandPlanCommand(written, appPath);
  const described =
    (plan ?? putBack(written)) +
    (await describeSelectedComponents(request.selectedComponents ?? [], appPath)) +
    (request.includePlannerTasks ? describePlannerTasks(appId) : "");
  const prompt =
    described + describeSkillReferences(written) + (request.isSpoken ? spokenAnswerReminder : "");

  if (plan !== undefined) return { storedText: putBack(written), prompt, attachments };
  const tags = attachments.map((attachment) => formatAttachmentTag(attachment, app)).join("");
  const storedText = tags ? putBack(removeMediaMentions(words, media)) + tags : described;
  return { storedText, prompt, attachments };
}
