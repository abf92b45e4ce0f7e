import { Camera } from "lucide-react";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";

// The step has to be gone from the screen before it is captured.
const fadeOutMs = 200;

interface BugReportDialogsProps {
  /** The step that offers a screenshot. */
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  isPreparing: boolean;
  prepareBugReport: () => Promise<void>;
}

/** The way to a bug report: first a screenshot for it, if the user likes, then the issue form. */
export function BugReportDialogs(props: BugReportDialogsProps) {
  const { isOpen, onOpenChange, isPreparing, prepareBugReport } = props;
  const [failure, setFailure] = useState("");
  const [isCaptured, setCaptured] = useState(false);

  const takeScreenshot = async () => {
    setFailure("");
    onOpenChange(false);
    await new Promise((resolve) => setTimeout(resolve, fadeOutMs));
    try {
      await ipcClient.system.takeScreenshot();
      setCaptured(true);
    } catch (error) {
      setFailure(error instanceof Error ? error.message : "Failed to take screenshot");
      onOpenChange(true);
    }
  };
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
  isPreparing: boolean;
  failure: string;
  onTakeScreenshot: () => void;
  onSkip: () => void;
}

function BugReportScreenshotStep(props: ScreenshotStepProps) {
  const { isOpen, onOpenChange, isPreparing, failure, onTakeScreenshot, onSkip } = props;
  return (
    <Dialog open={isOpen} onOpenChange={onOpenChange} title="Take a screenshot?">
      <div className="flex flex-col gap-4">
        <div className="flex flex-col gap-1">
          <Button variant="ink" size="lg" onClick={onTakeScreenshot}>
            <Camera />
            Take a screenshot (recommended)
          </Button>
          <p className="text-small text-2">
            You'll get better and faster responses if you do this!
          </p>
        </div>
        <div className="flex flex-col gap-1">
          <Button size="lg" busy={isPreparing} onClick={onSkip}>
            {isPreparing ? "Preparing Report..." : "File bug report without screenshot"}
          </Button>
          <p className="text-small text-2">
            We'll still try to respond but might not be able to help as much.
          </p>
        </div>
        {failure && (
          <p role="alert" className="text-small text-danger">
            Failed to take screenshot: {failure}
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

function ScreenshotCapturedDialog(props: ScreenshotCapturedProps) {
  const { isOpen, onOpenChange, isPreparing, onCreateIssue } = props;
  return (
    <Dialog
      open={isOpen}
      onOpenChange={onOpenChange}
      title="Screenshot captured to clipboard! Please paste in GitHub issue."
      footer={
        <Button variant="ink" busy={isPreparing} onClick={onCreateIssue}>
          {isPreparing ? "Preparing Report..." : "Create GitHub issue"}
        </Button>
      }
    />
  );
}
