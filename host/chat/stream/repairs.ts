import type { ModelMessage } from "ai";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { codeBlock } from "#bridge/shared/code-block.ts";
import { unescapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import {
  parseSearchReplaceBlocks,
  type SearchReplaceBlock,
} from "#bridge/shared/response-tags/search-replace.ts";
import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";
import { createLogger } from "#host/base/logging.ts";
import { describeFaults } from "../applier/answer-faults.ts";
import { readChangedTexts } from "../applier/changed-texts.ts";
import { DryRun, type ChangeIssue } from "../applier/dry-run.ts";
import { overfullChats } from "../compaction/threshold.ts";
import { readAnswerSteps, toModelMessages } from "../history/answer-steps.ts";
import { RETRIED_EDIT } from "../history/answer-tags.ts";
import { repairToolCallPairs } from "../history/stored-messages.ts";
import { stripThinkingAndProblemReports } from "../history/text.ts";
import type { ShownTexts } from "../known-files/replaced-texts.ts";
import { planSlugForChat, readPlanFile } from "../plans/plan-file.ts";
import { isBuildingMode, isToolCallingMode } from "../records/chat-mode.ts";
import { shownCutLength } from "../response-tags/continuation.ts";
import { type FileTags, readFileTags, removeFileChanges } from "../response-tags/file-tags.ts";
import { type ModelMarkup, readModelText, type UnreadTag } from "../response-tags/model-markup.ts";
import { type FileTag, summarizeResponseActions } from "../response-tags/parsers.ts";
import { parseSecurityFindings } from "../security/findings.ts";
import { listFailedChanges, nothingDone, readEndedCalls } from "./failed-changes.ts";
import type { CallEnd, ModelCalls } from "./model-calls.ts";
import { showsUnwrittenCode } from "./shown-code.ts";
import { isSecurityReviewPrompt, onlyReads } from "./system-prompt.ts";
import type { Turn } from "./turn.ts";
import { hasWrittenCall } from "./written-call.ts";

const logger = createLogger("chat_stream_handlers");

const maxAttempts = 2;
const maxAskedCalls = 10;

interface Answering {
  turn: Turn;
  model: ModelCalls;
  markup: ModelMarkup;
  shown: ShownTexts;
}

/** Each repair receives how the last call ended, and returns that or the end of its own last call. */
type Repair = (answering: Answering, end: CallEnd) => Promise<CallEnd>;

const canGoOn = ({ kind }: CallEnd) => kind === "finished" || kind === "cut-off";

/**
 * Goes on after the output limit, and inside a tag also after a stream that broke: a continuation that
 * succeeds has mended that failure.
 */
const continueCutAnswer: Repair = async ({ turn, model, markup }, end) => {
  const { answer } = turn;
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (end.kind === "refused" || end.kind === "step-limit") break;
    if (!markup.isCut && end.kind !== "cut-off") break;
    if (overfullChats.has(turn.chatId)) break;
    // A model that has only thought would do that again.
    if (stripThinkingAndProblemReports(answer.text).trim() === "") break;
    if (!markup.isCut && repeatsItself(answer.text)) break;
    logger.warn(`The answer was cut off, attempting to continue, attempt #${attempt}`);
    const words = markup.isCut ? answer.text : readLastWords(answer.text);
    const instruction =
      words === undefined
        ? ["You reached your output limit. Go on from there, in smaller steps."]
        : [
            "Your answer was cut off. Your next text is appended directly after these characters:",
            codeBlock("", words.slice(-shownCutLength).toWellFormed()),
            "Begin with the very next character. Repeat nothing, explain nothing, and open no code block.",
          ];
    const conversation = [...answered(turn), user(instruction.join("\n\n"))];
    const includeReasoning = !markup.isCut;
    markup.resume();
    end = await model.call(conversation, { includeReasoning });
  }
  return end;
};

/** Weak models say one sentence until the limit ends that, and would only go on with it. */
const repeatsItself = (text: string) => text.slice(-4000, -1).includes(text.slice(-800));

/** Asks for changes again, and goes on where the model's answer to that is cut off. */
async function askAgain(answering: Answering, conversation: ModelMessage[]): Promise<CallEnd> {
  const { answer, mode } = answering.turn;
  const start = answer.text.length;
  const end = await continueCutAnswer(answering, await answering.model.call(conversation));
  if (mode === "build" && !answering.markup.isCut)
    answer.rewrite(answer.text.slice(0, start) + readQuotedChanges(answer.text.slice(start)));
  unwrapFindings(answering.turn);
  return end;
}

/** Models put tags into a code block also when these are all that they were asked for. */
const readQuotedChanges = (reply: string) =>
  reply.replaceAll(/^```[\w-]*\n([^]*?)\n```[^\S\n]*$/gm, (block, text: string) =>
    quotesChanges(text) ? readModelText(unescapeVelkrinTags(text)) : block,
  );

/** Around findings, a code block would show nothing but its frame. */
function unwrapFindings({ answer, request }: Turn): void {
  if (!isSecurityReviewPrompt(request.prompt)) return;
  const block =
    /^```[\w-]*\n\s*(<velkrin-studio-security-finding\s[^]*?<\/velkrin-studio-security-finding>)\s*\n```[^\S\n]*$/gm;
  answer.rewrite(answer.text.replaceAll(block, "$1"));
}

/** Undefined when the model has called a tool, or has thought, since it last said something. */
function readLastWords(answer: string): string | undefined {
  const last = readAnswerSteps(answer).at(-1);
  return last?.type === "text" ? last.text : undefined;
}

const unreadInstructions: Record<Turn["mode"], string> = {
  build: "Write them again as correct tags, and nothing else. You have no tools.",
  "local-agent":
    "If they still matter, call the tools for them. A call that is written as text does nothing.",
  ask: "Call the tools that you have, if you meant one. Changes can't be made in this mode: tell the user that nothing was changed, and that Agent mode can do it, which they choose below the message field.",
  plan: "Call the tools that you have, if you meant one. Nothing can be built in Plan mode: put changes into the plan with `write_plan`. If the user has accepted the plan, call `exit_plan`. Else tell them that nothing was changed.",
};

const howToRepeat = ({ app, mode }: Turn) =>
  unreadInstructions[mode === "plan" && app.type === "chat" ? "ask" : mode];

/** A model that has to be asked for one call may write its next one as text, too. */
const repeatUnreadTags: Repair = async (answering, end) => {
  const { answer } = answering.turn;
  for (let count = 0; count < maxAskedCalls; count++) {
    const start = answer.text.length;
    end = await repeatUnread(answering, end);
    const reply = answer.text.slice(start);
    if (!canGoOn(end) || !hasWrittenCall(reply)) return end;
  }
  return canGoOn(end) ? { kind: "failed", error: callsAreText } : end;
};

/** Asks once for the tags that say nothing as they are, and for those in a code block. */
const repeatUnread: Repair = async (answering, end) => {
  const { turn, markup } = answering;
  const { answer } = turn;
  if (!canGoOn(end) || markup.isCut) return end;
  unwrapFindings(turn);
  const isMissed = ({ text }: UnreadTag) =>
    !onlyReads(turn) || text.startsWith("<velkrin-studio-security-finding");
  const unread = markup.unread.splice(0).filter(isMissed);
  const doubt = unread.length === 0 && (await findDoubt(turn));
  if (unread.length === 0 && !doubt) return end;

  logger.warn(`Asking again for ${doubt ? "code that is only text" : `${unread.length} tags`}`);
  const otherwise =
    doubt === findingsInText
      ? "If it has none, answer only with the word: none."
      : "If it is only an example or an explanation, answer only with the word: example.";
  const instruction = doubt
    ? `${doubt} ${otherwise}`
    : [
        "These parts of your answer could not be carried out, and nothing of them was done:",
        ...unread.map(({ problem, text }) => `${problem}:\n${text}`),
        howToRepeat(turn),
      ].join("\n\n");
  const conversation = [...answered(turn), user(instruction)];
  answer.append("\n\n");
  const start = answer.text.length;
  const isAboutCall = doubt === callInText || doubt === callWithoutTools;
  let repeated = await askAgain(answering, conversation);
  const isSilent = () =>
    repeated.kind === "finished" && stripThinkingAndProblemReports(answer.text.slice(start)) === "";
  // The call would stand there as the answer, with nothing done.
  if (isAboutCall && isSilent()) repeated = await askAgain(answering, conversation);
  if (isAboutCall && isSilent()) return endedSilently;
  const reply = answer.text.slice(start);
  if (!doubt || markup.isCut || hasActed(reply) || parseSecurityFindings(reply).length > 0)
    return repeated;
  const isCall = canGoOn(repeated) && hasWrittenCall(reply);
  // In words it is the answer for which the model had wanted the tool.
  if (isAboutCall && !isCall && !isOnlyWord("example", reply)) return repeated;
  // Some models show it once more.
  const isExample = /^\W*(?:[\w',]+\s+){0,8}example\b/i.test(stripModelMarkup(reply));
  // A call that is written as text is asked for next.
  if (isCall && !isExample && !isAboutCall && doubt !== findingsInText) return repeated;
  answer.truncate(start - "\n\n".length);
  if (doubt === findingsInText) {
    if (!canGoOn(repeated)) return repeated;
    const isSafe = saysNoFindings.test(stripModelMarkup(reply)) || !listsFindings(reply);
    return isSafe ? end : { kind: "failed", error: findingsAreText };
  }
  return isCall && !isExample ? { kind: "failed", error: callsAreText } : end;
};

const isOnlyWord = (word: string, reply: string) =>
  new RegExp(`^\\W*${word}\\W*$`, "i").test(stripModelMarkup(reply));

const saysComplete = (reply: string) =>
  !hasActed(reply) && /^\W*complete\b/i.test(stripModelMarkup(reply));

const hasActed = (answer: string) =>
  summarizeResponseActions(answer) !== "" || answer.includes("<velkrin-studio-mcp-tool-call");

/** What the model may have meant as a change, though it is only text. */
async function findDoubt(turn: Turn): Promise<string | undefined> {
  const { answer, mode, inFolder } = turn;
  if (hasWrittenCall(answer.text)) return mode === "build" ? callWithoutTools : callInText;
  if (isSecurityReviewPrompt(turn.request.prompt) && listsFindings(answer.text))
    return findingsInText;
  if (onlyReads(turn)) return undefined;
  if (mode === "build" && quotesChanges(answer.text))
    return "Your answer has tags that are only text, since they stand in a code block or are escaped: what they say was not done. If you meant them as changes, write those tags again without a code block around them, and nothing else.";
  if (mode === "plan") return findPlanDoubt(turn);
  if (!isBuildingMode(mode)) return undefined;
  if (!(await inFolder((folder) => showsUnwrittenCode(answer.text, folder)))) return undefined;
  const how = mode === "build" ? "write it as tags" : "make it with your tools";
  return `Your answer shows code that is in no file: what is only shown changes nothing. If you meant it as a change, ${how} now, and repeat nothing else.`;
}

const findingsInText =
  "The findings of your answer are only text, so the user would take the app for safe. Write each as a `velkrin-studio-security-finding` element now, as you were told, and nothing else.";

/** "No login" and "None of the routes ..." are findings. */
const saysNoFindings =
  /^\W*(?:none\b(?! of\b)|(?:\w+ ){0,4}no (?:security )?(?:findings|issues|problems|vulnerabilities)\b)/i;

const findingsAreText =
  "The model told what it has found only in words, so the security review can't list it. Another model may do better.";

/** Small models list what they have found in words alone. */
const listsFindings = (answer: string) =>
  parseSecurityFindings(answer).length === 0 &&
  /^\s*(?:[-*|#]|\d+[.)])|\b(?:critical|high|medium|low)\b/im.test(stripModelMarkup(answer));

const callsAreText =
  "The model wrote the call of a tool as text twice, so it did not run. Another model may do better.";
const callWithoutTools =
  "Your answer calls a tool. You have none, so nothing of that was done. If you meant it as a change, write it as tags now, and nothing else.";
const callInText =
  "Your answer has the call of a tool that is only text, so nothing of it was done. If you meant it, call the tool itself now, and repeat nothing else.";

const maxLengthOfConsent = 500;

/** Words alone neither show a plan nor begin to build it. */
async function findPlanDoubt(turn: Turn): Promise<string | undefined> {
  const { answer, app, chatId, inFolder } = turn;
  if (app.type === "chat") return undefined;
  const prose = stripModelMarkup(answer.text);
  const titles = prose.match(/^\s*(?:#{1,4} .+|\*\*[^*\n]+\*\*:?)\s*$/gm) ?? [];
  if (!answer.text.includes("<velkrin-studio-write-plan") && titles.length > 2)
    return "Your answer has a plan that is only text, which the user can't accept. Present it with `write_plan` now, and repeat nothing else.";
  if (hasActed(answer.text) || endsWithQuestion(answer.text)) return undefined;
  if (prose.length > maxLengthOfConsent) return undefined;
  const plan = await inFolder((folder) => readPlanFile(folder, planSlugForChat(chatId)));
  return plan?.meta.status === "draft"
    ? "Your answer calls no tool, so the plan is as it was, and nobody builds it. If the user wants it changed, call `write_plan` now, with the whole plan. Only if they have accepted it as it is, call `exit_plan`, with `confirmation` set to true."
    : undefined;
}

/** Models put single tags into a code block, and an app that lacks a file shows nothing. */
const quotesChanges = (answer: string) =>
  /(?:＜|&lt;)velkrin-studio-(write|search-replace|rename|delete|copy|add-dependency)\s[^>]*=/.test(
    stripModelMarkup(answer),
  );

/**
 * Of a long list, weak models write the first rows, and tell the user that all are there. Tools say so at
 * once, but what only all of a turn's changes tell is asked for in Agent mode, too.
 */
async function findMissing({ turn, shown }: Answering): Promise<string | undefined> {
  const { answer, mode, inFolder, requestId } = turn;
  if (!isBuildingMode(mode)) return undefined;
  // The model goes on with its checklist once it knows the answer.
  if (endsWithQuestion(answer.text) && listUnfinished(turn).length > 0) return undefined;
  if (mode !== "build")
    return inFolder(async (folder) =>
      describeFaults(folder, await readChangedTexts(folder, requestId)),
    );
  const missing = await inFolder(async (folder) => {
    const files = new DryRun(shown);
    await files.try(folder, answer.text);
    return files.describeMissing(folder);
  });
  return (
    missing &&
    `${missing}\n\nAll your changes are kept: write only what is missing. Replace a line with \`velkrin-studio-search-replace\`. What you write as a whole file replaces all of it, so that must begin with its first line.`
  );
}

/** Asks for the rest of an answer. One that is complete stays as it is. */
async function askForRest(
  answering: Answering,
  end: CallEnd,
  instruction: string,
): Promise<CallEnd> {
  const { turn } = answering;
  const { answer } = turn;
  const conversation = [...answered(turn), user(instruction)];
  const { length } = answer.text;
  answer.append("\n\n");
  const start = answer.text.length;
  const next = await askAgain(answering, conversation);
  if (!saysComplete(answer.text.slice(start))) return next;
  answer.truncate(length);
  return end;
}

/** Weak models tell the user that all is done, whatever has failed. */
const askForFailed: Repair = async (answering, end) => {
  const { turn, markup } = answering;
  const { answer, mode } = turn;
  if (!isToolCallingMode(mode) || !canGoOn(end) || markup.isCut) return end;
  const failed = endsWithQuestion(answer.text)
    ? []
    : listFailedChanges(readEndedCalls(answer.text));
  if (failed.length === 0) return end;
  logger.warn(`Asking about ${failed.length} changes that have failed`);
  const instruction = [
    nothingDone,
    ...failed,
    howToRepeat(turn),
    "Tell the user what stays undone. If your answer says so already, or you have done it in another way, answer only with the word: complete.",
  ].join("\n\n");
  return askForRest(answering, end, instruction);
};

const askForMissing: Repair = async (answering, end) => {
  const missing = canGoOn(end) && !answering.markup.isCut && (await findMissing(answering));
  if (!missing) return end;
  logger.warn("Asking for what the app may lack");
  const instruction = `${missing} If nothing is missing, answer only with the word: complete.`;
  return askForRest(answering, end, instruction);
};

const searchReplaceInstructions = [
  "Copy the lines to search for exactly from the present text of the file, and write the tag again.",
  "Write the whole file with `velkrin-studio-write` instead, unless it has [redacted] values: those would be lost.",
];

const repairFileChanges: Repair = async (answering, end) => {
  const { turn, markup, shown } = answering;
  const { answer, inFolder } = turn;
  if (!canGoOn(end) || markup.isCut) return end;
  const files = new DryRun(shown);
  const dryRun = async (text: string, attemptNumber: number) => {
    const issues = await inFolder((appPath) => files.try(appPath, text));
    const errors = issues.map(({ tag, error }) => ({ filePath: tag.path, error }));
    const outcome = { success: errors.length === 0, issueCount: errors.length, errors };
    sendTelemetryEvent("search_replace:fix", { attemptNumber, ...outcome });
    return issues;
  };

  const conversation = [assistant(answer.text)];
  let issues = await dryRun(answer.text, 0);
  let asked: ChangeIssue[] = [];
  for (const [index, instruction] of searchReplaceInstructions.entries()) {
    if (issues.length === 0) break;
    const errors = issues.map(({ error }) => error).join(", ");
    logger.warn(`Detected search-replace issues (attempt #${index + 1}): ${errors}`);
    const details = issues
      .map(({ tag, error }) => `File path: ${tag.path}\nError: ${error}`)
      .join("\n\n");
    const { length } = answer.text;
    const notice = { type: "warning", message: RETRIED_EDIT };
    answer.append(formatResponseTag("output", notice, details));

    const hasEdits = issues.some(({ tag }) => !tag.isWhole);
    const issue = `There was an issue with the following tags.${hasEdits ? ` ${instruction}` : ""}`;
    const rest =
      "Nothing of these tags was done, so include all their blocks. All other changes of your answer are kept: do not write them again.";
    const texts = new Map(issues.map(({ tag, fileText }) => [tag.path, fileText]));
    const present = Array.from(texts, ([path, text]) =>
      text === undefined ? "" : `\n\nThe present text of ${path}:\n${codeBlock("", text)}`,
    );
    conversation.push(user(`${issue} ${rest}\n\n${details}${present.join("")}`));
    const start = answer.text.length;
    end = await askAgain(answering, conversation);
    if (!canGoOn(end)) break;
    const repaired = answer.text.slice(start);
    if (saysComplete(repaired)) {
      answer.truncate(length);
      break;
    }
    conversation.push(assistant(stripThinkingAndProblemReports(repaired)));
    asked.push(...issues);
    const repeated = await inFolder(async (folder) =>
      findRepeated(asked, readFileTags(folder, repaired)),
    );
    // What was not written again stays, and is reported when the answer is applied. What was may be the
    // same tag, which fits after the other changes.
    if (repeated.length > 0)
      await inFolder(async (folder) =>
        answer.edit(
          (text) => removeFileChanges(folder, text.slice(0, start), repeated) + text.slice(start),
        ),
      );
    asked = asked.filter(({ tag }) => !repeated.includes(tag));
    for (const { path } of repeated) shown.add(path);
    issues = await dryRun(repaired, index + 1);
  }
  return end;
};

/** The edits that the model has written again, whether they fit now or not. */
function findRepeated(asked: readonly ChangeIssue[], { writes, edits }: FileTags): FileTag[] {
  const tags = asked.map(({ tag }) => tag);
  // An edit of a file that does not exist comes again for another one.
  const hasOtherFile = [...writes, ...edits].some(
    ({ path }) => !tags.some((tag) => tag.path === path),
  );
  const isRepeated = ({ tag, fileText }: ChangeIssue) => {
    const ofFile = ({ path }: FileTag) => path === tag.path;
    if (writes.some(ofFile) || (!fileText && hasOtherFile)) return true;
    const blocks = edits.filter(ofFile).flatMap(blocksOf);
    if (blocks.length >= tags.filter(ofFile).flatMap(blocksOf).length) return true;
    // The model wrote fewer blocks than it was asked for: their lines tell which ones.
    const repeated = new Set(blocks.flatMap(changedLines));
    return blocksOf(tag).every((block) => {
      const lines = changedLines(block);
      return lines.filter((line) => repeated.has(line)).length >= lines.length / 2;
    });
  };
  return asked.filter(isRepeated).map(({ tag }) => tag);
}

function blocksOf({ content }: FileTag): SearchReplaceBlock[] {
  const blocks = parseSearchReplaceBlocks(content);
  return blocks.length > 0 ? blocks : [{ search: "", replace: content }];
}

/** The lines that a block brings in, or else those that it takes away. */
function changedLines({ search, replace }: SearchReplaceBlock): string[] {
  const [before = [], after = []] = [search, replace].map((text) =>
    text.split("\n").flatMap((line) => line.trim() || []),
  );
  const added = after.filter((line) => !before.includes(line));
  return added.length > 0 ? added : before.filter((line) => !after.includes(line));
}

/** Asks once after a last sentence such as "Let me fix it:". */
const continueAnnounced: Repair = async ({ turn, model, markup }, end) => {
  const { answer } = turn;
  if (end.kind !== "finished" || markup.isCut || !/[:：]\s*$/.test(answer.text)) return end;
  logger.info("The answer ends with an announcement; asking whether it goes on");
  const instruction =
    "Your answer ends with an announcement, and nothing follows it. Go on with what you announced. If there is nothing left to do, answer only with the word: finished.";
  const conversation = [...answered(turn), user(instruction)];
  const length = answer.text.length;
  answer.append("\n\n");
  const start = answer.text.length;
  const next = await model.call(conversation);
  if (!isOnlyWord("finished", answer.text.slice(start))) return next;
  answer.truncate(length);
  return end;
};

/** Tools whose results give a model nothing to go on with. */
const toolsWithoutNews: ReadonlySet<string> = new Set(["update_todos", "set_chat_summary"]);

const listUnfinished = ({ toolReports }: Turn) =>
  toolReports.todos.filter(({ status }) => status !== "completed");

const continueTodos: Repair = async ({ turn, model }, end) => {
  const { answer, mode, toolReports } = turn;
  const unfinished = () => listUnfinished(turn);
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const todos = unfinished();
    if (mode !== "local-agent" || !canGoOn(end) || todos.length === 0) break;
    if (endsWithQuestion(answer.text)) break;
    logger.info(
      `Local agent stopped with ${todos.length} incomplete todo(s); continuing (attempt #${attempt})`,
    );
    const instruction = [
      "Your task checklist has unfinished items:",
      todos.map(({ status, id, content }) => `- [${status}] (${id}) ${content}`).join("\n"),
      "If they are done, only mark them as completed with `update_todos`. Otherwise go on with them now, mark each one as you finish it, and then give your final summary.",
    ].join("\n\n");
    const conversation = [...answered(turn), user(instruction)];
    if (answer.text !== "") answer.append("\n\n");
    const start = answer.text.length;
    end = await model.call(conversation, {
      isDone: (tools) =>
        unfinished().length === 0 && tools.every((name) => toolsWithoutNews.has(name)),
    });
    const calledTools = answer.text.includes("<velkrin-studio-mcp-tool-call", start);
    if (toolReports.endedTurn || (unfinished().length >= todos.length && !calledTools)) break;
  }
  return end;
};

/** An answer that ends after a tool's result, or has only thoughts, would look complete. */
const askForWords: Repair = async ({ turn, model, markup }, end) => {
  const isSilent = () => end.kind === "finished" && !markup.isCut && endsSilently(turn.answer.text);
  if (!isSilent()) return end;
  logger.warn("The model ended without a word; asking it to go on");
  const hasCalledTools = readAnswerSteps(turn.answer.text).some(({ type }) => type === "result");
  const instruction =
    "You have ended without a word to the user. Go on with the task. If it is done, say shortly what you did.";
  // To a prompt alone, the same request once more is the better question.
  end = await model.call(hasCalledTools ? [...answered(turn), user(instruction)] : []);
  return isSilent() ? endedSilently : end;
};

const endedSilently: CallEnd = { kind: "failed", error: "The model ended without an answer." };

function endsSilently(answer: string): boolean {
  const steps = readAnswerSteps(answer);
  const lastNews = steps.findLastIndex(
    (step) => step.type === "result" && !toolsWithoutNews.has(step.tool),
  );
  const news = steps[lastNews];
  // A plan is what the user waits for.
  if (news?.type === "result" && news.tool === "write_plan" && !news.failure) return false;
  return !steps.slice(lastNews + 1).some(({ type }) => type === "text");
}

/** Also in Chinese, Arabic, Armenian, Ethiopic and Greek. */
const questionMark = /\?(?=[\s"'*_)»”]|$)|[？؟՞፧]|;$/;

/** The user is to decide, and not to be overruled. */
function endsWithQuestion(answer: string): boolean {
  const lastParagraph =
    stripModelMarkup(answer)
      .split(/\n\s*\n/)
      .at(-1) ?? "";
  return questionMark.test(lastParagraph);
}

/** What the turn has done so far, in the form in which its model did it. */
const answered = ({ answer, mode }: Turn): ModelMessage[] =>
  isToolCallingMode(mode)
    ? repairToolCallPairs(toModelMessages(readAnswerSteps(answer.text)))
    : [assistant(answer.text)];

const user = (content: string): ModelMessage => ({ role: "user", content });
const assistant = (content: string): ModelMessage => ({ role: "assistant", content });

/** In the order in which they run. */
export const repairs: readonly Repair[] = [
  // What the model says then needs the other repairs as well.
  askForWords,
  continueCutAnswer,
  continueAnnounced,
  repeatUnreadTags,
  // What is still to be done is not missing.
  continueTodos,
  askForMissing,
  // After the changes that the model was asked for.
  askForFailed,
  repairFileChanges,
  askForWords,
];
