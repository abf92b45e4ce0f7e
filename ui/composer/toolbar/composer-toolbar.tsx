/*
 * Lays out the bottom row of a composer: chat mode, model, the switch for planner tasks, then what
 * the caller adds, with the plus menu pushed to the right. Mode and model follow the given chat,
 * while the planner switch is an atom that is not tied to one. The handlers on the row and the
 * switch's own click decide between them when the focus moves on to the text.
 */
import { useAtom } from "jotai";
import { ListChecks } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#ui/kit/cn.ts";
import { Dot } from "#ui/kit/dot.tsx";
import { ModelPicker } from "#ui/shared/models/model-picker.tsx";
import { includePlannerTasksAtom } from "#ui/base/state/composer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { typeOn } from "#ui/base/main-content.ts";
import { useChatModeToggleShortcut } from "./use-chat-mode-toggle-shortcut.ts";
import { ChatModeSelector } from "./chat-mode-selector.tsx";
import { ToolbarButton } from "./toolbar-button.tsx";
import { useTypeOn } from "./use-type-on.ts";

interface ComposerToolbarProps {
  chatId: number | null;
  /** At the right end. */
  plusMenu: ReactNode;
  className?: string;
  /** Further controls. */
  children?: ReactNode;
}

/** The bottom row of both composers. */
export function ComposerToolbar({ chatId, plusMenu, className, children }: ComposerToolbarProps) {
  const { t } = useTranslator("chat");
  const [isOn, setOn] = useAtom(includePlannerTasksAtom);
  // Called for its key binding alone; the toggle it returns is not used here.
  useChatModeToggleShortcut(chatId);
  const focusHandlers = useTypeOn();
  return (
    <div
      className={cn("@container flex items-center gap-0.5 pr-2 pb-2", className)}
      {...focusHandlers}
    >
      <ChatModeSelector chatId={chatId} />
      <ModelPicker chatId={chatId} className="px-1.5" />
      <ToolbarButton
        aria-pressed={isOn}
        aria-label={
          isOn
            ? t("composer.toolbar.tasksOnPlannerTask")
            : t("composer.toolbar.tasksOffPlannerTask")
        }
        tooltip={
          isOn
            ? t("composer.toolbar.messageCanReadTasks")
            : t("composer.toolbar.turnOnShareProjects")
        }
        onClick={({ detail: clicks }) => {
          setOn(!isOn);
          // The count is 0 when Enter or Space triggers the click, so the keyboard keeps its place
          // on the button; a mouse click gives 1 or more. The row's focus handler ignores focus
          // that arrives during a press, hence this call.
          if (clicks > 0) typeOn();
        }}
      >
        <ListChecks />
        <span className="@max-md:hidden">{t("composer.toolbar.tasks")} </span>
        <Dot variant={isOn ? "accent" : "plain"} />
        <span className="@max-md:hidden">
          {isOn ? t("composer.toolbar.on") : t("composer.toolbar.off")}
        </span>
      </ToolbarButton>
      {children}
      <span className="ml-auto flex">{plusMenu}</span>
    </div>
  );
}
