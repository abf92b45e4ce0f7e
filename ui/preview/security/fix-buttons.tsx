/*
 * Draws the action for a security finding and the split button that shows or repeats an existing
 * fix. A finding is in one of three states, checked in order: being fixed, without a fix chat, or
 * with one. The work itself is done by the fixes object from the parent; these components only
 * choose the button and pass the click on.
 */
import { ChevronDown, RotateCw } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ReviewedFinding } from "./findings.ts";
import type { SecurityFixes } from "./use-security-fixes.ts";

interface ShowFixButtonProps {
  label: string;
  /** What the fix is for. */
  subject: string;
  size?: "sm" | "md";
  /**
   * Blocks both halves: showing the fix and opening the menu.
   */
  disabled?: boolean;
  onShow(): void;
  onRerun(): void;
}

/** Opens the chat of a fix; its menu runs the fix again. */
export function ShowFixButton({
  label,
  subject,
  size = "sm",
  disabled,
  onShow,
  onRerun,
}: ShowFixButtonProps) {
  const { t } = useTranslator("home");
  return (
    <span className="inline-flex">
      <Button size={size} disabled={disabled} className="rounded-r-none" onClick={onShow}>
        {label}
      </Button>
      <Menu
        align="end"
        trigger={
          <Button
            size={size}
            disabled={disabled}
            aria-label={t("preview.securityReview.moreFixActions", { subject })}
            className="-ml-px rounded-l-none px-1"
          >
            <ChevronDown />
          </Button>
        }
      >
        <MenuItem icon={<RotateCw />} onClick={onRerun}>
          {t("preview.securityReview.reRunFix")}
        </MenuItem>
      </Menu>
    </span>
  );
}

interface SecurityFindingActionsProps {
  finding: ReviewedFinding;
  fixes: SecurityFixes;
  size: "sm" | "md";
  /** Called with each action. */
  onAct?(): void;
}

export function SecurityFindingActions({
  finding,
  fixes,
  size,
  onAct,
}: SecurityFindingActionsProps) {
  const { t } = useTranslator("home");
  const { fixChatId } = finding;
  // The action runs before onAct, which lets the dialog close itself after the click. It does not
  // wait for the action to finish.
  const act = (action: () => void) => () => {
    action();
    onAct?.();
  };
  // Comes first because a re-run concerns a finding that already has a chat; checked later, it
  // would still offer to show the fix instead of the busy button.
  if (fixes.isFixing(finding))
    return (
      <Button size={size} busy>
        {t("preview.security_panel.fixingIssue")}
      </Button>
    );
  // Compared with undefined rather than tested for truth, so that a chat id of 0 would count as a
  // chat.
  if (fixChatId === undefined) {
    // The table has one in every row, and only the header's is the main action.
    return (
      <Button
        size={size}
        variant={size === "sm" ? "line" : "ink"}
        onClick={act(() => fixes.fix(finding))}
      >
        {t("preview.security_panel.fixIssue")}
      </Button>
    );
  }
  return (
    <ShowFixButton
      size={size}
      label={t("preview.securityReview.showFix")}
      subject={finding.title}
      onShow={act(() => fixes.show(fixChatId))}
      onRerun={act(() => fixes.rerun(fixChatId, finding))}
    />
  );
}
