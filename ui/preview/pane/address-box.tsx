/*
 * Shows where the previewed page is, takes another path from the user and offers the app's routes
 * in a menu. What he types lives in local state and covers the path until Enter, Escape or leaving
 * the field discards it. Navigation itself is the parent's: Enter and a chosen route both hand a
 * text to `onNavigate`.
 */
import { useStore } from "jotai";
import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";
import { readablePath } from "#ui/shared/preview/paths.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePreviewRoutes } from "../routes/use-preview-routes.ts";

/**
 * `path` is what Enter falls back on, and stays the app's own path even while `otherSite` is
 * displayed.
 */
interface AddressBoxProps {
  appId: number;
  path: string;
  /** Shown in place of the path: the user must not take another site for his app. */
  otherSite: string | null;
  disabled: boolean;
  onNavigate(text: string): void;
}

/** Shows the page's path unless the user is typing another, and lists the app's routes. */
export function AddressBox({ appId, path, otherSite, disabled, onNavigate }: AddressBoxProps) {
  const { t } = useTranslator("home");
  const store = useStore();
  // Null means that nothing is being typed. An emptied field holds an empty string, which `??`
  // lets stand, so the path doesn't spring back while the user clears it.
  const [typed, setTyped] = useState<string | null>(null);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Leaving the field is enough to drop the typed text, because `onBlur` sets it to null.
    if (event.key === "Escape") event.currentTarget.blur();
    if (event.key !== "Enter") return;
    // With nothing typed, Enter opens `path` and not the text on display, so from another site it
    // asks for the app's path.
    onNavigate(typed ?? path);
    setTyped(null);
    // As in any browser, the page is next.
    store.get(previewIframeElementAtom)?.focus();
  };
  return (
    <TextField
      mono
      edge="quiet"
      aria-label={t("preview.pane.previewPath")}
      data-testid="preview-address-bar-input"
      spellCheck={false}
      disabled={disabled}
      value={typed ?? otherSite ?? readablePath(path)}
      onValueChange={(text) => setTyped(text)}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={() => setTyped(null)}
      onKeyDown={onKeyDown}
      className="mx-1 min-w-0 flex-1 pr-px"
      trailing={
        <Menu
          align="end"
          trigger={
            <IconButton
              size="sm"
              label={t("preview.pane.showDetectedRoutes")}
              data-testid="preview-address-bar-routes-button"
              disabled={disabled}
            >
              <ChevronDown />
            </IconButton>
          }
        >
          <RouteItems appId={appId} onNavigate={onNavigate} />
        </Menu>
      }
    />
  );
}

function RouteItems({ appId, onNavigate }: Pick<AddressBoxProps, "appId" | "onNavigate">) {
  const { t } = useTranslator("home");
  const { routes, loading, error } = usePreviewRoutes(appId);
  if (loading) return <MenuItem disabled>{t("preview.pane.loadingRoutes")}</MenuItem>;
  if (error) return <MenuItem disabled>{t("preview.pane.unableLoadRoutes")}</MenuItem>;
  // Tested last, so that an empty list isn't called "no routes" while they still load or after
  // loading has failed.
  if (routes.length === 0)
    return <MenuItem disabled>{t("preview.pane.noRoutesDetected")}</MenuItem>;
  // The path serves as the key, so two routes must not share one.
  return routes.map(({ path, label }) => (
    <MenuItem key={path} onClick={() => onNavigate(path)}>
      <span className="flex items-baseline justify-between gap-4">
        {label}
        <span className="truncate font-mono text-micro text-3">{path}</span>
      </span>
    </MenuItem>
  ));
}
