import { useEffect, useState } from "react";
import { type PromptOffer, promptOfferSchema } from "#bridge/contracts/prompt.ts";
import { type ReceivedDeepLink, useDeepLink } from "#ui/base/services/deep-links.tsx";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

/** The props of the dialog that creates a prompt. A link that offers one opens it, filled in. */
export function useAddPromptDeepLink() {
  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  const [dialog, setDialog] = useState<{ open: boolean; prefill?: PromptOffer }>({ open: false });
  const [takenLink, setTakenLink] = useState<ReceivedDeepLink | null>(null);
  const link = lastDeepLink?.type === "add-prompt" ? lastDeepLink : null;
  const offer = promptOfferSchema.safeParse(link?.payload).data;
  if (offer && link !== takenLink) {
    setTakenLink(link);
    setDialog({ open: true, prefill: offer });
  }

  const title = offer?.title;
  useEffect(() => {
    if (title === undefined) return;
    showInfo(String(phrase("home:library.prompts.prefilledPrompt", { title })));
    clearLastDeepLink();
  }, [title, clearLastDeepLink]);

  return { ...dialog, onOpenChange: (open: boolean) => setDialog({ open }) };
}
