import { createContext, useContext } from "react";

/** The few words that controls say on their own. */
export const englishTexts = {
  cancel: "Cancel",
  clear: "Clear",
  close: "Close",
  confirm: "Confirm",
  copied: "Copied",
  copy: "Copy",
  delete: "Delete",
  deleting: "Deleting...",
  menu: "Menu",
  options: "Options",
  retry: "Retry",
  showMore: "Show more",
  tooltip: "Tooltip",
  deleteItemTitle: (itemType: string) => `Delete ${itemType}?`,
  deleteItemConfirmation: (itemName: string) =>
    `Are you sure you want to delete "${itemName}"? This action cannot be undone.`,
};

export type KitTexts = typeof englishTexts;

/** The root of a window provides the words in the user's language. */
export const KitTextsContext = createContext<KitTexts>(englishTexts);

export const useKitTexts = (): KitTexts => useContext(KitTextsContext);
