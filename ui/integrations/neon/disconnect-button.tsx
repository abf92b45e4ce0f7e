/*
 * Offers to disconnect the Neon account, and takes its visibility from the stored settings.
 */
import { Button } from "#ui/kit/button.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDisconnectNeonAccount } from "./use-neon-changes.ts";

/** Shown only while a Neon account is connected. */
export function NeonDisconnectButton() {
  const { t } = useTranslator("home");
  const { settings } = useSettings();
  const { mutate, isPending } = useDisconnectNeonAccount();
  // The token's presence stands for the connection. While the settings are still undefined,
  // nothing is shown either.
  if (!settings?.neon?.accessToken) return null;
  return (
    <Button variant="danger-line" busy={isPending} onClick={() => mutate()}>
      {t("integrations.neon.disconnect")}
    </Button>
  );
}
