/*
 * Shows the error of a chat in a red banner that can be dismissed, with the remedies passed in as
 * children and, where there is documentation, a button that opens its FAQ.
 */
import { ExternalLink } from "lucide-react";
import type { ReactNode } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ChatErrorBannerProps {
  /**
   * Shown only up to "Fallbacks=[{". A text without that mark is shown whole, since splitting it
   * gives a single part.
   */
  error: string;
  onDismiss: () => void;
  /** What the user can do about it. */
  children: ReactNode;
}

export function ChatErrorBanner({ error, onDismiss, children }: ChatErrorBannerProps) {
  const { t } = useTranslator("chat");
  // Some providers append every fallback that they tried.
  const [message] = error.split("Fallbacks=[{");
  // May be missing, in which case the button is left out rather than leading to a broken address.
  const { documentation } = helpServices;
  return (
    <div data-testid="chat-error-box">
      <Banner variant="danger" onClose={onDismiss}>
        <p className="max-h-[15vh] overflow-y-auto whitespace-pre-wrap">{message}</p>
        <div className="mt-2 flex flex-wrap gap-2">
          {children}
          {documentation && (
            <Button
              size="sm"
              variant="ghost"
              onClick={() => openExternalUrl(`${documentation}/faq`)}
            >
              {t("composer.chat.readDocs")} <ExternalLink />
            </Button>
          )}
        </div>
      </Banner>
    </div>
  );
}
