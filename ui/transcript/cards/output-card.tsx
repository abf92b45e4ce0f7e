/*
 * Shows an error or a warning as a card that can be unfolded. The header carries a shortened
 * message while the card is closed and the whole one when it is open, and the body holds the
 * content. An error with a message also gets two buttons, one to copy it and one to hand it to the
 * AI.
 */
import { CircleX, TriangleAlert, Wrench } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { CopyErrorButton } from "#ui/shared/copy-error-button.tsx";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardOutput } from "./frame/card-texts.tsx";
import {
  keepClick,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

const teaserLength = 100;

/** An error or a warning that the host wrote into an answer. */
export function OutputMessageCard({ properties: { type, message = "" }, content }: CardInput) {
  const { t } = useTranslator("chat");
  // The header reads this fold as well, to choose between teaser and message.
  const fold = useFold();
  // Any other type, or none, counts as an error and gets the red look and the buttons.
  const isWarning = type === "warning";
  const teaser = truncateAtWord(message, teaserLength);
  return (
    <ToolCard accentColor={isWarning ? "amber" : "red"} showAccent fold={fold}>
      <ToolCardHeader icon={isWarning ? <TriangleAlert /> : <CircleX />}>
        <ToolCardBadge>{isWarning ? t("common:warning") : t("common:error")}</ToolCardBadge>
        <span className={cn("py-1 wrap-anywhere", fold.isExpanded ? "py-3" : "line-clamp-2")}>
          {fold.isExpanded ? message : teaser}
        </span>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput>{content}</ToolCardOutput>
      </ToolCardBody>
      {!isWarning && message && (
        <div className="flex justify-end gap-2 px-2 pb-2">
          <CopyErrorButton errorMessage={content ? `${message}\n${content}` : message} />
          <FixErrorButton message={message} />
        </div>
      )}
    </ToolCard>
  );
}

/**
 * Only the message goes along as the log; the content, which the copy button appends, does not.
 */
function FixErrorButton({ message }: { message: string }) {
  const { t } = useTranslator("chat");
  const { ask, dialog, isStreaming } = useFixRequest();
  // Stands after the hooks, which React needs in the same order on every render. While an answer
  // is streaming, neither the button nor its dialog is drawn.
  if (isStreaming) return null;
  return (
    // The clicks in the dialog bubble as well.
    <span onClick={keepClick}>
      <Button
        variant="danger-line"
        size="sm"
        onClick={() => ask({ prompt: "Fix the error:", log: message })}
      >
        <Wrench />
        {t("transcript.cards.fixWithAi")}
      </Button>
      {dialog}
    </span>
  );
}
