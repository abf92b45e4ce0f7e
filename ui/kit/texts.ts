import { createContext, useContext } from "react";

/** Not translated: what controls say on their own where no window provides the words. */
const englishTexts = {
  answering: "Answering",
  cancel: "Cancel",
  clear: "Clear",
  close: "Close",
  confirm: "Confirm",
  copied: "Copied",
  copy: "Copy",
  delete: "Delete",
  deleting: "Deleting...",
  done: "Done",
  menu: "Menu",
  notifications: "Notifications",
  options: "Options",
  recommended: "Recommended",
  resizePanels: "Resize panels",
  retry: "Retry",
  showMore: "Show more",
  /** What an answer on its way may be doing, one word after the other. */
  thinkingWords:
    "thinking, pondering, reasoning, mulling, noodling, contemplating, daydreaming, meditating, ruminating, wondering, imagining, brainstorming",
  tooltip: "Tooltip",
  workingWords:
    "brewing, conjuring, cooking, crafting, weaving, assembling, forging, composing, sculpting, distilling, sketching, mixing, painting, stitching, wiring, molding, tuning, polishing, building, shaping, spinning, tinkering, whittling, arranging, rendering, summoning, channeling, unspooling, manifesting, crystallizing",
  loadPicture: (host: string) => `Load picture from ${host}`,
  loadVideo: (host: string) => `Load video from ${host}`,
  deleteItem: (itemType: string) => `Delete ${itemType.toLowerCase()}`,
  deleteItemTitle: (itemType: string) => `Delete ${itemType}?`,
  deleteItemConfirmation: (itemName: string) =>
    `Are you sure you want to delete "${itemName}"? This action cannot be undone.`,
};

export type KitTexts = typeof englishTexts;

/** The root of a window provides the words in the user's language. */
export const KitTextsContext = createContext<KitTexts>(englishTexts);

export const useKitTexts = (): KitTexts => useContext(KitTextsContext);
