/*
 * Takes the first consent waiting in a chat and shows it as a strip with the tool's name, its
 * input and the buttons that answer it. An answer goes to the request store; once the request's id
 * counts as responding, useChatConsents leaves it out and the next consent takes the strip's
 * place. Two locks guard the buttons: useIsNoticed holds all of them for a moment, and WholeText
 * holds the accepting ones until the end of the text has been in view. Names, descriptions and
 * reasons pass through revealHidden before they are shown.
 */
import { Plug, Terminal, TriangleAlert, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ConsentDecision } from "#bridge/contracts/user-input.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import {
  type ChatConsentRequest,
  useChatConsents,
  useUserInputRequestStore,
} from "./use-user-input.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { InfoMark } from "../info-mark.tsx";
import { readableInput, readablePreview, revealHidden } from "./consent-preview.ts";
import { WholeText } from "./whole-text.tsx";
import { askingStrip } from "./asking-strip.ts";
import { useIsNoticed } from "./use-is-noticed.ts";

/** Asks for the consents that wait in a chat, one after the other. */
export function ChatConsentBanner({ chatId }: { chatId: number }) {
  const requests = useUserInputRequestStore();
  const consents = useChatConsents(chatId);
  const [consent] = consents;
  // This return must stay below the hooks, since React needs the same hooks in the same order on
  // each render, with or without a consent.
  if (!consent) return null;
  // The closure keeps the consent of this render, so a press answers the request that was on
  // screen even if the list has moved on. The suffix restores the contract's kind: "mcp" becomes
  // "mcp-consent".
  const decide = (decision: ConsentDecision) =>
    void requests.respond(consent.requestId, { kind: `${consent.kind}-consent`, decision });
  // The key mounts a new banner for each request, which restarts the notice timer and resets
  // isRead. Without it, having read one request would unlock the next. Closing counts as
  // declining, so the request does not stay open.
  return (
    <ToolConsentBanner
      key={consent.requestId}
      consent={consent}
      queueTotal={consents.length}
      onDecision={decide}
      onClose={() => decide("decline")}
    />
  );
}

interface ToolConsentBannerProps {
  consent: ChatConsentRequest;
  onDecision: (decision: ConsentDecision) => void;
  onClose: () => void;
  /**
   * Counts the consent on screen too, so 1 means that nothing else waits and the counter stays
   * away.
   */
  queueTotal?: number;
}

/** Render it with a key for each request. */
function ToolConsentBanner({
  consent,
  onDecision,
  onClose,
  queueTotal = 1,
}: ToolConsentBannerProps) {
  const { t } = useTranslator("chat");
  const isNoticed = useIsNoticed();
  // Null for an agent's consent, so the `mcp?.` reads below leave out the server name and the
  // classifier's parts.
  const mcp = consent.kind === "mcp" ? consent : null;
  // The revealed name is also what gets compared with "exit_plan" and what alwaysMeans receives.
  const toolName = revealHidden(consent.toolName);
  const toolDescription = revealHidden(consent.toolDescription ?? "");
  // An MCP preview yields text alone, hence the default for `warnings`. What remains in `preview`
  // is spread into WholeText as its props.
  const { warnings = [], ...preview } = mcp
    ? { text: readableInput(consent.inputPreview ?? "") }
    : readablePreview(consent.inputPreview ?? "");
  // Depends on the raw preview, not on the text made from it: without a preview, warnings and text
  // are both left out, while a preview whose text turns out empty still shows its warnings.
  const shown = consent.inputPreview ? preview : undefined;
  // A call without arguments has nothing to read.
  const [isRead, setRead] = useState(!shown?.text);
  // Each plan is another one, so no answer holds for the next.
  const mayAlwaysAllow = Boolean(mcp) || toolName !== "exit_plan";
  // Object() turns missing metadata into an empty object, on which Reflect.get does not throw.
  // Just the boolean true counts, not 1 or "true", and an MCP consent has no flags here.
  const hasFlag = (flag: string) =>
    consent.kind === "agent" && Reflect.get(Object(consent.metadata), flag) === true;
  // Declining and closing wait for the notice alone, because a refusal needs no reading. While the
  // classifier is pending, its status line stands where its reason would, and the buttons keep
  // working, so the user may answer first.
  return (
    <section
      aria-label={t("consent")}
      className={cn(askingStrip, "@container grid gap-2 px-3 pt-2.5 pb-3")}
    >
      <header className="flex min-w-0 items-start gap-2">
        <span className="flex h-chip items-center text-accent">
          {mcp ? <Plug /> : <Terminal />}
        </span>
        <h2 className="min-w-0 font-semibold wrap-anywhere">
          {richText(
            t(`home:shared.userInput.${mcp?.serverName ? "allowToolOfServer" : "allowTool"}`),
            {
              tool: <code className="text-code font-medium">{toolName}</code>,
              server: (
                <code className="text-code font-medium">{revealHidden(mcp?.serverName ?? "")}</code>
              ),
            },
          )}
        </h2>
        {queueTotal > 1 && (
          <span className="shrink-0 text-small leading-chip text-2">
            {t("home:shared.userInput.firstOf", { all: queueTotal })}
          </span>
        )}
        {toolDescription && <InfoMark text={toolDescription} />}
        <IconButton
          size="sm"
          label={t("common:close")}
          className="-my-0.5 -mr-1 ml-auto"
          disabled={!isNoticed}
          onClick={onClose}
        >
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
            <p className="wrap-anywhere whitespace-pre-wrap">
              {revealHidden(mcp.classifierReason)}
            </p>
          </div>
        )
      )}

      {shown && (
        <>
          {hasFlag("sqlMutatesSchema") && (
            <Warning className="text-warn">{t("changesDatabaseSchema")}</Warning>
          )}
          {hasFlag("sqlDeletesData") && (
            <Warning className="text-danger">{t("destructiveDataChange")}</Warning>
          )}
          {warnings.map((warning) => (
            <Warning key={t(warning)} className="text-warn">
              {revealHidden(t(warning))}
            </Warning>
          ))}
          {shown.text && <WholeText {...shown} isExplained onRead={setRead} />}
        </>
      )}

      {/* In a low window the strips scroll, and the answer must stay in sight. Where the buttons need
          several rows, they would cover the text. */}
      <div className="-mb-1 flex flex-wrap gap-2 bg-accent-wash py-1 @sm:sticky @sm:bottom-0">
        {mayAlwaysAllow && (
          <Button
            size="sm"
            disabled={!isNoticed || !isRead}
            onClick={() => onDecision("accept-always")}
          >
            {t("alwaysAllow")}
          </Button>
        )}
        <Button
          size="sm"
          variant="ask"
          disabled={!isNoticed || !isRead}
          onClick={() => onDecision("accept-once")}
        >
          {t("allowOnce")}
        </Button>
        <Button size="sm" disabled={!isNoticed} onClick={() => onDecision("decline")}>
          {t("common:decline")}
        </Button>
      </div>
      {/* Not in place of what follows: buttons that move down then could uncover the end by themselves. */}
      {!isRead && (
        <p className="text-small font-medium">{t("home:shared.userInput.allowReadEnd")}</p>
      )}
      {mayAlwaysAllow && (
        <p className="text-small text-2">
          {mcp?.serverName
            ? t("alwaysAllowServerMeans", {
                tool: toolName,
                server: revealHidden(mcp.serverName),
              })
            : t(mcp ? "alwaysAllowMeans" : alwaysMeans(toolName), { tool: toolName })}
        </p>
      )}
    </section>
  );
}

/**
 * Picks the key of the sentence that explains a lasting permission for an agent's tool; MCP
 * consents do not come here. "browser_automation" must match exactly, while a prefix decides the
 * rest: "web_search" gives "alwaysAllowSitesMeans", and "websearch" gives "alwaysAllowMeans".
 */
function alwaysMeans(toolName: string) {
  if (toolName === "browser_automation") return "alwaysAllowBrowserMeans";
  return toolName.startsWith("web_") ? "alwaysAllowSitesMeans" : "alwaysAllowMeans";
}

/**
 * The colour comes from the caller through className, so one layout serves cautions and dangers
 * alike.
 */
function Warning({ className, children }: { className: string; children: ReactNode }) {
  return (
    <p className={cn("flex items-center gap-1.5 text-small font-medium icon-14", className)}>
      <TriangleAlert />
      {children}
    </p>
  );
}
