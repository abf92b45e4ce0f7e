/*
 * Starts a login in the browser and then keeps checking on it. A click asks the host for a
 * session; the answer brings the URL to open and the session id, and that id turns on a query that
 * repeats. The result of the check is not read here: the parent learns of the login from the host
 * status it polls.
 */
import { skipToken, useMutation, useQuery } from "@tanstack/react-query";
import { LogIn } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { Status } from "#ui/kit/status.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Counts only once there is a session. The checks go on in the background, because the user is in
 * the browser then and this window has lost the focus.
 */
const checkIntervalMs = 2_000;

/** `hasFailed`: the last attempt ended with an error, which stands above. */
export function LoginRow({ hasFailed }: { hasFailed: boolean }) {
  const { t } = useTranslator("settings");
  const login = useMutation({
    mutationFn: () => ipcClient.morvint.startBrowserLogin({}),
    onSuccess: ({ authUrl }) => openExternalUrl(authUrl),
    onError: (error) => showError(t("mobileHost.loginFailed", { message: error.message })),
  });
  // Undefined before the first click and again while a new attempt is starting, since a mutation
  // drops its old data when it runs. In both cases `skipToken` keeps the query off and the waiting
  // text is hidden.
  const sessionId = login.data?.sessionId;
  // Completes the login where the browser can't return to this machine. The host reports the rest.
  useQuery({
    queryKey: [...queryKeys.morvint.all, "login", sessionId],
    queryFn: sessionId ? () => ipcClient.morvint.checkLoginSession({ sessionId }) : skipToken,
    refetchInterval: checkIntervalMs,
    refetchIntervalInBackground: true,
  });
  return (
    <SettingRow
      label={t("mobileHost.morvintAccount")}
      description={t("mobileHost.logInWithBrowser")}
    >
      <div className="flex items-center gap-3">
        {sessionId && !hasFailed && (
          <Status variant="busy">{t("mobileHost.waitingBrowser")}</Status>
        )}
        <Button variant="ink" busy={login.isPending} onClick={() => login.mutate()}>
          <LogIn />
          {t("mobileHost.logIn")}
        </Button>
      </div>
    </SettingRow>
  );
}
