import { useSetAtom } from "jotai";
import { type ReactNode, Suspense, useEffect, useRef, useState } from "react";
import { Status } from "#ui/kit/status.tsx";
import { withEntry } from "#ui/base/state/collections.ts";
import { terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** May render a lazy component. `fitSignal` rises whenever the drawer has reached its place. */
export type RenderTerminal = (props: {
  chatId: number;
  fitSignal: number;
  /** Returns what was typed before the terminal was loaded; from now on it takes the keys itself. */
  takeFirstKeys: () => string;
  onExit: () => void;
}) => ReactNode;

/** Has the focus until the terminal is loaded. */
class FirstKeys {
  #field: HTMLTextAreaElement | null = null;

  readonly attach = (field: HTMLTextAreaElement | null): void => {
    this.#field = field;
    field?.focus({ preventScroll: true });
  };

  readonly take = (): string => {
    const keys = this.#field?.value.replaceAll("\n", "\r") ?? "";
    if (this.#field) this.#field.value = "";
    return keys;
  };
}

/** Slides the app's terminal over the messages. */
export function TerminalDrawer({ chatId, terminal }: { chatId: number; terminal: RenderTerminal }) {
  const { t } = useTranslator("chat");
  const setOpenByChat = useSetAtom(terminalOpenByChatAtom);
  const [fitSignal, setFitSignal] = useState(0);
  const drawer = useRef<HTMLDivElement>(null);
  const [firstKeys] = useState(() => new FirstKeys());
  useEffect(() => {
    // With reduced motion there is no slide, and so no event for its end.
    const slides = drawer.current?.getAnimations().map(({ finished }) => finished) ?? [];
    void Promise.allSettled(slides).then(() => setFitSignal((count) => count + 1));
  }, []);
  const onExit = () => {
    setOpenByChat((open) => withEntry(open, chatId, false));
    requestAnimationFrame(() =>
      document.querySelector<HTMLElement>('[data-testid="toggle-terminal-button"]')?.focus(),
    );
  };
  return (
    <div
      ref={drawer}
      data-testid="terminal-drawer"
      className="flex min-h-0 flex-1 flex-col transition-[translate] duration-slide ease-slide starting:translate-y-full"
    >
      <textarea
        ref={firstKeys.attach}
        tabIndex={-1}
        aria-label={t("terminal.loading")}
        className="sr-only"
      />
      <Suspense
        fallback={
          <Status variant="busy" className="m-auto">
            {t("terminal.loading")}
          </Status>
        }
      >
        {terminal({ chatId, fitSignal, takeFirstKeys: firstKeys.take, onExit })}
      </Suspense>
    </div>
  );
}
