/*
 * Draws the main screen of the help dialog: a way to get answers and, below it, a way to report a
 * bug. With a gateway key the help bot is offered; without one the documentation takes its place,
 * if its address is set. The component keeps no state and passes clicks to its parent, apart from
 * the documentation, which it opens through the bridge.
 */
import { BookOpen, Bug, MessageCircleQuestionMark } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface HelpOptionsProps {
  /** The help bot answers through the model gateway. */
  hasGatewayKey: boolean;
  /**
   * While true, the report button is busy, loses its icon and says that the report is being
   * prepared.
   */
  isPreparingReport: boolean;
  onOpenHelpBot: () => void;
  onReportBug: () => void;
}

export function HelpOptions(props: HelpOptionsProps) {
  const { t } = useTranslator("home");
  // Read on each render and not once at load, so that an address set after import still counts, as
  // in the tests.
  const { documentation } = helpServices;
  // Without newIssueUrl the divider and the card both go, since a report would have nowhere to be
  // filed.
  return (
    <div className="flex flex-col gap-4">
      {props.hasGatewayKey ? (
        <Button variant="ink" size="lg" onClick={props.onOpenHelpBot}>
          <MessageCircleQuestionMark />
          {t("shell.help.chatWithVelkrinstudioHelp")}
        </Button>
      ) : (
        documentation && (
          <Button size="lg" onClick={() => void ipcClient.system.openExternalUrl(documentation)}>
            <BookOpen />
            {t("help.openDocs")}
          </Button>
        )
      )}
      {buildSettings.newIssueUrl && (
        <>
          <div className="flex items-center gap-3 text-small text-3 before:flex-1 before:border-t after:flex-1 after:border-t">
            {t("shell.help.reportIssue")}
          </div>
          <Card className="flex flex-col items-start gap-2 px-4 py-3">
            <h3 className="font-semibold">{t("help.reportBug")}</h3>
            <p className="text-small text-2">{t("shell.help.includesErrorLogsSystem")}</p>
            <Button busy={props.isPreparingReport} onClick={props.onReportBug}>
              {!props.isPreparingReport && <Bug />}
              {props.isPreparingReport ? t("help.preparingReport") : t("help.reportBug")}
            </Button>
          </Card>
        </>
      )}
    </div>
  );
}
