import { atom, useAtom, useStore } from "jotai";
import { useCallback, useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { openExternalUrl } from "./open-external-url.ts";
import { WholeText } from "./user-input/whole-text.tsx";

/** A file of an app. */
export interface TextFile {
  appId: number;
  path: string;
}

/** What the user is asked about, and what follows once he agrees. */
const questionAtom = atom<{ address: string; go: () => void } | null>(null);

/**
 * Goes to an address that a model may have written, in the selected chat or in a file. What it would tell
 * a site, the user sees before.
 */
export function useAskAboutAddress(file?: TextFile): (address: string, go: () => void) => void {
  const store = useStore();
  return useCallback(
    (address, go) => {
      const chatId = store.get(selectedChatIdAtom);
      const place = file ?? (chatId !== null && { chatId });
      const isComposed = place && ipcClient.agent.isComposedLink({ address, place });
      Promise.resolve(isComposed).then((mustAsk) => {
        if (mustAsk) store.set(questionAtom, { address, go });
        else go();
      }, showError);
    },
    [store, file],
  );
}

export function useOpenModelLink(file?: TextFile): (url: string) => void {
  const ask = useAskAboutAddress(file);
  return useCallback((url) => ask(url, () => openExternalUrl(url)), [ask]);
}

/** Stands once in the window. */
export function ComposedLinkDialog() {
  const { t } = useTranslator("home");
  const [question, setQuestion] = useAtom(questionAtom);
  const [readAddress, setReadAddress] = useState("");
  if (!question) return null;
  const { address, go } = question;
  return (
    <ConfirmDialog
      isOpen
      title={t("shared.composedLink.title")}
      message={t("shared.composedLink.description")}
      confirmText={t("shared.composedLink.open")}
      confirmVariant="ink"
      confirmDisabled={readAddress !== address}
      onConfirm={() => {
        setQuestion(null);
        go();
      }}
      onCancel={() => setQuestion(null)}
    >
      <WholeText key={address} text={address} onRead={() => setReadAddress(address)} />
    </ConfirmDialog>
  );
}
