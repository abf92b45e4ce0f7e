/*
 * Settles whether the page is light or dark, puts the answer on the root element and shares it
 * through a context. The choice starts from localStorage, or as "system" where nothing is stored,
 * and is written back after each change. Other windows learn of it by the storage event, and
 * useTheme hands it to the components below the provider.
 */
import {
  createContext,
  type ReactNode,
  use,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";

export type Theme = "light" | "dark" | "system";

interface ThemeState {
  theme: Theme;
  isDarkMode: boolean;
  setTheme: (theme: Theme) => void;
}

const storageKey = "theme";
const systemPrefersDark = matchMedia("(prefers-color-scheme: dark)");
const ThemeContext = createContext<ThemeState | null>(null);

/** Keeps the theme for all windows of this user; "system" follows the system at once. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  const [theme, setTheme] = useState(storedTheme);
  const isSystemDark = useSyncExternalStore(followSystem, () => systemPrefersDark.matches);
  // Only "system" lets the media query decide: with a dark system, "system" gives true and "light"
  // still gives false.
  const isDarkMode = theme === "dark" || (theme === "system" && isSystemDark);

  // A choice that came from another window is written again here, but an equal value causes no
  // storage event, so the windows do not keep answering each other.
  useLayoutEffect(() => localStorage.setItem(storageKey, theme), [theme]);
  useLayoutEffect(() => showTheme(isDarkMode), [isDarkMode]);
  useEffect(() => {
    // Only other windows cause this event.
    const follow = ({ key }: StorageEvent) => key === storageKey && setTheme(storedTheme());
    addEventListener("storage", follow);
    return () => removeEventListener("storage", follow);
  }, []);

  const state = useMemo(() => ({ theme, isDarkMode, setTheme }), [theme, isDarkMode]);
  return <ThemeContext value={state}>{children}</ThemeContext>;
}

const storedTheme = () => (localStorage.getItem(storageKey) || "system") as Theme;

export function useTheme(): ThemeState {
  const state = use(ThemeContext);
  if (!state) throw new Error("useTheme must be used within a ThemeProvider");
  return state;
}

function followSystem(onChange: () => void): () => void {
  systemPrefersDark.addEventListener("change", onChange);
  return () => systemPrefersDark.removeEventListener("change", onChange);
}

function showTheme(isDark: boolean): void {
  const { classList } = document.documentElement;
  // Both classes must change before the computed style is read below, or the bar could get the
  // colour of the former theme.
  classList.toggle("dark", isDark);
  classList.toggle("light", !isDark);
  // The system's bar over the page takes the colour of ours.
  const frame = getComputedStyle(document.documentElement).getPropertyValue("--color-frame");
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", frame);
}
