/*
 * Lists the errors of a start that failed and offers a rebuild or a fix by the model. The list is
 * collapsed to a count at first and shows the first line of each error, with the full text as its
 * title. A rebuild restarts the app with its `node_modules` removed, while a fix sends the errors
 * through `describeStartupErrors`, which limits their number and length.
 */
import { Hammer, Sparkles } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { plainLogText } from "../console/log-text.ts";
import { describeStartupErrors, firstLine } from "./startup-log.ts";

/** The errors of a failed start, and the two ways on. */
export function StartupFailure({ errors, loading }: { errors: string[]; loading: boolean }) {
  const { t } = useTranslator("home");
  const { restartApp } = useRunApp();
  const { ask, dialog, canAsk } = useFixRequest();
  // Lives as long as this element is mounted; the loading screen's keyed card resets it when a new
  // attempt begins.
  const [isExpanded, setExpanded] = useState(false);
  // The list uses each message as its React key, so `errors` must hold no duplicates.
  // `readStartupLog` guarantees that for the loading screen. Only the rebuild button waits for
  // `loading`; the fix button depends on `canAsk` alone.
  return (
    <div
      data-testid="preview-loading-error-banner"
      className="shrink-0 border-t border-danger-line bg-danger-wash"
    >
      <div className="flex flex-wrap items-center gap-2 p-2">
        <Button
          variant="ghost"
          size="sm"
          aria-expanded={isExpanded}
          data-testid="preview-loading-error-toggle"
          className="mr-auto text-danger"
          onClick={() => setExpanded(!isExpanded)}
        >
          <Chevron open={isExpanded} />
          {t("preview.errors.errorS", { count: errors.length })}
        </Button>
        <Button
          size="sm"
          disabled={loading}
          data-testid="preview-loading-rebuild-button"
          onClick={() => catchAppRunFailure("rebuild", restartApp({ removeNodeModules: true }))}
        >
          <Hammer />
          {t("preview.rebuild")}
        </Button>
        <Button
          variant="ink"
          size="sm"
          disabled={!canAsk}
          data-testid="preview-loading-fix-errors-button"
          onClick={() => ask(describeStartupErrors(errors))}
        >
          <Sparkles />
          {t("preview.errors.fixErrorSWith", { count: errors.length })}
        </Button>
      </div>
      {isExpanded && (
        <ul className="max-h-xs overflow-y-auto px-4 pb-2 font-mono text-code">
          {errors.map((message) => (
            <li key={message} title={plainLogText(message)} className="truncate">
              • {firstLine(message)}
            </li>
          ))}
        </ul>
      )}
      {dialog}
    </div>
  );
}
