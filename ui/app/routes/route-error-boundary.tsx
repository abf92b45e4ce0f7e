/*
 * Shows a failed page's error with a button to reload and, if an address for issues is configured,
 * one to report it. What was thrown is also logged and given to telemetry. The report button
 * gathers the system's data only when it is pressed, and opens the filled-in form outside the
 * window.
 */
import { useEffect, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { errorReportUrl } from "./bug-report.ts";

/** Stands in the place of a page that failed. */
export function RouteErrorBoundary({ error: thrown }: { error?: unknown }) {
  const { t } = useTranslator("home");
  const { newIssueUrl } = buildSettings;
  // Anything can be thrown, not just an `Error`. For other values the card with name and message
  // is left out, and the report says "Unknown".
  const error = thrown instanceof Error ? thrown : undefined;

  // Runs after the render and again only for another thrown value. Logging and telemetry get the
  // value as it was thrown, even if it is no `Error`.
  useEffect(() => {
    console.error("An error occurred in the route:", thrown);
    getTelemetry().captureException(thrown);
  }, [thrown]);

  return (
    <div className="grid h-full place-items-center-safe overflow-y-auto p-8">
      <div className="w-lg max-w-full">
        <h1 className="text-title">{t("app.routes.sorryShouldntHappened")}</h1>
        <p className="mt-1 text-2">{t("app.routes.thereErrorLoadingApp")}</p>
        {error && (
          <Card variant="sunken" stripe="danger" className="mt-4 px-4 py-3 wrap-anywhere">
            <p>
              <b className="font-semibold">{t("app.routes.errorName")}</b> {error.name}
            </p>
            <p className="whitespace-pre-wrap">
              <b className="font-semibold">{t("app.routes.errorMessage")}</b> {error.message}
            </p>
          </Card>
        )}
        <div className="mt-4 flex gap-2">
          <Button variant="ink" onClick={() => location.reload()}>
            {t("browser.reload")}
          </Button>
          {newIssueUrl && <ReportButton error={error} newIssueUrl={newIssueUrl} />}
        </div>
        <p className="mt-4 text-small text-2">
          {richText(t("app.routes.reopenTip"), {
            b: <b className="font-semibold" />,
          })}
        </p>
      </div>
    </div>
  );
}

interface ReportButtonProps {
  error: Error | undefined;
  newIssueUrl: string;
}

/**
 * Has its own state, so the label and the busy mark change without rendering the error page again.
 */
function ReportButton({ error, newIssueUrl }: ReportButtonProps) {
  const { t } = useTranslator("home");
  const [isPreparing, setPreparing] = useState(false);

  const report = async () => {
    setPreparing(true);
    const { getSystemDebugInfo, openExternalUrl } = ipcClient.system;
    try {
      // The debug information is awaited before the address is built, so nothing opens until the
      // host has answered.
      await openExternalUrl(errorReportUrl(newIssueUrl, error, await getSystemDebugInfo()));
    } catch (failure) {
      // Reached when the data can't be read, the address can't be built or the link can't be
      // opened. The user then gets the empty form instead of none.
      console.error("Failed to prepare bug report:", failure);
      await openExternalUrl(newIssueUrl);
    } finally {
      // Runs after success and failure alike, so the button can be used again.
      setPreparing(false);
    }
  };

  return (
    <Button busy={isPreparing} onClick={() => void report()}>
      {isPreparing ? t("app.routes.preparingReport") : t("app.routes.reportBug")}
    </Button>
  );
}
