/*
 * Leads the user through two dialogs, of which the first offers a screenshot and the second
 * confirms it and goes on to the issue form. Whether the first is open is the caller's state;
 * whether the second is open, and the message of a failed capture, are kept here. Skipping the
 * screenshot starts the report straight from the first dialog. The two dialogs at the end only
 * display their props and report clicks.
 */
import { Camera } from "lucide-react";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

// The step has to be gone from the screen before it is captured.
const fadeOutMs = 200;

interface BugReportDialogsProps {
  /** The step that offers a screenshot. */
  isOpen: boolean;
  /**
   * Called by the capture as well as by the user: with false before it, and with true again if it
   * fails.
   */
  onOpenChange: (isOpen: boolean) => void;
  isPreparing: boolean;
  /**
   * Its promise should settle only when the form has been requested, since the second dialog stays
   * open until then.
   */
  prepareBugReport: () => Promise<void>;
}

/** The way to a bug report: first a screenshot for it, if the user likes, then the issue form. */
export function BugReportDialogs(props: BugReportDialogsProps) {
  const { t } = useTranslator("home");
  const { isOpen, onOpenChange, isPreparing, prepareBugReport } = props;
  const [failure, setFailure] = useState("");
  const [isCaptured, setCaptured] = useState(false);

  // The order counts: the old failure is cleared, the step closes, the wait lets it fade, and only
  // then is the screen captured. Success opens the second dialog; failure brings the first one
  // back with the reason in it.
  const takeScreenshot = async () => {
    setFailure("");
    onOpenChange(false);
    await new Promise((resolve) => setTimeout(resolve, fadeOutMs));
    try {
      await ipcClient.system.takeScreenshot();
      setCaptured(true);
    } catch (error) {
      // A thrown value that is no Error has no message to rely on, so a translated text takes its
      // place.
      setFailure(error instanceof Error ? error.message : t("shell.help.failedTakeScreenshot"));
      onOpenChange(true);
    }
  };
  // Closes the second dialog after the report, not before, so that its button can show that the
  // report is being prepared.
  const finish = async () => {
    await prepareBugReport();
    setCaptured(false);
  };

  return (
    <>
      <BugReportScreenshotStep
        isOpen={isOpen}
        onOpenChange={onOpenChange}
        isPreparing={isPreparing}
        failure={failure}
        onTakeScreenshot={() => void takeScreenshot()}
        onSkip={() => void prepareBugReport()}
      />
      <ScreenshotCapturedDialog
        isOpen={isCaptured}
        onOpenChange={setCaptured}
        isPreparing={isPreparing}
        onCreateIssue={() => void finish()}
      />
    </>
  );
}

interface ScreenshotStepProps {
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /**
   * One flag serves both dialogs, because either can start the same preparation.
   */
  isPreparing: boolean;
  /**
   * Empty means that no capture has failed, and hides the alert.
   */
  failure: string;
  onTakeScreenshot: () => void;
  onSkip: () => void;
}

function BugReportScreenshotStep(props: ScreenshotStepProps) {
  const { t } = useTranslator("home");
  const { isOpen, onOpenChange, isPreparing, failure, onTakeScreenshot, onSkip } = props;
  return (
    <Dialog open={isOpen} onOpenChange={onOpenChange} title={t("screenshot.takeScreenshot")}>
      <div className="flex flex-col gap-4">
        <div className="flex flex-col gap-1">
          <Button variant="ink" size="lg" onClick={onTakeScreenshot}>
            <Camera />
            {t("screenshot.takeScreenshotRecommended")}
          </Button>
          <p className="text-small text-2">{t("screenshot.betterResponses")}</p>
        </div>
        <div className="flex flex-col gap-1">
          <Button size="lg" busy={isPreparing} onClick={onSkip}>
            {isPreparing ? t("help.preparingReport") : t("screenshot.fileWithoutScreenshot")}
          </Button>
          <p className="text-small text-2">{t("screenshot.mightNotHelp")}</p>
        </div>
        {failure && (
          <p role="alert" className="text-small text-danger">
            {t("shell.help.failedTakeScreenshot2", { failure })}
          </p>
        )}
      </div>
    </Dialog>
  );
}

interface ScreenshotCapturedProps {
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  isPreparing: boolean;
  onCreateIssue: () => void;
}

/**
 * Closing this dialog without the button just resets the captured state; no report is made.
 */
function ScreenshotCapturedDialog(props: ScreenshotCapturedProps) {
  const { t } = useTranslator("home");
  const { isOpen, onOpenChange, isPreparing, onCreateIssue } = props;
  return (
    <Dialog
      open={isOpen}
      onOpenChange={onOpenChange}
      title={t("screenshot.capturedToClipboard")}
      footer={
        <Button variant="ink" busy={isPreparing} onClick={onCreateIssue}>
          {isPreparing ? t("help.preparingReport") : t("screenshot.createGithubIssue")}
        </Button>
      }
    />
  );
}
