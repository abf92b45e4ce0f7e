import { useAtomValue } from "jotai";
import { useEffect, useEffectEvent, useReducer, useRef, useState } from "react";
import { useTheme } from "#ui/base/services/theme.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { Emulator } from "./emulator.ts";
import { terminalFontSizeAtom } from "./font-size.ts";
import { terminalTheme } from "./theme.ts";
import { useTerminalSession } from "./use-terminal-session.ts";

const resizeDelayMs = 50;

/** An emulator in the element of `screenRef`, connected to the app's shell and as large as it. */
export function useTerminal(appId: number, fitSignal: number, takeFirstKeys: () => string) {
  const screenRef = useRef<HTMLDivElement>(null);
  const emulatorRef = useRef<Emulator>(null);
  /** A replay has only what the program has printed lately, which may not be its whole screen. */
  const mustRedraw = useRef(false);
  /** What the user has pasted, and would run at once. */
  const [linesToRun, setLinesToRun] = useState("");
  const [replayCount, countReplay] = useReducer((count: number) => count + 1, 0);
  const shell = useTerminalSession({
    appId,
    getSize: () => emulatorRef.current?.size ?? { cols: 80, rows: 24 },
    onReplay: (text, size) =>
      emulatorRef.current?.replay(text, size, () => {
        mustRedraw.current = true;
        countReplay();
      }),
    onData: (text) => emulatorRef.current?.write(text),
  });

  const sendInput = useEffectEvent((text: string) => {
    // The emulator also answers what programs have asked before, and the shell would show that as
    // typed. The programs of a new shell still wait for their first answers.
    const isLateAnswer =
      text.startsWith("\u001B") && emulatorRef.current?.isReplaying && !shell.session?.created;
    if (!isLateAnswer) shell.write(text);
  });
  const takeKeys = useEffectEvent((emulator: Emulator) => {
    shell.write(takeFirstKeys());
    emulator.focus();
  });
  const fit = useEffectEvent(() => {
    // Until then the panel is still on its way to its size.
    const emulator = emulatorRef.current;
    if (fitSignal === 0 || !emulator || emulator.isReplaying) return;
    emulator.fit();
    shell.resize(emulator.size, mustRedraw.current && emulator.hasFullScreenProgram);
    mustRedraw.current = false;
  });

  useEffect(() => {
    const screen = screenRef.current;
    if (!screen) return undefined;
    const emulator = new Emulator(screen, sendInput, setLinesToRun);
    emulatorRef.current = emulator;
    takeKeys(emulator);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const observer = new ResizeObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(fit, resizeDelayMs);
    });
    observer.observe(screen);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
      emulatorRef.current = null;
      emulator.dispose();
    };
  }, []);

  // The emulator can't place the pointer under the page's zoom, so its element undoes that.
  const zoom = Number(useSettings().settings?.zoomLevel ?? 100) / 100;
  const fontSize = useAtomValue(terminalFontSizeAtom) * zoom;
  const { isDarkMode } = useTheme();
  useEffect(() => {
    emulatorRef.current?.setLook({ theme: terminalTheme(isDarkMode), fontSize });
    fit();
  }, [isDarkMode, fontSize]);

  const { status } = shell;
  useEffect(() => {
    if (fitSignal > 0 && status !== "error") fit();
  }, [fitSignal, status]);
  useEffect(() => {
    if (replayCount > 0) fit();
  }, [replayCount]);

  const restart = () => {
    emulatorRef.current?.reset();
    emulatorRef.current?.focus();
    void shell.restart();
  };
  const decideOnLines = (isAllowed: boolean) => {
    if (isAllowed) emulatorRef.current?.pasteLines(linesToRun);
    setLinesToRun("");
  };
  return { screenRef, emulatorRef, shell, restart, linesToRun, decideOnLines };
}
