/*
 * Shows one page of the gallery at a time, below a bar that picks the page and the theme. The page
 * comes from the address hash, so the bar only writes the hash and the change comes back through
 * the hashchange event. The theme is component state, copied to the class of the root element.
 */
import { type ComponentType, useEffect, useState, useSyncExternalStore } from "react";
import { Button } from "../button.tsx";
import { Choice } from "../choice.tsx";
import { Toaster } from "../toast.tsx";
import { TooltipLayer } from "../tooltip.tsx";
import { AppsScreen } from "./apps-screen.tsx";
import { Controls } from "./controls.tsx";
import { Popups } from "./popups.tsx";
import { Reading } from "./reading.tsx";
import { SettingsScreen } from "./settings-screen.tsx";

/**
 * The keys are both button text and hash, so they must not contain a hyphen, where Gallery splits
 * the hash.
 */
const kitPages = {
  controls: Controls,
  popups: Popups,
  reading: Reading,
  settings: SettingsScreen,
  apps: AppsScreen,
};

/**
 * Defined outside Gallery to stay the same function; a new one on each render would make React
 * subscribe again each time.
 */
const onHashChange = (listener: () => void) => {
  addEventListener("hashchange", listener);
  return () => removeEventListener("hashchange", listener);
};

/** Every control in every state, and two screens made of them. #apps-dark opens a page in the dark. */
export function Gallery({ featurePages }: { featurePages: Record<string, ComponentType> }) {
  // A feature page with the same name replaces the kit's.
  const pages: Record<string, ComponentType> = { ...kitPages, ...featurePages };
  const hash = useSyncExternalStore(onHashChange, () => location.hash.slice(1));
  const [page = "controls", hashTheme] = (hash || "controls").split("-");
  // The hash counts only on the first render, so the theme survives a change of page.
  const [theme, setTheme] = useState(hashTheme === "dark" ? "dark" : "light");
  useEffect(() => {
    document.documentElement.className = theme;
  }, [theme]);
  // An unknown name falls back to Controls.
  const Page = pages[page] ?? Controls;
  return (
    <>
      <div className="flex h-full flex-col bg-paper">
        <nav className="flex h-bar shrink-0 items-center gap-1 border-b px-2">
          {Object.keys(pages).map((name) => (
            <Button
              key={name}
              variant="ghost"
              size="sm"
              aria-pressed={name === page}
              onClick={() => (location.hash = name)}
            >
              {name}
            </Button>
          ))}
          <span className="flex-1" />
          <Choice
            aria-label="Theme"
            value={theme}
            onValueChange={setTheme}
            options={[
              { value: "light", label: "Light" },
              { value: "dark", label: "Dark" },
            ]}
          />
        </nav>
        <div className="min-h-0 flex-1">
          <Page />
        </div>
      </div>
      <Toaster />
      <TooltipLayer />
    </>
  );
}
