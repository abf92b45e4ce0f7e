/*
 * Holds the links of the library's sidebar as data, which the sidebar maps to rows in the order
 * given here. Labels are phrases rather than finished text, because they are translated when a row
 * is drawn.
 */
import {
  FileText,
  Image,
  LayoutTemplate,
  LibraryBig,
  type LucideIcon,
  Palette,
  Sparkles,
} from "lucide-react";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

interface LibraryNavItem {
  /**
   * Serves as the React key of the row, so it must be unique.
   */
  id: string;
  label: Phrase;
  /**
   * A closed list: a new page must be added here before an item can lead to it.
   */
  to:
    | "/library"
    | "/library/themes"
    | "/library/prompts"
    | "/library/skills"
    | "/library/media"
    | "/templates";
  /**
   * The component itself, not an element; the sidebar renders it.
   */
  Icon: LucideIcon;
}

/** The parts of the library, as the sidebar lists them. */
export const libraryNavItems: readonly LibraryNavItem[] = [
  { id: "all", label: phrase("home:shell.sidebar.all"), to: "/library", Icon: LibraryBig },
  {
    id: "themes",
    label: phrase("home:shell.sidebar.themes"),
    to: "/library/themes",
    Icon: Palette,
  },
  {
    id: "prompts",
    label: phrase("home:shell.sidebar.prompts"),
    to: "/library/prompts",
    Icon: FileText,
  },
  {
    id: "skills",
    label: phrase("home:shell.sidebar.skills"),
    to: "/library/skills",
    Icon: Sparkles,
  },
  { id: "media", label: phrase("home:shell.sidebar.media"), to: "/library/media", Icon: Image },
  {
    id: "templates",
    label: phrase("home:shell.sidebar.templates"),
    to: "/templates",
    Icon: LayoutTemplate,
  },
];
