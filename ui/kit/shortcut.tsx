import { isMacPlatform } from "./platform.ts";
import { cn } from "./cn.ts";

// Not translated: so the keys are labelled.
const symbols: Record<string, { mac: string; other: string }> = {
  mod: { mac: "⌘", other: "Ctrl" },
  ctrl: { mac: "⌃", other: "Ctrl" },
  alt: { mac: "⌥", other: "Alt" },
  shift: { mac: "⇧", other: "⇧" },
  enter: { mac: "↵", other: "↵" },
};

/** "mod+shift+t" as this platform writes it; `mod` is the Command key on a Mac, else Ctrl. */
export function shortcutText(keys: string, mac = isMacPlatform()): string {
  const parts = keys.split("+").map((key) => {
    const symbol = symbols[key.toLowerCase()];
    if (symbol) return mac ? symbol.mac : symbol.other;
    return key.length === 1 ? key.toUpperCase() : key;
  });
  return parts.join(mac ? "" : " ");
}

interface ShortcutProps {
  /** Such as "mod+shift+t". */
  keys: string;
  /** `cap` renders a key cap, `plain` stands in menus and tooltips. */
  look?: "cap" | "plain";
  className?: string;
}

export function Shortcut({ keys, look = "cap", className }: ShortcutProps) {
  return (
    <kbd
      className={cn(
        "shrink-0 font-sans whitespace-nowrap",
        look === "cap" &&
          "inline-flex h-mark items-center rounded-1 border border-line-2 bg-paper px-1 text-micro text-3",
        className,
      )}
    >
      {shortcutText(keys)}
    </kbd>
  );
}
