import { useNavigate } from "@tanstack/react-router";
import { useSetAtom } from "jotai";
import { scrollPageToTop } from "../main-content.ts";
import { activeSettingsSectionAtom } from "./active-section.ts";
import { settingsSearchIndex } from "./search-index.ts";
import { isSettingsSectionId, SettingsSectionId } from "./sections.ts";
import "./settings-highlight.css";

type Target = string;

interface ScrollOptions extends ScrollIntoViewOptions {
  /** Flashes the target once. */
  highlight?: boolean;
  onScrolled?: (target: Target, element: HTMLElement) => void;
}

/**
 * Gives the operation that opens the settings page at one setting or section. It returns whether
 * the page has the target.
 */
export function useScrollToSetting({
  highlight = false,
  onScrolled,
  ...options
}: ScrollOptions = {}) {
  const navigate = useNavigate();
  const showSection = useSetAtom(activeSettingsSectionAtom);

  return async (target: Target, section = sectionOf(target)): Promise<boolean> => {
    showSection(section);
    await navigate({ to: "/settings" });
    await nextFrame();
    const element = document.getElementById(target);
    if (!element) return false;
    if (target === section) scrollPageToTop(options.behavior);
    else element.scrollIntoView({ behavior: "smooth", block: "start", ...options });
    onScrolled?.(target, element);
    if (highlight) flash(element);
    return true;
  };
}

function sectionOf(target: Target): SettingsSectionId {
  if (isSettingsSectionId(target)) return target;
  const entry = settingsSearchIndex.find(({ id }) => id === target);
  return entry?.sectionId ?? SettingsSectionId.general;
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

const flashClass = "settings-highlight";

function flash(element: HTMLElement): void {
  element.classList.remove(flashClass);
  // Without a layout in between, the browser would not notice that the class was gone.
  element.getBoundingClientRect();
  element.classList.add(flashClass);
  // The cancel event of a flash that was still running comes only now, and must not end this one.
  element.addEventListener("animationend", () => element.classList.remove(flashClass), {
    once: true,
  });
}
