/*
 * Asks the user to allow or decline one tool call. The consent is either from an MCP server, with
 * its server name and classifier state, or from the agent's own tools, whose metadata can mark SQL
 * that changes the schema or deletes data. The input is shown in a box that folds long text, and
 * the buttons report the decision to the caller. The banner sends nothing itself and keeps no
 * record of the decision.
 */
import { Plug, Terminal, TriangleAlert, X } from "lucide-react";
import { type ReactNode, useCallback, useState } from "react";
import type { ConsentDecision } from "#bridge/contracts/user-input.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import type { ChatConsentRequest } from "#ui/shared/user-input/use-user-input.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { InfoMark } from "../info-mark.tsx";
import { readablePreview } from "./consent-preview.ts";
import { askingStrip } from "./strip.tsx";

interface ToolConsentBannerProps {
  consent: ChatConsentRequest;
  onDecision: (decision: ConsentDecision) => void;
  /**
   * Separate from `onDecision`: the banner reports that it was closed, and the caller settles what
   * this means for the request.
   */
  onClose: () => void;
  /**
   * The banner always calls itself the first of this number, so the caller has to pass the request
   * at the head of the queue.
   */
  queueTotal?: number;
}

/** Asks whether a tool of the agent may run. */
export function ToolConsentBanner({
  consent,
  onDecision,
  onClose,
  queueTotal = 1,
}: ToolConsentBannerProps) {
  const { t } = useTranslator("chat");
  const { toolName, toolDescription, inputPreview } = consent;
  // Null for the agent's own tools. This one value picks the icon, the server name, the classifier
  // part and how the input is prepared.
  const mcp = consent.kind === "mcp" ? consent : null;
  // `Object` turns missing metadata into an empty object, because `Reflect.get` throws on anything
  // that is not an object. The flag must be exactly true; a string such as "true" shows no
  // warning.
  const hasFlag = (flag: string) =>
    consent.kind === "agent" && Reflect.get(Object(consent.metadata), flag) === true;
  return (
    <section aria-label={t("consent")} className={cn(askingStrip, "grid gap-2 px-3 pt-2.5 pb-3")}>
      <header className="flex min-w-0 items-start gap-2">
        <span className="flex h-chip items-center text-accent">
          {mcp ? <Plug /> : <Terminal />}
        </span>
        <h2 className="min-w-0 font-semibold wrap-anywhere">
          Allow <code className="text-code font-medium">{toolName}</code>
          {mcp?.serverName && (
            <>
              {" from "}
              <code className="text-code font-medium">{mcp.serverName}</code>
            </>
          )}{" "}
          to run?
        </h2>
        {queueTotal > 1 && (
          <span className="shrink-0 text-small leading-chip text-2">(1 of {queueTotal})</span>
        )}
        {toolDescription && <InfoMark text={toolDescription} />}
        <IconButton size="sm" label="Close" className="-my-0.5 -mr-1 ml-auto" onClick={onClose}>
          <X />
        </IconButton>
      </header>

      {mcp?.classifierPending ? (
        <p role="status" className="flex items-center gap-2 text-small text-2">
          <Spinner />
          {t("aiReviewingRequest")}
        </p>
      ) : (
        mcp?.classifierReason && (
          <div className="rounded-2 border border-warn-line bg-warn-wash px-2 py-1.5 text-small">
            <Warning className="text-micro tracking-eyebrow text-warn uppercase">
              {t("flaggedForReview")}
            </Warning>
            <p className="wrap-anywhere whitespace-pre-wrap">{mcp.classifierReason}</p>
          </div>
        )
      )}

      {inputPreview && (
        <>
          {hasFlag("sqlMutatesSchema") && (
            <Warning className="text-warn">{t("changesDatabaseSchema")}</Warning>
          )}
          {hasFlag("sqlDeletesData") && (
            <Warning className="text-danger">{t("destructiveDataChange")}</Warning>
          )}
          <InputPreview {...(mcp ? { text: inputPreview } : readablePreview(inputPreview))} />
        </>
      )}

      <div className="flex flex-wrap gap-2">
        <Button size="sm" onClick={() => onDecision("accept-always")}>
          {t("alwaysAllow")}
        </Button>
        <Button size="sm" variant="ask" onClick={() => onDecision("accept-once")}>
          {t("allowOnce")}
        </Button>
        <Button size="sm" onClick={() => onDecision("decline")}>
          Decline
        </Button>
      </div>
    </section>
  );
}

function Warning({ className, children }: { className: string; children: ReactNode }) {
  return (
    <p className={cn("flex items-center gap-1.5 text-small font-medium icon-14", className)}>
      <TriangleAlert />
      {children}
    </p>
  );
}

/**
 * Used for the folded height in CSS and for the measurement below. Both must use the same number,
 * or the button would appear for text that fits.
 */
const collapsedLines = 6;

function InputPreview({ text, note }: { text: string; note?: string }) {
  const [isExpanded, setExpanded] = useState(false);
  const [overflows, setOverflows] = useState(false);
  // The callback keeps its identity between renders. A new function each time would make React
  // detach the ref and set up the observer again on every render.
  const measure = useCallback((element: HTMLPreElement) => {
    // The observer also reports once when it starts, which gives the first measurement. Later
    // reports follow changes in size, such as a narrower window that wraps more lines.
    const observer = new ResizeObserver(() => {
      // A line height of "normal" is no number, and the parse then yields NaN, so 20 pixels are
      // assumed.
      const lineHeight = Number.parseFloat(getComputedStyle(element).lineHeight) || 20;
      // `scrollHeight` includes the clipped part, so the result holds folded and unfolded. With
      // lines of 20 pixels the limit is 121: six lines (120) fit, seven (140) overflow. The extra
      // pixel absorbs rounding.
      setOverflows(element.scrollHeight > Math.round(lineHeight * collapsedLines) + 1);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div className="min-w-0 rounded-2 border border-accent-line bg-paper px-2 py-1.5">
      <pre
        ref={measure}
        style={{ maxHeight: isExpanded ? "40vh" : `${collapsedLines}lh` }}
        className={cn(
          "text-code wrap-anywhere whitespace-pre-wrap transition-[max-height] duration-slide",
          isExpanded ? "overflow-y-auto" : "overflow-hidden",
        )}
      >
        {keepOptionsWhole(text)}
      </pre>
      {note && (
        <p title={note} className="mt-0.5 truncate text-micro text-3">
          {note}
        </p>
      )}
      {overflows && (
        <button
          type="button"
          className="mt-1 text-small font-medium text-accent hover:underline"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? "Show less" : "Show more"}
        </button>
      )}
    </div>
  );
}

/** A line that breaks inside "--force" is easy to misread. */
function keepOptionsWhole(text: string): ReactNode[] {
  // The group in the pattern keeps the blanks in the result: "rm --force a" becomes "rm", " ",
  // "--force", " ", "a", so the spacing and line breaks of the text survive. A word with a hyphen
  // moves to the next line as a whole and breaks inside only when it is wider than the box.
  return text.split(/(\s+)/).map((word, index) =>
    word.includes("-") ? (
      <span key={index} className="inline-block">
        {word}
      </span>
    ) : (
      word
    ),
  );
}
