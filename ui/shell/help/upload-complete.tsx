/*
 * Confirms an upload by showing the session id with a copy button, and offers to create an issue
 * if the build has an address for new ones.
 */
import { CircleCheck } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CopySessionIdButton } from "./copy-session-id-button.tsx";

interface UploadCompleteProps {
  /**
   * The display may cut it short, but the copy button receives the full text.
   */
  sessionId: string;
  /**
   * Unused when no issue address is configured, as the button and its hint are then left out
   * together.
   */
  onCreateIssue: () => void;
}

export function UploadComplete({ sessionId, onCreateIssue }: UploadCompleteProps) {
  const { t } = useTranslator("home");
  return (
    <div className="flex flex-col gap-4">
      <p className="flex items-center gap-2 icon-16">
        <CircleCheck className="text-ok" />
        {t("shell.help.chatSessionUploaded")}
      </p>
      <div className="flex items-center gap-1 rounded-2 border bg-sunken py-1 pr-1 pl-2.5">
        <code className="min-w-0 flex-1 truncate text-code select-all">{sessionId}</code>
        <CopySessionIdButton text={sessionId} />
      </div>
      {buildSettings.newIssueUrl && (
        <>
          <Button variant="ink" size="lg" onClick={onCreateIssue}>
            {t("shell.help.createGithubIssue")}
          </Button>
          <p className="text-small text-2">{t("shell.help.uploadNotReviewedWithout")}</p>
        </>
      )}
    </div>
  );
}
