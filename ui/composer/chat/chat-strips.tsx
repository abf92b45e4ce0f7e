import { useAtomValue } from "jotai";
import { Pencil } from "lucide-react";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { Button } from "#ui/kit/button.tsx";
import type { ChatStreamControls } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { ChatMissionApprovals } from "#ui/shared/user-input/mission-approval.tsx";
import { ChatConsentBanner } from "#ui/shared/user-input/tool-consent-banner.tsx";
import { useChatConsents, useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { chatTodosAtom } from "#ui/base/state/chats.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ActionProposalButtons } from "#ui/shared/chat-actions/chat-action-button.tsx";
import { CodeProposalCard } from "../proposals/code-proposal-card.tsx";
import { useProposal } from "../proposals/use-proposal.ts";
import { AgentSubtasks } from "../strips/agent-subtasks.tsx";
import { QuestionnairePanel } from "../strips/questionnaire-panel.tsx";
import { QueuedMessagesPanel } from "../strips/queued-messages-panel.tsx";
import { ReferencedAppChips } from "../strips/referenced-app-chips.tsx";
import { SelectedComponentsStrip } from "../strips/selected-components-strip.tsx";
import { TodoListPanel } from "../strips/todo-list-panel.tsx";
import { VisualEditingSaveBar } from "../strips/visual-editing-save-bar.tsx";
import type { QueueEditing } from "./use-queue-editing.ts";

interface ChatStripsProps {
  chatId: number;
  mode: ChatMode;
  isSendBlocked: boolean;
  stream: ChatStreamControls;
  editing: QueueEditing;
}

/** What has to be answered or seen before the next prompt goes out, from top to bottom. */
export function ChatStrips({ chatId, mode, ...queue }: ChatStripsProps) {
  // The rest of the props, namely stream, editing and isSendBlocked, goes on to Queue unchanged.
  const { stream } = queue;
  const todos = useAtomValue(chatTodosAtom).get(chatId);
  const isAsking = useChatConsents(chatId).length > 0;
  const isWaitingForUser = useIsWaitingForUser(chatId);
  const isWorking = !isWaitingForUser && stream.isStreaming;

  // A proposal gives way to an open consent, so the user faces one decision at a time, and it is
  // never shown in ask mode. The chips of referenced apps are left out in build mode only.
  return (
    <>
      <AgentSubtasks chatId={chatId} isStreaming={stream.isStreaming} />
      <QuestionnairePanel chatId={chatId} />
      {todos && <TodoListPanel todos={todos} isWorking={isWorking} />}
      <ChatConsentBanner chatId={chatId} />
      <ChatMissionApprovals chatId={chatId} />
      <Queue {...queue} isWaitingForUser={isWaitingForUser} />
      {!isAsking && mode !== "ask" && <Proposal chatId={chatId} mode={mode} />}
      <VisualEditingSaveBar />
      <SelectedComponentsStrip />
      {mode !== "build" && <ReferencedAppChips chatId={chatId} isStreaming={stream.isStreaming} />}
    </>
  );
}

/**
 * Takes its fields from the props of the strips, so a new one there reaches Queue unless it is
 * omitted here.
 */
interface QueueProps extends Omit<ChatStripsProps, "chatId" | "mode"> {
  isWaitingForUser: boolean;
}

function Queue({ stream, editing, isSendBlocked, isWaitingForUser }: QueueProps) {
  const { t } = useTranslator("chat");
  return (
    <>
      <QueuedMessagesPanel
        messages={stream.queuedMessages}
        editedId={editing.editedId}
        isStreaming={stream.isStreaming}
        isWaitingForUser={isWaitingForUser}
        hasError={stream.error !== null}
        isPaused={stream.isPaused}
        isSendBlocked={isSendBlocked}
        onPauseQueue={() => void stream.pauseQueue()}
        onResumeQueue={() => void stream.resumeQueue()}
        onEdit={(message) => void editing.start(message)}
        onMove={(from, to) => void stream.reorderQueuedMessages(from, to)}
        onDelete={(id) => {
          // The edit ends before its message goes, or the composer would go on editing a prompt
          // that is no longer in the queue. Deleting another message leaves the edit alone.
          if (id === editing.editedId) editing.discard();
          void stream.removeQueuedMessage(id);
        }}
      />
      {editing.editedId !== undefined && (
        <div className="flex h-form items-center gap-2 bg-sunken pr-2 pl-3 text-small icon-14">
          <Pencil className="text-accent" />
          <span className="flex-1 font-medium">{t("composer.chat.editingQueuedMessage")}</span>
          <Button size="sm" variant="ghost" onClick={editing.discard}>
            {t("common:cancel")}
          </Button>
        </div>
      )}
    </>
  );
}

/**
 * Picks the view for a proposal by its type and the mode. The order of the checks matters: code
 * proposals come before the check for the agent's mode, since they are shown there too.
 */
function Proposal({ chatId, mode }: Pick<ChatStripsProps, "chatId" | "mode">) {
  const { t } = useTranslator("chat");
  const { proposalResult } = useProposal(chatId);
  // Nothing has been proposed, or the proposal is not there yet.
  if (!proposalResult) return null;
  const { proposal, messageId } = proposalResult;
  // The key is the message's id, so a proposal from a later message gets a new card without the
  // state of the former.
  if (proposal.type === "code-proposal")
    return (
      <CodeProposalCard key={messageId} proposal={proposal} chatId={chatId} messageId={messageId} />
    );
  // The agent takes the next step by itself; only what waits for an approval is the user's.
  if (mode === "local-agent") return null;
  // Outside the agent's mode, an action proposal becomes buttons, and whatever type is left falls
  // through to the tip below.
  if (proposal.type === "action-proposal") return <ActionProposalButtons proposal={proposal} />;
  return <p className="px-3 py-1.5">{t("tipProposal")}</p>;
}
