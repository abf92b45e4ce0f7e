/*
 * Lists the prompts that are waiting in a chat's queue, with a header that tells when they will go
 * out and lets the user pause or resume them. The panel holds no queue state: messages and flags
 * come in as props, and each button calls back to the owner. Only whether the list is expanded is
 * kept here. The row callbacks pass through the panel untouched to each row, which decides from
 * its message and position which buttons to offer.
 */
import {
  ArrowDown,
  ArrowUp,
  ListOrdered,
  Paperclip,
  Pause,
  Pencil,
  Play,
  Trash2,
} from "lucide-react";
import { useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Collapse } from "#ui/kit/collapse.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import type { QueuedMessage } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StripToggle } from "./strip.tsx";

interface RowActions {
  onEdit: (message: QueuedMessage) => void;
  onDelete: (id: string) => void;
  /**
   * Both are positions in `messages`. The rows ask only for a step of one, up or down.
   */
  onMove: (fromIndex: number, toIndex: number) => void;
}

interface QueuedMessagesPanelProps extends RowActions {
  messages: readonly QueuedMessage[];
  /** The id of the message that stands in the editor. */
  editedId?: string;
  isStreaming: boolean;
  /** The turn goes on only once the user has answered what it asks above. */
  isWaitingForUser: boolean;
  hasError: boolean;
  /**
   * Replaces the status text in the header with a badge, whatever the other flags say.
   */
  isPaused: boolean;
  /** The next prompt would take from the user the changes that he has still to decide about. */
  isSendBlocked: boolean;
  onPauseQueue: () => void;
  onResumeQueue: () => void;
}

/** The prompts that wait for the running turn. */
export function QueuedMessagesPanel({
  messages,
  editedId,
  isStreaming,
  isWaitingForUser,
  hasError,
  isPaused,
  isSendBlocked,
  onPauseQueue,
  onResumeQueue,
  ...actions
}: QueuedMessagesPanelProps) {
  const { t } = useTranslator("chat");
  const [isExpanded, setExpanded] = useState(true);
  // The expanded state outlasts an empty queue as long as the panel stays mounted, because this
  // return comes after useState.
  if (messages.length === 0) return null;
  // The order matters, since several flags can hold at once. An error comes first; a turn that
  // waits for the user may still be streaming, so that case is tested before isStreaming, or the
  // user would not learn that his answer is needed.
  const status = hasError
    ? t("composer.strips.sendAfterSuccess")
    : isWaitingForUser
      ? t("composer.strips.sendAfterAnswer")
      : isStreaming
        ? t("composer.strips.sendAfterCurrent")
        : t("composer.strips.readyToSend");
  // isSendBlocked disables the button only while the queue is paused, where it means resume.
  // Pausing stays possible, as it sends nothing. The rows are keyed by message id, so a row keeps
  // its identity when it is moved.
  return (
    <section
      aria-label={t("composer.strips.queuedMessages")}
      className={cn(isPaused && "bg-warn-wash")}
    >
      <header data-testid="queue-header" className="flex items-center pr-2">
        <StripToggle
          open={isExpanded}
          onToggle={setExpanded}
          title={isExpanded ? t("composer.strips.collapse") : t("composer.strips.expand")}
          className="pr-1 hover:bg-transparent"
        >
          <ListOrdered className="text-2" />
          <span className="shrink-0 font-medium">
            {t("composer.strips.queued", { count: messages.length })}
          </span>{" "}
          {isPaused ? (
            <Badge hue="amber">{t("composer.strips.paused")}</Badge>
          ) : (
            <span className="-ml-1 truncate text-3">- {status}</span>
          )}
        </StripToggle>
        <IconButton
          size="sm"
          label={isPaused ? t("composer.strips.resumeQueue") : t("composer.strips.pauseQueue")}
          className={cn(isPaused && "text-warn")}
          disabled={isPaused && isSendBlocked}
          onClick={isPaused ? onResumeQueue : onPauseQueue}
        >
          {isPaused ? <Play /> : <Pause />}
        </IconButton>
      </header>
      <Collapse open={isExpanded}>
        <ol className="max-h-xs overflow-y-auto px-1 pb-1">
          {messages.map((message, index) => (
            <QueuedMessageRow
              key={message.id}
              message={message}
              index={index}
              total={messages.length}
              isEdited={message.id === editedId}
              {...actions}
            />
          ))}
        </ol>
      </Collapse>
    </section>
  );
}

interface QueuedMessageRowProps extends RowActions {
  message: QueuedMessage;
  /**
   * Counted from 0. With a total of 3, row 0 cannot move up and row 2 cannot move down, so onMove
   * gets no position outside the list.
   */
  index: number;
  total: number;
  /**
   * Marks the row whose message stands in the editor; without an editedId no row is marked.
   */
  isEdited: boolean;
}

/** More than fits on a line; a prompt may be very long. */
const maxShownLength = 300;

function QueuedMessageRow({ message, index, total, isEdited, ...actions }: QueuedMessageRowProps) {
  const { t } = useTranslator("chat");
  // The two flags are independent. A message that is removable but not editable shows only the
  // delete button, with the label for rejecting it.
  const { id, prompt, attachments, editable, removable } = message;
  // The buttons are hidden by opacity and not removed, so the keyboard can still reach them, and
  // focus inside the row makes them visible. The prompt is cut before rendering, which keeps a
  // huge text out of the DOM; truncate then shortens it to the row's width.
  return (
    <li
      className={cn(
        "group flex h-control items-center gap-2 rounded-2 pr-1 pl-2 text-small icon-14 hover:bg-hover",
        isEdited && "index-mark bg-select",
      )}
    >
      <span className="own-direction truncate">{prompt.slice(0, maxShownLength)}</span>
      {Boolean(attachments?.length) && (
        <Paperclip role="img" aria-label={t("composer.strips.hasAttachments")} className="text-3" />
      )}
      <span className="ml-auto flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
        {editable && (
          <>
            <IconButton size="sm" label={t("common:edit")} onClick={() => actions.onEdit(message)}>
              <Pencil />
            </IconButton>
            <IconButton
              size="sm"
              label={t("composer.strips.moveUp")}
              disabled={index === 0}
              onClick={() => actions.onMove(index, index - 1)}
            >
              <ArrowUp />
            </IconButton>
            <IconButton
              size="sm"
              label={t("composer.strips.moveDown")}
              disabled={index === total - 1}
              onClick={() => actions.onMove(index, index + 1)}
            >
              <ArrowDown />
            </IconButton>
          </>
        )}
        {removable && (
          <IconButton
            size="sm"
            label={editable ? t("common:delete") : t("composer.strips.rejectDelete")}
            className="text-danger hover:text-danger"
            onClick={() => actions.onDelete(id)}
          >
            <Trash2 />
          </IconButton>
        )}
      </span>
    </li>
  );
}
