/*
 * Turns the body of a questionnaire into a card that shows one question with its answer at a time.
 * The body is parsed into a list of entries, and the card keeps the index of the entry on show as
 * its state. The pager holds no state of its own: its dots and arrows hand a new index back to the
 * card, which renders again with that entry.
 */
import { ChevronLeft, ChevronRight, CircleDot, ListChecks, SquareCheck, Type } from "lucide-react";
import { useMemo, useState } from "react";
import { decodeXmlAttribute, decodeXmlText } from "#bridge/shared/escaping.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardNote, ToolCardSection, ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";

/**
 * The labels are made with phrase at load and go through t when the card renders, because the hook
 * that gives t cannot run at module level.
 */
const answerTypes = new Map([
  ["text", { Icon: Type, label: phrase("chat:transcript.cards.freeText") }],
  ["radio", { Icon: CircleDot, label: phrase("chat:transcript.cards.singleChoice") }],
  ["checkbox", { Icon: SquareCheck, label: phrase("chat:transcript.cards.multipleChoice") }],
]);

/**
 * Without a closing tag lastIndexOf gives -1, so the slice keeps -1 + 5 = 4 characters, too few
 * for a match, and the list is empty. The flag s lets an answer run over several lines.
 */
function parseQuestionnaireAnswers(body: string) {
  // Past the last closing tag every search for one would read the whole rest again.
  const entries = body
    .slice(0, body.lastIndexOf("</qa>") + "</qa>".length)
    .matchAll(/<qa\s+question="([^"]*)"\s+type="([^"]*)">(.*?)<\/qa>/gs);
  // Decoding comes after matching, so an escaped quote in a question cannot end the attribute
  // early. A type outside the map gives undefined, which the card takes as no badge.
  return Array.from(entries, ([, question = "", type = "", answer = ""]) => ({
    question: decodeXmlAttribute(question),
    type: answerTypes.get(type),
    answer: decodeXmlText(answer.trim()),
  }));
}

/** The user's answers to the agent's questions, one at a time. */
export function QuestionnaireResponsesCard({ content }: CardInput) {
  const { t } = useTranslator("chat");
  const entries = useMemo(() => parseQuestionnaireAnswers(content), [content]);
  const [index, setIndex] = useState(0);
  const entry = entries[index];
  // This return has to stay below the hooks, which React needs in the same order on each render.
  // It covers an empty list and an index past the end of the list.
  if (!entry) return null;
  return (
    <ToolCard>
      <ToolCardHeader icon={<ListChecks />} end={<Status variant="ok" />}>
        <ToolCardTitle>{t("transcript.cards.questionnaireResponses")}</ToolCardTitle>
        <Badge>{t("transcript.cards.answered", { count: entries.length })}</Badge>
      </ToolCardHeader>
      <ToolCardBody>
        <div className="flex flex-col items-start gap-1 rounded-2 bg-sunken px-2.5 py-2">
          {entry.type && (
            <Badge variant="line">
              <entry.type.Icon />
              {t(entry.type.label)}
            </Badge>
          )}
          <ToolCardNote className="own-direction text-ui font-medium text-1">
            {entry.question}
          </ToolCardNote>
        </div>
        <div className="px-2.5">
          <ToolCardSection label={t("transcript.cards.answer")}>
            <ToolCardNote className="own-direction text-ui text-1">{entry.answer}</ToolCardNote>
          </ToolCardSection>
        </div>
        {entries.length > 1 && <Pager count={entries.length} index={index} onGo={setIndex} />}
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Caps the dots but not the arrows: of 60 questions, 51 to 60 are reached by the arrows, with no
 * dot marked as current.
 */
const mostDots = 50;

function Pager({
  count,
  index,
  onGo,
}: {
  count: number;
  index: number;
  /**
   * Takes an index from zero; the labels and the counter add 1. The arrows are disabled at 0 and
   * at count - 1, which keeps the index in range.
   */
  onGo: (index: number) => void;
}) {
  const { t } = useTranslator("chat");
  return (
    <div className="flex items-center gap-1 pl-2">
      <div className="flex flex-1 flex-wrap">
        {Array.from({ length: Math.min(count, mostDots) }, (_, at) => (
          <button
            key={at}
            type="button"
            aria-label={t("transcript.cards.goQuestion", { value: at + 1 })}
            aria-current={at === index}
            className="flex h-slim cursor-pointer items-center rounded-1 px-0.5"
            onClick={() => onGo(at)}
          >
            <span
              className={cn("h-dot rounded-full", at === index ? "w-4 bg-ink" : "w-dot bg-line-2")}
            />
          </button>
        ))}
      </div>
      <IconButton
        size="sm"
        label={t("transcript.cards.previousQuestion")}
        disabled={index === 0}
        onClick={() => onGo(index - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <span className="text-small text-3 tabular-nums">{`${index + 1}/${count}`}</span>
      <IconButton
        size="sm"
        label={t("transcript.cards.nextQuestion")}
        disabled={index === count - 1}
        onClick={() => onGo(index + 1)}
      >
        <ChevronRight />
      </IconButton>
    </div>
  );
}
