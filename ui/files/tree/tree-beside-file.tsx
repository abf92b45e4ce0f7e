import type { ReactNode } from "react";
import { ResizableGroup } from "#ui/kit/resizable.tsx";
import { useElementSize } from "#ui/kit/use-element-size.ts";

/** In pixels. With less width the tree stands above the file: names and lines would be cut. */
const narrowest = 560;

interface TreeBesideFileProps {
  /** The sizes are saved under this name. */
  id: string;
  /** The panel of the tree, a divider and the panel of the file. */
  children: ReactNode;
}

export function TreeBesideFile({ id, children }: TreeBesideFileProps) {
  const [width, measure] = useElementSize("clientWidth");
  return (
    <div ref={measure} className="h-full min-h-0">
      <ResizableGroup
        id={id}
        orientation={width > 0 && width < narrowest ? "vertical" : "horizontal"}
      >
        {children}
      </ResizableGroup>
    </div>
  );
}
