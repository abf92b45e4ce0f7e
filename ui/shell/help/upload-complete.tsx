import { CircleCheck } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { buildSettings } from "#ui/base/build-settings.ts";
import { CopySessionIdButton } from "./copy-session-id-button.tsx";

interface UploadCompleteProps {
  sessionId: string;
  onCreateIssue: () => void;
}

export function UploadComplete({ sessionId, onCreateIssue }: UploadCompleteProps) {
  return (
    <div className="flex flex-col gap-4">
      <p className="flex items-center gap-2 icon-16">
        <CircleCheck className="text-ok" />
        Chat session uploaded
      </p>
      <div className="flex items-center gap-1 rounded-2 border bg-sunken py-1 pr-1 pl-2.5">
        <code className="min-w-0 flex-1 truncate text-code select-all">{sessionId}</code>
        <CopySessionIdButton text={sessionId} />
      </div>
      {buildSettings.newIssueUrl && (
        <>
          <Button variant="ink" size="lg" onClick={onCreateIssue}>
            Create GitHub Issue
          </Button>
          <p className="text-small text-2">
            Your upload will not be reviewed without a linked GitHub issue. The issue will be
            pre-filled with your session ID and system info.
          </p>
        </>
      )}
    </div>
  );
}
