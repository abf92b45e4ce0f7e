/*
 * Renders one check of a recorded test as a list item that can be edited, moved, removed and
 * opened to show its code. The parent owns the state: the row gets flags for frozen, editing and
 * shown code, and reports the user's wishes through callbacks. While editing, a text field takes
 * the place of the description and reports its result once it loses focus. Enter and Escape use
 * that same path by moving the focus to the row.
 */
import { GripVertical, ListChecks, X } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, useRef } from "react";
import type { AssertionItem } from "#bridge/shared/recorder/records.ts";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Kept as a phrase and translated at render time. It serves both as the text of a check without a
 * description and as the placeholder of the field.
 */
const placeholder = phrase("home:tests.assertions.describeWhatShouldCheck");

interface AssertionRowProps extends ComponentProps<"li"> {
  item: AssertionItem;
  /**
   * A frozen row cannot be edited, moved or removed, but its code can still be shown and hidden.
   */
  isFrozen: boolean;
  isEditing: boolean;
  isCodeShown: boolean;
  onEdit(): void;
  /** Without a text the edit was cancelled. */
  onEditEnd(text?: string): void;
  onToggleCode(): void;
  /**
   * -1 moves the check up and 1 moves it down.
   */
  onMove(by: 1 | -1): void;
  onRemove(): void;
}

export function AssertionRow({
  item,
  isFrozen,
  isEditing,
  isCodeShown,
  onEdit,
  onEditEnd,
  onToggleCode,
  onMove,
  onRemove,
  className,
  ...row
}: AssertionRowProps) {
  const { t } = useTranslator("home");
  // Also off while editing, so that dragging the mouse in the text field selects text and does not
  // move the row.
  const isMovable = !isFrozen && !isEditing;
  const label = t("tests.assertions.reorder", {
    text: item.text || t("tests.assertions.notDescribedYet"),
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // Key presses bubble up from the row's children, so this check also keeps Alt with an arrow
    // from moving the row while its text is edited.
    if (!isMovable || !event.altKey || !["ArrowUp", "ArrowDown"].includes(event.key)) return;
    event.preventDefault();
    onMove(event.key === "ArrowUp" ? -1 : 1);
  };

  // The caller's props are spread first, so drag handlers pass through, but the row's own
  // tabIndex, label, draggable and key handler win. The class names are merged. The tabIndex of 0
  // also lets the row take the focus when editing ends.
  return (
    <li
      {...row}
      tabIndex={isFrozen ? undefined : 0}
      aria-label={isFrozen ? undefined : label}
      draggable={isMovable}
      onKeyDown={onKeyDown}
      className={cn(
        "my-0.5 ml-6 flex items-start gap-2 rounded-2 bg-sunken py-1 pr-1 pl-2",
        className,
      )}
    >
      <span className="flex h-slim items-center text-2">
        <ListChecks />
      </span>
      <div className="flex min-w-0 flex-1 flex-col items-start py-0.5">
        {isEditing ? (
          <DescriptionField text={item.text} onEnd={onEditEnd} />
        ) : (
          <button
            type="button"
            title={isFrozen ? undefined : t("tests.assertions.clickEdit")}
            disabled={isFrozen}
            onClick={onEdit}
            className={cn("w-full text-left wrap-anywhere", !item.text && "text-3 italic")}
          >
            {item.text || t(placeholder)}
          </button>
        )}
        <div className="flex gap-2 text-small text-3">
          {item.code && (
            <button type="button" className="hover:text-1" onClick={onToggleCode}>
              {isCodeShown ? t("tests.assertions.hideCode") : t("tests.assertions.showCode")}
            </button>
          )}
          {item.needsCode && !isFrozen && <span>{t("tests.assertions.codeWrittenOnApprove")}</span>}
        </div>
        {isCodeShown && <code className="mt-1 font-mono text-code wrap-anywhere">{item.code}</code>}
      </div>
      {isMovable && (
        <span className="flex items-center">
          <Tooltip text={t("tests.assertions.dragMoveCheck")}>
            <GripVertical className="cursor-grab text-3" />
          </Tooltip>
          <IconButton size="sm" label={t("tests.assertions.removeCheck")} onClick={onRemove}>
            <X />
          </IconButton>
        </span>
      )}
    </li>
  );
}

/**
 * Starts from the given text and leaves further typing to the browser, so the value is read from
 * the element at the end. A blur commits the trimmed text, which may be empty; undefined is
 * reserved for a cancelled edit.
 */
function DescriptionField({ text, onEnd }: { text: string; onEnd(text?: string): void }) {
  const { t } = useTranslator("home");
  // Removing the focused field blurs it, which must not commit after Escape.
  const isCancelled = useRef(false);
  return (
    <TextArea
      autoFocus
      rows={2}
      defaultValue={text}
      maxLength={2000}
      placeholder={t(placeholder)}
      aria-label={t("tests.assertions.assertionDescription")}
      className="w-full"
      onBlur={({ currentTarget }) =>
        onEnd(isCancelled.current ? undefined : currentTarget.value.trim())
      }
      onKeyDown={(event) => {
        // Set before the focus moves, because focus() fires the blur handler synchronously, and
        // that handler reads the flag.
        isCancelled.current = event.key === "Escape";
        // Shift with Enter is left alone and starts a new line.
        const isDone = isCancelled.current || (event.key === "Enter" && !event.shiftKey);
        if (!isDone) return;
        event.preventDefault();
        // Focusing the row blurs the field, which reports the result through onBlur. Calling onEnd
        // here as well would report it twice. It also keeps the keyboard user at the same row.
        event.currentTarget.closest("li")?.focus();
      }}
    />
  );
}
