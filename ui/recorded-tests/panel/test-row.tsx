/*
 * Draws one line of the test list, for a spec file or a single test, from plain props. The status
 * drives its look: statusLooks turns it into label, icon and colour, and needsFix decides whether
 * the fix button is shown. The row keeps no state of its own; opening, running and fixing are
 * callbacks, so the parent owns whether it is open and renders what lies below it.
 */
import {
  Circle,
  CircleCheck,
  CircleDashed,
  CircleX,
  FileCode,
  Play,
  TriangleAlert,
  Wrench,
} from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { TestDisplayStatus } from "../run-state/run-state.ts";
import { runHint } from "./use-test-actions.ts";

/**
 * The Record type makes the compiler demand an entry for each display status. Entries without a
 * color fall back to the default in TestRow.
 */
const statusLooks: Record<TestDisplayStatus, { label: Phrase; icon: ReactNode; color?: string }> = {
  passed: { label: phrase("home:tests.panel.passed"), icon: <CircleCheck className="text-ok" /> },
  partial: {
    label: phrase("home:tests.panel.partiallyRun"),
    icon: <CircleDashed className="text-hue-teal" />,
    color: "text-hue-teal",
  },
  failed: {
    label: phrase("home:tests.panel.testFailedAppMay"),
    icon: <CircleX className="text-danger" />,
    color: "text-danger",
  },
  inconclusive: {
    label: phrase("home:tests.panel.couldntRunNeedsFix"),
    icon: <TriangleAlert className="text-warn" />,
    color: "text-warn",
  },
  running: {
    label: phrase("home:tests.panel.runningNow"),
    icon: <Spinner className="text-accent" />,
  },
  "not-run": { label: phrase("home:tests.panel.notRunYet"), icon: <Circle className="text-3" /> },
};

/**
 * Shared with the file and test rows, which use it to open themselves and to offer failure
 * details, so a status added here changes those as well as the fix button.
 */
export const needsFix = (status: TestDisplayStatus) =>
  status === "failed" || status === "inconclusive";

interface RowAction {
  label: string;
  onClick(): void;
}

interface TestRowProps {
  name: string;
  tooltip: string;
  status: TestDisplayStatus;
  /** Follows the status. */
  detail?: string | undefined;
  durationMs: number | undefined;
  /** Absent when there is nothing to show below the row. */
  toggle: (RowAction & { isOpen: boolean }) | undefined;
  /**
   * Required even for a passed test, since TestRow itself decides from the status whether to show
   * the button.
   */
  fix: RowAction;
  run: RowAction & { disabled: boolean };
  open: RowAction;
  /** More buttons. */
  children?: ReactNode;
}

/** The row of a spec file, or of one test in it. */
export function TestRow(props: TestRowProps) {
  const { t } = useTranslator("home");
  const { name, tooltip, status, detail, durationMs, toggle, fix, run, open } = props;
  const { label, icon, color = "text-2" } = statusLooks[status];
  // Zero and undefined are falsy and get filtered out of the status line below. A duration of 2340
  // becomes 2.3s, and 40 becomes 0.0s.
  const duration = durationMs && `${(durationMs / 1000).toFixed(1)}s`;
  // A row with nothing to open is a plain div, so it takes no keyboard focus. Its chevron is kept
  // but invisible, which holds the names in line with those of other rows.
  const Summary = toggle ? "button" : "div";

  // The run, open and extra buttons sit in a span of zero width that widens on hover or when focus
  // is inside, so they are out of view but still reachable with the keyboard. The fix button
  // stands outside it and stays visible.
  return (
    <div className="group flex h-tall items-center gap-1 rounded-2 pr-2 hover:bg-hover">
      <Summary
        {...(toggle && {
          "aria-expanded": toggle.isOpen,
          onClick: toggle.onClick,
        })}
        className="relative flex h-full min-w-0 flex-1 items-center gap-2 rounded-2 pl-2 text-left"
      >
        {toggle && <span className="sr-only">{toggle.label}</span>}
        <Chevron
          open={toggle?.isOpen === true}
          className={cn("shrink-0", !toggle && "invisible")}
        />
        <span className="flex w-4 shrink-0 justify-center">{icon}</span>
        <span className="min-w-0">
          <span title={tooltip} className="block truncate font-medium">
            {name}
          </span>
          <span className={cn("block truncate text-small", color)}>
            {[t(label), detail, duration].filter(Boolean).join(" · ")}
          </span>
        </span>
      </Summary>
      <span className="flex w-0 shrink-0 items-center gap-1 overflow-hidden group-hover:w-auto group-hover:overflow-visible focus-within:w-auto focus-within:overflow-visible">
        <Tooltip text={t(runHint)}>
          <Button
            size="sm"
            variant="ghost"
            aria-label={run.label}
            disabled={run.disabled}
            onClick={run.onClick}
          >
            <Play />
            {t("tests.panel.run")}
          </Button>
        </Tooltip>
        <IconButton size="sm" label={open.label} onClick={open.onClick}>
          <FileCode />
        </IconButton>
        {props.children}
      </span>
      {needsFix(status) && (
        <Button size="sm" aria-label={fix.label} onClick={fix.onClick}>
          <Wrench />
          {t("tests.panel.fix")}
        </Button>
      )}
    </div>
  );
}
