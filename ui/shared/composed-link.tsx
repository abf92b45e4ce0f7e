import { atom, useAtom, useStore } from "jotai";
import { useCallback, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { openExternalUrl } from "./open-external-url.ts";
import { WholeText } from "./user-input/whole-text.tsx";

/** The address that the user is asked about. */
const askedAddressAtom = atom("");

/**
 * Opens a link that a model may have written, in the selected chat or in a file of an app. What its address would
 * tell a site, the user sees before.
 */
export function useOpenModelLink(appId?: number): (url: string) => void {
  const store = useStore();
  return useCallback(
    (address) => {
      const chatId = store.get(selectedChatIdAtom);
      const place = appId === undefined ? chatId !== null && { chatId } : { appId };
      const isComposed = place && ipcClient.agent.isComposedLink({ address, place });
      Promise.resolve(isComposed).then((mustAsk) => {
        if (mustAsk) store.set(askedAddressAtom, address);
        else openExternalUrl(address);
      }, showError);
    },
    [store, appId],
  );
}

/** Stands once in the window. */
export function ComposedLinkDialog() {
  const { t } = useTranslator("home");
  const [address, setAddress] = useAtom(askedAddressAtom);
  const [readAddress, setReadAddress] = useState("");
  if (!address) return null;
  return (
    <ConfirmDialog
      isOpen
      title={t("shared.composedLink.title")}
      message={t("shared.composedLink.description")}
      confirmText={t("shared.composedLink.open")}
      confirmVariant="ink"
      confirmDisabled={readAddress !== address}
      onConfirm={() => {
        setAddress("");
        openExternalUrl(address);
      }}
      onCancel={() => setAddress("")}
    >
      <WholeText key={address} text={address} onRead={() => setReadAddress(address)} />
    </ConfirmDialog>
  );
}
