/*
 * Renders the plus button of a composer with its menu, and beside the menu the file inputs and
 * dialogs that its items lead to. One state value names the open dialog, so two can't be open at
 * once; it is kept per chat, as is whether the menu is open. A single theme selection feeds the
 * submenu and both theme dialogs, so a theme created in a dialog is selected through the same
 * state the submenu shows. The token toggle works apart from this, on a shared atom.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useAtom } from "jotai";
import { FileCode, Gauge, ImagePlus, Plus } from "lucide-react";
import { lazy, Suspense } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { customThemeSelectionId } from "#ui/base/data/use-themes.ts";
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAttachFileMenu } from "../attachments/attach-file-menu.tsx";
import type { AttachmentType } from "../attachments/use-attachments.ts";
import { CodebaseContextDialog } from "../context/codebase-context-dialog.tsx";
import { AllCustomThemesDialog, ThemesSubMenu, useThemeSelection } from "../themes/theme-menu.tsx";
import { showTokenBarAtom } from "../tokens/token-bar.tsx";

/**
 * React's lazy needs a default export, so the named one is passed on as such. The import starts
 * when the dialog first renders, which happens as soon as one of the dialogs below has been asked
 * for, whichever it is.
 */
const CustomThemeDialog = lazy(async () => ({
  default: (await import("#ui/shared/themes/custom-theme-dialog.tsx")).CustomThemeDialog,
}));

interface ComposerPlusMenuProps {
  /** The chat of the composer; what is open closes with it. */
  chatId: number | null;
  onFileSelect: (files: File[], type: AttachmentType) => void;
  /** Whose theme and codebase context are chosen. Without one: the theme of the next new app. */
  appId?: number | null;
  /**
   * Without it the menu has no item for generating images.
   */
  onGenerateImage?: () => void;
  hasTokenBar?: boolean;
}

/** The secondary actions of a composer. */
export function ComposerPlusMenu({
  chatId,
  onFileSelect,
  appId = null,
  onGenerateImage,
  hasTokenBar = false,
}: ComposerPlusMenuProps) {
  const { t } = useTranslator("chat");
  const attach = useAttachFileMenu(onFileSelect);
  const theme = useThemeSelection(appId);
  const [isOpen, setOpen] = useChatState(chatId, () => false);
  // Undefined until the first one opens, so that their code is not loaded before.
  const [dialog, setDialog] = useChatState<
    "context" | "all-themes" | "new-theme" | null | undefined
  >(chatId, () => undefined);
  // Closing sets null rather than undefined: the dialogs then stay mounted with open false, while
  // undefined would take them out of the tree. With dialog at "context", dialogProps("context")
  // gives open true and the other two give false.
  const dialogProps = (name: typeof dialog) => ({
    open: dialog === name,
    onOpenChange: (open: boolean) => setDialog(open ? name : null),
  });

  return (
    <>
      <Menu
        align="end"
        open={isOpen}
        onOpenChange={setOpen}
        trigger={
          <IconButton
            size="sm"
            label={t("composer.toolbar.moreActions")}
            tooltipSide="top"
            data-testid="auxiliary-actions-menu"
            className="mx-0.5 icon-16"
          >
            <Plus className="transition-transform duration-slide in-data-popup-open:in-aria-expanded:rotate-45" />
          </IconButton>
        }
      >
        {appId !== null && (
          <MenuItem
            icon={<FileCode />}
            data-testid="codebase-context-trigger"
            onClick={() => setDialog("context")}
          >
            {t("composer.toolbar.codebaseContext")}
          </MenuItem>
        )}
        {attach.submenu}
        <ThemesSubMenu
          {...theme}
          onShowAll={() => setDialog("all-themes")}
          onCreate={() => setDialog("new-theme")}
        />
        {onGenerateImage && (
          <MenuItem
            icon={<ImagePlus />}
            data-testid="generate-image-menu-item"
            onClick={onGenerateImage}
          >
            {t("composer.toolbar.generateImage")}
          </MenuItem>
        )}
        {hasTokenBar && <TokenBarToggle />}
      </Menu>
      {attach.fileInputs}
      {dialog !== undefined && (
        <Suspense>
          {appId !== null && <CodebaseContextDialog appId={appId} {...dialogProps("context")} />}
          <AllCustomThemesDialog {...theme} {...dialogProps("all-themes")} />
          <CustomThemeDialog
            {...dialogProps("new-theme")}
            onThemeCreated={(id) => theme.selectTheme(customThemeSelectionId(id))}
          />
        </Suspense>
      )}
    </>
  );
}

/**
 * A component of its own, so that the atom is subscribed to only where the composer has a token
 * bar.
 */
function TokenBarToggle() {
  const { t } = useTranslator("chat");
  const queryClient = useQueryClient();
  const [isShown, setShown] = useAtom(showTokenBarAtom);
  const toggle = () => {
    setShown(!isShown);
    // Runs on hiding as well as on showing: everything under the token count key becomes stale,
    // and counts in use are fetched again.
    void queryClient.invalidateQueries({ queryKey: queryKeys.tokenCount.all });
  };
  return (
    <>
      <MenuSeparator />
      <MenuItem
        icon={<Gauge className={isShown ? "text-accent" : undefined} />}
        data-testid="token-bar-toggle"
        onClick={toggle}
      >
        {t(isShown ? "hideTokenUsage" : "showTokenUsage")}
      </MenuItem>
    </>
  );
}
