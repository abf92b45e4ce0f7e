/*
 * Gathers for one turn what its model calls are made with: client, tools, system prompt, messages
 * and, where wanted, the app's files. The order counts: the tools are built from the conversation
 * before it may be compacted, while messages and codebase follow what is left afterwards. Whether
 * the client goes through the gateway decides how files travel, either in their own list or as a
 * continued codebase that the messages are built with. While the answer runs, the tools report
 * back through the turn's shared reports and the response writer.
 */
import type { ModelMessage, ToolSet } from "ai";
import type { AppChatContext } from "#bridge/contracts/context.ts";
import { splitPrompt } from "#bridge/shared/response-tags/attachment-tags.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  getModelClient,
  type ModelClient,
  type ModelClientResult,
} from "#host/models/clients/model-client.ts";
import { getCodebaseRoom } from "#host/models/limits.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import { type CodebaseFile, extractCodebase } from "../codebase/extract-codebase.ts";
import { matcherOf } from "../codebase/select-files.ts";
import { continueCodebase, type SentCodebase } from "../codebase/sent-codebase.ts";
import { compactChatIfDue } from "../compaction/compact-chat.ts";
import { loadMessagesSinceCompaction } from "../compaction/messages.ts";
import { hasAttachedText } from "../records/attached-text.ts";
import { messagesOf } from "../records/load-messages.ts";
import { toFileKey } from "../history/answer-steps.ts";
import { sentFileKeys, sentPromptIds } from "../history/conversation.ts";
import { type KnownFiles, openKnownFiles } from "../known-files/known-files.ts";
import {
  getMentionedAppCodebases,
  type MentionedAppCodebase,
  updateReferencedApps,
} from "../mentions/apps.ts";
import { isToolCallingMode } from "../records/chat-mode.ts";
import type { ChatServices } from "../records/services.ts";
import { requestAgentToolConsent, requestQuestionnaire } from "../user-input/index.ts";
import { readStoredPrompt } from "./input/attachments.ts";
import { buildTurnMessages, CHAT_SUMMARY_COMMAND, maxEarlierTurns } from "./messages.ts";
import type { ResponseWriter } from "./response-writer.ts";
import {
  buildTurnSystemPrompt,
  isSecurityReviewPrompt,
  needsAppBlueprint,
} from "./system-prompt.ts";
import type { Turn } from "./turn.ts";
import { noteBegunCall } from "./unfinished-answers.ts";

const logger = createLogger("chat_stream_handlers");

/** Everything that the model calls of a turn are made with. */
export interface TurnContext {
  modelClient: ModelClient;
  /** The turn goes through the gateway, which receives files apart from the messages. */
  isEngineEnabled: boolean;
  /** The gateway chooses from the whole history and from earlier versions of the files. */
  isDeepContext: boolean;
  /**
   * Empty for a chat project, and for a turn with tools that does not go through the gateway.
   */
  files: CodebaseFile[];
  mentionedApps: MentionedAppCodebase[];
  /**
   * Undefined instead of an empty set, as in a mode without tools or for a chat summary.
   */
  tools: ToolSet | undefined;
  systemPrompt: string;
  messages: ModelMessage[];
}

export async function assembleContext(
  services: ChatServices,
  turn: Turn,
  writer: ResponseWriter,
): Promise<TurnContext> {
  const { app, chatId, mode, model, request, settings } = turn;
  const usesTools = isToolCallingMode(mode);
  const client = await getModelClient(model, settings, model);
  const { modelClient, isEngineEnabled } = client;

  const knownFiles = await openKnownFiles(
    turn,
    (learned) => void (turn.toolReports.knownFiles = learned),
  );
  // Built before the compaction below, because readRequest joins the user's prompts since the last
  // compaction, and a new one could shorten that list. The turn is spread into a new object here,
  // but toolReports inside it stays the same object, so what the tools report still reaches the
  // caller's turn.
  const tools = await buildTools(services.agent, { ...turn, knownFiles }, modelClient, writer);
  const mentionedApps = usesTools ? [] : await getMentionedAppCodebases(request.prompt, app, model);
  const referencedAppIds = usesTools ? updateReferencedApps(chatId, request.prompt) : [];
  // One of the two lists is empty, depending on usesTools, so the sum counts whichever applies: a
  // single mentioned app gives 0 + 1 and turns deep context off. An option that is not set counts
  // as not "balanced" and leaves it on.
  const isDeepContext =
    isEngineEnabled &&
    settings.enableProSmartFilesContextMode === true &&
    settings.proSmartContextOption !== "balanced" &&
    mentionedApps.length + referencedAppIds.length === 0;
  logger.info(`isDeepContextEnabled: ${isDeepContext}`);

  // Has to be awaited before the rows are loaded for sentFiles, the codebase and the messages.
  // Otherwise these would go by a history that the compaction is about to replace.
  await compactChatIfDue(turn, isEngineEnabled);
  const earlierTurns = maxEarlierTurns(settings, isDeepContext);
  const sentFiles = sentFileKeys(loadMessagesSinceCompaction(chatId), earlierTurns);
  // Some models give the whole path.
  knownFiles.forgetTexts((path) => sentFiles.some((key) => key.endsWith(toFileKey(path))));
  // With tools and no gateway this is false || !true, so no codebase is read and the model is left
  // to its tools. The gateway gets the files in either case.
  const needsCodebase = app.type !== "chat" && (isEngineEnabled || !usesTools);
  const codebase = needsCodebase ? await readCodebase(turn, client) : undefined;
  const toolNames = Object.keys(tools);
  const systemPrompt = await buildTurnSystemPrompt(turn, {
    toolNames,
    usesGateway: isEngineEnabled,
  });
  return {
    modelClient,
    isEngineEnabled,
    isDeepContext,
    files: codebase?.files ?? [],
    mentionedApps,
    tools: toolNames.length > 0 ? tools : undefined,
    systemPrompt,
    messages: await buildTurnMessages(turn, {
      systemPrompt,
      tools,
      needsThoughts: modelClient.needsThoughts === true,
      isDeepContext,
      codebase: codebase?.sent,
      mentionedApps,
    }),
  };
}

/** Selected components narrow the codebase to their files, unless the gateway does the choosing. */
async function readCodebase(
  { app, inFolder, chatId, userMessageId, model, request, settings }: Turn,
  { isEngineEnabled, isSmartContextEnabled = false }: ModelClientResult,
): Promise<{ files: CodebaseFile[]; sent?: SentCodebase }> {
  const selected = request.selectedComponents?.map(({ relativePath }) => relativePath) ?? [];
  const ownContext = parseChatContext(app.chatContext);
  const chatContext =
    selected.length > 0 && !isSmartContextEnabled
      ? narrowContext(ownContext, selected)
      : ownContext;
  const rows = loadMessagesSinceCompaction(chatId);
  const prompts = rows.flatMap(({ role, content }) => (role === "user" ? content : [])).join("\n");
  // The gateway does the choosing itself.
  const room = isEngineEnabled ? Infinity : await getCodebaseRoom(model);
  // Through the gateway the extraction gets neither a limit nor the prompts, and its "files" are
  // used. Otherwise the prompts and the model's room go along, and "shown" is what counts.
  const choice = isEngineEnabled ? {} : { withOverview: true, room, prompts };
  const { files, shown } = await inFolder((appPath) =>
    extractCodebase({ appPath, chatContext, ...choice }),
  );
  if (!isEngineEnabled) {
    // False, since deep context needs the gateway, which this branch does not have. The number of
    // earlier turns thus agrees with the one that assembleContext works out for the same settings.
    const ids = sentPromptIds(rows, maxEarlierTurns(settings, false));
    // The context is part of the key, so selecting other components gives another key, and what
    // was sent for the former choice is not continued.
    const key = JSON.stringify([chatId, chatContext]);
    const sent = continueCodebase(key, shown, { ids, own: userMessageId, room });
    return { files: shown.map((file) => ({ ...file, force: false })), sent };
  }
  // With smart context the selection has not narrowed the codebase above. It is passed on as a
  // mark on the picked files instead, and the others go unmarked.
  const focus = (file: CodebaseFile) =>
    isSmartContextEnabled && selected.includes(file.path) ? { ...file, focused: true } : file;
  return { files: files.map(focus) };
}

/** What the user keeps out stays out, but for the files that he has picked. */
function narrowContext({ excludePaths }: Required<AppChatContext>, paths: string[]) {
  return {
    contextPaths: paths.map((globPath) => ({ globPath })),
    smartContextAutoIncludes: [],
    excludePaths: excludePaths.filter((entry) => !paths.some(matcherOf([entry]))),
  };
}

/** What the user has asked for. All that he has written before there is an app belongs to that. */
async function readRequest(turn: Turn) {
  const { chatId, inFolder, request, input } = turn;
  if (!needsAppBlueprint(turn)) return { text: request.prompt, attachments: input.attachments };
  // A report, such as that a database is connected, is not his.
  const asked = loadMessagesSinceCompaction(chatId).filter(
    ({ role, userInputRequestId }) => role === "user" && userInputRequestId === null,
  );
  // Promise.all keeps the order of the rows, however long each look into the media folder takes,
  // so texts and attachments stay in the order of the conversation.
  const prompts = await inFolder((folder) =>
    Promise.all(asked.map(({ content }) => readStoredPrompt(splitPrompt(content).written, folder))),
  );
  // From "Make a shop" and "Blue, please" comes one text with an empty line between them. An
  // attachment that is gone is no longer in the list, but its note is part of the text.
  return {
    text: prompts.map(({ text }) => text.trim()).join("\n\n"),
    attachments: prompts.flatMap(({ attachments }) => attachments),
  };
}

async function buildTools(
  agent: ChatServices["agent"],
  turn: Turn & { knownFiles: KnownFiles },
  modelClient: ModelClient,
  writer: ResponseWriter,
): Promise<ToolSet> {
  const { app, chatId, knownFiles, mode, request, settings, signal, toolReports } = turn;
  // Returns before readRequest, so such a turn reads no stored prompts for its tools.
  if (!isToolCallingMode(mode) || request.prompt.startsWith(CHAT_SUMMARY_COMMAND)) return {};
  const { text: prompt, attachments } = await readRequest(turn);
  return agent.buildTurnTools({
    appId: app.id,
    inFolder: turn.inFolder,
    chatId,
    requestId: turn.requestId,
    knownFiles,
    // A review only reads.
    chatMode: isSecurityReviewPrompt(request.prompt) ? "ask" : mode,
    isChatProject: app.type === "chat",
    usesPlanner: request.includePlannerTasks === true,
    prompt,
    attachmentNames: attachments.map(({ logicalName }) => logicalName),
    settings,
    selectedModel: turn.model,
    modelClient,
    sender: turn.sender,
    abortSignal: signal,
    needsAppBlueprint: needsAppBlueprint(turn),
    planAcceptInNewChat: request.planAcceptInNewChat === true,
    // A function and not a value: the turn may read outside text only after the tools are built,
    // and each call looks at the state of that moment.
    hasReadOthers: () => turn.readTexts.hasOutsideText || hasAttachedText(messagesOf(chatId)),
    // Each new checklist replaces the one before, whereas images add up. The flags for changed
    // files and an ended turn are only ever set here, never cleared, so a later tool cannot undo
    // them. finishTurn and storeCancelled take updatedFiles from the first of these.
    onTodosUpdate: (todos) => void (toolReports.todos = todos),
    onFilesChanged: () => void (toolReports.changedFiles = true),
    onToolCallBegun(toolCallId) {
      noteBegunCall(turn.requestId, toolCallId);
      writer.markBegun(toolCallId);
    },
    onToolCallFailed: (toolCallId, reason) => writer.markFailed(toolCallId, reason),
    onTokensUsed: (tokens) => turn.usage.add(tokens),
    endTurn: () => void (toolReports.endedTurn = true),
    showImage: (image) => void toolReports.images.push(image),
    writeTag: (tag) => writer.writeTag(tag),
    // A tool may bring its own signal, to stop waiting before the whole turn is stopped. Without
    // one, the turn's signal ends the wait for the user.
    requestToolConsent: ({ abortSignal = signal, ...tool }) =>
      requestAgentToolConsent(chatId, { ...tool, abortSignal }),
    requestQuestionnaire: (questions, { abortSignal = signal, toolCallId }) =>
      requestQuestionnaire(chatId, questions, { abortSignal, toolCallId }),
  });
}
