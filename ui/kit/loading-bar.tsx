import { cn } from "./cn.ts";
import "./loading-bar.css";

/** A thin line that says that something runs whose progress is not known. */
export function LoadingBar({ isVisible, className }: { isVisible: boolean; className?: string }) {
  return (
    <div aria-hidden className={cn("h-0.5 overflow-hidden", className)}>
      {isVisible && <div className="loading-bar-stripe h-full w-1/3 bg-accent" />}
    </div>
  );
}
