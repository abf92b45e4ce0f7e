/*
 * Turns the error text of a failed turn into at most one button. ErrorRemedy takes the kind of
 * step from remedyFor and renders the component for it; kinds it does not test for end in the
 * button for a new chat. The buttons that write to the chat report onMended after the write has
 * succeeded, while ConnectModelButton reports it before it opens the settings. OtherModelButton
 * searches the model catalog and falls back to ConnectModelButton when there is nothing to switch
 * to.
 */
import { Hammer, KeyRound, MessageSquarePlus, Sparkles } from "lucide-react";
import { isFreeQuotaUsedUp, remedyFor } from "#bridge/shared/models/turn-errors.ts";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import {
  candidateFromCatalogModel,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import { SettingsSectionId } from "#ui/base/settings-page/sections.ts";
import { useScrollToSetting } from "#ui/base/settings-page/use-scroll-to-setting.ts";
import { useModelChoice } from "#ui/shared/models/use-model-choice.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ErrorRemedyProps {
  chatId: number;
  error: string;
  onStartNewChat: () => void;
  /** The reason of the error is gone. */
  onMended: () => void;
}

/** The one step that helps after a turn's error. The prompt can then be sent again below the chat. */
export function ErrorRemedy({ chatId, error, onStartNewChat, onMended }: ErrorRemedyProps) {
  const { t } = useTranslator("chat");
  const remedy = remedyFor(error);
  // The card below has the buttons, or the row below the answer. Any other step would give the answer up.
  if (remedy === "approve" || remedy === "retry") return null;
  if (remedy === "build-mode") return <BuildModeButton chatId={chatId} onMended={onMended} />;
  if (remedy === "other-model")
    return <OtherModelButton chatId={chatId} error={error} onMended={onMended} />;
  if (remedy === "connect") return <ConnectModelButton onMended={onMended} />;
  // The error "Too long" ends up here, for example. onMended is not called on this path.
  return (
    <Tooltip side="top" text={t("composer.chat.startingNewChatCan")}>
      <Button size="sm" onClick={onFirstClick(onStartNewChat)}>
        <MessageSquarePlus />
        {t("composer.chat.startNewChat")}
      </Button>
    </Tooltip>
  );
}

type RemedyButtonProps = Pick<ErrorRemedyProps, "chatId" | "onMended">;

function BuildModeButton({ chatId, onMended }: RemedyButtonProps) {
  const { t } = useTranslator("chat");
  // A fulfilled write calls onMended. The empty second handler below keeps a rejected one from
  // surfacing as an unhandled rejection, and onMended is then not called.
  const { setChatMode } = useChatModeSelection(chatId);
  return (
    // A failed write has been shown to the user.
    <Button size="sm" onClick={() => void setChatMode("build").then(onMended, () => {})}>
      <Hammer />
      {t("composer.chat.switchToBuildMode")}
    </Button>
  );
}

function ConnectModelButton({ onMended }: Pick<ErrorRemedyProps, "onMended">) {
  const { t } = useTranslator("chat");
  const scrollToSetting = useScrollToSetting();
  return (
    <Button
      size="sm"
      onClick={() => {
        // Runs at the click, without waiting until a provider has been set up.
        onMended();
        void scrollToSetting(SettingsSectionId.providers);
      }}
    >
      <KeyRound />
      {t("composer.chat.connectModel")}
    </Button>
  );
}

/** Offers the first other model that could answer, of the same provider if it has one. */
function OtherModelButton({ chatId, error, onMended }: Omit<ErrorRemedyProps, "onStartNewChat">) {
  const { t } = useTranslator("chat");
  const { current, isCurrent, selectModel } = useModelChoice("selectedModel", chatId);
  const { data: catalog } = useLanguageModelsByProviders();
  const { isProviderSetup } = useLanguageModelProviders();
  // Until the catalog has loaded nothing is shown; otherwise the connect button could appear first
  // and then turn into another one.
  if (!catalog) return null;
  // As auto is left out here, its models can be offered only while auto is the current provider.
  const usable = Object.keys(catalog).filter((id) => id !== "auto" && isProviderSetup(id));
  // With the free quota used up, the current provider gets no precedence and openrouter is
  // dropped, so a catalog with nothing but auto leaves an empty list. Otherwise the current
  // provider comes first. It may then be listed twice, which is harmless because the first match
  // is taken.
  const providers = isFreeQuotaUsedUp(error)
    ? usable.filter((id) => id !== "openrouter")
    : [current.provider, ...usable];
  // The current provider may be missing from the catalog, hence the empty list as fallback. With
  // auto holding Auto and Free, and Auto current, Free is found; without an auto entry the search
  // moves on to the first usable provider that has a model.
  const next = providers
    .flatMap((id) =>
      (catalog[id] ?? []).map((catalogModel) => ({
        model: candidateFromCatalogModel(id, catalogModel),
        catalogModel,
      })),
    )
    .find(({ model }) => !isCurrent(model));
  if (!next) return <ConnectModelButton onMended={onMended} />;
  return (
    <Button size="sm" onClick={() => void selectModel(next).then(onMended, () => {})}>
      <Sparkles />
      {t("composer.chat.useModel", { model: next.catalogModel.displayName })}
    </Button>
  );
}
