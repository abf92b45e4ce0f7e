import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem } from "#ui/kit/menu.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { usePreviewRoutes } from "../routes/use-preview-routes.ts";

interface AddressBoxProps {
  appId: number;
  path: string;
  disabled: boolean;
  onNavigate(text: string): void;
}

/** Shows the page's path unless the user is typing another, and lists the app's routes. */
export function AddressBox({ appId, path, disabled, onNavigate }: AddressBoxProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === "Escape") event.currentTarget.blur();
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    onNavigate(typed ?? path);
    setTyped(null);
  };
  return (
    <TextField
      mono
      edge="quiet"
      aria-label="Preview path"
      data-testid="preview-address-bar-input"
      spellCheck={false}
      disabled={disabled}
      value={typed ?? path}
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
              label="Show detected routes"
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
  const { routes, loading, error } = usePreviewRoutes(appId);
  if (loading) return <MenuItem disabled>Loading routes...</MenuItem>;
  if (error) return <MenuItem disabled>Unable to load routes</MenuItem>;
  if (routes.length === 0) return <MenuItem disabled>No routes detected</MenuItem>;
  return routes.map(({ path, label }) => (
    <MenuItem key={path} onClick={() => onNavigate(path)}>
      <span className="flex items-baseline justify-between gap-4">
        {label}
        <span className="truncate font-mono text-micro text-3">{path}</span>
      </span>
    </MenuItem>
  ));
}
