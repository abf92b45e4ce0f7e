/*
 * Shows the selected chat's plan as rendered Markdown, with the comments marked in the text and
 * the footer for accepting it below. PlanPanel picks the plan, compares it with the one that the
 * host has saved, and leaves the mode if there is none. CommentablePlan draws it and passes the
 * drawn element on to the marks, the composer and the popover, which work on the visible text and
 * not on the Markdown source. They share the one list of comments that usePlanComments returns.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { FileText } from "lucide-react";
import { useEffect, useState } from "react";
import { EagerMounting } from "#ui/kit/lazy-mount.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { usePlanForChat, useSavedChatPlan } from "#ui/base/data/use-chat-plan.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import type { ChatPlan } from "#ui/base/state/plans.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PlanCommentComposer } from "./comment-composer.tsx";
import { PlanCommentPopover } from "./comment-popover.tsx";
import { PlanCommentsButton } from "./comments-button.tsx";
import { paintMarks } from "./marks.ts";
import { PlanFooter } from "./plan-footer.tsx";
import { usePlanComments } from "./use-plan-comments.ts";

/** The plan of the selected chat, for the user to comment on and to accept. */
export function PlanPanel() {
  const appId = useAtomValue(selectedAppIdAtom);
  const chatId = useAtomValue(selectedChatIdAtom);
  const plan = usePlanForChat(chatId);
  const { savedPlan, isLoading } = useSavedChatPlan();
  const setMode = useSetAtom(previewModeAtom);

  // A saved plan takes a moment to arrive, as after the window was opened again.
  const hasNoPlan = plan ? plan.content === "" : !isLoading && !savedPlan;
  // The mode is looked at when it is set, so a user who has gone on to another one isn't pulled
  // into the preview.
  useEffect(() => {
    if (hasNoPlan) setMode((mode) => (mode === "plan" ? "preview" : mode));
  }, [hasNoPlan, setMode]);

  // Also covers the time in which the saved plan is still loading and the moment before the effect
  // has changed the mode.
  if (!plan?.content || appId === null || chatId === null) return null;
  // Title and summary have to match as well as the content, or a plan that was rewritten here
  // would pass for accepted. A missing summary is null in the saved plan but may be undefined in
  // this one, hence the conversion.
  const isSavedAsAccepted =
    savedPlan?.status === "accepted" &&
    savedPlan.content === plan.content &&
    savedPlan.title === plan.title &&
    savedPlan.summary === (plan.summary ?? null);
  // The key gives each chat its own instance, so a half-written comment or a pending acceptance
  // doesn't carry over to the next chat.
  return (
    <div key={chatId} className="relative isolate flex h-full flex-col">
      <CommentablePlan chatId={chatId} plan={plan} />
      <PlanFooter appId={appId} chatId={chatId} plan={plan} isSavedAsAccepted={isSavedAsAccepted} />
    </div>
  );
}

function CommentablePlan({ chatId, plan }: { chatId: number; plan: ChatPlan }) {
  const { t } = useTranslator("home");
  const comments = usePlanComments(chatId);
  const { annotations } = comments;
  // These are state and not refs because their arrival must cause a render: the composer and the
  // popover mount only when both elements exist.
  const [root, setRoot] = useState<HTMLElement | null>(null);
  const [scrollArea, setScrollArea] = useState<HTMLElement | null>(null);
  // What paintMarks returns serves as the cleanup, which runs before the marks of a changed list
  // are painted.
  useEffect(() => (root ? paintMarks(root, annotations) : undefined), [root, annotations]);

  return (
    <>
      <PlanCommentsButton {...comments} />
      <div
        ref={setScrollArea}
        role="group"
        aria-label={t("preview.planPanel.planLabel")}
        tabIndex={0}
        className="min-h-0 flex-1 overflow-y-auto px-4 -outline-offset-2"
      >
        <article className="mx-auto max-w-2xl">
          <header className="flex flex-col gap-1 border-b py-4 pr-12">
            <h2 className="flex items-start gap-2 text-title wrap-anywhere">
              <FileText className="h-lh shrink-0 text-2" />
              {plan.title || t("preview.planPanel.implementationPlan")}
            </h2>
            {plan.summary && <p className="own-direction wrap-anywhere text-2">{plan.summary}</p>}
          </header>
          <div ref={setRoot} data-testid="plan-content" className="pt-2 pb-6">
            <EagerMounting value>
              {/* The marks split React's text nodes, so it must not try to update them. */}
              <MarkdownText key={plan.content} text={plan.content} />
            </EagerMounting>
          </div>
        </article>
      </div>
      {root && scrollArea && (
        <>
          <PlanCommentComposer
            root={root}
            scrollArea={scrollArea}
            chatId={chatId}
            planText={plan.content}
            annotations={annotations}
          />
          <PlanCommentPopover root={root} scrollArea={scrollArea} annotations={annotations} />
        </>
      )}
    </>
  );
}
