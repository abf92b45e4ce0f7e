/** Paths of the layer's own on the page's origin. */
export const bridgePath = "/.desktop/bridge";
export const viewWindowPath = "/.desktop/view-window/";
export const boxPath = "/.desktop/box/";
