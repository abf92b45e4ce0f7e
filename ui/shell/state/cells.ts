export { hasManuallySelectedChatModeAtom } from "./composer.ts";
export { helpDialogAtom } from "./help.ts";
export { previewModeAtom } from "./panels.ts";
export { selectedAppIdAtom, selectedChatIdAtom } from "./selection.ts";
export { activeSettingsSectionAtom } from "./settings-page.ts";
