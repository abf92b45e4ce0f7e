import { use } from "react";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { AppTerminal, type AppTerminalProps } from "./app-terminal.tsx";
import { TerminalBanner } from "./terminal-banner.tsx";
import { TerminalCard } from "./terminal-notices.tsx";
import { readToken } from "./theme.ts";

/** The emulator measures its cells once, and would keep those of a fallback font. */
const fontLoaded = document.fonts.load(`1em ${readToken("--font-mono")}`).catch(() => []);

interface TerminalPanelProps extends Omit<AppTerminalProps, "appId"> {
  appId: number | null;
  chatId: number;
}

/** A shell in the app's folder. It brings the emulator along, so load it with `import()`. */
export function TerminalPanel({ appId, chatId, ...props }: TerminalPanelProps) {
  const { t } = useTranslator("chat");
  use(fontLoaded);
  return (
    <div data-chat-id={chatId} className="flex min-h-0 flex-1 flex-col bg-paper">
      {appId === null ? (
        <>
          <TerminalBanner onExit={props.onExit} />
          <TerminalCard
            title={t("terminal.noAppTitle")}
            description={t("terminal.noAppDescription")}
            onExit={props.onExit}
          />
        </>
      ) : (
        <AppTerminal key={appId} appId={appId} {...props} />
      )}
    </div>
  );
}
