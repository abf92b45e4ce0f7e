/*
 * Splits the text of an answer into blocks and draws each as prose, as a card or as part of the
 * group of tool calls. The text runs through a parser that lives as long as the list, and the
 * block still being written is added to the finished ones as a preview. All tool calls share one
 * place, that of the first, and results are shown with their calls. After the answer has ended,
 * several errors get one button that asks to fix them together.
 */
import { Wrench } from "lucide-react";
import { memo, useDeferredValue, useMemo, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { LazyStack } from "#ui/kit/lazy-mount.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { unescapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import {
  createMessageParser,
  type MessageBlock,
  openBlockPreview,
} from "#bridge/shared/response-tags/parser.ts";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { TagBlockView } from "../cards/tag-card.tsx";
import { ToolActivityGroup } from "./tool-activity.tsx";
import { isToolCallBlock, pairToolCalls } from "./tool-calls.ts";
import { useOpenLink } from "./use-open-link.ts";

interface MessageContentProps {
  text: string;
  /** More of this very text is to come. */
  isStreaming: boolean;
}

/** The prose and the cards of one answer. With each streamed piece only its last block is rendered. */
export const StreamingMessageContent = memo(function StreamingMessageContent({
  text,
  isStreaming,
}: MessageContentProps) {
  // A burst of pieces may fall behind rather than keep the page from taking input.
  const deferredText = useDeferredValue(text);
  // The deferred text is used only while streaming. A finished answer is drawn from its real text
  // at once, so its end is never late.
  return <MessageBlockList text={isStreaming ? deferredText : text} isStreaming={isStreaming} />;
});

/**
 * The memo is what makes the deferral pay: while the deferred text is still the old one, the props
 * are equal and the list is not drawn.
 */
const MessageBlockList = memo(function MessageBlockList({
  text,
  isStreaming,
}: MessageContentProps) {
  // Passed as an initialiser, so one parser is made per mounted list. A new one on each render
  // would also void the memo below.
  const [parse] = useState(createMessageParser);
  const state = useMemo(() => parse(text), [parse, text]);
  const { blocks } = state;
  const open = openBlockPreview(state);

  const { calls: finishedCalls, isPaired } = useMemo(() => pairToolCalls(blocks), [blocks]);
  // A call still being written joins at the end, without a result. Otherwise the array of finished
  // calls is passed on unchanged, which lets the memo of the group skip.
  const calls = open && isToolCallBlock(open) ? [...finishedCalls, { call: open }] : finishedCalls;
  const errors = useMemo(() => blocks.filter(errorMessageOf), [blocks]);
  const openLink = useOpenLink();

  // The first call stands for the group of all calls.
  const hasOwnPlace = (block: MessageBlock) =>
    isToolCallBlock(block) ? block === calls[0]?.call : !isPaired(block) && !isBlank(block);
  // From prose, call A, result of A, call B, only the prose and call A remain; the group drawn at
  // A shows both calls. Blank prose is dropped too, so it takes up no row.
  const shown = (open ? [...blocks, open] : blocks).filter(hasOwnPlace);

  const renderBlock = (block: MessageBlock) => {
    const isGrowing = isStreaming && !block.complete;
    if (block.kind === "markdown")
      return (
        <MarkdownText
          key={block.id}
          text={unescapeVelkrinTags(block.content)}
          streaming={isGrowing}
          onOpenLink={openLink}
          className="py-0.5"
        />
      );
    // Tool calls other than the first were filtered out above, so none reaches the card below. The
    // key is the first call's id, so the group keeps its open state as later calls join.
    if (block === calls[0]?.call)
      return <ToolActivityGroup key={block.id} calls={calls} isStreaming={isStreaming} />;
    return <TagBlockView key={block.id} block={block} isStreaming={isGrowing} />;
  };

  return (
    <LazyStack items={shown} pageSize={25} itemHeight={60}>
      {(block) => [
        renderBlock(block),
        !isStreaming && errors.length > 1 && block === errors.at(-1) && (
          <FixAllErrorsButton key="fix-all" errorMessages={errors.map(errorMessageOf)} />
        ),
      ]}
    </LazyStack>
  );
});

const isBlank = ({ kind, content }: MessageBlock) => kind === "markdown" && !/\S/.test(content);

/**
 * The empty string means "no error to fix", so the same function works as a filter and as a map.
 * An error whose message is missing or only spaces is not counted.
 */
function errorMessageOf(block: MessageBlock): string {
  if (block.kind !== "custom-tag" || block.tag !== "velkrin-studio-output") return "";
  return block.attributes.type === "error" ? (block.attributes.message?.trim() ?? "") : "";
}

/**
 * Stands under the last error, and only when there are at least two.
 */
function FixAllErrorsButton({ errorMessages }: { errorMessages: string[] }) {
  const { t } = useTranslator("chat");
  const { ask, dialog, canAsk } = useFixRequest();
  const [isBusy, setBusy] = useState(false);
  // Its own request may make asking impossible, so the button stays while busy instead of
  // vanishing with its dialog.
  if (!canAsk && !isBusy) return null;
  // The messages "a" and "b" become the lines "1. a" and "2. b".
  const list = errorMessages.map((message, index) => `${index + 1}. ${message}`).join("\n");
  const fixAll = () =>
    ask({
      prompt: "Fix all of the following errors:",
      log: list,
      onSent: () => setBusy(true),
      onSettled: () => setBusy(false),
    });
  return (
    <>
      <Button variant="danger-line" className="self-start" busy={isBusy} onClick={fixAll}>
        {!isBusy && <Wrench />}
        {t("transcript.message.fixAllErrors", { count: errorMessages.length })}
      </Button>
      {dialog}
    </>
  );
}
