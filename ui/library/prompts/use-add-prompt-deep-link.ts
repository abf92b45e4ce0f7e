import { useEffect, useEffectEvent, useState } from "react";
import { type PromptOffer, promptOfferSchema } from "#bridge/contracts/prompt.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { useDeepLink } from "#ui/base/services/deep-links.tsx";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/** The user must see what a model would read. */
const offeredPrompt = promptOfferSchema.transform(({ title, description, content }) => ({
  title: revealHidden(title),
  description: revealHidden(description),
  content: revealHidden(content),
}));

/**
 * The props of the dialog that creates a prompt. A link that offers one opens it, filled in. Only for the page
 * that `deep-links.tsx` then shows: another would take the link, and go with its dialog.
 */
export function useAddPromptDeepLink() {
  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  const [dialog, setDialog] = useState<{ open: boolean; prefill?: PromptOffer }>({ open: false });
  const takeOffer = useEffectEvent((payload: unknown) => {
    clearLastDeepLink();
    const prefill = offeredPrompt.safeParse(payload).data;
    if (!prefill) return;
    // What the user reads or types must not turn into another text before he saves it.
    if (dialog.open) {
      if (!deepEqual(prefill, dialog.prefill)) showInfo(phrase("settings:plugins.closeFirst"));
      return;
    }
    showInfo(phrase("home:library.prompts.prefilledPrompt", { title: prefill.title }));
    setDialog({ open: true, prefill });
  });
  useEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- the link is an event from outside
    if (lastDeepLink?.type === "add-prompt") takeOffer(lastDeepLink.payload);
  }, [lastDeepLink]);

  return { ...dialog, onOpenChange: (open: boolean) => setDialog({ open }) };
}
