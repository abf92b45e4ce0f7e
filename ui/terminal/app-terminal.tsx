/*
 * Lays out an app's terminal: banner, emulator screen, context menu, search, and the notices for a
 * shell that is connecting, has failed or has exited. `useTerminal` supplies the session state and
 * a ref to the emulator, and the menu and search act on the emulator through that ref. Pasted
 * lines that need consent come back as `linesToRun`, which opens a dialog whose answer goes to
 * `decideOnLines`.
 */
import { useSetAtom } from "jotai";
import { type KeyboardEvent, useState } from "react";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { ContextMenu } from "#ui/kit/context-menu.tsx";
import { MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { Status } from "#ui/kit/status.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { fontSizeSteps, terminalFontSizeAtom } from "./font-size.ts";
import { RunLinesDialog } from "./run-lines-dialog.tsx";
import { TerminalBanner } from "./terminal-banner.tsx";
import { ExitBar, TerminalCard } from "./terminal-notices.tsx";
import { TerminalSearch } from "./terminal-search.tsx";
import { useTerminal } from "./use-terminal.ts";

export interface AppTerminalProps {
  appId: number;
  /** Used until the session names the app. */
  appName?: string;
  /** Rises whenever the panel has reached its size; until then the terminal does not fit itself. */
  fitSignal: number;
  /**
   * Supplies what was typed before the shell was there; it has to reach the shell ahead of later
   * keys.
   */
  takeFirstKeys: () => string;
  /**
   * Leaves the panel. Nothing here kills the shell along with it; that is a menu item of its own.
   */
  onExit: () => void;
}

export function AppTerminal({
  appId,
  appName: knownName,
  fitSignal,
  takeFirstKeys,
  onExit,
}: AppTerminalProps) {
  const { t } = useTranslator("chat");
  const terminal = useTerminal(appId, fitSignal, takeFirstKeys);
  const { screenRef, emulatorRef, shell, restart, linesToRun } = terminal;
  const { session, status } = shell;
  // The session's name wins over the one from the props, and a general phrase stands in while
  // neither is known.
  const appName = session?.appName ?? knownName ?? t("terminal.thisApp");
  const setFontSize = useSetAtom(terminalFontSizeAtom);
  const [isSearchOpen, setSearchOpen] = useState(false);

  // Listens in the capture phase, so that a shortcut is handled before the emulator's field gets
  // the key and would send it to the shell.
  const onKeyDownCapture = (event: KeyboardEvent<HTMLElement>) => {
    const key = shortcutKey(event);
    const step = fontSizeSteps[key];
    // Other keys pass untouched, so Ctrl+C still reaches the shell.
    if (!(event.ctrlKey || event.metaKey) || (!step && key !== "f")) return;
    // Otherwise the browser could open its own search or zoom the page.
    event.preventDefault();
    event.stopPropagation();
    // The atom calls `step` with the current size: "+" makes 15 of 14, but leaves 24 as it is. For
    // "f", a search that is already open gets the focus back instead of opening again.
    if (step) setFontSize(step);
    else if (isSearchOpen) event.currentTarget.querySelector("input")?.focus();
    else setSearchOpen(true);
  };
  // `endSearch` must go with the closing: it removes the highlights, returns the focus to the
  // terminal and lets selections be copied again, which `find` has switched off.
  const closeSearch = () => {
    setSearchOpen(false);
    emulatorRef.current?.endSearch();
  };
  // Takes the same way as a paste by keyboard, so control characters are removed and several lines
  // may need consent. `showError` handles only a clipboard that can't be read.
  const paste = () =>
    void navigator.clipboard.readText().then((text) => emulatorRef.current?.paste(text), showError);

  const menu = (
    <>
      <MenuItem onClick={() => emulatorRef.current?.copySelection()}>
        {t("terminal.context.copy")}
      </MenuItem>
      <MenuItem onClick={paste}>{t("terminal.context.paste")}</MenuItem>
      <MenuItem onClick={() => emulatorRef.current?.clear()}>
        {t("terminal.context.clear")}
      </MenuItem>
      <MenuSeparator />
      <MenuItem onClick={restart}>{t("terminal.context.restart")}</MenuItem>
      <MenuItem onClick={onExit}>{t("terminal.context.exit")}</MenuItem>
      <MenuItem danger onClick={shell.kill}>
        {t("terminal.context.kill")}
      </MenuItem>
    </>
  );

  // The element for the emulator stays mounted in each status. The loading and error views only
  // cover it, so the ref and the size to fit remain.
  return (
    <div className="flex min-h-0 flex-1 flex-col" onKeyDownCapture={onKeyDownCapture}>
      <TerminalBanner cwd={session?.cwd} onExit={onExit} />
      <div aria-live="polite" className="sr-only">
        {status === "ready" &&
          t("terminal.screenReaderOpened", { appName, cwd: session?.cwd ?? "" })}
      </div>
      <div className="relative flex min-h-0 flex-1">
        <ContextMenu menu={menu}>
          <div
            role="application"
            aria-label={t("terminal.ariaLabel", { appName })}
            data-takes-ctrl-keys
            className="isolate min-w-0 flex-1 overflow-hidden py-2 pl-3"
          >
            <div
              ref={screenRef}
              // Contained, since the emulator forces a layout for each row that it gives to screen readers.
              // Its rows would cut the marks above Thai letters, and it shows reversed text in a pale grey.
              className="size-full contain-strict [zoom:calc(1/var(--zoom,1))] [&_.xterm-bg-257:not([class*=xterm-fg])]:text-paper! [&_.xterm-rows>div]:overflow-visible! [&_.xterm-viewport]:bg-transparent!"
            />
          </div>
        </ContextMenu>
        {(status === "connecting" || status === "error") && (
          <div className="absolute inset-0 flex bg-paper">
            {status === "connecting" ? (
              <Status variant="busy" className="m-auto">
                {t("terminal.loading")}
              </Status>
            ) : (
              <TerminalCard
                title={t("terminal.errorTitle")}
                description={shell.error || t("terminal.errorDescription")}
                folder={session?.cwd}
                onExit={onExit}
              />
            )}
          </div>
        )}
        {isSearchOpen && (
          <TerminalSearch
            onFind={(text, how) => emulatorRef.current?.find(text, how)}
            onClose={closeSearch}
          />
        )}
      </div>
      {linesToRun && <RunLinesDialog lines={linesToRun} onDecide={terminal.decideOnLines} />}
      {status === "exited" && (
        <ExitBar exitCode={shell.exit?.exitCode ?? null} onRestart={restart} onExit={onExit} />
      )}
    </div>
  );
}
