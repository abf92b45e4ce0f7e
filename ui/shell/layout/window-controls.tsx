/*
 * Draws the minimize, maximize and close buttons from one table, in which each entry holds a
 * label, the path of its icon and the call to the host. A click runs that call without waiting for
 * its end. The call also tells which button is the close button, and so gets the danger colours
 * and a thicker stroke.
 */
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useTranslator, phrase } from "#ui/base/translations/translator.ts";
import { cn } from "#ui/kit/cn.ts";

/**
 * The order here is the order on the screen. The shape also serves as the React key, so no two
 * entries may share one.
 */
const controls = [
  {
    label: phrase("home:shell.layout.minimize"),
    shape: "M0 6.5h12",
    run: ipcClient.system.minimizeWindow,
  },
  {
    label: phrase("home:shell.layout.maximize"),
    shape: "M.5.5h11v11H.5z",
    run: ipcClient.system.maximizeWindow,
  },
  {
    label: phrase("common:close"),
    shape: "M1 1l10 10M11 1 1 11",
    run: ipcClient.system.closeWindow,
  },
];

/** The buttons of a window that has no bar of the system. */
export function WindowControls() {
  const { t } = useTranslator();
  // Without no-drag, a press in a draggable title area would move the window instead of reaching a
  // button.
  return (
    <div className="flex shrink-0 self-stretch [app-region:no-drag]">
      {controls.map(({ label, shape, run }) => (
        <button
          key={shape}
          type="button"
          aria-label={t(label)}
          onClick={() => void run()}
          className={cn(
            "grid w-12 place-items-center -outline-offset-2 transition-colors",
            run === ipcClient.system.closeWindow
              ? "hover:bg-danger hover:text-on-danger"
              : "hover:bg-hover",
          )}
        >
          <svg width="12" height="12" fill="none" stroke="currentColor" aria-hidden>
            <path d={shape} strokeWidth={run === ipcClient.system.closeWindow ? 1.5 : 1} />
          </svg>
        </button>
      ))}
    </div>
  );
}
