/*
 * Mounts the component gallery with the cards page added, after `loadPosedStyles` is called;
 * without a `#root` element nothing is rendered.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Gallery } from "#ui/kit/gallery/gallery.tsx";
import { loadPosedStyles } from "#ui/kit/gallery/poses.ts";
import { CardsGallery } from "#ui/transcript/test-support/cards-gallery.tsx";

loadPosedStyles();
const root = document.querySelector("#root");
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Gallery featurePages={{ cards: CardsGallery }} />
    </StrictMode>,
  );
}
