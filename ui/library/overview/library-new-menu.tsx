/*
 * A button that opens a menu for creating a prompt, a theme or an image. Choosing an entry just
 * calls the caller's handler; the dialogs and their open state belong to the caller.
 */
import { ChevronDown, FileText, ImagePlus, Palette, Plus } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * All three handlers are required, as the menu shows its three entries unconditionally.
 */
interface LibraryNewMenuProps {
  onNewPrompt: () => void;
  onNewTheme: () => void;
  onNewImage: () => void;
}

export function LibraryNewMenu({ onNewPrompt, onNewTheme, onNewImage }: LibraryNewMenuProps) {
  const { t } = useTranslator("home");
  return (
    <Menu
      align="end"
      trigger={
        <Button variant="ink">
          <Plus />
          {t("common:new")}
          <ChevronDown className="icon-12" />
        </Button>
      }
    >
      <MenuItem icon={<FileText />} onClick={onNewPrompt}>
        {t("library.overview.newPrompt")}
      </MenuItem>
      <MenuItem icon={<Palette />} onClick={onNewTheme}>
        {t("library.overview.newTheme")}
      </MenuItem>
      <MenuItem icon={<ImagePlus />} onClick={onNewImage}>
        {t("library.overview.generateImage")}
      </MenuItem>
    </Menu>
  );
}
