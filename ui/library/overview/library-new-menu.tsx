import { ChevronDown, FileText, ImagePlus, Palette, Plus } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";

interface LibraryNewMenuProps {
  onNewPrompt: () => void;
  onNewTheme: () => void;
  onNewImage: () => void;
}

export function LibraryNewMenu({ onNewPrompt, onNewTheme, onNewImage }: LibraryNewMenuProps) {
  return (
    <Menu
      align="end"
      trigger={
        <Button variant="ink">
          <Plus />
          New
          <ChevronDown className="icon-12" />
        </Button>
      }
    >
      <MenuItem icon={<FileText />} onClick={onNewPrompt}>
        New Prompt
      </MenuItem>
      <MenuItem icon={<Palette />} onClick={onNewTheme}>
        New Theme
      </MenuItem>
      <MenuItem icon={<ImagePlus />} onClick={onNewImage}>
        Generate Image
      </MenuItem>
    </Menu>
  );
}
