import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

// The merger has to know the names of our tokens, or it takes text-ui for a colour.
const merge = extendTailwindMerge<"icon">({
  extend: {
    classGroups: {
      icon: [{ icon: ["12", "14", "16", "20"] }],
      "border-w": [{ border: ["spin", "mark", "stripe"] }],
      "border-w-l": [{ "border-l": ["mark", "stripe"] }],
      "border-w-t": [{ "border-t": ["mark"] }],
    },
    theme: {
      text: ["count", "micro", "small", "code", "ui", "read", "title", "display", "initial"],
      radius: ["1", "2", "3"],
      shadow: ["menu", "tab", "dialog"],
      container: ["menu", "tab", "sidebar", "sidebar-narrow"],
      spacing: "dot box mark chip slim control form strip bar tall setting xs sm md lg xl".split(
        " ",
      ),
    },
  },
});

/** Joins class names; of two that set the same property, the later one holds. */
export const cn = (...parts: ClassValue[]): string => merge(clsx(parts));
