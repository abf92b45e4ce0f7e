/*
 * Joins the parts of the help feature and holds what decides which of them is open. HelpScreens
 * follows helpDialogAtom, whereas the help bot and the bug report have flags of their own here, so
 * they outlast the closing of the help dialog. useReports is called once and shared, which keeps
 * the button in the options and the report dialogs in step through isPreparing.
 */
import { useAtom } from "jotai";
import { useState } from "react";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { helpDialogAtom } from "./state.ts";
import { HelpBotChat } from "./help-bot/help-bot-chat.tsx";
import { HelpOptions } from "./help-options.tsx";
import { HelpScreens } from "./help-screens.tsx";
import { BugReportDialogs } from "./screenshot-dialogs.tsx";
import { useReports } from "./reports/use-reports.ts";

/** Where a user who is stuck turns: stands in every window once, and `helpDialogAtom` opens it. */
export function HelpDialog() {
  const [{ open }, setHelp] = useAtom(helpDialogAtom);
  const { settings } = useSettings();
  const { isPreparing, prepareBugReport, openSessionReportIssue } = useReports();
  const [isHelpBotOpen, setHelpBotOpen] = useState(false);
  const [isReportingBug, setReportingBug] = useState(false);

  // Each opening begins anew, while a dialog that closes keeps what it shows until it has faded.
  const [opening, setOpening] = useState({ open, count: 0 });
  // Counts openings but not closings: closed at 0, opening gives 1, closing keeps 1, opening again
  // gives 2. A new count is a new key and remounts HelpScreens with fresh state; a change of
  // uploadChatId while open stays true does not.
  if (opening.open !== open) setOpening({ open, count: opening.count + Number(open) });

  const reportBug = () => {
    setHelp({ open: false });
    setReportingBug(true);
  };
  return (
    <>
      <HelpScreens key={opening.count} openSessionReportIssue={openSessionReportIssue}>
        <HelpOptions
          hasGatewayKey={Boolean(settings?.providerSettings.auto?.apiKey?.value)}
          isPreparingReport={isPreparing}
          onOpenHelpBot={() => setHelpBotOpen(true)}
          onReportBug={reportBug}
        />
      </HelpScreens>
      <BugReportDialogs
        isOpen={isReportingBug}
        onOpenChange={setReportingBug}
        isPreparing={isPreparing}
        prepareBugReport={prepareBugReport}
      />
      <HelpBotChat isOpen={isHelpBotOpen} onClose={() => setHelpBotOpen(false)} />
    </>
  );
}
