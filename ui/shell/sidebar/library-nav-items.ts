import {
  FileText,
  Image,
  LayoutTemplate,
  LibraryBig,
  type LucideIcon,
  Palette,
  Sparkles,
} from "lucide-react";

interface LibraryNavItem {
  id: string;
  label: string;
  to:
    | "/library"
    | "/library/themes"
    | "/library/prompts"
    | "/library/skills"
    | "/library/media"
    | "/templates";
  Icon: LucideIcon;
}

/** The parts of the library, as the sidebar lists them. */
export const libraryNavItems: readonly LibraryNavItem[] = [
  { id: "all", label: "All", to: "/library", Icon: LibraryBig },
  { id: "themes", label: "Themes", to: "/library/themes", Icon: Palette },
  { id: "prompts", label: "Prompts", to: "/library/prompts", Icon: FileText },
  { id: "skills", label: "Skills", to: "/library/skills", Icon: Sparkles },
  { id: "media", label: "Media", to: "/library/media", Icon: Image },
  { id: "templates", label: "Templates", to: "/templates", Icon: LayoutTemplate },
];
