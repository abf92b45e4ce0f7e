/*
 * Fills the preview area with a mock browser window that leads the user to a working Node.js. The
 * props bring the result of the last check, and useNodeSetup brings the actions and keeps checking
 * while this is mounted. One of three steps shows: an install in progress, a download to finish,
 * or the offer to install. The footer stays below each step with the other ways, which are
 * disabled while an install runs.
 */
import { Download } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { NodejsStatus } from "#bridge/contracts/system.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dot } from "#ui/kit/dot.tsx";
import { Status } from "#ui/kit/status.tsx";
import { NodeInstallProgress } from "#ui/shared/node-install-progress.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useNodeSetup } from "./use-node-setup.ts";

interface NodeInstallPromptProps {
  appId: number;
  /** Missing when the check failed. */
  status: NodejsStatus | undefined;
  /**
   * Adds a warning under the current step and doesn't replace it, so the user can still act.
   */
  isCheckFailed: boolean;
}

/** Takes the place of the preview until a usable Node.js is found. */
export function NodeInstallPrompt({ appId, status, isCheckFailed }: NodeInstallPromptProps) {
  const { t } = useTranslator("home");
  // Needed only for the name in the mock address bar, where a general phrase stands in while there
  // is no app.
  const { app } = useApp(appId);
  // Without a status, managed install counts as unsupported, so the main button is for the
  // download and not the install.
  const { nodeDownloadUrl = "", managedNodeSupported = false } = status ?? {};
  const { check, install, cancel, chooseFolder } = useNodeSetup({ managedNodeSupported });
  // Stays true until this unmounts, which keeps the second step in view and turns the footer's
  // download button into one that opens the page again.
  const [isDownloadOpened, setDownloadOpened] = useState(false);
  const openDownload = () => {
    openExternalUrl(nodeDownloadUrl);
    setDownloadOpened(true);
  };

  const renderStep = () => {
    // Comes first because useNodeSetup may start an install by itself, so this step can appear
    // without a click and also after the download page was opened.
    if (install.isPending)
      return (
        <Step title={t("preview.toolchain.installingNodeJs")}>
          <p className="text-2">{t("preview.toolchain.morvintStudioSettingUp")}</p>
          <NodeInstallProgress />
          <Button className="self-start" busy={cancel.isPending} onClick={() => cancel.mutate()}>
            {t("common:cancel")}
          </Button>
        </Step>
      );
    // No button here leads on. The repeated check in useNodeSetup refreshes the Node.js status,
    // and a usable version found that way ends the prompt.
    if (isDownloadOpened)
      return (
        <Step title={t("preview.toolchain.finishNodeJsInstall")}>
          <ol className="text-2">
            <li>{t("preview.toolchain.n1OpenInstallerJust")}</li>
            <li>{t("preview.toolchain.n2ClickThroughWith")}</li>
          </ol>
          <Status variant="busy">{t("preview.toolchain.watchingNodeJs")}</Status>
        </Step>
      );
    // With managed support the button installs directly; otherwise it opens the download and is
    // disabled while there is no address for it.
    return (
      <Step title={t("preview.toolchain.installNodeJsSee")}>
        <p className="text-2">{t("preview.toolchain.freeEngineRunsApp")}</p>
        <Button
          variant="ink"
          size="lg"
          disabled={!managedNodeSupported && !nodeDownloadUrl}
          onClick={managedNodeSupported ? () => install.mutate() : openDownload}
        >
          <Download />
          {managedNodeSupported
            ? t("preview.toolchain.installNodeJsMe")
            : t("preview.toolchain.downloadNodeJsFrom")}
        </Button>
      </Step>
    );
  };

  // The footer offers the download only where the main button doesn't: with managed support, or
  // once the page has been opened. With neither, the main button is already the download, and a
  // second one would repeat it.
  return (
    <div className="flex min-h-full bg-sunken p-4">
      <div className="m-auto w-full max-w-lg overflow-hidden rounded-3 border border-line-2 bg-paper">
        <div className="flex h-bar items-center gap-1 border-b bg-frame px-3">
          {[1, 2, 3].map((key) => (
            <Dot key={key} className="text-off" />
          ))}
          <span className="ml-2 min-w-0 flex-1 truncate rounded-2 bg-paper px-2 py-0.5 font-mono text-micro text-3">
            {
              // Not translated: an address.
              `${app?.name ?? t("preview.toolchain.yourApp")} · localhost`
            }
          </span>
        </div>
        <div className="flex flex-col gap-3 p-4">
          {renderStep()}
          {isCheckFailed && (
            <Status variant="warn">{t("preview.toolchain.morvintStudioCouldntCheck")}</Status>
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
            {t("preview.toolchain.iAlreadyNodeJs")}
          </Button>
          <Button
            variant="ghost"
            size="sm"
            busy={check.isPending}
            disabled={install.isPending}
            onClick={() => check.mutate()}
          >
            {t("preview.toolchain.checkNow")}
          </Button>
          {nodeDownloadUrl && (managedNodeSupported || isDownloadOpened) && (
            <Button variant="ghost" size="sm" disabled={install.isPending} onClick={openDownload}>
              {isDownloadOpened
                ? t("preview.toolchain.reopenNodejsOrgDownload")
                : t("preview.toolchain.downloadFromNodejsOrg")}
            </Button>
          )}
        </div>
        <p className="border-t px-4 py-2 text-small text-3">
          {t("preview.toolchain.canInstallNodeJs")}
        </p>
      </div>
    </div>
  );
}

/**
 * Returns a fragment, so the title and the children become items of the surrounding flex column
 * and take its gap.
 */
function Step({ title, children }: { title: string; children: ReactNode }) {
  return (
    <>
      <h2 className="text-title">{title}</h2>
      {children}
    </>
  );
}
