import { Sparkles } from "lucide-react";
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { CopyErrorButton } from "#ui/shared/copy-error-button.tsx";
import type { PreviewError } from "#ui/shared/preview/frame/state.ts";
import { useFixRequest } from "#ui/shared/use-fix-request.tsx";

const summaryLength = 250;

const sources: Record<PreviewError["source"], { label?: string; tip: string }> = {
  "preview-app": { tip: "Check if restarting the app fixes the error." },
  "stuck-page": { tip: "It may be in an endless loop. Refresh the preview to end it." },
  "silent-server": { tip: "What it writes, below the preview, may say what it is waiting for." },
  "velkrin-studio-app": {
    label: "Internal Morvint Studio error",
    tip: "Try restarting the Morvint Studio app or restarting your computer to see if that fixes the error.",
  },
  "velkrin-studio-sync": {
    label: "Cloud sync issue",
    tip: "VelkrinStudio could not upload your latest local changes to the cloud sandbox. Check your network connection or wait for sync to recover.",
  },
};

const dockerTip = "Make sure Docker Desktop is running and try restarting the app.";

interface PreviewErrorBannerProps {
  error: PreviewError;
  onDismiss: () => void;
  className: string;
}

/** An error of the page itself can be handed to the model. */
export function PreviewErrorBanner({ error, onDismiss, className }: PreviewErrorBannerProps) {
  const { message, source } = error;
  const { ask, dialog, canAsk } = useFixRequest();
  const [isExpanded, setExpanded] = useState(false);
  const isDocker = message.includes("Cannot connect to the Docker");
  return (
    <div data-testid="preview-error-banner" className={className}>
      <Banner variant="danger" title={sources[source].label} onClose={onDismiss}>
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
          className="flex max-h-sm w-full items-start gap-1 overflow-y-auto py-px text-left font-mono text-code whitespace-pre-wrap icon-14"
        >
          <Chevron open={isExpanded} className="mt-0.5" />
          {isExpanded ? message : summarize(message)}
        </button>
        <p className="mt-1 text-small text-2">Tip: {isDocker ? dockerTip : sources[source].tip}</p>
        {!sources[source].label && !isDocker && (
          <div className="mt-2 flex gap-2">
            <Button
              variant="ink"
              size="sm"
              disabled={!canAsk}
              onClick={() => ask({ prompt: `Fix error: ${message}` })}
            >
              <Sparkles />
              Fix error with AI
            </Button>
            <CopyErrorButton errorMessage={message} />
          </div>
        )}
      </Banner>
      {dialog}
    </div>
  );
}

function summarize(message: string): string {
  const [line = ""] = message.split("\n", 1);
  return line.length > summaryLength ? `${line.slice(0, summaryLength)}...` : line;
}
