import { ipcClient } from "#bridge/window/ipc-client.ts";
import { cn } from "#ui/kit/cn.ts";

const controls = [
  { label: "Minimize", shape: "M0 6.5h12", run: ipcClient.system.minimizeWindow },
  { label: "Maximize", shape: "M.5.5h11v11H.5z", run: ipcClient.system.maximizeWindow },
  { label: "Close", shape: "M1 1l10 10M11 1 1 11", run: ipcClient.system.closeWindow },
];

/** The buttons of a window that has no bar of the system. */
export function WindowControls() {
  return (
    <div className="flex shrink-0 self-stretch [app-region:no-drag]">
      {controls.map(({ label, shape, run }) => (
        <button
          key={label}
          type="button"
          aria-label={label}
          onClick={() => void run()}
          className={cn(
            "grid w-12 place-items-center -outline-offset-2 transition-colors",
            label === "Close" ? "hover:bg-danger hover:text-on-danger" : "hover:bg-hover",
          )}
        >
          <svg width="12" height="12" fill="none" stroke="currentColor" aria-hidden>
            <path d={shape} strokeWidth={label === "Close" ? 1.5 : 1} />
          </svg>
        </button>
      ))}
    </div>
  );
}
