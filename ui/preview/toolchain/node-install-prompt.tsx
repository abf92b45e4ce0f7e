import { Download } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { NodejsStatus } from "#bridge/contracts/system.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dot } from "#ui/kit/dot.tsx";
import { Progress } from "#ui/kit/progress.tsx";
import { Status } from "#ui/kit/status.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useNodeSetup } from "./use-node-setup.ts";

interface NodeInstallPromptProps {
  appId: number;
  /** Missing when the check failed. */
  status: NodejsStatus | undefined;
  isCheckFailed: boolean;
}

/** Takes the place of the preview until a usable Node.js is found. */
export function NodeInstallPrompt({ appId, status, isCheckFailed }: NodeInstallPromptProps) {
  const { app } = useApp(appId);
  const { nodeDownloadUrl = "", managedNodeSupported = false } = status ?? {};
  const { progress, check, install, cancel, chooseFolder } = useNodeSetup({ managedNodeSupported });
  const [isDownloadOpened, setDownloadOpened] = useState(false);
  const openDownload = () => {
    openExternalUrl(nodeDownloadUrl);
    setDownloadOpened(true);
  };

  const renderStep = () => {
    if (install.isPending)
      return (
        <Step title="Installing Node.js">
          <p className="text-2">
            Morvint Studio is setting up a private Node.js runtime for previews.
          </p>
          <Progress value={progress.percent} label={`${progress.phase} ${progress.percent}%`} />
          <Button className="self-start" busy={cancel.isPending} onClick={() => cancel.mutate()}>
            Cancel
          </Button>
        </Step>
      );
    if (isDownloadOpened)
      return (
        <Step title="Finish the Node.js install">
          <ol className="text-2">
            <li>1. Open the installer you just downloaded.</li>
            <li>2. Click through with the default settings.</li>
          </ol>
          <Status variant="busy">Watching for Node.js…</Status>
        </Step>
      );
    return (
      <Step title="Install Node.js to see your preview">
        <p className="text-2">
          The free engine that runs your app on this computer. About two minutes to install.
        </p>
        <Button
          variant="ink"
          size="lg"
          disabled={!managedNodeSupported && !nodeDownloadUrl}
          onClick={managedNodeSupported ? () => install.mutate() : openDownload}
        >
          <Download />
          {managedNodeSupported
            ? "Install Node.js for me (~30 MB)"
            : "Download Node.js from nodejs.org"}
        </Button>
      </Step>
    );
  };

  return (
    <div className="flex min-h-full bg-sunken p-4">
      <div className="m-auto w-full max-w-lg overflow-hidden rounded-3 border border-line-2 bg-paper">
        <div className="flex h-bar items-center gap-1 border-b bg-frame px-3">
          {[1, 2, 3].map((key) => (
            <Dot key={key} className="text-off" />
          ))}
          <span className="ml-2 min-w-0 flex-1 truncate rounded-2 bg-paper px-2 py-0.5 font-mono text-micro text-3">
            {app?.name ?? "Your app"} · localhost
          </span>
        </div>
        <div className="flex flex-col gap-3 p-4">
          {renderStep()}
          {isCheckFailed && (
            <Status variant="warn">
              Morvint Studio couldn't check for Node.js. It will keep trying.
            </Status>
          )}
        </div>
        <div className="flex flex-wrap gap-1 border-t p-2">
          <Button
            variant="ghost"
            size="sm"
            busy={chooseFolder.isPending}
            disabled={install.isPending}
            onClick={() => chooseFolder.mutate()}
          >
            I already have Node.js
          </Button>
          <Button
            variant="ghost"
            size="sm"
            busy={check.isPending}
            disabled={install.isPending}
            onClick={() => check.mutate()}
          >
            Check now
          </Button>
          {nodeDownloadUrl && (managedNodeSupported || isDownloadOpened) && (
            <Button variant="ghost" size="sm" disabled={install.isPending} onClick={openDownload}>
              {isDownloadOpened ? "Reopen nodejs.org download" : "Download from nodejs.org instead"}
            </Button>
          )}
        </div>
        <p className="border-t px-4 py-2 text-small text-3">
          You can install Node.js while your app is building.
        </p>
      </div>
    </div>
  );
}

function Step({ title, children }: { title: string; children: ReactNode }) {
  return (
    <>
      <h2 className="text-title">{title}</h2>
      {children}
    </>
  );
}
