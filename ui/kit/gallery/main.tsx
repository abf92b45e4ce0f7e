/*
 * Calls loadPosedStyles first, then mounts the gallery in #root if the page has that element.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Gallery } from "./gallery.tsx";
import { loadPosedStyles } from "./poses.ts";

loadPosedStyles();
const root = document.querySelector("#root");
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Gallery />
    </StrictMode>,
  );
}
