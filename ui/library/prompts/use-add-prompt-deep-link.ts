import { useEffect, useState } from "react";
import { type PromptOffer, promptOfferSchema } from "#bridge/contracts/prompt.ts";
import { type ReceivedDeepLink, useDeepLink } from "#ui/base/services/deep-links.tsx";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { phrase } from "#ui/base/translations/translator.ts";

/** The user must see what a model would read. Joiners belong to emoji and to Persian words. */
const visible = (text: string) =>
  text
    .split(/([\u200c\u200d])/)
    .map((part) => (/^[\u200c\u200d]$/.test(part) ? part : revealHidden(part)))
    .join("");

const offeredPrompt = promptOfferSchema.transform(({ title, description, content }) => ({
  title: visible(title),
  description: visible(description),
  content: visible(content),
}));

/** The props of the dialog that creates a prompt. A link that offers one opens it, filled in. */
export function useAddPromptDeepLink() {
  const { lastDeepLink, clearLastDeepLink } = useDeepLink();
  const [dialog, setDialog] = useState<{ open: boolean; prefill?: PromptOffer }>({ open: false });
  const [takenLink, setTakenLink] = useState<ReceivedDeepLink | null>(null);
  const link = lastDeepLink?.type === "add-prompt" ? lastDeepLink : null;
  const offer = offeredPrompt.safeParse(link?.payload).data;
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
