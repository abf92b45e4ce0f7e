/*
 * Starts a sign-in, shows how it proceeds and closes it when it ends. The button starts the flow,
 * whose state then decides what the card shows: a progress text, the code to enter, or the
 * failure. When the flow is connected, the owner is told first, then the settings are refreshed,
 * and last the flow is acknowledged. A cancelled flow is acknowledged at once.
 */
import { Check, Copy, FolderGit2 } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import type { ConnectionFlowState } from "#bridge/contracts/connection-flow.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { WebLink } from "#ui/shared/web-link.tsx";
import { useConnectionFlow, useConnectionFlowReturn } from "../../use-connection-flow.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * A status without a text here, such as "failed", shows no status row and therefore no cancel
 * button.
 */
const statusTexts: Partial<Record<ConnectionFlowState["status"], Phrase>> = {
  starting: phrase("home:integrations.github.requestingDeviceCodeFrom"),
  "awaiting-return": phrase("home:integrations.github.pleaseAuthorizeInBrowser"),
  "exchanging-token": phrase("home:integrations.github.connectingGithub"),
  connected: phrase("home:integrations.github.successfullyConnectedGithub"),
};

/**
 * Shared by the calls that start, cancel and acknowledge a flow, so that their rejections become
 * toasts.
 */
const showFailure = (error: unknown) => showError(errorMessage(error));

interface GitHubSignInProps {
  /**
   * Passed on when a flow starts; it may be absent, so the sign-in can be shown without an app.
   */
  appId?: number;
  /**
   * Called before the settings are refreshed, while this component is still shown.
   */
  onConnected?: () => void;
}

/** Signs the user in to GitHub with a device code. Its owner shows it until the settings hold a token. */
export function GitHubSignIn({ appId, onConnected }: GitHubSignInProps) {
  const { t } = useTranslator("home");
  const { refreshSettings } = useSettings();
  const { flowState: flow, isFlowActive, flows } = useConnectionFlow("github");
  useConnectionFlowReturn("github", () => void refreshSettings());

  // A failed flow is not acknowledged, so that its message stays until the next start.
  const acknowledgeEnd = useEffectEvent(async (ended: ConnectionFlowState) => {
    if (ended.status !== "connected" && ended.status !== "cancelled") return;
    if (ended.status === "connected") {
      // This has to come before the refresh, because the new settings can make the owner replace
      // this component. The connector opens its card here, so the card is already open when it
      // appears.
      onConnected?.();
      // If the refresh fails, the acknowledgement below is not reached and the error is shown as a
      // toast.
      await refreshSettings();
    }
    // The reference comes from the state that ended, so it names that run even if the flow has
    // moved on during the refresh.
    await flows.acknowledge("github", ended.invocationRef);
  });
  // The effect event sees the latest callbacks without being a dependency, so the effect runs when
  // the flow changes and not when the owner passes a new `onConnected`. `void` keeps the promise
  // from being returned, since React expects a cleanup function or nothing.
  useEffect(() => void acknowledgeEnd(flow).catch(showFailure), [flow]);

  const statusText = statusTexts[flow.status];
  return (
    <div className="flex flex-col gap-3">
      <Button
        size="lg"
        busy={isFlowActive}
        onClick={() => void flows.start("github", { appId }).catch(showFailure)}
      >
        {!isFlowActive && <FolderGit2 />}
        {t("integrations.github.connectToGithub")}
      </Button>
      {flow.status !== "disconnected" && flow.status !== "cancelled" && (
        <Card variant="sunken" className="flex flex-col gap-2 p-3">
          <h3 className="font-semibold">{t("integrations.github.githubConnection")}</h3>
          {flow.status === "failed" && (
            <p role="alert" className="wrap-anywhere text-danger">
              {t("integrations.github.signInFailed", {
                message: flow.message || phrase("home:integrations.github.unknownError"),
              })}
            </p>
          )}
          {flow.status === "awaiting-return" && flow.userCode && flow.verificationUri && (
            <DeviceCode code={flow.userCode} url={flow.verificationUri} />
          )}
          {statusText && (
            <div role="status" className="flex items-center justify-between gap-2">
              <Status variant={isFlowActive ? "busy" : "ok"}>{t(statusText)}</Status>
              {isFlowActive && (
                <Button
                  size="sm"
                  onClick={() => void flows.cancel("github", flow.invocationRef).catch(showFailure)}
                >
                  {t("common:cancel")}
                </Button>
              )}
            </div>
          )}
        </Card>
      )}
    </div>
  );
}

/**
 * Shown while the flow awaits the user and has both a code and an address. One click selects the
 * whole code, so it can also be copied by hand.
 */
function DeviceCode({ code, url }: { code: string; url: string }) {
  const { t } = useTranslator("home");
  const { copied, copy } = useCopy("Failed to copy code:");
  return (
    <>
      <p>
        {t("integrations.github.goTo")} <WebLink url={url}>{url}</WebLink>
      </p>
      <p className="flex items-center gap-2">
        {t("integrations.github.enterCode")}
        <span className="font-mono text-title select-all">{code}</span>
        <IconButton size="sm" label={t("common:copyToClipboard")} onClick={() => copy(code)}>
          {copied ? <Check className="text-ok" /> : <Copy />}
        </IconButton>
      </p>
    </>
  );
}
