/*
 * Shows the failure held by the key flows as an alert dialog, and nothing while there is none. The
 * dialog has no state of its own: its ways out clear `failure`, and keeping the key also starts a
 * save.
 */
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ApiKeyFlows } from "./use-api-key-flows.ts";

/** Reports a key that did not pass its check. */
export function ValidationDialog({ flows }: { flows: ApiKeyFlows }) {
  const { t } = useTranslator("settings");
  const { failure, dismissFailure } = flows;
  if (!failure) return null;
  const { message, isRejected, keyToKeep } = failure;
  return (
    <Dialog
      alert
      open
      onOpenChange={dismissFailure}
      title={isRejected ? t("providerPage.apiKeyRejected") : t("providerPage.couldNotVerifyApi")}
      description={message}
      footer={
        <>
          {keyToKeep && (
            <Button
              onClick={() => {
                dismissFailure();
                // Without `skipValidation` the same key would go through the check again and could
                // bring this dialog straight back.
                flows.run({ type: "save", key: keyToKeep, skipValidation: true });
              }}
            >
              {t("providerPage.keepInvalidApiKey")}
            </Button>
          )}
          <Button variant="ink" autoFocus onClick={dismissFailure}>
            {t("providerPage.tryAnotherApiKey")}
          </Button>
        </>
      }
    />
  );
}
