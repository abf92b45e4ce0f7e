/*
 * Turns a chat request into two texts: one that the chat stores and one that the model reads. The
 * work runs inside the app's folder. Quoted passages are set aside first, then references are
 * expanded, media resolved and attachments stored, and the quotes return only when a text is put
 * together. Both texts start from the same expanded words and differ in attachment tags, reminders
 * and the expanded plan command.
 */
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { splitPrompt } from "#bridge/shared/response-tags/attachment-tags.ts";
import { setQuotesAside } from "#bridge/shared/outside-text.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { expandSlashReferences, inlinePromptReferences } from "../../mentions/library-prompts.ts";
import { nameMentionedMedia, resolveMediaMentions } from "../../mentions/media.ts";
import { describeCalledSkills } from "../../mentions/skills.ts";
import { describeLastingCalls } from "../../history/sub-agent-calls.ts";
import { replacesLastExchange } from "../../turns/turn-records.ts";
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
  remind,
  spokenAnswerReminder,
} from "./prompt-additions.ts";

export interface TurnInput {
  /** The user's message as the chat stores and shows it. */
  storedText: string;
  /** What the model reads, with every reference expanded. */
  prompt: string;
  attachments: TurnAttachment[];
}

export function prepareTurnInput(request: ChatTurnIntent, appId: number): Promise<TurnInput> {
  return writeInFolder(appId, "prepare-turn", (appPath) => prepare(request, { appId, appPath }));
}

async function prepare(request: ChatTurnIntent, app: TurnApp): Promise<TurnInput> {
  const { appId, appPath } = app;
  const { written: prompt, additions } = splitPrompt(request.prompt);
  const { words, putBack } = setQuotesAside(prompt);
  // The inner call runs first, so slash references that an inlined prompt brings along are
  // expanded as well.
  const expanded = expandSlashReferences(inlinePromptReferences(words));
  const media = await resolveMediaMentions(expanded, appPath);
  const attachments = await storeTurnAttachments(request, media, app);

  // The mentioned files come last.
  const mentioned = attachments.slice(attachments.length - media.length);
  // Pairs by position: with five attachments and two media, items 3 and 4 belong to media 0 and 1.
  // This holds only while storing adds one attachment for each of the media, in their order.
  const names = new Map(media.map(({ token }, i) => [token, mentioned[i]!.logicalName]));
  const written = nameMentionedMedia(expanded, names);
  const plan = await expandPlanCommand(written, appPath);
  const added = [
    await describeSelectedComponents(request.selectedComponents ?? [], appPath),
    request.includePlannerTasks && describePlannerTasks(appId),
    describeCalledSkills(written),
  ].filter(Boolean);
  // A prompt that is sent again brings its own.
  const own = additions || (added.length > 0 ? remind(added.join("\n\n")) : "");
  const isRedo = replacesLastExchange(request);
  const lasting = describeLastingCalls(request.chatId, { isRedo, additions });
  const forModel = own + (lasting && remind(lasting));
  const text =
    (plan ?? putBack(written)) + forModel + (request.isSpoken ? spokenAnswerReminder : "");

  // A plan command is stored as the user wrote it, without tags or reminders, while the model gets
  // the expanded plan.
  if (plan !== undefined) return { storedText: putBack(written), prompt: text, attachments };
  const tags = attachments.map((attachment) => formatAttachmentTag(attachment, app)).join("");
  // The spoken-answer reminder goes to the model but is not stored.
  return { storedText: putBack(written + tags) + forModel, prompt: text, attachments };
}
