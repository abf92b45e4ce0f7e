/// <reference lib="dom" />
// The page of a window that shows nothing but a view: one that a visited page has opened.
import { mountViewSurface } from "../window/view-surface/surface.ts";

const surface = mountViewSurface(document.body, {
  viewId: document.body.dataset.view ?? "",
  label: "Web page",
  takesKey(event) {
    const closes = (event.ctrlKey || event.metaKey) && event.key === "w";
    if (closes) close();
    return closes;
  },
  onTitle: (title) => (document.title = title),
});
const fill = () => surface.resize(innerWidth, innerHeight);
addEventListener("resize", fill);
fill();
surface.focus();
