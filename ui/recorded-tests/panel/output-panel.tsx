/*
 * Shows the printed output of the current test run in a collapsible section and scrolls to its
 * newest lines. The text and the run phase come from atoms, while whether the section is open is
 * local state.
 */
import { useAtomValue } from "jotai";
import { useLayoutEffect, useRef, useState } from "react";
import { Chevron } from "#ui/kit/chevron.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { currentTestOutputAtom, currentTestRunStateAtom } from "../run-state/atoms.ts";

/** What the runner prints. It opens with each run and never closes by itself. */
export function TestOutputPanel() {
  const { t } = useTranslator("home");
  const output = useAtomValue(currentTestOutputAtom);
  const isRunning = useAtomValue(currentTestRunStateAtom).phase !== "idle";
  const [isOpen, setOpen] = useState(isRunning);
  const [wasRunning, setWasRunning] = useState(isRunning);
  // Adjusts state while rendering, so the section is already open in the paint in which a run
  // begins. Comparing with wasRunning limits this to the change itself; otherwise the user could
  // not close the section during a run.
  if (isRunning !== wasRunning) {
    setWasRunning(isRunning);
    if (isRunning) setOpen(true);
  }

  const text = useRef<HTMLPreElement>(null);
  // A layout effect, so the jump to the end happens before the browser paints. Reopening the
  // section jumps too.
  useLayoutEffect(() => {
    if (output && isOpen) text.current?.scrollTo({ top: text.current.scrollHeight });
  }, [output, isOpen]);

  if (!output) return null;
  return (
    <div className="shrink-0 border-t">
      <button
        type="button"
        aria-label={t("tests.panel.toggleTestOutput")}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex h-control w-full items-center gap-1.5 px-3 text-small font-medium text-2 -outline-offset-2 hover:bg-hover"
      >
        <Chevron open={isOpen} />
        {t("tests.panel.output")}
      </button>
      {isOpen && (
        <pre
          ref={text}
          tabIndex={0}
          className="max-h-[min(18vh,var(--height-xs))] overflow-y-auto bg-sunken px-3 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap -outline-offset-2"
        >
          {output}
        </pre>
      )}
    </div>
  );
}
