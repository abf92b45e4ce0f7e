/*
 * Shows a proposed app blueprint in the transcript and lets the user edit and approve it. The card
 * combines three sources: the shared blueprint state, the chat's later messages and the properties
 * of the agent's own tag. From these it derives whether the blueprint is approved, replaced or
 * lost, and those states turn editing off. Edits go through one `BlueprintEditor` for each chat
 * and answer, which the approval hook uses as well, and the footers show how far the approval has
 * come.
 */
import { useAtomValue, useStore } from "jotai";
import { Check, DraftingCompass } from "lucide-react";
import { use, useCallback, useEffect, useMemo, useState } from "react";
import { approvalOpening, type EditableBlueprintField } from "#bridge/contracts/app-blueprint.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Status } from "#ui/kit/status.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useChatMessagesSelector } from "#ui/base/data/use-chat-messages.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { readApproval } from "./approval.ts";
import { BlueprintEditor } from "./edits.ts";
import { BlueprintFieldEditor } from "./field-editor.tsx";
import {
  AppNameField,
  BlueprintPromptPreview,
  PrimaryColorField,
  TemplateField,
  ThemeField,
} from "./fields.tsx";
import { BlueprintNameConflictDialog } from "./name-conflict-dialog.tsx";
import { useBlueprintApproval } from "./use-approval.ts";
import { BlueprintVisualAssets } from "./visual-assets.tsx";
import { RequestIdContext } from "../request-id.ts";
import type { CardInput } from "../frame/card-input.ts";
import { ToolCardNote, ToolCardSection, ToolCardTitle } from "../frame/card-texts.tsx";
import { ToolCard, ToolCardHeader, ToolCardStatus } from "../frame/tool-card.tsx";

/** What the agent proposes to build. Until the user approves it, every part can be changed. */
export function AppBlueprintCard(input: CardInput) {
  const store = useStore();
  const chatId = useAtomValue(selectedChatIdAtom);
  const requestId = use(RequestIdContext);
  // The editor must stay the same object between renders, since the loading effect depends on it
  // and would otherwise run again each time. Without a selected chat there is no editor and the
  // card renders nothing.
  const editor = useMemo(
    () => (chatId === null ? null : new BlueprintEditor(store, chatId, requestId)),
    [store, chatId, requestId],
  );
  return editor && <Blueprint {...input} editor={editor} />;
}

/**
 * Shares a return type with the approval prompts but cannot be mistaken for one, as those begin
 * with `approvalOpening`.
 */
const replaced = "replaced";

/** What came of the blueprint of an answer, as the chat itself shows it: the prompt that approves it. */
function findOutcome(
  messages: readonly ChatMessage[],
  answerId: BlueprintEditor["requestId"],
): string | undefined {
  // When the answer is not among the messages, the index is -1 and the scan starts at the first
  // message.
  const answer = messages.findIndex(
    ({ role, requestId }) => role === "assistant" && requestId === answerId,
  );
  // The first match decides. An approval followed by a newer blueprint still counts as approved,
  // while a newer blueprint that comes first makes this one replaced.
  for (const { role, content } of messages.slice(answer + 1)) {
    if (role === "user" && content.startsWith(approvalOpening)) return content;
    if (role === "assistant" && content.includes("<velkrin-studio-app-blueprint")) return replaced;
  }
  return undefined;
}

function Blueprint({ properties, state, editor }: CardInput & { editor: BlueprintEditor }) {
  const { t } = useTranslator("chat");
  const { chatId, requestId } = editor;
  const { plansByChatId, approvedChatIds, timedOutChatIds } = useAtomValue(appBlueprintStateAtom);
  const latest = plansByChatId.get(chatId);
  // The state holds one blueprint for each chat, so a card takes it only when it came from its own
  // answer. Earlier cards fall back on the chat or on their tag.
  const blueprint = latest?.requestId === requestId ? latest : undefined;
  // Kept stable so that the selector changes only with the answer. The default covers the time
  // when there are no messages yet.
  const selectOutcome = useCallback(
    (messages: readonly ChatMessage[] = []) => findOutcome(messages, requestId),
    [requestId],
  );
  const outcome = useChatMessagesSelector(chatId, selectOutcome);
  const isReplaced = outcome === replaced;
  const approval = isReplaced ? undefined : outcome;
  // A window that opened later has no record, but the chat itself shows the approval.
  const isApproved = blueprint ? approvedChatIds.has(chatId) : approval !== undefined;
  // A tag without a `complete` property counts as complete; only an explicit "false" holds the
  // card back.
  const isReady = state !== "pending" && properties.complete !== "false";
  const approving = useBlueprintApproval(editor);
  const isMissing = !blueprint && isReady && !isApproved && !isReplaced;
  const [isUnknown, setUnknown] = useState(false);
  // Looks for the blueprint when neither the state nor the chat accounts for it. The flag drops an
  // answer that arrives after the card has gone or the editor has changed, and the cleanup resets
  // `isUnknown` so that an old result does not mark the next blueprint as lost.
  useEffect(() => {
    if (!isMissing) return undefined;
    let isCurrent = true;
    editor.load().then((isFound) => isCurrent && setUnknown(!isFound), console.error);
    return () => {
      isCurrent = false;
      setUnknown(false);
    };
  }, [isMissing, editor]);
  // Earlier versions of the host kept blueprints only until their end.
  const isLost = isMissing && isUnknown;
  // A final card passes no edit callbacks, no editor for the visuals and no approve footer.
  const isFinal = isApproved || isReplaced || isLost;

  // An empty template falls back to "react" because of `||`. An empty theme stays empty because of
  // `??`, since it means that no theme was chosen; only an absent one becomes "default".
  const proposed = {
    appName: properties["app-name"] ?? "",
    templateId: properties.template || "react",
    themeId: properties.theme ?? "default",
    designDirection: properties["design-direction"] ?? "",
    primaryColor: properties["primary-color"] ?? "",
  };
  // The stored blueprint wins because it holds the user's edits. Next comes the approval prompt,
  // which has the values as approved, and last what the agent proposed.
  const shown = blueprint ?? (approval ? readApproval(approval) : proposed);
  const idOf = (part: string) => `app-blueprint-${chatId}-${part}`;
  const field = (name: EditableBlueprintField) => ({
    value: shown[name],
    onEdit: isFinal ? undefined : (value: string) => void editor.editField(name, value),
  });

  return (
    <ToolCard state={isReady ? "finished" : "pending"} aria-busy={!isReady} className="@container">
      <ToolCardHeader
        icon={<DraftingCompass />}
        end={<ToolCardStatus pending={t("transcript.cards.generating")} />}
      >
        <ToolCardTitle>{t("transcript.cards.appBlueprint")}</ToolCardTitle>
      </ToolCardHeader>
      <div className="flex flex-col gap-3 border-t p-3">
        <ToolCardSection label={t("transcript.cards.appName2")}>
          <AppNameField id={idOf("app-name")} {...field("appName")} />
        </ToolCardSection>
        <ToolCardSection label={t("transcript.cards.prompt")}>
          {blueprint?.userPrompt && (
            <BlueprintPromptPreview
              prompt={blueprint.userPrompt}
              attachments={blueprint.attachments}
            />
          )}
        </ToolCardSection>
        <div className="grid grid-cols-1 gap-3 @md:grid-cols-2 @xl:grid-cols-3">
          <ToolCardSection label={t("transcript.cards.techStack")}>
            <TemplateField id={idOf("template")} {...field("templateId")} />
          </ToolCardSection>
          <ToolCardSection label={t("transcript.cards.theme2")}>
            <ThemeField id={idOf("theme")} {...field("themeId")} />
          </ToolCardSection>
          <ToolCardSection label={t("transcript.cards.primaryColor2")}>
            {(shown.primaryColor || !isFinal) && (
              <PrimaryColorField id={idOf("primary-color")} {...field("primaryColor")} />
            )}
          </ToolCardSection>
        </div>
        <ToolCardSection label={t("transcript.cards.designDirection2")}>
          {(shown.designDirection || !isFinal) && (
            <BlueprintFieldEditor
              multiline
              name={t("transcript.cards.designDirection3")}
              {...field("designDirection")}
            >
              <MarkdownText text={shown.designDirection} className="text-ui" />
            </BlueprintFieldEditor>
          )}
        </ToolCardSection>
        <BlueprintVisualAssets
          visuals={blueprint?.visuals ?? []}
          isPending={!isReady}
          editor={isFinal ? undefined : editor}
        />
      </div>
      {isLost && (
        <div className={footerLook}>
          <Status variant="warn">{t("transcript.cards.blueprintDataUnavailablePlease")}</Status>
        </div>
      )}
      {isApproved && <OutcomeFooter {...approving} />}
      {!isFinal && (
        <ApproveFooter
          statusId={idOf("status")}
          isReady={isReady}
          isTimedOut={timedOutChatIds.has(chatId)}
          hasName={shown.appName !== ""}
          isApplying={approving.isApplying}
          onApprove={() => void approving.approveAppBlueprint()}
        />
      )}
      {approving.rejectedName !== undefined && (
        <BlueprintNameConflictDialog
          rejectedName={approving.rejectedName}
          onCancel={approving.giveUpName}
          onSubmit={(name) => void approving.approveAppBlueprint(name)}
        />
      )}
    </ToolCard>
  );
}

/**
 * Shared by the footers and the notice of a lost blueprint. It may stand below `Blueprint` because
 * it is read only when a component renders, after the module has run.
 */
const footerLook = "flex min-h-tall flex-wrap items-center justify-end gap-2 border-t px-3 py-2";

/**
 * `statusId` links the button to the status text through `aria-describedby`, so it has to be
 * unique on the page.
 */
interface ApproveFooterProps {
  statusId: string;
  isReady: boolean;
  isTimedOut: boolean;
  hasName: boolean;
  isApplying: boolean;
  onApprove: () => void;
}

function ApproveFooter({
  statusId,
  isReady,
  isTimedOut,
  hasName,
  isApplying,
  onApprove,
}: ApproveFooterProps) {
  const { t } = useTranslator("chat");
  // A timeout is tested first and hides the other states, even for a blueprint that was never
  // completed. A ready blueprint without a name asks for one in the button's label, and the button
  // stays disabled until there is one.
  const [status, action] = isTimedOut
    ? [t("transcript.cards.blueprintTimedOutStart"), t("transcript.cards.planTimedOut")]
    : isReady
      ? [
          t("transcript.cards.appBlueprintReadyReview"),
          hasName ? t("transcript.cards.approvePlan") : t("transcript.cards.addAppNameContinue"),
        ]
      : [t("transcript.cards.preparingAppBlueprint"), t("transcript.cards.generating")];
  // Also decides the accent colours and the check icon, so the footer stands out only while a
  // click would do something.
  const canApprove = isReady && hasName && !isTimedOut && !isApplying;
  return (
    <div className={cn(footerLook, canApprove && "border-accent-line bg-accent-wash")}>
      <span
        id={statusId}
        aria-live="polite"
        className={cn("mr-auto text-small", isTimedOut ? "text-danger" : "text-2")}
      >
        {status}
      </span>
      <Button
        variant="ask"
        aria-describedby={statusId}
        disabled={!canApprove}
        busy={isApplying || (!isReady && !isTimedOut)}
        onClick={onApprove}
      >
        {canApprove && <Check />}
        {isApplying ? t("transcript.cards.applyingPlan") : action}
      </Button>
    </div>
  );
}

/**
 * Can appear while the approval is still being applied, because the chat may already count as
 * approved; the busy status then takes precedence. Afterwards a message turns the result from
 * approved into approved with issues.
 */
function OutcomeFooter({ isApplying, message }: { isApplying: boolean; message?: string }) {
  const { t } = useTranslator("chat");
  return (
    <div className={footerLook}>
      <ToolCardNote className="mr-auto text-danger">{message}</ToolCardNote>
      {isApplying ? (
        <Status variant="busy">{t("transcript.cards.applyingPlan")}</Status>
      ) : (
        <Status variant={message ? "warn" : "ok"}>
          {message
            ? t("transcript.cards.planApprovedWithIssues")
            : t("transcript.cards.planApproved")}
        </Status>
      )}
    </div>
  );
}
