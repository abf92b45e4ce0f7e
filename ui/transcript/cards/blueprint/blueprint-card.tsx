import { useAtomValue, useStore } from "jotai";
import { Check, DraftingCompass } from "lucide-react";
import { useMemo } from "react";
import type { EditableBlueprintField } from "#bridge/contracts/app-blueprint.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Status } from "#ui/kit/status.tsx";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useChatMessagesSelector } from "#ui/base/data/use-chat-messages.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { approvalOpening } from "./approval.ts";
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
import type { CardInput } from "../frame/card-input.ts";
import { ToolCardNote, ToolCardSection, ToolCardTitle } from "../frame/card-texts.tsx";
import { ToolCard, ToolCardHeader, ToolCardStatus } from "../frame/tool-card.tsx";

/** What the agent proposes to build. Until the user approves it, every part can be changed. */
export function AppBlueprintCard(input: CardInput) {
  const store = useStore();
  const chatId = useAtomValue(selectedChatIdAtom);
  const editor = useMemo(
    () => (chatId === null ? null : new BlueprintEditor(store, chatId)),
    [store, chatId],
  );
  return editor && <Blueprint {...input} editor={editor} />;
}

const holdsApproval = (messages: readonly ChatMessage[] = []) =>
  messages.some(({ role, content }) => role === "user" && content.startsWith(approvalOpening));

function Blueprint({ properties, state, editor }: CardInput & { editor: BlueprintEditor }) {
  const { chatId } = editor;
  const { plansByChatId, approvedChatIds, timedOutChatIds } = useAtomValue(appBlueprintStateAtom);
  const blueprint = plansByChatId.get(chatId);
  // A window that opened later has no record, but the chat itself shows the approval.
  const wasApprovedEarlier = useChatMessagesSelector(chatId, holdsApproval) && !blueprint;
  const isApproved = approvedChatIds.has(chatId) || wasApprovedEarlier;
  const isReady = state !== "pending" && properties.complete !== "false";
  const approval = useBlueprintApproval(editor);

  const shown = blueprint ?? {
    appName: properties["app-name"] ?? "",
    templateId: properties.template || "react",
    themeId: properties.theme || "default",
    designDirection: properties["design-direction"] ?? "",
    primaryColor: properties["primary-color"] ?? "",
  };
  const idOf = (part: string) => `app-blueprint-${chatId}-${part}`;
  const field = (name: EditableBlueprintField) => ({
    value: shown[name],
    onEdit: isApproved ? undefined : (value: string) => void editor.editField(name, value),
  });

  return (
    <ToolCard state={isReady ? "finished" : "pending"} aria-busy={!isReady} className="@container">
      <ToolCardHeader icon={<DraftingCompass />} end={<ToolCardStatus pending="Generating..." />}>
        <ToolCardTitle>App Blueprint</ToolCardTitle>
      </ToolCardHeader>
      <div className="flex flex-col gap-3 border-t p-3">
        <ToolCardSection label="App Name">
          <AppNameField id={idOf("app-name")} {...field("appName")} />
        </ToolCardSection>
        <ToolCardSection label="Prompt">
          {blueprint?.userPrompt && (
            <BlueprintPromptPreview
              prompt={blueprint.userPrompt}
              attachments={blueprint.attachments}
            />
          )}
        </ToolCardSection>
        <div className="grid grid-cols-1 gap-3 @md:grid-cols-2 @xl:grid-cols-3">
          <ToolCardSection label="Tech Stack">
            <TemplateField id={idOf("template")} {...field("templateId")} />
          </ToolCardSection>
          <ToolCardSection label="Theme">
            <ThemeField id={idOf("theme")} {...field("themeId")} />
          </ToolCardSection>
          <ToolCardSection label="Primary Color">
            {(shown.primaryColor || !isApproved) && (
              <PrimaryColorField id={idOf("primary-color")} {...field("primaryColor")} />
            )}
          </ToolCardSection>
        </div>
        <ToolCardSection label="Design Direction">
          {(shown.designDirection || !isApproved) && (
            <BlueprintFieldEditor multiline name="design direction" {...field("designDirection")}>
              <MarkdownText text={shown.designDirection} className="text-ui" />
            </BlueprintFieldEditor>
          )}
        </ToolCardSection>
        <BlueprintVisualAssets
          visuals={blueprint?.visuals ?? []}
          isPending={!isReady}
          editor={isApproved ? undefined : editor}
        />
      </div>
      {isApproved ? (
        <OutcomeFooter {...approval} />
      ) : (
        <ApproveFooter
          statusId={idOf("status")}
          isReady={isReady}
          isTimedOut={timedOutChatIds.has(chatId)}
          hasName={shown.appName !== ""}
          isApplying={approval.isApplying}
          onApprove={() => void approval.approveAppBlueprint()}
        />
      )}
      {approval.rejectedName !== undefined && (
        <BlueprintNameConflictDialog
          rejectedName={approval.rejectedName}
          onCancel={approval.giveUpName}
          onSubmit={(name) => void approval.approveAppBlueprint(name)}
        />
      )}
    </ToolCard>
  );
}

const footerLook = "flex min-h-tall flex-wrap items-center justify-end gap-2 border-t px-3 py-2";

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
  const [status, action] = isTimedOut
    ? ["Blueprint timed out — start a new chat to try again.", "Plan timed out"]
    : isReady
      ? [
          "Your app blueprint is ready to review.",
          hasName ? "Approve Plan" : "Add an app name to continue",
        ]
      : ["Preparing app blueprint...", "Generating..."];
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
        {isApplying ? "Applying plan..." : action}
      </Button>
    </div>
  );
}

function OutcomeFooter({ isApplying, message }: { isApplying: boolean; message?: string }) {
  return (
    <div className={footerLook}>
      <ToolCardNote className="mr-auto text-danger">{message}</ToolCardNote>
      {isApplying ? (
        <Status variant="busy">Applying plan...</Status>
      ) : (
        <Status variant={message ? "warn" : "ok"}>
          {message ? "Plan approved with issues" : "Plan approved"}
        </Status>
      )}
    </div>
  );
}
